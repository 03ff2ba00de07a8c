/*
 * Builds closed outlines of curves, turns each into a patch, and checks that the patch meets its
 * sides and stays smooth between them. The outlines come from helpers that lay sides end to end on
 * a sphere, round a block's corner or along straight lines. Each outline goes through patch_on,
 * which hands the sides to the patch by index; make_sur then builds the surface or refuses. The
 * order of the sides matters throughout, since each must start where the one before it ends.
 */
#include "kernel/base/maths.hpp"
#include "kernel/blend_surfaces/vbl_surf.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "surface_checks.hpp"

namespace qel {

namespace {

// The side runs from t0 to t1 on its path, and t1 may be the smaller. A side that is a point takes
// its place from the sides next to it.
struct test_side {
  std::shared_ptr<curve const> path;  // Null for a point.
  double t0 = 0.0;
  double t1 = 1.0;
  std::shared_ptr<surface const> neighbour;  // With the outward normal; null for position only.
};
using outline = std::vector<test_side>;

// The normal is the cross product of the two radii, so the parameter grows from 0 at from to the
// angle between them at to. The ends must not be in line with the centre, where that product
// vanishes. The neighbour is copied as its own type, hence the template.
template <class Surface>
test_side arc(QELposition const& centre, QELposition const& from, QELposition const& to, Surface const& neighbour) {
  return {std::make_shared<ellipse>(centre, cross(from - centre, to - centre), from - centre), 0.0,
          angle_between(from - centre, to - centre), std::make_shared<Surface>(neighbour)};
}

// The straight starts at to and points back, so the side is followed with a falling parameter,
// from the full distance down to 0.
test_side line(QELposition const& from, QELposition const& to) {
  return {std::make_shared<straight>(to, from - to), distance(from, to), 0.0, nullptr};
}

// A quarter of the ellipse that has these two radii.
test_side quadrant(QELposition const& centre, QELvector const& from, QELvector const& to, plane const& neighbour) {
  return {std::make_shared<ellipse>(centre, cross(from, to), from, to.len() / from.len()), 0.0, QEL_HALF_PI,
          std::make_shared<plane>(neighbour)};
}

outline on_sphere(int sides, double colatitude) {
  auto const corner = [&](int i) {
    // The second corner is moved by 0.2 so that the sides are uneven. The remainder treats the
    // corner after the last as the first again. The arcs are centred on the origin, so they are
    // great circles and not circles of latitude.
    double const longitude = QEL_TWO_PI * i / sides + (i % sides == 1 ? 0.2 : 0.0);
    return QELposition(2 * std::sin(colatitude) * std::cos(longitude), 2 * std::sin(colatitude) * std::sin(longitude),
                       2 * std::cos(colatitude));
  };
  outline found;
  for (int i = 0; i < sides; ++i) found.push_back(arc({}, corner(i), corner(i + 1), sphere({}, 2)));
  return found;
}

// The corner of a block that fills the negative octant, with the edges along the axes rounded and set back. An edge
// without a radius is left sharp.
outline block_corner(std::array<double, 3> const& radii, double setback) {
  QELvector const axes[] = {{0, 1, 0}, {1, 0, 0}, {0, 0, 1}};
  outline found;
  for (int i = 0; i < 3; ++i) {
    QELvector const &along = axes[i], &next = axes[(i + 1) % 3], &last = axes[(i + 2) % 3];
    double const r = radii[i];
    QELposition const centre(-setback * along - r * (next + last));
    if (r > 0.0) {
      found.push_back(arc(centre, centre + r * last, centre + r * next, cone(centre, along, r * next, 1, 0, 1)));
    } else {
      found.push_back({});
    }
    found.push_back(quadrant(QELposition(-setback * (along + last)), (setback - r) * last,
                             (setback - radii[(i + 2) % 3]) * along, plane({}, next)));
  }
  // The loop adds an arc and a quadrant for each edge, but round the outline the third edge
  // follows the first. Swapping the last two pairs puts the sides end to end.
  std::rotate(found.begin() + 2, found.begin() + 4, found.end());
  return found;
}

use_handle<VBL_SURF> patch_on(outline const& sides, double fullness = 1.0) {
  int const n = static_cast<int>(sides.size());
  auto const patch = make_handle<VBL_SURF>(n);
  for (int i = 0; i < n; ++i) {
    test_side const &side = sides[i], &before = sides[(i + n - 1) % n], &after = sides[(i + 1) % n];
    if (!side.path) {
      // A point is placed where the next side starts. This needs a path after it and a neighbour
      // on both sides, as the quadrants of block_corner provide.
      QELposition const point = after.path->eval_position(after.t0);
      patch->set_geometry(i, point, before.neighbour->point_normal(point), after.neighbour->point_normal(point), {});
    } else if (side.neighbour) {
      patch->set_geometry(i, *side.path, side.t0, side.t1, *side.neighbour, {.fullness = fullness});
    } else {
      patch->set_geometry(i, *side.path, side.t0, side.t1, fullness);
    }
  }
  return patch;
}

void expect_meets_sides(outline const& sides, double fullness = 1.0) {
  use_handle<VBL_SURF> const patch = patch_on(sides, fullness);
  ASSERT_TRUE(patch->make_sur());
  spline const shape(patch);
  for (int i = 0; i < patch->n(); ++i) {
    if (!sides[i].path) continue;
    // The values close to 0 and 1 test the patch right beside its corners, where two sides meet.
    for (double const s : {0.0, 1e-7, 1e-3, 0.13, 0.5, 0.77, 0.999, 1.0}) {
      SCOPED_TRACE(testing::Message() << "side " << i << " at " << s);
      QELpar_pos const uv = interpolate(s, patch->corner(i), patch->corner(i + 1));
      QELposition const point = sides[i].path->eval_position(interpolate(s, sides[i].t0, sides[i].t1));
      EXPECT_LT(distance(shape.eval_position(uv), point), 0.1 * QELresabs);
      if (s < 0.1 || s > 0.9) {
        // Near the ends of a side, an outline that has a point among its sides is checked for
        // position only.
        if (std::ranges::any_of(sides, [](test_side const& side) { return !side.path; })) continue;
      }
      EXPECT_TRUE(shape.test_point_tol(point));
      if (sides[i].neighbour) {
        EXPECT_LT((shape.eval_normal(uv) - sides[i].neighbour->point_normal(point)).len(), 1e-6);
      }
    }
  }
}

TEST(VertexPatch, SpansThreeToEightSidesOfASphere) {
  for (int sides = 3; sides <= 8; ++sides) {
    SCOPED_TRACE(sides);
    outline const ring = on_sphere(sides, 0.95);
    expect_meets_sides(ring);
    spline const shape(patch_on(ring));
    // With many sides it is a little flatter than the sphere.
    for (double const u : {-0.7, 0.0, 0.6}) EXPECT_NEAR(shape.eval_position({u, 0.3}).from_origin().len(), 1.91, 0.1);
    expect_well_behaved(shape, {{0, 0}, {0.9, 0.2}, {-0.5, -0.7}, {1.02, 0.1}});
  }
}

// The ribbons along the sides would ripple it, by twice as much.
TEST(VertexPatch, IsSmoothBetweenLongAndShortSides) {
  constexpr double colatitude = 0.5, shortest = 0.3;
  for (int const arms : {4, 5}) {
    SCOPED_TRACE(arms);
    // Even and odd corners pair up, with 0.3 of longitude between them. With four arms the long
    // sides span 1.57 - 0.3 = 1.27.
    auto const corner = [&](int i) {
      int const arm = i / 2;
      double const longitude = QEL_TWO_PI * arm / arms + (i % 2) * shortest;
      return QELposition() + 2.0 * QELvector(std::sin(colatitude) * std::cos(longitude),
                                             std::sin(colatitude) * std::sin(longitude), std::cos(colatitude));
    };
    outline ring;
    for (int i = 0; i < 2 * arms; ++i) ring.push_back(arc({}, corner(i), corner((i + 1) % (2 * arms)), sphere({}, 2)));
    spline const shape(patch_on(ring));
    double steepest = 0.0;
    for (int i = 0; i < 100; ++i) {
      // The samples wind outwards in a spiral, from the middle to a reach of 0.98.
      double const angle = 0.7 * i, reach = 0.0099 * i;
      QELpar_pos const uv(reach * std::cos(angle), reach * std::sin(angle));
      // On a sphere about the origin the normal points along the position, so this angle measures
      // how far the patch tilts from it.
      steepest = std::max(steepest, angle_between(shape.eval_normal(uv), shape.eval_position(uv).from_origin()));
    }
    EXPECT_LT(steepest, 0.15);
  }
}

TEST(VertexPatch, SpansSetBackCornersWithoutFolding) {
  // The cases include quadrants only 0.05 long (2.05 against 2), unequal radii, a sharp edge of
  // radius 0, and one corner a hundred times larger.
  struct {
    std::array<double, 3> radii;
    double setback;
  } const corners[] = {{{2, 2, 2}, 4},     {{2, 2, 2}, 2.05}, {{1, 1, 1}, 12},       {{2, 3, 4}, 5},
                       {{0.3, 3, 4}, 4.2}, {{2, 2, 0}, 4},    {{200, 200, 300}, 500}};
  for (auto const& [radii, setback] : corners) {
    for (double const fullness : {0.0, 1.0, 2.0}) {
      SCOPED_TRACE(testing::Message() << radii[0] << " " << radii[1] << " " << radii[2] << " back " << setback
                                      << " fullness " << fullness);
      expect_meets_sides(block_corner(radii, setback), fullness);
    }
  }
}

TEST(VertexPatch, BulgesWithItsFullnessAndStaysInsideTheCorner) {
  double lower = -d3_large_value;
  for (double const fullness : {0.0, 1.0, 2.0}) {
    double const height = spline(patch_on(block_corner({2, 2, 2}, 4), fullness)).eval_position({}).z();
    // The exchange stores this height and returns the one before, so each step of fullness must
    // raise the middle by more than 0.05. The large negative start lets the first pass.
    EXPECT_GT(height, std::exchange(lower, height) + 0.05);
    // The block lies below z = 0, so a middle at or above that would stick out of the corner.
    EXPECT_LT(height, 0.0);
  }
}

TEST(VertexPatch, MeetsSidesInPositionOnlyAndRefusesGaps) {
  QELposition const a(0, 0, 0), b(4, 0, 1), c(3, 3, 0), d(0, 2, 1);
  expect_meets_sides({line(a, b), line(b, c), line(c, d), line(d, a)});
  // The third line starts at d although the second ended at c. The next outline does close, but
  // has only two sides.
  EXPECT_FALSE(patch_on({line(a, b), line(b, c), line(d, a)})->make_sur());
  EXPECT_FALSE(patch_on({line(a, b), line(b, a)})->make_sur());
  EXPECT_THROW(spline(make_handle<VBL_SURF>(4)).eval_position({}), orvo_exception);
}

}  // namespace

}  // namespace qel
