// Marks for rounds of variable radius, between setting and fixing.
#include <gtest/gtest.h>

#include "blnd/blend_attrib/radius_functions.hpp"
#include "blnd/blend_attrib/var_blend.hpp"
#include "blnd/blending.hpp"
#include "kernel/base/transf.hpp"
#include "kernel/model/copy.hpp"
#include "kernel/model/deletion.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/save_restore.hpp"
#include "kernel/topology/checker.hpp"
#include "kernel/topology/containment.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/mass_properties.hpp"
#include "tests/runner/blend_calls.hpp"
#include "tests/runner/variable_rounds.hpp"
#include "tests/support/shapes.hpp"

namespace qel {
namespace {

// The fixture is a 20 by 20 by 10 block whose vertical edge at (20, 0) is already rounded with
// radius 6. Its top rim therefore runs smoothly along y = 0 up to x = 14, round an arc about (14,
// 6), and on along x = 20 from y = 6.
class variable_marks : public testing::Test {
 protected:
  // Line, arc and line, listed out of order.
  void SetUp() override {
    // The round has to be made first, because the arc does not exist before it. The arc is then
    // the first edge added, and tests rely on that when they take rim.first() for it.
    ASSERT_TRUE(api_blend_edges({sharp_edge_at(body.get(), {20, 0, 5})}, 6).ok());
    for (QELposition const& point : {QELposition(18, 2, 10), QELposition(20, 13, 10), QELposition(7, 0, 10)}) {
      rim.add(sharp_edge_at(body.get(), point));
    }
  }

  // Sets the radii through the scenario runner, which takes both radii and the point as five
  // numbers in this order. A failed ASSERT leaves only this function, so the calling test still
  // goes on.
  void mark(ENTITY_LIST const& edges, double r0, double r1, QELposition const& from) {
    scenarios::statement step;
    step.action = scenarios::verb::set_var_round;
    step.numbers = {r0, r1, from.x(), from.y(), from.z()};
    ASSERT_TRUE(scenarios::set_variable_round(step, edges, nullptr).ok());
  }

  // Finds the marked edges on the body itself, so it also works on a copy whose edges the caller
  // holds no pointers to. The fix changes the body, so a body can be measured this way only once
  // per marking. EXPECT is used because ASSERT cannot leave a function that returns a value.
  static double fixed_volume(BODY* marked) {
    ENTITY_LIST edges;
    for (EDGE* edge : edges_of(marked)) {
      if (find_var_ffblend_attrib(edge)) edges.add(edge);
    }
    EXPECT_TRUE(api_fix_blends(edges).ok());
    return body_volume(marked);
  }

