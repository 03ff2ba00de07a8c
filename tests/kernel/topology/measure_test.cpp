// Mass properties, containment, boxes and convexity.
#include <random>

#include "kernel/geometry/procedural_surfaces.hpp"
#include "kernel/model/bulletin_board.hpp"
#include "kernel/model/copy.hpp"
#include "kernel/model/named_attrib.hpp"
#include "kernel/model/search.hpp"
#include "kernel/topology/boxes.hpp"
#include "kernel/topology/edge_convexity.hpp"
#include "kernel/topology/entity_distance.hpp"
#include "kernel/topology/euler.hpp"
#include "kernel/topology/pcurves.hpp"
#include "kernel/topology/split_merge.hpp"
#include "kernel/topology/tolerant.hpp"
#include "tests/kernel/topology/fixtures.hpp"

namespace qel {

namespace {

using Measure = topology_test;
// Stands in closed formulas for volumes, areas and angles throughout these tests, so the expected
// values do not come from the kernel.
constexpr double pi = QEL_PI;
// An absolute bound where lengths are compared, and a relative one where a result is first divided
// by its expected value.
constexpr double exact = 1e-9;

// In the coordinates of the first.
TEST_F(Measure, TheGapBetweenPlacedBodies) {
  // Scaling makes the first block span 0 to 20 in x, while the turn and the shift put the second
  // between 40 and 50. The gap of 20 is 10 in the first body's own units, and the nearest points
  // have x = 20 / 2 and 40 / 2 there.
  owned_body const first = shape_from("block 0 0 0 10 10 10"), second = shape_from("block 0 0 0 10 10 10");
  ASSERT_TRUE(api_apply_transf(first.get(), scale_transf(2)).ok());
  ASSERT_TRUE(
      api_apply_transf(second.get(), rotate_transf(QEL_HALF_PI, {0, 0, 1}) * translate_transf({50, 0, 0})).ok());
  QELposition a, b;
  double gap = 0;
  ASSERT_TRUE(api_entity_entity_distance(first.get(), second.get(), a, b, gap).ok());
  EXPECT_NEAR(gap, 10, exact);
  EXPECT_NEAR(a.x(), 10, exact);
  EXPECT_NEAR(b.x(), 20, exact);
}

TEST_F(Measure, ShapesWithPolesAndNoSeamsWhereverTheyStand) {
  // The arc through (0, -4), (2, 0) and (0, 4) has radius 5 and centre (-3, 0), so half its sweep
  // has the sine 4 / 5. The segment between arc and axis has the area 25 / 2 * (sweep -
  // sin(sweep)) = 12.5 * sweep - 12.
  double const lemon_sweep = 2.0 * std::asin(0.8), lemon_section = 12.5 * lemon_sweep - 12.0;
  // A quarter of a ball of radius 3, for example, has the volume 36 pi / 4 = 9 pi. Its area is 36
  // pi / 4 for the round part plus two half discs of 4.5 pi, which makes 18 pi.
  struct {
    char const* shape;
    double volume, area;
    QELposition inside, outside;
  } const cases[] = {
      {"cone 0 0 0 0 0 4 3 0", 12 * pi, 24 * pi, {0, 0, 3.99}, {0, 0, 4.01}},
      {"cone 0 0 0 0 0 4 0 3", 12 * pi, 24 * pi, {0, 0, 0.01}, {0.01, 0, 0}},
      {"sphere 0 0 0 3", 36 * pi, 36 * pi, {0, 0, 0}, {0, 0, 3.001}},
      {"torus 0 0 0 10 2", 80 * pi * pi, 80 * pi * pi, {-10, 0, 0}, {0, 0, 0}},
      {"revolve 90 0 -3 via 3 0 0 3", 9 * pi, 18 * pi, {1, 1, 0}, {-1, 1, 0}},
      {"revolve 180 0 -3 via 3 0 0 3", 18 * pi, 27 * pi, {-1, 1, 0}, {1, -1, 0}},
      {"revolve 300 0 -3 via 3 0 0 3", 30 * pi, 39 * pi, {-1, -1, 0}, {2, -0.1, 0}},
      {"revolve 270 0 0 3 0 0 4", 9 * pi, 18 * pi + 12, {-1, 0, 1}, {1, -1, 1}},
      {"revolve 360 8 0 via 10 -2 12 0 via 10 2", 80 * pi * pi, 80 * pi * pi, {0, 10, 0}, {0, 7.9, 0}},
      {"revolve 200 10 -2 via 12 0 10 2 via 8 0",
       400 * pi * pi / 9,
       400 * pi * pi / 9 + 8 * pi,
       {-10, 0, 0},
       {0, -10, 0}},
      // A torus whose tube crosses its axis, and one that just touches it.
      {"revolve 360 0 -4 via 2 0 0 4",
       2 * pi * (128.0 / 3 - 3 * lemon_section),
       2 * pi * (40 - 15 * lemon_sweep),
       {0, 0, 3.9},
       {0, 0, 4.1}},
      {"revolve 90 0 0 5 0 5 5 via 2 4",
       125 * pi * (3 * pi - 4) / 24,
       25 * pi / 4 + 25 * pi + 25 * pi * (pi - 2) / 4,
       {3, 3, 1},
       {0.1, 0.1, 4}},
  };
  QELtransf const far_away = rotate_transf(0.7, {1, 2, 3}) * translate_transf({3000, -2000, 1000});
  for (auto const& each : cases) {
    SCOPED_TRACE(each.shape);
    // The far motion brings in large coordinates, in which lost digits would show. The reflection
    // swaps handedness, yet the volume must still come out positive.
    for (QELtransf const& motion : {QELtransf(), far_away, reflect_transf({1, 1, 1})}) {
      owned_body const body = shape_from(each.shape);
      transform_entity(body.get(), motion);
      EXPECT_TRUE(is_valid(body.get()));
      mass_properties const found = body_mass_properties(body.get());
      EXPECT_NEAR(found.volume / each.volume, 1.0, exact);
      EXPECT_NEAR(found.area / each.area, 1.0, exact);
      EXPECT_EQ(point_in_body(each.inside * motion, body.get()), point_inside);
      EXPECT_EQ(point_in_body(each.outside * motion, body.get()), point_outside);
      for (VERTEX const* vertex : vertices_of(body.get()))
        EXPECT_EQ(point_in_body(vertex->position(), body.get()), point_boundary);
    }
  }
}

// Circles round a pole, through one, through both, a hair's breadth from one, and across the seam.
TEST_F(Measure, CapsOfABallAtAnyTilt) {
  constexpr double radius = 5;
  std::mt19937 random(1);
  std::normal_distribution<double> coordinate;
  for (double const opening : {0.3, 1.0, pi / 2, 2.5}) {
    // The tilt is the angle between the circle's axis and the z axis. A tilt equal to the opening
    // therefore takes the circle through the upper pole, and pi - opening takes it through the
    // lower one. With both at pi / 2 it meets both poles, and opening + 1e-5 misses the upper one
    // by about 5e-5 on this radius.
    for (double const tilt : {0.0, 0.2, opening, opening + 1e-5, opening - 1e-3, pi / 2, pi - opening, 3.0}) {
      SCOPED_TRACE(testing::Message() << "opening " << opening << ", tilt " << tilt);
      owned_body const ball(make_sphere({}, radius));
      QELunit_vector const axis(-std::sin(tilt), 0, std::cos(tilt));
      // The distance of the circle's plane from the centre, along the axis. The cap beyond it has
      // the area 2 pi r (r - level): an opening of pi / 2 gives level 0 and half of the ball.
      double const level = radius * std::cos(opening);
      COEDGE const* rim = scribe_circle(ball.get(), QELposition(level * axis), axis, radius * std::sin(opening));
      EXPECT_TRUE(is_valid(ball.get()));
      EXPECT_NEAR(face_area(rim->face()) / (2 * pi * radius * (radius - level)), 1.0, exact);
      // Scribing the circle only divides the surface, so the body must keep the volume of a whole
      // ball.
      EXPECT_NEAR(body_volume(ball.get()) / (4 * pi * radius * radius * radius / 3), 1.0, exact);

      // Both poles are tried in each case, and random directions fill the list up to 30. The
      // generator is not restarted between cases, so each case gets other directions.
      std::vector<QELunit_vector> directions{{0, 0, 1}, {0, 0, -1}, {-1, 0, 0}};
      while (directions.size() < 30) directions.push_back({coordinate(random), coordinate(random), coordinate(random)});
      for (QELunit_vector const& direction : directions) {
        QELposition const point(radius * direction);
        // The signed distance of the point from the circle's plane, positive on the side of the
        // cap. Its sign alone tells which answer is right.
        double const above = radius * dot(direction, axis) - level;
        EXPECT_EQ(point_in_face(point, rim->face()), std::fabs(above) < 1e-9 ? point_boundary_face
                                                     : above > 0             ? point_inside_face
                                                                             : point_outside_face);
        // Only points of the cap are asked for, since a box may well hold points that its face
        // does not.
        EXPECT_TRUE(above < 0 || get_face_box(rim->face()) >> point);
      }
    }
  }
}

// In turn: a block without height, a negative radius, a cone with no radius at either end, an
// outline that runs clockwise, a profile whose arc crosses the axis to -1, and a hull of four
// points in one plane.
TEST_F(Measure, ImpossibleShapesAreRefused) {
  for (char const* shape : {"block 0 0 0 1 1 0", "sphere 0 0 0 -1", "cone 0 0 0 0 0 1 0 0", "prism 0 1 0 0 0 1 1 0",
                            "revolve 90 1 0 5 0 5 4 1 4 via -1 2", "hull 0 0 0 1 0 0 0 1 0 1 1 0"}) {
    EXPECT_THROW(shape_from(shape), orvo_exception) << shape;
  }
}

TEST_F(Measure, HalfARingHasATightBox) {
  owned_body const ring = shape_from("revolve 360 8 0 via 10 -2 12 0 via 10 2");
  for (LOOP const* loop : loops_of(ring.get())) EXPECT_EQ(get_loop_type(loop), loop_u_separation);
  // The ring is parted at z = 0, and this is its upper half. Its top at z = 2 lies on no edge, so
  // a box made from the edges alone would be flat, and one of the whole torus would reach down to
  // -2.
  QELbox const box = get_face_box(face_at(ring.get(), {10, 0, 2}));
  EXPECT_EQ(box.low(), QELposition(-12, -12, 0));
  EXPECT_EQ(box.high(), QELposition(12, 12, 2));
}

TEST_F(Measure, TheCornerOfABallHasATightBoxHoweverItLies) {
  std::mt19937 random(3);
  std::normal_distribution<double> coordinate;
  for (int i = 0; i < 20; ++i) {
    owned_body const body = shape_from("sphere 0 0 0 5; block 0 0 0 9 9 9; intersect");
    // The first turn has angle 0, so the untouched position is covered as well.
    QELtransf const turn = rotate_transf(3.0 * i, {coordinate(random), coordinate(random), coordinate(random)});
    transform_entity(body.get(), turn);
    EXPECT_TRUE(is_valid(body.get()));
    // The furthest point in a direction has its positive components, or else is the end of the nearest edge.
    auto const reach = [&](QELunit_vector const& towards) {
      // Takes the direction back to where the piece still lies in the positive octant, so that the
      // signs of its components can be used.
      QELvector const to = towards * turn.inverse();
      QELvector const positive(std::max(to.x(), 0.0), std::max(to.y(), 0.0), std::max(to.z(), 0.0));
      // For (0.48, 0.64, -0.6) the positive part has length 0.8, which gives 4, reached at (3, 4,
      // 0). For (-0.6, -0.64, -0.48) nothing is positive, and the largest component gives -2.4,
      // reached at the corner (0, 0, 5).
      return 5 * (positive.len() > 0 ? positive.len() : std::max({to.x(), to.y(), to.z()}));
    };
    // The point lies on the ball because 4 + 9 + 12 = 25, and clear of the three flat faces, so it
    // picks out the round one.
    QELbox const box = get_face_box(face_at(body.get(), QELposition(2, 3, std::sqrt(12)) * turn));
    EXPECT_EQ(box.high(), QELposition(reach({1, 0, 0}), reach({0, 1, 0}), reach({0, 0, 1})));
    // The lowest value along an axis is the negated reach in the opposite direction.
    EXPECT_EQ(box.low(), QELposition(-reach({-1, 0, 0}), -reach({0, -1, 0}), -reach({0, 0, -1})));
  }
}

// A wall that is a procedural surface, periodic and without a seam, with either of its parameters running round.
TEST_F(Measure, ProceduralWall) {
  ellipse const circle({}, {0, 0, 1}, {3, 0, 0});
  straight const upright({}, {0, 0, 1});
  // Swapping the two curves swaps u and v, and with them the direction of the surface's normal.
  // Each version also runs past the cylinder at one end only: from -1 to 8, or from 0 to 9.
  for (bool const round_in_u : {true, false}) {
    owned_body const body = shape_from("cylinder 0 0 0 0 0 8 3");
    FACE* wall = face_at(body.get(), {3, 0, 4});
    wall->set_geometry(make_surface(spline(round_in_u ? new sum_spl_sur(circle, {-pi, pi}, upright, {-1, 8})
                                                      : new sum_spl_sur(upright, {0, 9}, circle, {-pi, pi}))));
    // With the circle in u the normal points outwards, which is right for the wall. With the line
    // in u it points inwards, and the face has to be reversed.
    wall->set_sense(!round_in_u);
    // Comes after the new geometry is set, because the pcurves are to lie in the parameters of
    // that surface.
    sg_add_pcurves_to_entity(wall);
    EXPECT_TRUE(is_valid(body.get()));
    EXPECT_NEAR(body_volume(body.get()) / (72 * pi), 1.0, exact);
    EXPECT_NEAR(face_area(wall) / (48 * pi), 1.0, exact);
    // This point and the next lie close to x = -3, where the circle's range from -pi to pi closes
    // on itself.
    EXPECT_EQ(point_in_body({-2.99, 0, 4}, body.get()), point_inside);
    EXPECT_EQ(point_in_body({-3.01, 0, 4}, body.get()), point_outside);
    // The second version's surface reaches up to 9, so there the point is on the surface and only
    // the face's boundary leaves it out.
    EXPECT_EQ(point_in_face({-3, 0, 8.5}, wall), point_outside_face);
    EXPECT_EQ(bl_edge_mid_convex(sharp_edge_at(body.get(), {3, 0, 8})), bl_ed_convex);
  }
}

// Gives the face a ruled surface, turned to face the way that it did.
void rule_face(FACE* face, QELposition const& point, curve const& first, curve const& second) {
  spline const ruled(new ruled_spl_sur(first, second));
  // Must come before the geometry is replaced, since the face's old normal is read here. The point
  // has to lie on both the old surface and the new one for the two normals to be compared.
  face->set_sense(dot(ruled.point_normal(point), sg_get_face_normal(face, point)) < 0.0);
  face->set_geometry(make_surface(ruled));
  sg_add_pcurves_to_entity(face);
}

TEST_F(Measure, ProceduralFacesWithAPoleOrTangentNeighbours) {
  auto const arc = [](QELposition const& centre, double radius, QELinterval const& range) {
    return ellipse(centre, {0, 0, 1}, {radius, 0, 0}).subset(range);
  };
  owned_body const spike = shape_from("revolve 270 0 0 3 0 0 4");
  QELposition const on_spike(-1.5, 0, 2);
  // The upper arc has almost no radius but keeps the full range of angles, so the rulings close in
  // on the tip at (0, 0, 4). The sample point is halfway up, where the radius is 1.5. The volume
  // is three quarters of the full cone's 12 pi.
  rule_face(face_at(spike.get(), on_spike), on_spike, *arc({}, 3, {0, 1.5 * pi}),
            *arc({0, 0, 4}, 1e-12, {0, 1.5 * pi}));
  EXPECT_TRUE(is_valid(spike.get()));
  EXPECT_NEAR(body_volume(spike.get()) / (9 * pi), 1.0, exact);

  owned_body const stadium = shape_from("prism 0 8 0 -5 10 -5 via 15 0 10 5 0 5 via -5 0");
  FACE* end = face_at(stadium.get(), {15, 0, 4});
  // The end needs angles only between -pi / 2 and pi / 2, about 1.57, so arcs from -2 to 2 carry
  // the surface beyond both edges where the flat sides touch it.
  rule_face(end, {15, 0, 4}, *arc({10, 0, 0}, 5, {-2, 2}), *arc({10, 0, 8}, 5, {-2, 2}));
  trim_face(end);
  EXPECT_TRUE(is_valid(stadium.get()));
  EXPECT_NEAR(body_volume(stadium.get()) / (800 + 200 * pi), 1.0, exact);
}

// The roof is an arch, and the straight edges at its ends are chords of it. What lies between counts as closed.
TEST_F(Measure, TolerantLinesAcrossACylinder) {
  constexpr double radius = 1250;
  // The cylinder's axis runs along x, low enough that the roof still passes through z = 10 at y =
  // 0 and y = 10. Between those it rises by 1250 * (1 - cos(0.004)), about 0.01, above the chords.
  double const half_angle = std::asin(5 / radius);
  owned_body const body = shape_from(cube);
  FACE* const roof = face_at(body.get(), {5, 5, 10});
  QELposition const middle(5, 5, 10 - radius * std::cos(half_angle));
  roof->set_geometry(make_surface(cone(ellipse(middle, {1, 0, 0}, {0, 0, radius}), 0, 1)));
  check_edge_error(ENTITY_LIST(edges_of(body.get())), QELresabs);
  EXPECT_TRUE(is_valid(body.get()));
  // The area between the arc and its chord, about 0.067. Multiplied by the length of 10 it is what
  // the arch adds to the cube's 1000.
  double const arch = radius * radius * (half_angle - 0.5 * std::sin(2 * half_angle));
  EXPECT_NEAR(body_volume(body.get()) / (10 * (100 + arch)), 1.0, exact);
}

TEST_F(Measure, AnEdgeSplitsWhereItsConvexityChanges) {
  owned_body const body = shape_from(cube);
  EDGE* edge = sharp_edge_at(body.get(), {5, 0, 10});
  // At each x the ruling goes from (x, 0, 10) to (x, 3 - x, 15). It leans in over the block for x
  // < 3, stands in line with the front face at 3 and leans out beyond it, so the edge turns from
  // convex to concave there.
  face_at(body.get(), {5, 5, 10})
      ->set_geometry(
          make_surface(spline(new ruled_spl_sur(*straight({0, 0, 10}, {1, 0, 0}).subset({0, 10}),
                                                *straight({0, 3, 15}, {1, -1, 0}, std::sqrt(2)).subset({0, 10})))));
  ENTITY_LIST pieces;
  sg_split_edge_at_convexity(edge, pieces);
  ASSERT_EQ(pieces.count(), 2);
  EXPECT_EQ(edge->end_pos(), QELposition(3, 0, 10));
  EXPECT_EQ(bl_edge_mid_convex(edge), bl_ed_convex);
  EXPECT_EQ(bl_edge_mid_convex(pieces.array<EDGE>()[1]), bl_ed_concave);
}

TEST_F(Measure, PlateOfAThousandHoles) {
  owned_body const plate = shape_from("block 0 0 0 320 320 5");
  // The probe at (1, 1) is about 5.7 away from the first hole's centre, so it meets the face and
  // not a hole of radius 3.
  FACE* top = face_at(plate.get(), {1, 1, 5});
  punch(plate.get(), face_at(plate.get(), {1, 1, 0}), top, "cylinder 5 5 0 5 5 5 3; grid 32 32 10 10");
  EXPECT_TRUE(is_valid(plate.get()));
  EXPECT_NEAR(body_volume(plate.get()) / (5 * 1024 * (100 - 9 * pi)), 1.0, exact);
  EXPECT_EQ(get_loop_type(top->loop()), loop_hole);
  // Built once and used for all 64 queries below.
  solid_classifier const classifier(faces_of(plate.get()));
  for (int i = 0; i < 32; ++i) {
    // y = 155 runs through the centres of a row of holes. The next query is 4 away from a centre
    // and so in the material, and the last one is exactly 3 away in the top row, on a rim.
    EXPECT_EQ(classifier.classify({5.0 + 10 * i, 155, 2}), point_outside);
    EXPECT_EQ(classifier.classify({1.0 + 10 * i, 155, 2}), point_inside);
    EXPECT_EQ(point_in_face({8.0 + 10 * i, 315, 5}, top), point_boundary_face);
  }
}

TEST_F(Measure, ConvexityOfSharpSmoothAndCuspEdges) {
  // Both arcs have radius 5, about (15, 5) and (15, 15). The wall thus goes over smoothly from
  // flat to convex at (20, 5), from convex to concave at (15, 10), and from concave to flat at
  // (10, 15).
  char const* const rounded_step = "prism 0 1 0 0 20 0 20 5 via 19 8 15 10 via 12 11 10 15 10 20 0 20";
  // The arc about (0, 5) leaves the origin along the x axis, just as the straight side does, so
  // the material thins to nothing there.
  char const* const blade = "prism 0 1 0 0 5 0 5 5 via 4 2";
  // The same arc, but now the material lies round the gap between the arc and the line y = 0, and
  // the gap is what thins to nothing.
  char const* const crack = "prism 0 1 0 0 via 3 1 5 5 -9 5 -9 -9 9 -9 9 0";
  struct {
    char const* shape;
    QELposition on_edge;
    bl_ed_convexity kind;
  } const cases[] = {
      {cube, {5, 0, 0}, bl_ed_convex},
      {"prism 0 1 0 0 2 0 2 1 1 1 1 2 0 2", {1, 1, 0.5}, bl_ed_concave},
      {rounded_step, {20, 5, 0.5}, bl_ed_convex_smooth},
      {rounded_step, {15, 10, 0.5}, bl_ed_smooth},
      {rounded_step, {10, 15, 0.5}, bl_ed_concave_smooth},
      {blade, {0, 0, 0.5}, bl_ed_convex_cusp},
      {crack, {0, 0, 0.5}, bl_ed_concave_cusp},
  };
  for (auto const& each : cases) {
    owned_body const body = shape_from(each.shape);
    EXPECT_TRUE(is_valid(body.get())) << each.shape;
    // The given points lie at mid-height of the prisms, or midway along the cube's edge, so no
    // second edge meets them and ties for the smallest distance.
    EDGE const* edge = std::ranges::min(edges_of(body.get()), {}, [&](EDGE const* candidate) {
      return closest_point_on_edge(candidate, each.on_edge).distance;
    });
    EXPECT_EQ(bl_edge_mid_convex(edge), each.kind) << each.shape;
  }
}

TEST_F(Measure, SearchesOfManyLumpsFollowChangesAndRollBack) {
  constexpr int rows = 20;
  owned_body const body(new BODY);
  auto const add_cube = [&](double x, double y) {
    BODY* const cube = make_block({x, y, 0}, {x + 1, y + 1, 1});
    LUMP* const lump = cube->lump();
    // The lump is unhooked before its first body is lost, so that body no longer refers to it when
    // it goes.
    cube->set_lump(nullptr);
    cube->lose();
    for (FACE const* face : faces_of(lump)) get_face_box(face);
    add_lump(body.get(), lump);
  };
  for (int i = 0; i < rows * rows; ++i) {
    int const row = i / rows;
    add_cube(2.0 * (i % rows), 2.0 * row);
  }

  std::mt19937 random(7);
  // Lives through all the rounds below, so whatever it remembers from one search has to hold up
  // after each change and each rollback.
  repeated_face_search const marked_faces;
  auto const is_marked = [](FACE const* face) { return face->attrib() != nullptr; };
  // Walks over every face as the plain reference. Comparing the lists whole makes the order count
  // as well as the members.
  auto const expect_as_a_walk_finds = [&] {
    double const x = random() % 40, y = random() % 40;
    QELbox const region({x, y, 0}, {x + 5, y + 5, 1});
    std::vector<FACE*> near = faces_of(body.get());
    std::erase_if(near, [&](FACE const* face) { return !get_face_box(face).overlaps(region, 0.0); });
    ASSERT_EQ(faces_near(body.get(), region, 0.0), near);
    std::erase_if(near, std::not_fn(is_marked));
    ASSERT_EQ(marked_faces.all_near(body.get(), region, is_marked), near);
  };
  // A failed ASSERT inside the lambda leaves only the lambda, so the loop itself has to look for
  // failures.
  for (int i = 0; i < 600 && !HasFailure(); ++i) {
    bulletin_board board;
    LUMP* before = body->lump();
    // Takes at most 398 steps. No round removes a lump for good and there are 400 to begin with,
    // so the next lump exists.
    for (int steps = random() % (rows * rows - 1); steps > 0; --steps) before = before->next();
    LUMP* const lump = before->next();
    SHELL* const shell = lump->shell();
    switch (random() % 4) {
      case 0: add_generic_named_attribute(shell->face(), "mark"); break;
      case 1: add_cube(random() % 40, random() % 40); break;
      case 2: {
        // Taking a face out and putting it back leaves the same set of faces, but their order may
        // change.
        FACE* const second = shell->face()->next();
        extract_face(second);
        add_face(shell, second);
        break;
      }
      // Moves the lump within the list. It must be bypassed first, while its own link still leads
      // to the lump that followed it.
      default: before->set_next(lump->next()), add_lump(body.get(), lump); break;
    }
    expect_as_a_walk_finds();
    random() % 3 == 0 ? board.roll_back() : board.keep();
    expect_as_a_walk_finds();
  }
}

TEST_F(Measure, ALongPolygonReachesAsFarAsItsCornersInAnyDirection) {
  profile outline;
  constexpr int corners = 200;
  for (int i = 0; i < corners; ++i) {
    // The corners stand at uneven distances, 60, 51, 52, 60, 54 and so on, so only some of them
    // can be the furthest out in a given direction.
    double const radius = i % 3 == 0 ? 60 : 50 + i % 7;
    outline.push_back({{radius * std::cos(2 * pi * i / corners), 30 + radius * std::sin(2 * pi * i / corners)}});
  }
  owned_body const wheel(make_prism(outline, 0, 5));
  for (double const angle : {0.3, 1.2, 2.0, 3.0}) {
    QELtransf const turn = rotate_transf(angle, {1, 2, 3});
    FACE const* const top = face_at(wheel.get(), {0, 30, 5});
    QELbox expected;
    // The face is flat with straight sides, so its extremes in any direction are at its corners.
    for (VERTEX const* vertex : vertices_of(top)) expected |= vertex->position() * turn;
    QELbox const found = get_turned_box(top, turn);
    EXPECT_EQ(found.low(), expected.low());
    EXPECT_EQ(found.high(), expected.high());
  }
}

TEST_F(Measure, SearchesOfALongBoundaryLeaveOutWhatIsFarAway) {
  profile outline;
  constexpr int corners = 200;
  for (int i = 0; i < corners; ++i) {
    outline.push_back({{50 * std::cos(2 * pi * i / corners), 50 * std::sin(2 * pi * i / corners)}});
  }
  owned_body const disc(make_prism(outline, 0, 5));
  FACE* const top = face_at(disc.get(), {0, 0, 5});
  QELbox const region({49, -5, 0}, {51, 5, 5});
  auto const near = [&](QELbox const& box) { return box && region; };
  auto const expect_all_near = [&] {
    get_face_box(top);
    std::vector<COEDGE*> found = coedges_near(top, near), all = coedges_of(top);
    // Without this, a search that simply returned every coedge would pass.
    EXPECT_LT(found.size(), all.size() / 2);
    // The search may return a few too many, so both lists go through the exact test. A near coedge
    // that it missed still makes them differ.
    for (std::vector<COEDGE*>* const each : {&found, &all})
      std::erase_if(*each, [&](COEDGE const* coedge) { return !near(get_edge_box(coedge->edge())); });
    EXPECT_EQ(found, all);
  };
  expect_all_near();
  EDGE* const parted = first_edge_where(top, [&](EDGE const* edge) { return near(get_edge_box(edge)); });
  sg_split_edge_at_param(parted, new VERTEX(new APOINT(parted->mid_pos())), parted->param_range().mid_pt());
  expect_all_near();
  // One radian is about 31.8 of the 200 corners, so the polygon does not fall onto itself and
  // other edges come near the region, which stays in place.
  transform_entity(disc.get(), rotate_transf(1.0, {0, 0, 1}));
  expect_all_near();
}

TEST_F(Measure, SearchesOfALargeBodyFollowChangesAndRollBack) {
  owned_body const plate = shape_from("block 0 0 0 100 100 5");
  FACE* const top = face_at(plate.get(), {1, 1, 5});
  punch(plate.get(), face_at(plate.get(), {1, 1, 0}), top, "cylinder 5 5 0 5 5 5 2\ngrid 10 10 10 10");
  QELbox const region({0, 0, 0}, {30, 30, 5});
  // Checks three searches against plain walks: faces by box, faces with attributes, and the top's
  // coedges.
  auto const expect_as_a_walk_finds = [&] {
    std::vector<FACE*> near = faces_of(plate.get()), marked = near;
    std::vector<FACE*> const found = faces_near(plate.get(), region, 0.0);
    std::erase_if(near, [&](FACE const* face) { return !(get_face_box(face) && region); });
    EXPECT_EQ(found, near);
    std::erase_if(marked, [](FACE const* face) { return !face->attrib(); });
    EXPECT_EQ(faces_with_attribs(plate.get()), marked);
    std::vector<COEDGE*> rims = coedges_of(top);
    // The box of the whole loop decides here. All four outer edges count as near, even the two at
    // 100, because their loop's box covers the region.
    std::erase_if(rims, [&](COEDGE const* coedge) { return !(get_loop_box(coedge->loop()) && region); });
    EXPECT_EQ(coedges_near(top, [&](QELbox const& box) { return box && region; }), rims);
  };
  expect_as_a_walk_finds();

  std::vector<FACE*> const near = faces_near(plate.get(), region, 0.0);
  for (FACE* face : near) {
    if (SUR_is_plane(face->geometry()->equation())) continue;
    // Each board takes back one round's mark, removal and shift, so the next face starts from the
    // plate as it was and the pointers in the list stay good.
    bulletin_board board;
    add_generic_named_attribute(face, "mark");
    expect_as_a_walk_finds();
    extract_face(face);
    expect_as_a_walk_finds();
    // Brings holes from beyond x = 30 into the region, so boxes found before the move no longer
    // give the right answer.
    transform_entity(plate.get(), translate_transf({-20, 0, 0}));
    expect_as_a_walk_finds();
    board.roll_back();
    expect_as_a_walk_finds();
  }
}

}  // namespace

}  // namespace qel
