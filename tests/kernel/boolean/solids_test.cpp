// Unite, subtract and intersect, judged by the checker and by volumes.
#include <gtest/gtest.h>

#include <algorithm>
#include <cstdlib>
#include <iostream>
#include <random>
#include <sstream>

#include "kernel/base/maths.hpp"
#include "kernel/boolean/boolean_api.hpp"
#include "kernel/model/api_frame.hpp"
#include "kernel/model/copy.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/save_restore.hpp"
#include "kernel/topology/checker.hpp"
#include "kernel/topology/mass_properties.hpp"
#include "tests/support/expectations.hpp"
#include "tests/support/shapes.hpp"

namespace qel {

namespace {

// Null when the Boolean fails, which must leave both bodies as they were.
owned_body combined(BODY const* first, BODY const* second, BOOL_TYPE type) {
  // Working on copies leaves the arguments as they were, so one pair can serve all three
  // operations.
  owned_body blank(copy_body_from_body(first));
  owned_body tool(copy_body_from_body(second));
  std::string const before = save_to_string(blank.get()) + save_to_string(tool.get());
  // The result is built in the blank. Failure is allowed here and only reported; the caller
  // decides whether it counts.
  if (outcome const result = api_boolean(tool.get(), blank.get(), type); !result.ok()) {
    std::cout << "type " << type << ": " << result.message() << '\n';
    EXPECT_EQ(save_to_string(blank.get()) + save_to_string(tool.get()), before);
    return nullptr;
  }
  // After a success the tool has been used up, so its owner must not delete it again. After a
  // failure both copies are still owned and are freed on return.
  std::ignore = tool.release();
  check_report const report = check_body_validity(blank.get());
  EXPECT_TRUE(report.ok()) << "type " << type << ": " << report;
  return blank;
}

// A member is null where its operation failed, so complete() must hold before all three are used.
struct results {
  owned_body united, common, rest;
  bool complete() const { return united && common && rest; }
};

results combine_every_way(std::string const& first, std::string const& second) {
  SCOPED_TRACE(first + "; " + second);
  owned_body const a = shape_from(first);
  owned_body const b = shape_from(second);
  results made{combined(a.get(), b.get(), UNION), combined(a.get(), b.get(), INTERSECTION),
               combined(a.get(), b.get(), SUBTRACTION)};
  // Without all three results the volumes cannot be balanced, so the caller gets what there is.
  if (!made.complete()) return made;
  double const total = body_volume(a.get()) + body_volume(b.get());
  // The union and the common part together hold as much as both bodies, and what is left of the
  // first plus the common part makes up the first. For the cube and the block from x = 5 to 15
  // that is 1500 + 500 = 2000 and 500 + 500 = 1000. The tolerance grows with the total.
  EXPECT_NEAR(body_volume(made.united.get()) + body_volume(made.common.get()), total, 1e-7 * total);
  EXPECT_NEAR(body_volume(made.rest.get()) + body_volume(made.common.get()), body_volume(a.get()), 1e-7 * total);
  return made;
}

TEST(Boolean, CopesWithCoincidenceAndTangency) {
  constexpr char const* cube = "block 0 0 0 10 10 10";
  constexpr char const* rod = "cylinder 0 0 0 0 0 10 5";
  constexpr char const* ring = "torus 0 0 0 10 2";
  // Its underside touches the plane y = 0 so near its end that the two are hardly clear of each other on that side.
  constexpr char const* arch = "prism 0 1 -0.003 -4.50001012508583e-06 via 0.28 -0.04 0.6 -0.2 0.6 1 -0.003 1";
  // United faces that continue each other count as one: a cube set flush against another gives 6
  // faces, but set off by 5 it gives 12. Bodies that touch only along an edge or at a corner stay
  // two lumps. The crossed cylinders of radius 3 share 16 · 27 / 3 = 144, and the inner half of
  // the torus is 32π/3 smaller than the outer.
  struct {
    char const *first, *second;
    double common_volume;
    std::size_t united_faces, united_lumps;
  } const cases[] = {
      {cube, cube, 1000, 6, 1},
      {cube, "block 20 0 0 30 10 10", 0, 12, 2},
      {cube, "block 10 0 0 20 10 10", 0, 6, 1},
      {cube, "block 10 5 5 20 15 15", 0, 12, 1},
      {cube, "block 10 10 0 20 20 10", 0, 12, 2},
      {cube, "block 10 10 10 20 20 20", 0, 12, 2},
      {cube, "block 5 0 0 15 10 10", 500, 6, 1},
      {cube, "block 0 0 0 5 5 5", 125, 6, 1},
      {cube, "block 2 2 2 5 5 5", 27, 6, 1},
      {cube, "hull 0 0 0 10 10 0 10 0 10 0 10 10", 1000.0 / 3, 6, 1},
      {cube, "cylinder 5 5 0 5 5 10 5", 250 * QEL_PI, 6, 1},
      {cube, "cylinder 0 0 0 0 0 10 10", 250 * QEL_PI, 5, 1},
      {cube, "cylinder 10 5 0 10 5 10 5", 125 * QEL_PI, 6, 1},
      {cube, "sphere 5 5 5 5", 500 * QEL_PI / 3, 6, 1},
      {cube, "cone 0 0 -4 0 0 8 6 0", 32 * QEL_PI / 3, 8, 1},
      {rod, "cylinder 0 0 5 0 0 15 5", 125 * QEL_PI, 3, 1},
      {rod, "sphere 0 0 10 5", 250 * QEL_PI / 3, 3, 1},
      {rod, "cone 0 0 10 0 0 14 5 0", 0, 3, 1},
      {"cylinder -9 0 0 9 0 0 3", "cylinder 0 -9 0 0 9 0 3", 144, 8, 1},
      {"sphere 0 0 0 5", "sphere 0 0 0 5", 500 * QEL_PI / 3, 1, 1},
      {ring, "block -20 -20 0 20 20 20", 40 * QEL_PI * QEL_PI, 8, 1},
      {ring, "block 0 -20 -20 20 20 20", 40 * QEL_PI * QEL_PI, 7, 1},
      {ring, "cylinder 0 0 -5 0 0 5 10", 40 * QEL_PI * QEL_PI - 32 * QEL_PI / 3, 5, 1},
      {"block 0 0 0 10 10 10; sphere 5 5 5 3; subtract", "sphere 5 5 5 1", 0, 8, 2},
      {"block 0 0 0 10 10 10; sphere 5 5 5 3; subtract", "block 4 4 0 6 6 1", 4, 7, 1},
      {arch, "block -1 0 0.5 2 0.5 2", 0.15075, 15, 1},
      // Ends that lie on each other, but for the ninth digit of an axis.
      {rod, "cylinder 0 0 10 0.0000005 0 16 8", 0, 5, 1},
      {rod, "cylinder 0 0 10 0 0.0000005 16 3", 0, 5, 1},
  };
  long const entities = live_entity_count();
  for (auto const& each : cases) {
    SCOPED_TRACE(std::string(each.first) + " with " + each.second);
    // The common volume and the union do not depend on which body comes first, so the same figures
    // must hold both ways round.
    for (bool const swapped : {false, true}) {
      results const made = combine_every_way(swapped ? each.second : each.first, swapped ? each.first : each.second);
      EXPECT_TRUE(made.complete());
      // A failed operation has left a null body, which cannot be measured.
      if (!made.complete()) continue;
      EXPECT_NEAR(body_volume(made.common.get()), each.common_volume, 1e-6);
      EXPECT_EQ(faces_of(made.united.get()).size(), each.united_faces);
      EXPECT_EQ(lumps_of(made.united.get()).size(), each.united_lumps);
    }
  }
  // By now all the results are gone, so a difference is an entity that some operation left behind.
  EXPECT_EQ(live_entity_count(), entities);
}

// An unbounded plane has one side for its inside. It cuts like a solid, but no solid holds all of one.
TEST(Boolean, CutsByHalfSpaces) {
  // The inside lies against the given normal. With the normal (1, 2, -3) at (0, 0, -11), the
  // block's farthest corner (10, 10, 0) gives 30 - 33 = -3, still inside, so the whole 1000 is
  // common; with the normal turned round, nothing is.
  struct {
    double height;
    QELunit_vector outside;
    double common_volume;
  } const cases[] = {
      {3, {0, 0, 1}, 300}, {-1, {0, 0, -1}, 1000}, {-1, {0, 0, 1}, 0},      {0, {0, 0, -1}, 1000},
      {10, {0, 0, -1}, 0}, {11, {0, 0, 1}, 1000},  {-11, {1, 2, -3}, 1000}, {-11, {-1, -2, 3}, 0},
  };
  for (auto const& each : cases) {
    for (BOOL_TYPE const type : {UNION, INTERSECTION, SUBTRACTION}) {
      SCOPED_TRACE(testing::Message() << "height " << each.height << ", type " << type);
      FACE* wall = nullptr;
      ASSERT_TRUE(api_make_planar_disk({0, 0, each.height}, each.outside, 0, wall, true).ok());
      owned_body half(make_sheet_body(wall)), block = shape_from("block 0 0 0 10 10 10");
      outcome const result = api_boolean(half.get(), block.get(), type);
      // The union would have no end, so it must be refused at every height, even where the plane
      // misses the block.
      EXPECT_EQ(result.ok(), type != UNION) << result.message();
      if (!result.ok()) continue;
      std::ignore = half.release();
      // Subtraction leaves the rest of the block: at height 3 the two results are 300 and 700.
      expect_solid(block, type == INTERSECTION ? each.common_volume : 1000 - each.common_volume);
    }
  }
}

TEST(Boolean, MakesSolidsThatTouchThemselves) {
  constexpr char const* cube = "block 0 0 0 10 10 10";
  // In these pairs the bodies touch along a line or at a point, where more than two faces can meet
  // at an edge of the result. The calls below also check validity and volumes, so it is enough to
  // ask that none was refused.
  std::pair<char const*, char const*> const cases[] = {
      {cube, "block 10 0 -2 12 2 0"},     // along part of an edge
      {cube, "prism 4 10 10 5 7 7 7 3"},  // an edge in a face
      {cube, "cone 0 6 6 0 6 10 5 0"},    // an apex on an edge
      {cube, "torus 8 8 10 4 2"},         // a corner of a face on one of its own edges
      {"block 0 0 0 10 10 10; cylinder 4 0 -2 4 0 4 4; subtract", "block 4 4 4 12 6 12"},  // a vertex on an edge
      {"block 0 0 0 10 10 10; cylinder 2 10 10 8 10 10 10; subtract", "cylinder 2 10 2 2 12 2 4"},  // a knife edge
      {"block 0 0 0 10 10 10; cone 8 2 0 10 2 0 2 1; subtract", "cone 8 4 0 8 4 8 4 1"},  // a void at the surface
  };
  for (auto const& [first, second] : cases) EXPECT_TRUE(combine_every_way(first, second).complete()) << second;
}

TEST(Boolean, GivesAValidSolidOrAnErrorAlongAContact) {
  // The union has a face with a slit in it; the other two would have one with a part of no width.
  EXPECT_TRUE(
      combine_every_way("block 0 0 0 10 10 10; cylinder 4 6 8 4 6 10 4; subtract", "cylinder 0 8 10 4 8 10 4").united);
  // Nothing is asked of these results. Still, each operation must either give a valid body or
  // leave both bodies unchanged, which combined checks.
  combine_every_way("block 0 0 0 10 10 10; cylinder 2 4 8 2 4 10 2; subtract", "cylinder 0 0 6 0 0 12 4");
}

TEST(Boolean, ImprintsNothingAlongAContact) {
  // The two blocks share only the upright edge at (5, 5). The wall runs along the diagonal x = y,
  // through both blocks and that edge.
  owned_body const body = shape_from("block 0 0 0 5 5 10; block 5 5 0 10 10 10; unite");
  owned_body const wall(make_wall({{{-20, -20}}, {{30, 30}}}, -5, 15));
  // Imprinting must fail here, and the block must roll it back: the body is still valid, with 2 ·
  // 250 = 500.
  EXPECT_FALSE(bulletin_block([&] { imprint_on_both(slice_bodies(wall.get(), body.get())); }).ok());
  expect_solid(body, 500);
}

TEST(Boolean, CutsAcrossAContact) {
  std::pair<char const*, char const*> const cases[] = {
      {"block 0 0 0 10 10 10; block 10 10 0 20 20 10; unite", "block 5 5 3 15 15 7"},
      {"block 0 0 0 10 10 10; cylinder 6 6 4 6 6 10 4; subtract", "block -2 0 2 12 10 6"},
      {"cylinder 4 4 0 4 4 10 6; block 10 0 6 12 12 10; unite", "cylinder 4 4 10 10 4 10 4"},
      // The foot of the post touches the bore, and its rim leaves the drilled hole a millionth above that.
      {"cylinder -1.2 0 0 1.2 0 0 0.45; cylinder -1.24 0 0 1.24 0 0 0.33; subtract;"
       "cylinder 0.114 -1.6 0.35 0.114 1.6 0.35 0.08; subtract",
       "cylinder 0.026 -0.0966 0.33 0.026 -0.0966 1.134 0.192"},
  };
  for (auto const& [first, second] : cases) {
    // Both orders are tried because subtraction differs between them.
    EXPECT_TRUE(combine_every_way(first, second).complete() && combine_every_way(second, first).complete()) << first;
  }
}

// Makes random shapes as text for shape_from: a solid about the origin, then a turn, then a move.
// The seed is fixed, so a run repeats the same sequence, and an added or dropped draw changes
// every shape after it.
class shape_maker {
 public:
  // On a grid, faces coincide and touch all the time.
  explicit shape_maker(bool on_grid) : on_grid_(on_grid) {}

