// The curves that bound a blend, each found by itself.
#include <gtest/gtest.h>

#include "blnd/blend_attrib/const_round.hpp"
#include "blnd/blend_stage1_geom/cross_curves.hpp"
#include "blnd/blend_stage1_geom/parameter_space_curves.hpp"
#include "blnd/blend_util_geom/blend_geometry.hpp"
#include "blnd/blending.hpp"
#include "kernel/intersect/surface_surface.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/body_builder.hpp"
#include "tests/runner/blend_calls.hpp"
#include "tests/support/expectations.hpp"

namespace qel {

namespace {

// The library is held as a member, so it starts before the test's own bodies are made and outlasts
// them, since those are locals of the test.
class bounding_curves : public testing::Test {
  scenarios::started_library library_;
};

char const* const slab = "slab 0 0 60 60 20 22 23 20 22 32 28 22 21 27 33 23 20 22 24 21";
// The subtracted block takes away y < 0, which opens the closed curve where the cylinders meet.
// The point (0, 5, 8.66) is on both: 5 from the upright axis, and 25 + 75 = 100 for the lying one.
char const* const half_tee =
    "cylinder -20 0 0 20 0 0 10; cylinder 0 0 0 0 0 25 5; unite; block -30 -30 -30 30 0 30; subtract";

TEST_F(bounding_curves, a_marched_spine_projects_to_springs_one_radius_away) {
  for (auto const& [shape, point] : {std::pair{slab, QELposition(30, 0, 22)}, {half_tee, {0, 5, 8.66}}}) {
    SCOPED_TRACE(shape);
    owned_body const body = shape_from(shape);
    EDGE* edge = sharp_edge_at(body.get(), point);
    ASSERT_TRUE(api_set_const_rounds({edge}, 1.0).ok());
    auto* round = find<ATTRIB_CONST_ROUND>(edge);
    ffblend_geom_ptr const marched = round->find_whole_geometry();
    ASSERT_TRUE(marched && marched->spine.is_curve());
    // The new geometry receives the spine alone, so the springs checked below must come from the
    // projection and cannot be left over from the marching.
    ffblend_geom_ptr geom = make_handle<ffblend_geom>();
    geom->spine = marched->spine;
    geom = round->find_ffblend_spring_curves(geom.get(), /*open_at_start=*/false, /*open_at_end=*/false, nullptr,
                                             nullptr, NULL_REF);
    ASSERT_TRUE(geom);

    // Spine and springs share their parameter, so this one value gives the centre of the ball and
    // both of its contacts.
    double const t = geom->spine.cur()->foot_param(point);
    for (blend_side const side : {left_side, right_side}) {
      ASSERT_TRUE(geom->spring(side).is_curve());
      QELposition const contact = geom->spring(side).cur()->eval_position(t);
      EXPECT_NEAR(distance(contact, geom->spine.cur()->eval_position(t)), 1.0, QELresabs);
      // A point that is its own foot lies on the surface, so this shows that the contact is on the
      // face, not merely at the right distance from the spine.
      EXPECT_TRUE(same_point(round->side_face(side)->geometry()->equation().find_foot(contact).point, contact));
    }
  }
}

// The plane y = 0 cuts the torus in two circles of radius 6, around x = 20 and x = -20, and the
// box holds both. The given points must therefore choose. With side = 1 they are (26, 0, 0) and
// (20, 0, 6), and the curve has to pass through (14, 0, 0), on the far side of the same circle.
TEST_F(bounding_curves, the_cross_curve_is_the_branch_through_both_points) {
  owned_body const body = shape_from("torus 0 0 0 20 6");
  surface const& ring = faces_of(body.get())[0]->geometry()->equation();
  plane const section(QELposition(), QELvector(0, 1, 0));
  for (double const side : {1.0, -1.0}) {
    auto const found = find_cross_curve(ring, section, {26 * side, 0, 0}, {20 * side, 0, 6}, {20 * side, 0, 0},
                                        QELbox({-30, -30, -30}, {30, 30, 30}));
    ASSERT_TRUE(found && found->cur);
    EXPECT_TRUE(found->cur->test_point_tol({14 * side, 0, 0}));
  }
}

TEST_F(bounding_curves, a_curve_in_parameters_keeps_its_directions_and_follows_them_over_the_seams) {
  owned_body const body = shape_from("torus 0 0 0 20 6");
  surface const& ring = faces_of(body.get())[0]->geometry()->equation();
  // Both parameters pass pi on the way, from 2.8 to 3.6 and from 2.9 to 3.5, so the curve crosses
  // a seam in each direction.
  QELpar_pos const from(2.8, 2.9), to(3.6, 3.5);
  surface_derivs const a = ring.eval_derivs(from, 1), b = ring.eval_derivs(to, 1);
  // The curve leaves mostly along u and arrives mostly along v, so exchanged or ignored end
  // directions would show.
  QELvector const leaving = a.Su() + 0.3 * a.Sv(), arriving = 0.3 * b.Su() + b.Sv();

  curve_on_surface const made = make_curve_on_surface({a.P, b.P, leaving, arriving}, ring);
  ASSERT_TRUE(made.cur && made.pcur && made.aux_surf);
  EXPECT_TRUE(same_point(made.cur->eval_position(0.0), a.P));
  EXPECT_TRUE(same_point(made.cur->eval_position(1.0), b.P));
  EXPECT_NEAR(angle_between(made.cur->eval_direction(0.0), leaving), 0.0, 1e-7);
  EXPECT_NEAR(angle_between(made.cur->eval_direction(1.0), arriving), 0.0, 1e-7);
  // The step in parameters must be the plain (0.8, 0.6). A foot folded back at a seam would change
  // it by a whole period.
  EXPECT_NEAR((made.pcur->eval_position(1.0) - made.pcur->eval_position(0.0) - (to - from)).len(), 0.0, 1e-9);
  EXPECT_TRUE(same_point(made.cur->eval_position(0.4), ring.eval_position(made.pcur->eval_position(0.4))));

  // Here u must fall though the end is 0.8 ahead, so the curve goes round the other way: with a
  // period of 2 pi, du is 0.8 - 6.283 = -5.483. v still rises by 0.6.
  curve_on_surface const back = make_par_int_curve({a.P, b.P}, ring, bl_param_decreasing, bl_param_increasing);
  QELpar_vec const chord = back.pcur->eval_position(1.0) - back.pcur->eval_position(0.0);
  EXPECT_NEAR(chord.du, 0.8 - ring.param_period_u(), 1e-9);
  EXPECT_NEAR(chord.dv, 0.6, 1e-9);
}

}  // namespace

}  // namespace qel