  scenarios::started_library library;
  owned_body body = shape_from("block 0 0 0 20 20 10");
  ENTITY_LIST rim;
};

// The copies are taken while the body is marked but not yet fixed, so each has to carry marks of
// its own that still work after a reflection or a scaling.
TEST_F(variable_marks, follow_the_body_through_copies_moves_and_mirrors) {
  mark(rim, 1, 4, {0, 0, 10});
  owned_body const copy(copy_body_from_body(body.get()));
  owned_body const mirrored(copy_body_from_body(body.get()));
  owned_body const scaled(copy_body_from_body(body.get()));
  transform_entity(mirrored.get(), reflect_transf({1, 2, 0}));
  transform_entity(scaled.get(), scale_transf(2) * translate_transf({5, 0, 3}));

  double const volume = fixed_volume(body.get());
  // Without the variable round the volume would be 4000 - 360 * (1 - pi / 4), about 3922.74, so
  // the round takes away about 54.36.
  EXPECT_NEAR(volume, 3868.3819, 0.02);
  EXPECT_NEAR(fixed_volume(copy.get()), volume, 1e-6);
  EXPECT_NEAR(fixed_volume(mirrored.get()), volume, 1e-5 * volume);
  EXPECT_NEAR(fixed_volume(scaled.get()), 8 * volume, 8e-5 * volume);
}

// The round takes about 18.54 from the cube's 8000. Halving the lengths divides the volume by 8,
// which comes out right only if the radii shrink along with the edge.
TEST_F(variable_marks, of_one_edge_scale_with_it) {
  for (bool const by_function : {false, true}) {
    SCOPED_TRACE(by_function);
    owned_body block = shape_from("block 0 0 0 20 20 20");
    EDGE* const edge = sharp_edge_at(block.get(), {10, 0, 20});
    mark({edge}, 1, 3, {0, 0, 20});
    if (by_function) {
      ATTRIB_VAR_BLEND* const blend = find_var_ffblend_attrib(edge);
      // The function gives the same two end radii over the same range of v as the plain mark, so
      // both passes expect one volume.
      QELinterval const range = blend->base_v_range();
      ASSERT_TRUE(blend->set_radius(functional, rad_fcn_from_params({{range.start_pt(), range.end_pt()},
                                                                     {blend->start_rad(), blend->end_rad()}})));
    }
    transform_entity(block.get(), scale_transf(0.5));
    EXPECT_NEAR(fixed_volume(block.get()), 7981.4622166 / 8, 1e-4);
  }
}

TEST_F(variable_marks, leave_two_chains_when_the_middle_is_marked_anew) {
  mark(rim, 2, 2.5, {0, 0, 10});
  EDGE* const arc = static_cast<EDGE*>(rim.first());
  mark({arc}, 1, 1.5, {14, 0, 10});
  // Marking the arc again must break up the old sequence on its neighbours too. Each mark now has
  // to name its own edge as both start and end, or it would still refer to a chain that is gone.
  for (EDGE* edge : rim.array<EDGE>()) {
    ATTRIB_VAR_BLEND* const blend = find_var_ffblend_attrib(edge);
    ASSERT_TRUE(blend);
    EXPECT_EQ(blend->edge_seq_start(), edge);
    EXPECT_EQ(blend->edge_seq_end(), edge);
  }
  // Their radii do not meet, so no round runs along all three.
  EXPECT_FALSE(api_fix_blends(rim).ok());
}

// The curve handed over here belongs to an edge of the guide body. Moving the marked body must not
// move that curve, or the guide's edge would no longer agree with its vertices and the check would
// fail.
TEST_F(variable_marks, leave_a_curve_that_is_an_edge_elsewhere) {
  owned_body const guide = shape_from("block 20 0 0 30 10 10");
  EDGE* const arc = static_cast<EDGE*>(rim.first());
  ASSERT_TRUE(api_set_var_blends({arc}, 1, 2, 0, 0, sharp_edge_at(guide.get(), {25, 0, 10})->geometry()).ok());
  transform_entity(body.get(), translate_transf({0, 0, 5}));
  EXPECT_TRUE(check_body_validity(guide.get()).ok());
}

TEST_F(variable_marks, roll_back_with_the_owners_of_the_curve) {
  std::string const before = save_to_string(body.get());
  // Counted before the curve is made, so the comparison at the end also shows that the curve
  // itself has gone.
  long const entities = live_entity_count();
  CURVE* along = nullptr;
  EDGE *first = nullptr, *last = nullptr;
  ASSERT_TRUE(api_smooth_edges_to_curve(rim, along, first, last).ok());
  EXPECT_EQ(along->use_count(), 1);
  // The edge at the end of the list is on no face.
  ENTITY_LIST bad = rim;
  bad.add(body.get());
  // The bad entry comes last, after three good edges. No owner may remain on the curve, so
  // whatever was set on those edges before the failure has to be undone.
  EXPECT_FALSE(api_set_var_blends(bad, 1, 2, 0, 0, along, first, last).ok());
  EXPECT_EQ(along->owners().size(), 0u);
  ASSERT_TRUE(api_set_var_blends(rim, 1, 2, 0, 0, along, first, last).ok());
  EXPECT_EQ(along->owners().size(), 3u);
  // Deleting the curve gives up only the caller's hold on it. The three marks still own it, so it
  // lives until the last of them is lost.
  ASSERT_TRUE(api_del_entity(along).ok());
  EXPECT_FALSE(along->is_lost());
  for (EDGE* edge : rim.array<EDGE>()) find_var_ffblend_attrib(edge)->lose();
  EXPECT_EQ(save_to_string(body.get()), before);
  EXPECT_EQ(live_entity_count(), entities);
}

TEST_F(variable_marks, come_back_from_the_file_word_for_word) {
  mark(rim, 1, 4, {0, 0, 10});
  std::string const text = save_to_string(body.get());
  owned_body const restored(restore_body_from_string(text));
  EXPECT_EQ(save_to_string(restored.get()), text);
  ATTRIB_VAR_BLEND const* const blend = find_var_ffblend_attrib(sharp_edge_at(restored.get(), {7, 0, 10}));
  ASSERT_TRUE(blend);
  EXPECT_EQ(blend->radius_form(), two_ends);
  // The pair is compared sorted, so it does not matter which end counts as the start. The radii
  // are those given for the whole rim, 1 and 4, although this edge is just one of its three.
  EXPECT_EQ(std::minmax(blend->start_rad(), blend->end_rad()), std::minmax(1.0, 4.0));
}

TEST_F(variable_marks, give_a_curve_that_follows_the_edges) {
  CURVE* along = nullptr;
  EDGE *first = nullptr, *last = nullptr;
  ASSERT_TRUE(api_smooth_edges_to_curve(rim, along, first, last).ok());
  EXPECT_NE(first, last);
  for (EDGE const* edge : rim.array<EDGE>()) {
    for (double const fraction : {0.0, 0.3, 0.7, 1.0}) {
      QELposition const point = edge_param_pos(edge, edge->param_range().interpolate(fraction));
      EXPECT_TRUE(along->equation().test_point_tol(point));
    }
  }
  ASSERT_TRUE(api_del_entity(along).ok());

  owned_body const racetrack = shape_from("prism 0 8 0 0 15 0 via 21 6 15 12 0 12 via -6 6");
  ENTITY_LIST ring;
  for (QELposition const& point : {QELposition(7, 12, 8), QELposition(21, 6, 8), QELposition(7, 0, 8)}) {
    ring.add(sharp_edge_at(racetrack.get(), point));
  }
  // This arc closes the loop, so the curve through all four edges has to be periodic, unlike the
  // open one along the rim.
  ring.add(sharp_edge_at(racetrack.get(), {-6, 6, 8}));
  ASSERT_TRUE(api_smooth_edges_to_curve(ring, along, first, last).ok());
  EXPECT_TRUE(along->equation().periodic());
  ASSERT_TRUE(api_del_entity(along).ok());
}

// The second shape is a cylinder of radius 10 cut off at x = 6. Its edge at (6, 8) lies between a
// flat face and a curved one, as 6 * 6 + 8 * 8 = 100.
TEST_F(variable_marks, show_a_section_of_the_face_to_come) {
  char const* const shapes[] = {"block 0 0 0 20 20 20", "cylinder 0 0 0 0 0 20 10; block 6 -20 -1 20 20 21; subtract"};
  QELposition const edges[] = {{10, 0, 20}, {6, 8, 10}};
  for (int i = 0; i < 2; ++i) {
    owned_body const shape = shape_from(shapes[i]);
    EDGE* const edge = sharp_edge_at(shape.get(), edges[i]);
    mark({edge}, 1.5, 3.5, edge->start_pos());
    ATTRIB_VAR_BLEND const* const blend = find_var_ffblend_attrib(edge);
    FACE const* const faces[] = {blend->left_face(), blend->right_face()};
    std::unique_ptr<curve> section;
    ASSERT_TRUE(api_make_blend_cross_curve(blend, blend->base_v_range().interpolate(0.3), section).ok());
    QELinterval const range = section->param_range();
    // The section runs from the left face to the right one. This is checked before the fix, which
    // cuts those faces back; afterwards the same section must lie on the faces of the finished
    // body.
    EXPECT_EQ(point_in_face(section->eval_position(range.start_pt()), faces[0]), point_inside_face);
    EXPECT_EQ(point_in_face(section->eval_position(range.end_pt()), faces[1]), point_inside_face);

    ASSERT_TRUE(api_fix_blends({edge}).ok());
    for (double const fraction : {0.0, 0.4, 1.0}) {
      EXPECT_LT(scenarios::distance_from_faces(shape.get(), section->eval_position(range.interpolate(fraction))),
                QELresabs);
    }
  }
}

TEST(radius_functions, keep_level_at_turning_points) {
  // The first list holds the parameters and the second the radii, and they need not be in order.
  // Sorted, they read 1, 2, 1 at 0, 1, 2, so the radius peaks at 1 with no slope.
  bs2_curve_ptr const peak = rad_fcn_from_params({{2, 0, 1}, {1, 1, 2}});
  EXPECT_NEAR(peak->position(1).u, 2, QELresabs);
  EXPECT_NEAR(peak->derivative(1).du, 0, QELresabs);
  bs2_curve_ptr const line = rad_fcn_from_params({{0, 1, 2}, {1, 2, 3}});
  EXPECT_NEAR(line->position(1.5).u, 2.5, QELresabs);
  // These parameters differ by less than QELresabs but ask for different radii, so no function is
  // made.
  EXPECT_FALSE(rad_fcn_from_params({{0, 0.5 * QELresabs}, {1, 2}}));
}

TEST(radius_functions, meet_at_the_seam_of_a_closed_curve) {
  owned_body const rod = shape_from("cylinder 0 0 0 0 0 10 5");
  EDGE const* const rim = sharp_edge_at(rod.get(), {5, 0, 10});
  QELposition const positions[] = {{5, 0, 10}, {0, 5, 10}, {-5, 0, 10}};
  double const radii[] = {1, 2, 1};
  bs2_curve_ptr const function = rad_fcn_from_positions(rim->geometry(), positions, radii);
  ASSERT_TRUE(function);
  EXPECT_TRUE(function->periodic());
  QELinterval const range = function->range();
  // The rim is a full circle, so the radius must agree where the range starts and ends, or the
  // round would have a step at the seam.
  EXPECT_NEAR(function->position(range.start_pt()).u, function->position(range.end_pt()).u, QELresabs);
  for (int i = 0; i < 3; ++i) {
    EXPECT_NEAR(function->position(rim->geometry()->equation().foot_param(positions[i])).u, radii[i], QELresabs);
  }
  // One place cannot have two radii.
  EXPECT_FALSE(rad_fcn_from_positions(rim->geometry(), std::array{positions[0], positions[0]}, std::array{1.0, 2.0}));
}

}  // namespace
}  // namespace qel
