// Marks of the extended interface, between setting and fixing.
#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <functional>
#include <limits>

#include "blnd/blend_api/edge_operations.hpp"
#include "blnd/blend_api/staged_blends.hpp"
#include "blnd/blend_util_error/blend_messages.hpp"
#include "blnd/blend_util_init/extension_hooks.hpp"
#include "kernel/base/messages/api.hpp"
#include "kernel/base/transf.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/model/api_checks.hpp"
#include "kernel/model/copy.hpp"
#include "kernel/model/deletion.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/checker.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/mass_properties.hpp"
#include "tests/runner/extended_blends.hpp"
#include "tests/runner/variable_rounds.hpp"
#include "tests/support/shapes.hpp"
#include "tvx/extended_blending.hpp"
#include "tvx/tvx_husk_attrib/extended_blend.hpp"

namespace qel {
namespace {

TEST(extended_interface, is_counted_and_leaves_its_chamfers_behind) {
  EXPECT_EQ(api_terminate_vornic_blending().error_number(), API_FAILED);
  // The callback stays set once the library has run, as shown below. This line therefore needs a
  // process in which nothing has started the library before.
  EXPECT_EQ(api_tvk_chamfer_edges_callback, nullptr);
  {
    // Its constructor starts the library, which makes the first use. The next two calls take the
    // count to two and back to one, so blending must still work.
    scenarios::extended_library const first;
    EXPECT_TRUE(api_initialize_vornic_blending().ok());
    EXPECT_TRUE(api_terminate_vornic_blending().ok());
    owned_body const block = shape_from("block 0 0 0 10 10 10");
    EXPECT_TRUE(api_blend_edges({sharp_edge_at(block.get(), {5, 0, 10})}, 1).ok());
    // Takes the last use away. The chamfer callbacks must stay in place all the same.
    EXPECT_TRUE(api_terminate_vornic_blending().ok());
    EXPECT_NE(api_tvk_chamfer_edges_callback, nullptr);
    EXPECT_NE(tvk_set_const_chamfer_callback, nullptr);
    // Makes up for the use taken above, as the destructor of the first object ends one more.
    EXPECT_TRUE(api_initialize_vornic_blending().ok());
  }
}

class extended_marks : public testing::Test {
 protected:
  EDGE* front() { return sharp_edge_at(body.get(), {10, 0, 20}); }

  // Takes the body as an argument because copies are fixed as well. Their edges are other objects
  // than those first marked, so the marks are looked up on the body itself.
  static void fix(BODY* marked) {
    ENTITY_LIST edges;
    for (EDGE* edge : edges_of(marked)) {
      if (find<ATTRIB_VOR_VAR_BLEND>(edge)) edges.add(edge);
    }
    // A mark lost in copying would leave nothing to fix, and the test would pass without having
    // tried anything.
    ASSERT_FALSE(edges.empty());
    outcome const fixed = api_fix_blends(edges);
    EXPECT_TRUE(fixed.ok()) << fixed.message();
    EXPECT_TRUE(check_body_validity(marked).ok());
  }