  std::string next() {
    std::ostringstream text;
    // With 17 digits a double survives the way through text unchanged, so a refused pair can be
    // repeated from its printed line.
    text.precision(17);
    double const a = between(2, 5), b = between(2, 5), c = between(2, 5);
    switch (random_() % 5) {
      case 0: text << "block " << -a << ' ' << -b << ' ' << -c << ' ' << a << ' ' << b << ' ' << c; break;
      case 1: text << "cylinder 0 0 " << -a << " 0 0 " << b << ' ' << c; break;
      // Half of the cones end in an apex and half are cut off at half the radius.
      case 2: text << "cone 0 0 " << -a << " 0 0 " << b << ' ' << c << ' ' << (random_() % 2 ? 0.0 : 0.5 * c); break;
      case 3: text << "sphere 0 0 0 " << a; break;
      // The large radius is at least 3 and the small one at most 2.5, so the ring never reaches
      // its own axis.
      default: text << "torus 0 0 0 " << a + 1 << ' ' << 0.5 * b;
    }
    if (on_grid_) {
      // A quarter turn about x keeps flat faces square to the axes, so that they can still
      // coincide.
      text << (random_() % 2 ? "; rotate 1 0 0 90" : "");
    } else {
      // The z part of the axis is at least 0.1, so the axis cannot vanish.
      text << "; rotate " << between(-1, 1) << ' ' << between(-1, 1) << ' ' << between(0.1, 1) << ' '
           << between(0, 360);
    }
    text << "; move " << between(-2, 2) << ' ' << between(-2, 2) << ' ' << between(-2, 2);
    return text.str();
  }

