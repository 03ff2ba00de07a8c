// Entities that are used, or named by a mark, after an operation has taken them away.
#include "blnd/blend_attrib/blend_attribute.hpp"
#include "blnd/blending.hpp"
#include "kernel/base/messages/api.hpp"
#include "kernel/base/messages/boolean.hpp"
#include "kernel/base/messages/topology.hpp"
#include "kernel/geometry/analytic_curves.hpp"
#include "kernel/model/save_restore.hpp"
#include "kernel/modelling.hpp"
#include "tests/runner/blend_calls.hpp"
#include "tests/support/expectations.hpp"
#include "tvx/extended_blending.hpp"

namespace qel {

namespace {

class lost_entities_in_blending : public testing::Test {
 protected:
  // Looks the edge up in the body as it is now, so it has to be called before the operation that
  // takes the edge away.
  EDGE* edge_at(QELposition const& point) const { return sharp_edge_at(body_.get(), point); }
  FACE* face_at(QELposition const& point) const {
    return static_cast<FACE*>(
        scenarios::chosen_entity(body_.get(), {scenarios::entity_choice::face, {point.x(), point.y(), point.z()}}));
  }

  // Stands before the body, so that the body is deleted first, while the library still runs.
  scenarios::started_library library_;
  owned_body body_ = shape_from("block 0 0 0 10 10 10");
};

// Rounds take the edges beside their own, whose memory others would soon have.
TEST_F(lost_entities_in_blending, stay_lost) {
  // Listed once, before the first round. Later turns use pointers to edges that earlier rounds may
  // have taken, which is the point of the test.
  std::vector<EDGE*> const edges = edges_of(body_.get());
  int made = 0;
  for (EDGE* edge : edges) {
    outcome const result = api_blend_edges({edge}, 1);
    if (result.ok()) {
      ++made;
    } else {
      // A lost edge has to be recognised as such by blending, by marking and by a plain query
      // alike.
      EXPECT_EQ(result.error_number(), API_NULL_ENTITY);
      EXPECT_EQ(api_set_const_rounds({edge}, 1).error_number(), API_NULL_ENTITY);
      EXPECT_THROW(edge_mid_pos(edge), orvo_exception);
    }
  }
  EXPECT_GE(made, 4);
  // At least one edge must have been lost, or the refusals above were never tried.
  EXPECT_LT(made, 12);
  EXPECT_TRUE(check_body_validity(body_.get()).ok());
}

// The face is split, and the mark goes on with the piece that keeps it. Then the face goes.
TEST_F(lost_entities_in_blending, make_marks_incomplete) {
  FACE *const top = face_at({5, 5, 10}), *const side = face_at({5, 0, 5});
  ASSERT_OK(api_set_ee_cr_blend(body_.get(), top, side, bl_convex, NULL_REF, 1));
  std::string const marked = save_to_string(body_.get());
  // Setbacks of 10 on a block of 10 cut from the far top edge right down to the opposite corners,
  // which uses up the whole top face that the mark names.
  ASSERT_OK(api_chamfer_edges({edge_at({5, 10, 10})}, 10, 10));
  std::string const saved = save_to_string(body_.get());
  owned_body const restored(restore_body_from_string(saved));
  // The incomplete mark does not come back from the saved text, while on the live body the fix
  // refuses it.
  EXPECT_EQ(find<ATTRIB_BLEND>(restored.get()), nullptr);
  EXPECT_EQ(api_fix_blends({body_.get()}).error_number(), BL_WRONG_INPUT);

  // The counterpart: the same mark, saved before the chamfer, can still be fixed. A round of
  // radius 1 along 10 takes off 10 * (1 - pi / 4), about 2.15.
  owned_body const before(restore_body_from_string(marked));
  EXPECT_TRUE(api_fix_blends({before.get()}).ok());
  expect_solid(before, 1000 - 10 * (1 - std::numbers::pi / 4));
}

TEST_F(lost_entities_in_blending, are_no_side_edges) {
  // The mark on the blended edge also names the far one, in the last argument of the call.
  // Rounding the far edge then takes it away.
  EDGE *const blended = edge_at({5, 0, 10}), *const far = edge_at({5, 10, 10});
  ASSERT_OK(api_set_tvk_blends({blended}, std::make_unique<var_rad_two_ends>(1, 1), nullptr, nullptr, nullptr, nullptr,
                               nullptr, nullptr, nullptr, true, true, 0, 0, far));
  ASSERT_OK(api_blend_edges({far}, 1));
  EXPECT_EQ(api_fix_blends({blended}).error_number(), BL_WRONG_INPUT);
  BODY* sheet = nullptr;
  EXPECT_EQ(api_make_blend_sheet({blended}, sheet).error_number(), BL_WRONG_INPUT);
  owned_body const restored(restore_body_from_string(save_to_string(body_.get())));
  // The one mark set here named the lost edge, so the restored body has none.
  for (EDGE const* edge : edges_of(restored.get())) EXPECT_EQ(find<ATTRIB_BLEND>(edge), nullptr);
}

TEST_F(lost_entities_in_blending, are_refused_beside_others) {
  EDGE *const first = edge_at({5, 0, 10}), *const second = edge_at({5, 10, 10});
  ASSERT_OK(api_set_const_rounds({first, second}, 1));
  // Fetched while the edge is still there, to be used below after the fix has taken it.
  auto const* const mark = find<ATTRIB_BLEND>(first);
  ASSERT_OK(api_fix_blends({first}));
  // The second edge is present and marked, yet one lost edge in the list is enough to refuse the
  // whole call.
  EXPECT_EQ(api_fix_blends({second, first}).error_number(), API_NULL_ENTITY);
  BODY* preview = nullptr;
  ENTITY_LIST failed;
  EXPECT_EQ(api_preview_blends(body_.get(), preview, {second, first}, failed).error_number(), API_NULL_ENTITY);
  std::unique_ptr<curve> section;
  // The mark was reached through no list here, and its lost edge still has to be noticed.
  EXPECT_EQ(api_make_blend_cross_curve(mark, 5, section).error_number(), API_NULL_ENTITY);
}

TEST_F(lost_entities_in_blending, nothing_marked) {
  EDGE *const marked = edge_at({5, 0, 10}), *const other = edge_at({5, 10, 10});
  EXPECT_EQ(api_fix_blends({other}).error_number(), BL_EMPTY_SEQUENCE);
  // Edges without marks are not wrong in themselves; the error says that there is nothing to do.
  EXPECT_EQ(api_fix_blends({other, edge_at({5, 0, 0})}).error_number(), BL_EMPTY_SEQUENCE);
  owned_body const beside = shape_from("block 20 0 0 30 10 10");
  ASSERT_OK(api_set_const_rounds({marked}, 1));
  // One marked edge is enough. The others are passed over, even the one from another body.
  EXPECT_TRUE(api_fix_blends({sharp_edge_at(beside.get(), {25, 0, 10}), other, marked}).ok());
}

// A graph that two bodies meet in outlives them, and changes to them.
TEST_F(lost_entities_in_blending, are_in_no_graph) {
  ASSERT_OK(api_initialize_vornic_blending());
  // The order matters: the changes before rounded delete a body, and the check of error numbers
  // below relies on that.
  enum change { no_tool, no_blank, rounded, drilled, moved };
  for (change const each : {no_tool, no_blank, rounded, drilled, moved}) {
    for (bool const selective : {true, false}) {
      SCOPED_TRACE(testing::Message() << "change " << each << (selective ? ", selective" : ""));
      owned_body blank = shape_from("block 0 0 0 10 10 10"), tool = shape_from("block 3 -1 5 12 7 12");
      BODY* graph = nullptr;
      if (selective) {
        std::vector<FACE*> of_tool, of_blank;
        for (FACE* from : faces_of(tool.get())) {
          // Pairs each face of the tool with each face of the blank. Both lists grow together to 6
          // * 6 = 36, and equal places in them form a pair.
          for (FACE* with : faces_of(blank.get())) of_tool.push_back(from), of_blank.push_back(with);
        }
        // The selective way runs in three steps, start, intersect and complete, and the change
        // comes between the last two.
        ASSERT_OK(api_boolean_start(tool.get(), blank.get()));
        ASSERT_OK(api_selectively_intersect(of_tool, of_blank));
      } else {
        ASSERT_OK(api_tvk_slice(tool.get(), blank.get(), graph));
      }
      // Stays empty in the selective case, where no graph is handed out.
      owned_body const owned_graph(graph);

      if (each == no_tool) tool.reset();
      if (each == no_blank) blank.reset();
      if (each == rounded) check_outcome(api_blend_edges({sharp_edge_at(blank.get(), {5, 0, 10})}, 1));
      if (each == drilled) check_outcome(api_subtract(shape_from("cylinder 7 7 -1 7 7 12 2").release(), blank.get()));
      if (each == moved) check_outcome(api_apply_transf(tool.get(), translate_transf({1, 0, 0})));
      // Taken after the change, so that the comparison at the end shows what the last step did and
      // not the change itself.
      std::string const before = blank ? save_to_string(blank.get()) : "";
      // Both ways now try to finish with what they worked out before the change.
      outcome const done =
          selective ? api_boolean_complete(SUBTRACTION) : api_tvk_imprint(graph, ENTITY_LIST(edges_of(graph)));
      EXPECT_FALSE(done.ok());
      if (each < rounded) {
        EXPECT_EQ(done.error_number(), selective ? API_NULL_ENTITY : API_FAILED);
      }
      // The refusal must leave the blank untouched, if there still is one.
      EXPECT_EQ(blank ? save_to_string(blank.get()) : "", before);
    }
  }
  std::ignore = api_terminate_vornic_blending();
}

// The plane misses the block, and the tool goes with the failed call.
TEST_F(lost_entities_in_blending, are_no_open_boolean) {
  FACE* faces[] = {face_at({5, 5, 10})};
  QELunit_vector const up(0, 0, 1);
  EXPECT_EQ(api_make_flat_on_faces({5, 5, 10}, 20, &up, faces, 1, body_.get()).error_number(), BL_CHAMF_BAD_GRAPH);
  // Were a boolean left open by the failure, this call would go on with it, although its tool is
  // gone.
  EXPECT_EQ(api_selectively_intersect(faces, faces).error_number(), BOOL_NOT_STARTED);
}

// Its apex is an edge without a curve.
TEST(apex_of_a_cone, is_refused) {
  scenarios::started_library const library;
  ASSERT_OK(api_initialize_vornic_blending());
  owned_body const cone = shape_from("cone 0 0 0 0 0 10 5 0");
  EDGE *apex = nullptr, *rim = nullptr;
  // Sorts the edges by whether they have a curve: the one without is the apex, the other the rim.
  for (EDGE* edge : edges_of(cone.get())) (edge->geometry() ? rim : apex) = edge;
  ASSERT_TRUE(apex && rim);
  // The cone has two faces. The apex belongs to the side, so the other one is the base.
  FACE *const side = apex->coedge()->face(), *const base = faces_of(cone.get()).front() == side
                                                               ? faces_of(cone.get()).back()
                                                               : faces_of(cone.get()).front();
  CURVE* along = nullptr;
  EDGE *first = nullptr, *last = nullptr;
  std::array positions{QELposition(5, 0, 0)};
  std::array const radii{1.0};
  EXPECT_EQ(api_smooth_edges_to_curve({apex}, along, first, last).error_number(), API_NO_CURVE);
  EXPECT_EQ(api_tvk_vblend(apex, 1, 2).error_number(), API_NO_CURVE);
  EXPECT_EQ(api_blend_edges_pos_rad({apex}, positions, radii).error_number(), API_NO_CURVE);
  EXPECT_EQ(api_tvk_edge_project(cone.get(), apex, true, 1, true, {0, 0, 1}).error_number(), API_NO_CURVE);
  // The error depends on the part the apex plays: here it is the edge to be blended, and in the
  // next call the holdline.
  EXPECT_EQ(api_blend_holdline({apex}, {rim}, true, true).error_number(), BL_BLENDED_EDGE_NULL_GEOM);
  EXPECT_EQ(api_blend_holdline({rim}, {apex}, true, true).error_number(), BL_HOLDLINE_NULL_GEOM);
  EXPECT_EQ(api_blend_holdline_face_face(side, base, {apex}, true, QELposition(6, 0, -1), bl_convex).error_number(),
            BL_HOLDLINE_NULL_GEOM);
  straight path({0, 0, 0}, {1, 0, 0});
  path.limit({0, 5});
  // Setting this mark is accepted even though the apex has no curve. The refusal comes with the
  // fix.
  ASSERT_OK(
      api_set_ee_vr_blend(cone.get(), apex, base, bl_convex, QELposition(1, 0, 2), path, new var_rad_two_ends(1, 2)));
  EXPECT_EQ(api_fix_blends({cone.get()}).error_number(), TVX_NO_GEOM_EF);
  std::ignore = api_terminate_vornic_blending();
}

}  // namespace

}  // namespace qel