  // Declared before the body, so the library starts first and ends last, and marks on the body
  // don't outlive it.
  scenarios::extended_library library;
  owned_body body = shape_from("block 0 0 0 20 20 20");
};

TEST_F(extended_marks, follow_the_body_through_copies_mirrors_and_scaling) {
  using marking = std::function<outcome(EDGE*)>;
  marking const markings[] = {
      [](EDGE* edge) {
        radius_ptr left, right;
        // The left range goes from 2 to 3 while the right one stays at 4, so the sides differ
        // everywhere and the ends on the left.
        check_outcome(api_make_radius_rnd_chamfer(2, 3, 4, 4, left, right));
        return api_set_tvk_blends({edge}, std::move(left), std::move(right),
                                  std::make_unique<var_cross_section>(shape_rounded_chamfer, 1, 0));
      },
      [](EDGE* edge) {
        radius_ptr law;
        // The axes go from 4 and 2 to 3 and 2, and the ellipse turns from 0 to 0.4 on the way.
        // Size and attitude both have to follow the body.
        check_outcome(api_make_radius_rot_ellipse(4, 3, 2, 2, 0, 0.4, true, law));
        return api_set_tvk_blends({edge}, std::move(law));
      },
      [](EDGE* edge) {
        radius_ptr law;
        check_outcome(api_make_radius_fixed_width(3, law));
        return api_set_tvk_blends({edge}, std::move(law));
      },
      [](EDGE* edge) {
        radius_ptr law;
        // The widest place is in the middle and the ends differ, so a reversed law would show.
        check_outcome(api_make_radius_param_rads_tan(std::array{0.0, 0.5, 1.0}, std::array{1.0, 3.0, 2.0}, {}, law));
        return api_set_tvk_blends({edge}, std::move(law));
      }};
  for (marking const& mark : markings) {
    body = shape_from("block 0 0 0 20 20 20");
    ASSERT_TRUE(mark(front()).ok());
    // Copied after the marking and before any fixing, so the copies carry marks and no finished
    // blends.
    owned_body const mirrored(copy_body_from_body(body.get())), scaled(copy_body_from_body(body.get()));
    QELtransf const mirror = reflect_transf({1, 2, 0});
    transform_entity(mirrored.get(), mirror);
    // Lengths in the marks must double along with the block, or the volume won't come out as 8
    // times that of the first.
    transform_entity(scaled.get(), scale_transf(2) * translate_transf({5, 0, 3}));
    for (BODY* each : {body.get(), mirrored.get(), scaled.get()}) fix(each);
    double const volume = body_volume(body.get());
    // Makes sure that a blend was cut at all before the volumes are compared.
    EXPECT_LT(volume, 8000 - 1);
    EXPECT_NEAR(body_volume(mirrored.get()), volume, 1e-4);
    EXPECT_NEAR(body_volume(scaled.get()), 8 * volume, 1e-3);
    for (EDGE const* edge : edges_of(body.get())) {
      // Volume alone would miss exchanged sides, since the block is the same on both sides of the
      // edge. The middle of each edge, once mirrored, must therefore lie on a face of the mirrored
      // body.
      EXPECT_LT(scenarios::distance_from_faces(mirrored.get(), edge_mid_pos(edge) * mirror), 1e-5);
    }
  }
}

// Only the extended interface makes chamfers beside such a face.
TEST_F(extended_marks, keep_stops_and_sides_on_a_body_with_a_transform) {
  std::vector<double> removed;
  // As it is, at half size, and mirrored at half size.
  for (QELtransf const& placement : {QELtransf(), scale_transf(0.5), reflect_transf({1, 2, 0}) * scale_transf(0.5)}) {
    body = shape_from("slab 0 0 60 60 26 25 22 26 23 20 26 23 19 21 27 22 23 27 23 22");
    // Measured before the transform is attached, in the coordinates in which the result is
    // measured too.
    double const volume = body_volume(body.get()), scale = placement.scaling();
    EDGE* const edge = sharp_edge_at(body.get(), {60, 30, 23});
    body->set_transform(new TRANSFORM(placement));
    // Ranges and stops are lengths in space. At half size 1.5, 2 and 17 become 0.75, 1 and 8.5,
    // which is the same chamfer in the coordinates of the body.
    std::array ranges{1.5 * scale, 2 * scale};
    // A mirror exchanges left and right, so the ranges are exchanged to stay on their faces.
    if (placement.reflect()) std::ranges::reverse(ranges);
    check_outcome(
        api_set_const_chamfers({edge}, ranges[0], ranges[1], 17 * scale, 17 * scale, 0, 0, true, true, 90, 90));
    EXPECT_TRUE(api_fix_blends({edge}).ok());
    // Taken off so that the three volumes can be compared without scaling.
    body->set_transform(nullptr);
    removed.push_back(volume - body_volume(body.get()));
  }
  // A triangle of 1.5 by 2 along what the two stops leave of the edge: 1.5 * 26 = 39. The faces
  // aren't quite flat there, so this is a rough check, and the next one compares the three
  // closely.
  EXPECT_NEAR(removed[0], 0.5 * 1.5 * 2 * (60 - 2 * 17), 1);
  for (double const volume : removed) EXPECT_NEAR(volume, removed[0], 1e-5);
}

TEST_F(extended_marks, that_ask_for_nothing_sensible_are_refused) {
  EDGE* const edge = front();
  radius_ptr law;
  EXPECT_FALSE(api_make_radius_param_rads({}, {}, law).ok());
  EXPECT_FALSE(api_make_radius_constant(-1, law).ok());
  double const none = std::numeric_limits<double>::quiet_NaN();
  EXPECT_FALSE(api_make_radius_rot_ellipse(2, 2, 1, 1, none, 0, true, law).ok());
  EXPECT_FALSE(api_make_radius_param_rads(std::array{0.0, none}, std::array{1.0, 2.0}, law).ok());
  EXPECT_FALSE(api_tvk_chamfer_edges({edge}, 1, 1, none, 1, 0, 0).ok());
  EXPECT_FALSE(api_tvk_chamfer_edges({edge}, 1, 1, 1, 1, none, 0).ok());
  EXPECT_FALSE(api_make_radius_holdline(body.get(), law).ok());
  EXPECT_FALSE(api_set_tvk_blends({edge}, nullptr).ok());
  EXPECT_FALSE(api_set_tvk_blends({}, std::make_unique<var_rad_const>(1)).ok());
  // Two edges on opposite sides of the top don't form one chain, which a single law from 1 to 2
  // would need.
  ENTITY_LIST const opposite{edge, sharp_edge_at(body.get(), edge_mid_pos(edge) + QELvector(0, 20, 0))};
  EXPECT_EQ(api_tvk_vblend(opposite, 1, 2).error_number(), BL_WRONG_INPUT);
  // After all these refusals the edge must carry no mark, so a later fix finds nothing half set.
  EXPECT_FALSE(find<ATTRIB_BLEND>(edge));
}

// With the checks of arguments on and off.
TEST_F(extended_marks, that_nothing_can_come_of_are_refused) {
  for (bool const checked : {true, false}) {
    // The switch holds beyond this test, so it is set back to on at the end.
    api_checking(checked);
    body = shape_from("block 0 0 0 20 20 20; open 10 10 20");
    std::vector<EDGE*> const sheet_edges = edges_of(body.get());
    // An edge whose coedge has no partner borders on a single face, and a blend needs two.
    EDGE* const free = *std::ranges::find_if(sheet_edges, [](EDGE const* edge) { return !edge->coedge()->partner(); });
    EXPECT_EQ(api_set_tvk_blends({free}, std::make_unique<var_rad_two_ends>(1, 2)).error_number(), BL_ON_SH_BNDRY);
    // A missing law is reported as a failed call, with or without the checks of arguments.
    EXPECT_EQ(api_set_tvk_blends({front()}, nullptr).error_number(), API_FAILED);
    body = shape_from("block 0 0 0 20 20 20");
    // Leaves smooth edges where the round meets its neighbours. One of them is then offered for a
    // chamfer, which has no corner to cut there.
    ASSERT_TRUE(api_blend_edges({front()}, 5).ok());
    double const volume = body_volume(body.get());
    std::vector<EDGE*> const edges = edges_of(body.get());
    EXPECT_FALSE(api_tvk_chamfer_edges({*std::ranges::find_if_not(edges, is_sharp)}, 1, 1, 2, 2, 0, 0).ok());
    EXPECT_NEAR(body_volume(body.get()), volume, 1e-9);
  }
  api_checking(true);
}

TEST_F(extended_marks, are_previewed_where_their_radius_is_given_as_such) {
  radius_ptr width, ellipse, steady;
  ASSERT_TRUE(api_make_radius_fixed_width(3, width).ok());
  ASSERT_TRUE(api_make_radius_rot_ellipse(4, 3, 2, 2, 0, 0.4, true, ellipse).ok());
  ASSERT_TRUE(api_make_radius_constant(3, steady).ok());
  // Pointers, because each law is moved away when it is set and its address still tells which one
  // it was. Each pass marks the same edge anew.
  for (radius_ptr* law : {&width, &ellipse, &steady}) {
    ASSERT_TRUE(api_set_tvk_blends({front()}, std::move(*law)).ok());
    BODY* made = nullptr;
    ENTITY_LIST failed;
    ASSERT_TRUE(api_preview_blends(body.get(), made, {front()}, failed).ok());
    owned_body const preview(made);
    // The constant radius alone gives a preview, of one face. For the other two the edge is
    // reported as failed and no face is made, though the call itself succeeds.
    EXPECT_EQ(failed.count(), law == &steady ? 0 : 1);
    EXPECT_EQ(faces_of(made).size(), law == &steady ? 1u : 0u);
  }
}

TEST_F(extended_marks, chamfer_every_chain_that_is_listed) {
  // Diagonally across from the front edge, with no face or vertex in common, so the two are
  // separate chains.
  EDGE* const back = sharp_edge_at(body.get(), {10, 20, 0});
  // Both ranges grow from 1 to 2 along each edge. The mean square of the width is (1 + 2 + 4) / 3
  // = 7/3, and half of that is the mean cross section.
  ASSERT_TRUE(api_tvk_chamfer_edges({front(), back}, 1, 1, 2, 2, 0, 0).ok());
  EXPECT_TRUE(check_body_validity(body.get()).ok());
  // Half the mean square of the width, along each.
  EXPECT_NEAR(body_volume(body.get()), 8000 - 2 * 20 * 7.0 / 6.0, 1e-5);
}

TEST_F(extended_marks, imprint_only_the_chosen_edges) {
  // The cylinder goes right through the block, so the graph has a circle on the bottom and one on
  // the top.
  owned_body const tool = shape_from("cylinder 10 10 -5 10 10 25 4");
  BODY* graph = nullptr;
  ASSERT_TRUE(api_tvk_slice(tool.get(), body.get(), graph).ok());
  owned_body const owned_graph(graph);
  std::vector<EDGE*> const circles = edges_of(graph);
  ASSERT_EQ(circles.size(), 2U);
  // The block is no result of a slice, and the list is empty.
  EXPECT_FALSE(api_tvk_imprint(body.get(), {}).ok());
  ASSERT_TRUE(api_tvk_imprint(graph, {circles.front()}).ok());
  // The chosen circle alone splits a face: 6 + 1 on the block, and 3 + 1 on the cylinder. With
  // both circles it would be 8 and 5.
  EXPECT_EQ(faces_of(body.get()).size(), 7U);
  EXPECT_EQ(faces_of(tool.get()).size(), 4U);
  for (BODY* each : {body.get(), tool.get()}) EXPECT_TRUE(check_body_validity(each).ok());
  // Imprinting divides faces and takes no material away.
  EXPECT_NEAR(body_volume(body.get()), 8000, 1e-6);
}

}  // namespace
}  // namespace qel