 private:
  double between(double low, double high) {
    // Scaling by 2 to the power -32 takes the generator's 32 bits to a number from 0 up to but not
    // including 1. Half way between 2 and 5 is 3.5, which becomes 4 on the grid.
    double const value = interpolate(std::ldexp(static_cast<double>(random_()), -32), low, high);
    return on_grid_ ? std::round(value) : value;
  }

  bool on_grid_;
  std::mt19937 random_{20240607};
};

// BOOLEAN_PAIRS=1000 runs the full sample.
double success_rate(bool on_grid) {
  char const* const wanted = std::getenv("BOOLEAN_PAIRS");
  int const pairs = wanted ? std::atoi(wanted) : 40;
  shape_maker shapes(on_grid);
  int succeeded = 0;
  for (int i = 0; i < pairs; ++i) {
    std::string const first = shapes.next();
    std::string const second = shapes.next();
    // The rate counts only refusals. A wrong volume or an invalid body fails the test through the
    // checks inside, even if the pair is complete.
    if (combine_every_way(first, second).complete()) {
      ++succeeded;
    } else {
      std::cout << "refused: " << first << "; " << second << '\n';
    }
  }
  return static_cast<double>(succeeded) / pairs;
}

// Of the usual 40 pairs none may be refused, since 39 / 40 is only 0.975.
TEST(Boolean, ConservesVolumeOfRandomPairs) { EXPECT_GE(success_rate(false), 0.99); }

// Coincident faces are harder, so four refusals among 40 pairs are let pass.
TEST(Boolean, ConservesVolumeOfAlignedPairs) { EXPECT_GE(success_rate(true), 0.9); }

TEST(Boolean, DrillsManyHolesAtOnce) {
  // The 32 by 32 holes stand 20 apart from 10 to 630, clear of each other and of the rim. Their
  // 1024 walls and the 6 faces of the plate make 1030, and each hole takes 25π from the area.
  owned_body const plate = shape_from("block 0 0 0 640 640 5; cylinder 10 10 -1 10 10 6 5; grid 32 32 20 20; subtract");
  EXPECT_EQ(faces_of(plate.get()).size(), 1030u);
  EXPECT_NEAR(body_volume(plate.get()), 5 * (640 * 640 - 1024 * 25 * QEL_PI), 1e-3);
}

}  // namespace

}  // namespace qel
