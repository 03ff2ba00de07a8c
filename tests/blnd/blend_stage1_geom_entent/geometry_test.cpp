/*
 * Checks blends set between two chosen entities, which may be faces, edges or vertices, instead of
 * on an edge of the body. The first tests build just the geometry: an ATT_BL_CR is given its
 * entities, then its parameters, then makes its surface, and expect_rolling_ball follows the ball
 * along both supports. The later tests go through the interface, set a blend and fix it, and
 * compare the volume of the body with that of an ordinary round or with a value found by hand.
 * Shapes and points come from tables, and many cases are run again with the supports exchanged.
 */
#include <gtest/gtest.h>

#include <numbers>

#include "blnd/blend_attrib_entent/constant_entity_blend.hpp"
#include "blnd/blend_stage1_support/entity_blend_geometry.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/support_entity.hpp"
#include "blnd/blending.hpp"
#include "kernel/base/transf.hpp"
#include "kernel/blend_surfaces/var_radius.hpp"
#include "kernel/geometry/analytic_curves.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/geometry/surface.hpp"
#include "kernel/model/copy.hpp"
#include "kernel/model/deletion.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/mass_properties.hpp"
#include "kernel/topology/primitives.hpp"
#include "tests/support/shapes.hpp"

namespace qel {

namespace {

using scenarios::entity_choice;

// Says how to find a support in the finished body: the kind of entity and a point near it.
struct touched {
  decltype(entity_choice::kind) kind;
  std::vector<double> near;
};

// Describes one ball between two supports: the shape, the entities it touches, a point near the
// wanted position of the ball and the type of surface it should sweep.
struct ball_case {
  char const* name;
  char const* shape;
  double radius;
  bl_convexity convexity;
  touched first;
  touched second;
  QELposition help;
  char const* surface;
};

constexpr auto face = entity_choice::face;
constexpr auto edge = entity_choice::edge;
constexpr auto vertex = entity_choice::vertex;

// The step is 2 high and the ball has radius 3. Its centre is at z = 3, above the top of the wall,
// so it rests on the edge and not on the wall, with the centre sqrt(9 - 1) = 2.83 out from it.
char const* const step = "block -10 0 -5 10 20 0; block -10 0 -2 0 20 2; unite";
// The slot is 4 wide, too narrow for a ball of radius 3 to fall in. It hangs on both lips with its
// centre at z = sqrt(9 - 4) = 2.24.
char const* const slot = "block -10 0 -10 10 20 0; block -2 -1 -6 2 21 1; subtract";
// The half width grows from 1.5 at y = 0 to 2.3 at y = 20, so the ball sinks as it rolls and the
// surface is no cylinder.
char const* const wide_slot = "block -10 0 -10 10 20 0; prism -6 1 -1.46 -1 1.46 -1 2.34 21 -2.34 21; subtract";
char const* const tee = "cylinder -20 0 0 20 0 0 10; cylinder 0 0 0 0 0 25 5; unite";
char const* const halved_tee =
    "cylinder -20 0 0 20 0 0 10; cylinder 0 0 0 0 0 25 5; unite; block -30 -30 -30 30 0 30; subtract";
char const* const pin = "cylinder -15 0 0 15 0 0 10; cylinder 0 0 0 0 0 10.5 4; unite";
char const* const spike = "cylinder -15 0 0 15 0 0 10; hull -0.4 -0.4 9 0.4 -0.4 9 0.4 0.4 9 -0.4 0.4 9 0 0 12; unite";
// The tip stands 2 above the plate. A ball of radius 4 resting on both has its centre at z = 4,
// sqrt(16 - 4) = 3.46 from the axis, and swings round the tip in a torus.
char const* const plate_spike =
    "block -10 -10 -5 10 10 0; hull -0.5 -0.5 -1 0.5 -0.5 -1 0.5 0.5 -1 -0.5 0.5 -1 0 0 2; unite";
char const* const post = "block -15 -15 0 15 15 5; cylinder 0 0 2 0 0 15 5; unite";
// The tip is at x = 0.5 while the hole is centred on the axis, so the distance from tip to rim
// changes on the way round and no torus fits.
char const* const well =
    "block -10 -10 -10 10 10 0; cylinder 0 0 -4 0 0 1 6; subtract; "
    "hull 0 -0.5 -5 1 -0.5 -5 1 0.5 -5 0 0.5 -5 0.5 0 0; unite";

// The type name cone also covers cylinders, which are cones with no taper. That is why a ball
// between two planes is listed with it.
ball_case const cases[] = {
    {"planes", "block 0 0 0 10 10 10", 2, bl_convex, {face, {5, 0, 5}}, {face, {5, 5, 10}}, {5, 2, 8}, "cone"},
    {"plane and post",
     "block -15 -15 0 15 15 5; cylinder 0 0 2 0 0 15 5; unite",
     2,
     bl_concave,
     {face, {5, 0, 10}},
     {face, {12, 0, 5}},
     {7, 0, 7},
     "torus"},
    {"crossing cylinders",
     tee,
     1.5,
     bl_concave,
     {face, {15, 0, 10}},
     {face, {5, 0, 20}},
     {6.7, 0, 11.4},
     "rbblnsur-spline"},
    {"edge and plane", step, 3, bl_concave, {edge, {0, 10, 2}}, {face, {6, 10, 0}}, {3, 10, 3}, "cone"},
    {"rim and cylinder", pin, 3, bl_concave, {edge, {4, 0, 10.5}}, {face, {10, 0, 10}}, {6, 0, 12}, "rbblnsur-spline"},
    {"lips", slot, 3, bl_concave, {edge, {2, 10, 0}}, {edge, {-2, 10, 0}}, {0, 10, 2}, "cone"},
    {"lips that part",
     wide_slot,
     3,
     bl_concave,
     {edge, {1.9, 10, 0}},
     {edge, {-1.9, 10, 0}},
     {0, 10, 2.3},
     "rbblnsur-spline"},
    {"tip and plane", plate_spike, 4, bl_concave, {vertex, {0, 0, 2}}, {face, {6, 0, 0}}, {3.5, 0, 4}, "torus"},
    {"tip and cylinder",
     spike,
     4,
     bl_concave,
     {vertex, {0, 0, 12}},
     {face, {10, 0, 10}},
     {3.5, 0, 14},
     "rbblnsur-spline"},
    {"tip and rim", well, 4, bl_concave, {vertex, {0.5, 0, 0}}, {edge, {6, 0, 0}}, {3.2, 0, 2.9}, "rbblnsur-spline"}};

class entity_blends : public testing::Test {
 protected:
  void SetUp() override { ASSERT_TRUE(api_initialize_blending().ok()); }
  void TearDown() override { api_terminate_blending(); }
};

// Where the support's whole shape is nearest to the centre, and its normal there if it has one.
QELposition nearest_on(ENTITY const* entity, QELposition const& centre, QELunit_vector& normal) {
  // For a vertex, as for an edge, the normal is left untouched, so the caller must pass one that
  // starts at zero.
  if (auto const* on = entity_cast<VERTEX>(entity)) return on->position();
  if (auto const* on = entity_cast<EDGE>(entity)) {
    // The limits of the edge are removed first, because the ball may be nearest to a place beyond
    // its ends.
    std::unique_ptr<curve> const path = on->geometry()->equation().unsubset();
    return path->eval_position(path->foot_param(centre));
  }
  surface_foot const foot = static_cast<FACE const*>(entity)->geometry()->equation().find_foot(centre);
  normal = foot.normal;
  return foot.point;
}

// At five places along the blend it takes the ball's centre and direction from the geometry, then
// tests each support in the chain against its own nearest point. The supports are thus measured
// independently of the springs that the blend has stored for them.
void expect_rolling_ball(ATT_BL_CR* blend, double radius) {
  blend_geom const& geometry = *blend->geometry();
  surface const& shape = geometry.sf();
  for (double const share : {0.03, 0.21, 0.5, 0.68, 0.97}) {
    // An endless surface has no range to divide, so the shares are spread over about -19 to 19
    // instead.
    double const t = geometry.range().finite() ? geometry.range().interpolate(share) : 40 * share - 20;
    QELposition centre;
    QELunit_vector along;
    geometry.eval_ent_ent(t, NULL_REF, centre, along);
    for (support_entity const* support = blend->support_chain(); support; support = support->next()) {
      QELunit_vector normal;
      QELposition const nearest = nearest_on(support->entity, centre, normal);
      // With the nearest point exactly one radius away, the ball touches this support without
      // cutting into it.
      EXPECT_NEAR(distance(nearest, centre), radius, QELresabs);
      bl_point_curve const& spring = *support->point_curve;
      // An analytic spring shares the parameter of the surface, as a marched one does.
      EXPECT_EQ(spring.eval_position(t), nearest);
      // There is a normal to compare just where the support is a face. The test accepts opposite
      // normals too.
      if (!normal.is_zero()) {
        EXPECT_TRUE(biparallel(shape.point_normal(nearest), normal, 1e-6));
      }
      // At a vertex the contact stays in one place and has no direction to compare.
      if (spring.cur()) {
        EXPECT_GT(dot(spring.eval_tangent(t), along), 0.0) << "both springs run with the blend";
      }
    }
  }
}

TEST_F(entity_blends, the_ball_touches_both_supports_all_along) {
  for (ball_case const& one : cases) {
    // The blend must not depend on which support is named first.
    for (bool const swapped : {false, true}) {
      SCOPED_TRACE(std::string(one.name) + (swapped ? ", swapped" : ""));
      owned_body const body = shape_from(one.shape);
      ENTITY* const first = scenarios::chosen_entity(body.get(), {one.first.kind, one.first.near});
      ENTITY* const second = scenarios::chosen_entity(body.get(), {one.second.kind, one.second.near});
      auto* const blend = new ATT_BL_CR(body.get(), one.convexity, one.help, one.radius);
      ASSERT_TRUE(swapped ? blend->set_entities(second, first) : blend->set_entities(first, second));
      // The calls build on one another: entities, then parameters, then geometry. A refusal in the
      // first two ends the test before the geometry is attempted.
      ASSERT_TRUE(blend->establish_parameters());
      blend->make_blend_geom();
      EXPECT_EQ(blend->geometry()->sf().type_name(), one.surface);
      expect_rolling_ball(blend, one.radius);
      support_entity const* const head = blend->support_chain();
      // The two supports must be marked with opposite senses, whichever was given first.
      EXPECT_NE(head->reversed, head->next()->reversed);
      // The blend is taken off again before the body that carries it is destroyed.
      blend->lose();
    }
  }
}

// The rod's face is given an oval section, which no shape of the language has.
TEST_F(entity_blends, a_ball_beside_an_oval_rod_sweeps_a_cylinder) {
  owned_body const body =
      shape_from("block -20 -20 -5 20 20 0; cylinder -15 0 3 15 0 3 5; unite; cylinder -15 12 3 15 12 3 4; unite");
  auto const face_near = [&](std::vector<double> const& point) {
    return static_cast<FACE*>(scenarios::chosen_entity(body.get(), {face, point}));
  };
  // The rod is looked up while it is still round. The oval put on it afterwards is 5 wide to each
  // side but just 4 high, so its top is at z = 7 and the point (0, 0, 8) is no longer on it.
  FACE* const rod = face_near({0, 0, 8});
  rod->set_geometry(make_surface(cone(ellipse({-15, 0, 3}, {1, 0, 0}, {0, 5, 0}, 0.8), 0.0, 1.0)));
  struct {
    std::vector<double> beside;
    // The first ball lies on the plate beside the rod and the second on top between the two rods.
    // All these supports run straight along x, so the ball does as well and sweeps a cylinder.
    QELposition help;
  } const tries[] = {{{0, -15, 0}, {0, -7, 2}}, {{0, 12, 7}, {0, 7, 8}}};
  for (auto const& [beside, help] : tries) {
    for (bool const swapped : {false, true}) {
      auto* const blend = new ATT_BL_CR(body.get(), bl_concave, help, 2.0);
      FACE* const other = face_near(beside);
      ASSERT_TRUE(swapped ? blend->set_entities(other, rod) : blend->set_entities(rod, other));
      ASSERT_TRUE(blend->establish_parameters());
      blend->make_blend_geom();
      EXPECT_EQ(blend->geometry()->sf().type_name(), std::string("cone"));
      expect_rolling_ball(blend, 2.0);
      // Losing the blend clears the body for the next try, since all four are made on the same
      // one.
      blend->lose();
    }
  }
}

// Its path would follow what the fillet is widened by, and the body follows the cylinders beside it.
TEST_F(entity_blends, a_ball_on_a_fillet_stops_where_the_body_leaves_it) {
  owned_body const body = shape_from(halved_tee);
  ASSERT_TRUE(api_blend_edges({sharp_edge_at(body.get(), {0, 5, 8.66})}, 1.5).ok());
  // The fillet exists only after the edge has been blended, so it is looked up by a point near it
  // just above the cut plane y = 0.
  ENTITY* const fillet = scenarios::chosen_entity(body.get(), {face, {5.44, 0.3, 10.44}});
  ENTITY* const cut = scenarios::chosen_entity(body.get(), {face, {0, 0, 0}});
  auto* const blend = new ATT_BL_CR(body.get(), bl_convex, QELposition(5.4, 0.2, 10.4), 0.3);
  ASSERT_TRUE(blend->set_entities(fillet, cut));
  ASSERT_TRUE(blend->establish_parameters());
  blend->make_blend_geom();
  support_entity const* const on_fillet = blend->support_chain();
  surface const& shape = static_cast<FACE const*>(fillet)->geometry()->equation();
  QELinterval const range = blend->geometry()->range();
  // The ends of the spring are converted to the fillet's own u. They must be 0 and 1, the two
  // sides of the fillet, so the ball's path crosses it fully and goes no further.
  double const ends[] = {shape.param(on_fillet->point_curve->eval_position(range.start_pt())).u,
                         shape.param(on_fillet->point_curve->eval_position(range.end_pt())).u};
  // The blend may run either way across the fillet, so the ends are compared in order of size.
  EXPECT_NEAR(std::min(ends[0], ends[1]), 0.0, QELresfit);
  EXPECT_NEAR(std::max(ends[0], ends[1]), 1.0, QELresfit);
  blend->lose();
}

// The point on the edge picks out the ordinary round for comparison. The other two points pick out
// the faces that meet there.
struct edge_case {
  char const* shape;
  double radius;
  QELposition edge;
  std::vector<double> first;
  std::vector<double> second;
};

edge_case const edges[] = {
    {"block 0 0 0 10 10 10", 2, {5, 0, 10}, {5, 0, 5}, {5, 5, 10}},
    {"block -15 -15 0 15 15 5; cylinder 0 0 -2 0 0 15 5; subtract", 1.5, {5, 0, 5}, {5, 0, 2}, {12, 0, 5}},
    {"block -15 -15 0 15 15 5; cone 0 0 2 0 0 15 8 4; unite", 1.5, {6.9, 0, 5}, {5.5, 0, 11}, {12, 0, 5}},
    {"block -15 -15 0 15 15 5; sphere 0 0 7 6; unite", 1, {5.65, 0, 5}, {0, 0, 13}, {12, 0, 5}},
    {"block -15 -15 0 15 15 5; torus 0 0 6 8 3; unite", 1, {10.83, 0, 5}, {8, 0, 9}, {14, 0, 5}},
    {"revolve 360 0 0 8 0 6 6 9 12 0 12", 1, {6, 0, 6}, {7, 0, 3}, {7.5, 0, 9}},
    {"sphere 0 0 0 6; sphere 8 0 0 5; unite", 1, {4.69, 3.74, 0}, {-6, 0, 0}, {13, 0, 0}},
    {"prism 0 10 -10 -5 10 -5 10 0 4 0 via 0 4 -4 0 -10 0", 1, {4, 0, 5}, {0, 4, 5}, {8, 0, 5}},
    {tee, 1.5, {5, 0, 10}, {15, 0, 10}, {5, 0, 20}}};

// A scale other than 1 gives the body other coordinates between setting and fixing, and leaves it as it is in space.
double volume_of_blend(edge_case const& one, bool swapped, double scale) {
  owned_body const body = shape_from(one.shape);
  ENTITY* const first = scenarios::chosen_entity(body.get(), {face, swapped ? one.second : one.first});
  ENTITY* const second = scenarios::chosen_entity(body.get(), {face, swapped ? one.first : one.second});
  // Neither convexity nor a help point is given, so both must be worked out from the faces. EXPECT
  // is used because an ASSERT cannot leave a function that returns a value.
  EXPECT_TRUE(api_set_ee_cr_blend(body.get(), first, second, bl_convexity_unknown, NULL_REF, one.radius).ok());
  if (scale != 1.0) {
    auto* const scaled = new TRANSFORM(scale_transf(scale));
    change_body_trans(body.get(), scaled);
    delete_entity(scaled);
  }
  outcome const fixed = api_fix_blends({body.get()});
  EXPECT_TRUE(fixed.ok()) << fixed.message();
  return body_volume(body.get());
}

TEST_F(entity_blends, the_faces_of_an_edge_get_the_round_of_that_edge) {
  for (edge_case const& one : edges) {
    SCOPED_TRACE(one.shape);
    owned_body const rounded = shape_from(one.shape);
    ASSERT_TRUE(api_blend_edges({sharp_edge_at(rounded.get(), one.edge)}, one.radius).ok());
    // The round made on the edge itself is the reference. Its volume also scales the tolerance, so
    // large and small bodies are held to the same relative accuracy.
    double const expected = body_volume(rounded.get());
    EXPECT_NEAR(volume_of_blend(one, false, 1.0), expected, 1e-7 * expected);
    EXPECT_NEAR(volume_of_blend(one, true, 1.0), expected, 1e-7 * expected);
    EXPECT_NEAR(volume_of_blend(one, false, 2.0), expected, 1e-7 * expected);
  }
}

TEST_F(entity_blends, a_ball_held_to_a_line_needs_no_help) {
  // The lines run along x from -10 to 20, past the block by 10 at both ends.
  auto const line = [](double y) {
    straight path({-10, y, 10}, {1, 0, 0});
    path.limit({0.0, 30.0});
    return path;
  };
  owned_body const body = shape_from("block 0 0 0 10 10 10");
  // The ball must touch the top along y = 2. In a right angle the contact is one radius from the
  // edge, so this fixes the radius at 2.
  straight const held = line(2);
  outcome const set = api_set_ee_vr_blend(body.get(), scenarios::chosen_entity(body.get(), {face, {5, 0, 5}}),
                                          scenarios::chosen_entity(body.get(), {face, {5, 5, 10}}),
                                          bl_convexity_unknown, NULL_REF, line(0), new var_rad_holdline(&held));
  ASSERT_TRUE(set.ok()) << set.message();
  outcome const fixed = api_fix_blends({body.get()});
  EXPECT_TRUE(fixed.ok()) << fixed.message();
  // A round of radius 2 takes away the square of side 2 less a quarter circle, 4 - pi, along 10
  // units: about 8.58 of the 1000.
  EXPECT_NEAR(body_volume(body.get()), 1000.0 - 10.0 * (4.0 - std::numbers::pi), 1e-6);
}

// The walk comes back to where it began.
TEST_F(entity_blends, a_ball_of_fixed_width_goes_right_round_a_post) {
  // The result must be the same under both settings of the version option.
  for (int const major : {10, 16}) {
    owned_body const rounded = shape_from(post), body = shape_from(post);
    ASSERT_TRUE(api_blend_edges({sharp_edge_at(rounded.get(), {5, 0, 5})}, 2.0).ok());
    OrvoOptions options;
    options.set_version({major, 0, 0});
    // The guiding curve is the closed circle where the post meets the plate, so its start and its
    // end are the same point.
    ellipse const foot({0, 0, 5}, {0, 0, 1}, {5, 0, 0}, 1.0);
    outcome const set =
        api_set_ee_vr_blend(body.get(), scenarios::chosen_entity(body.get(), {face, {5, 0, 10}}),
                            scenarios::chosen_entity(body.get(), {face, {12, 0, 5}}), bl_concave, QELposition(7, 0, 7),
                            foot, new var_rad_fixed_width(2.0 * std::numbers::sqrt2), nullptr, nullptr, &options);
    ASSERT_TRUE(set.ok()) << set.message();
    // The fixing gets the same options as the setting, so both steps run under one version.
    outcome const fixed = api_fix_blends({body.get()}, &options);
    EXPECT_TRUE(fixed.ok()) << fixed.message();
    EXPECT_NEAR(body_volume(body.get()), body_volume(rounded.get()), 1e-6);
  }
}

}  // namespace

}  // namespace qel
