// Helpers of capping that outside code calls.
#include <gtest/gtest.h>

#include "blnd/blend_stage1_protoend_capping/cap_edge_face_records.hpp"
#include "blnd/blend_stage1_protoend_capping/cap_intersection_lists.hpp"
#include "blnd/blend_stage1_protoend_capping/capping_curves.hpp"
#include "blnd/blend_stage1_protoend_capping/src/internal_checks.hpp"
#include "blnd/blend_stage1_protoend_capping/src/split_edge_records.hpp"
#include "kernel/base/box.hpp"
#include "kernel/boolean/face_crossings.hpp"
#include "kernel/boolean/face_face_int.hpp"
#include "kernel/geometry/analytic_curves.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/model/api_frame.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/split_merge.hpp"
#include "tests/support/shapes.hpp"

namespace qel {

namespace {

TEST(capping_curve, runs_from_a_point_to_the_nearest_crossing_with_another) {
  plane const level({0, 0, 0}, {0, 0, 1});
  cone const tube({0, 0, 0}, {0, 0, 1}, {5, 0, 0}, 1, 0, 1);
  straight const across({0, 0, 0}, {0, 1, 0});
  QELposition const from(5, 0, 0);
  QELbox const box({-9, -9, -9}, {9, 9, 9});
  // The plane cuts the tube in a circle of radius 5, which the line crosses at y = 5 and y = -5.
  // The wanted point decides between the two.
  for (double const side : {1.0, -1.0}) {
    SCOPED_TRACE(side);
    QELposition const wanted(0, 5 * side, 0);
    QELposition crossing;
    double crossed = 0, start = 0, end = 0;
    surf_surf_list const path = cur_from_sur_sur_thru_pnt_crv(&level, &tube, from, &across, wanted, box, crossing,
                                                              crossed, start, end, QELresabs);
    ASSERT_TRUE(path);
    EXPECT_TRUE(same_point(crossing, wanted));
    EXPECT_NEAR(crossed, 5 * side, QELresabs);
    // The range must rise on both sides, although the two ways round the circle from (5, 0, 0) are
    // opposite.
    EXPECT_LT(start, end);
    EXPECT_TRUE(same_point(path->cur->eval_position(start), from));
    EXPECT_TRUE(same_point(path->cur->eval_position(end), wanted));
  }
}

TEST(capping_direction, leads_into_a_face_or_out_of_it) {
  owned_body const body = shape_from("block 0 0 0 10 10 10");
  for (COEDGE const* coedge : coedges_of(body.get())) {
    QELunit_vector const along = coedge_start_dir(coedge);
    // The product is a cross product. Loops run anticlockwise about the outward normal, so normal
    // times direction points into the face.
    QELunit_vector const inwards = normalise(coedge_start_norm(coedge) * along);
    auto const from_middle = [&](QELunit_vector const& direction) {
      return cap_dir_compute_face_containment(direction, coedge, coedge->param_range().mid_pt(), QELresnor);
    };
    auto const from_corner = [&](QELvector const& direction) {
      return cap_dir_compute_face_containment(normalise(direction), coedge, QELresnor);
    };
    EXPECT_EQ(from_middle(inwards), cap_dir_in);
    EXPECT_EQ(from_middle(-inwards), cap_dir_out);
    EXPECT_EQ(from_middle(along), cap_dir_along);
    EXPECT_EQ(from_corner(along + inwards), cap_dir_in);
    EXPECT_EQ(from_corner(along - inwards), cap_dir_out);
    EXPECT_EQ(from_corner(along), cap_dir_along);
    // The corners of a block are square, so straight inwards from the start of a coedge is along
    // the one before it. From the middle of a side the same direction simply leads in.
    EXPECT_EQ(from_corner(inwards), cap_dir_along_previous);
  }
}

TEST(capping_records, are_made_with_every_face_round_a_crossing) {
  owned_body const sheet = shape_from("block 20 0 0 30 10 10"), blank = shape_from("block 0 0 0 10 10 10");
  outcome const result = api_frame("records", nullptr, [&] {
    EDGE* const edge = sharp_edge_at(sheet.get(), {25, 0, 0});
    face_face_int crossing;
    crossing.entering = coedges_of(blank.get()).front();
    // Both coedges belong to one loop, so the crossing itself names a single face. The others
    // round the corner have to be found from the vertex.
    crossing.leaving = crossing.entering->next();
    crossing.entering_param = crossing.entering->edge()->end_param();
    VERTEX const* const corner = crossing.entering->end();
    cap_add_efints(edge, /*at_start=*/true, &crossing, /*convex=*/true);
    for (FACE const* face : faces_of(blank.get())) {
      bool const meets = std::ranges::any_of(vertices_of(face), [&](VERTEX const* each) { return each == corner; });
      // Three faces of a block meet in a corner, and those three get a record on the edge of the
      // sheet. The other three must get none.
      EXPECT_EQ(find_efint(edge, face) != nullptr, meets);
    }
    for (FACE const* face : faces_of(sheet.get())) EXPECT_FALSE(find_efint(edge, face));
  });
  EXPECT_TRUE(result.ok()) << result.message();
}

TEST(capping_crossings, are_given_up_when_the_curve_comes_from_outside) {
  straight const path({0, 0, 0}, {1, 0, 0});
  for (bool const forward : {true, false}) {
    face_face_int crossing(3, nullptr, nullptr, cont_in, tang_cross), other = crossing;
    face_face_int* slots[] = {&crossing, &other};
    QELposition point;
    cap_direction const direction = forward ? cap_forward : cap_backward;
    // Going forwards, what counts is the side before the crossing; going backwards, the side after
    // it. While that side is not outside, the crossing is kept.
    EXPECT_FALSE(cap_adjust_for_bad_cont(slots, 0, direction, &path, point));
    EXPECT_TRUE(slots[0] && slots[1]);
    (forward ? crossing.before : crossing.after) = cont_out;
    EXPECT_TRUE(cap_adjust_for_bad_cont(slots, 0, direction, &path, point));
    // Both slots are emptied, although just one of the crossings was changed.
    EXPECT_FALSE(slots[0] || slots[1]);
    // The point given back lies a little to the side the curve comes from: below 3 when going
    // forwards, above 3 when going backwards.
    EXPECT_EQ(point.x() < 3, forward);
    EXPECT_NEAR(point.x(), 3, 20 * QELresabs);
  }
}

TEST(capping_records, beyond_the_end_of_a_shortened_edge_are_dropped) {
  owned_body const body = shape_from("block 0 0 0 10 10 10"), tool = shape_from("block 20 0 0 30 10 10");
  EDGE* const edge = sharp_edge_at(body.get(), {5, 0, 10});
  std::vector<FACE*> const crossers = faces_of(tool.get());
  // The faces of the tool serve merely as names under which the crossings are stored. The
  // crossings themselves come from the planes x = 3 and x = 7.
  for (int i : {0, 1}) int_edges_surf(edge->coedge()->face(), plane({i ? 7.0 : 3.0, 0, 0}, {1, 0, 0}), crossers[i]);
  sg_split_edge_at_vertex(edge, new VERTEX(new APOINT(QELposition(5, 0, 10))));
  cap_fix_up_efints(edge);
  for (int i : {0, 1}) {
    // The split at x = 5 leaves this edge with one half, and which one depends on its direction.
    // The half below 5 keeps the crossing at 3, the other the one at 7.
    bool const reached = edge_mid_pos(edge).x() < 5 ? i == 0 : i == 1;
    // The record for the lost crossing is still found, but its list is empty.
    EXPECT_EQ(find_efint(edge, crossers[i])->intersect() != nullptr, reached);
  }
}

// The face bends without bound round its tip.
TEST(capping_checks, judge_the_tip_of_a_cone_like_the_edge_below_it) {
  owned_body const body = shape_from("cone 0 0 0 0 0 10 5 0; block -9 0 -1 9 9 11; subtract");
  owned_body const caps = shape_from("block 0 0 0 1 1 1; rotate 1 2 3 40");
  surf_surf_int const line(std::make_unique<straight>(QELposition(0, 0, 10), QELvector(0, 1, 0)));
  EDGE const* const side = sharp_edge_at(body.get(), {2.5, 0, 5});
  // The edge runs between the base and the tip at z = 10, in either direction, so the higher end
  // is looked up.
  double const tip = side->start_pos().z() > 5 ? side->start_param() : side->end_param();
  for (COEDGE* coedge : coedges_of(side)) {
    face_face_int crossing(0, nullptr, coedge, cont_on, tang_cross);
    crossing.entering = coedge;
    // Sets parameter and point afresh before each check, so one crossing can serve for the tip and
    // for the middle of the edge.
    auto const violated = [&](FACE* cap, bool convex, double t) {
      crossing.entering_param = crossing.leaving_param = t;
      crossing.int_point = edge_param_pos(side, t);
      return cap_check_cvxty_violation(&crossing, /*start_record=*/true, cap, &line, cap_forward,
                                       /*cap_face_first=*/true, at_start, convex);
    };
    // The turned block supplies caps that face in six directions.
    for (FACE* cap : faces_of(caps.get())) {
      for (bool const convex : {false, true}) {
        // No fixed answer is expected, only the same one at the tip as halfway down, where the
        // cone's curvature is finite. Both coedges of the edge are tried, so the flat face and the
        // cone each have their turn.
        EXPECT_EQ(violated(cap, convex, tip), violated(cap, convex, side->param_range().mid_pt()));
      }
    }
  }
}

}  // namespace

}  // namespace qel
