/*
 * Puts blend marks on the edges and vertices of small bodies and checks what the marks hold, which
 * error a bad request gives and what the journal writes. A setting call leaves an attribute on the
 * edge or vertex, and a later fix turns it into faces, while the direct calls do both at once.
 * Most tests share a cube and pointers to its edges, which are good only until a blend rebuilds
 * that part of the body. Refused calls must leave the saved text of the body as it was, so saved
 * strings serve as the measure of change.
 */
#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>

#include "blnd/blend_api/edge_utilities.hpp"
#include "blnd/blend_attrib/const_chamfer.hpp"
#include "blnd/blend_attrib/const_round.hpp"
#include "blnd/blend_attrib/vertex_blend.hpp"
#include "blnd/blend_util_init/blend_context.hpp"
#include "blnd/blending.hpp"
#include "kernel/base/messages/api.hpp"
#include "kernel/base/messages/boolean.hpp"
#include "kernel/base/messages/geomhusk.hpp"
#include "kernel/boolean/boolean_api.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/healing/reblend_hooks.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/save_restore.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "tests/runner/blend_calls.hpp"
#include "tests/support/shapes.hpp"
#include "tvx/tvx_husk_api/slicing.hpp"

namespace qel {

namespace {

// Uses no fixture, since the first line needs blending to be stopped. Two starts need two stops:
// the first stop keeps the context and the solver hook, the second clears both, and a third is
// refused like the one at the outset.
TEST(lifecycle, starts_and_stops_are_counted) {
  EXPECT_EQ(api_terminate_blending().error_number(), API_FAILED);
  ASSERT_TRUE(api_initialize_blending().ok());
  blend_thread_ctx const* context = blend_thread_ctx_ptr;
  ASSERT_TRUE(api_initialize_blending().ok());
  EXPECT_TRUE(api_terminate_blending().ok());
  // The same address shows that the second start did not replace the context of the first.
  EXPECT_EQ(blend_thread_ctx_ptr, context);
  EXPECT_NE(auto_reblend_solver_func, nullptr);
  EXPECT_TRUE(api_terminate_blending().ok());
  EXPECT_EQ(blend_thread_ctx_ptr, nullptr);
  EXPECT_EQ(auto_reblend_solver_func, nullptr);
  EXPECT_EQ(api_terminate_blending().error_number(), API_FAILED);
}

class marking : public testing::Test {
 protected:
  // Members are built in this order and destroyed in reverse, so the library runs before the block
  // is made and until after it is gone.
  scenarios::started_library library;
  owned_body block = shape_from("block 0 0 0 10 10 10");
  // The edges along x, y and z all end in this corner, while far_edge shares no vertex with them.
  // The tests on corners and graphs rest on that.
  VERTEX* corner = vertex_at(block.get(), {0, 0, 10});
  EDGE* along_x = sharp_edge_at(block.get(), {5, 0, 10});
  EDGE* along_y = sharp_edge_at(block.get(), {0, 5, 10});
  EDGE* along_z = sharp_edge_at(block.get(), {0, 0, 5});
  EDGE* far_edge = sharp_edge_at(block.get(), {10, 10, 5});
};

TEST_F(marking, several_vertices_are_marked_at_once) {
  VERTEX* const other = vertex_at(block.get(), {10, 0, 10});
  EXPECT_EQ(vertex_blends({}, 1, 1, false).error_number(), GEOMHUSK_NO_EDGES);
  // The good vertex comes first in the list, yet it must stay unmarked: the whole list is checked
  // before the first mark is made.
  EXPECT_EQ(vertex_blends({corner, along_x}, 1, 1, false).error_number(), GEOMHUSK_WRONG_ENTITY);
  EXPECT_FALSE(find_vblend_attrib(corner));
  ASSERT_TRUE(vertex_blends({corner, other}, 2, 0.5, false).ok());
  for (VERTEX const* vertex : {corner, other}) EXPECT_EQ(find_vblend_attrib(vertex)->bulge(), 0.5);
}

TEST_F(marking, a_blend_rests_on_one_body) {
  // This block touches the cube at x = 10 but is a body of its own, so its faces cannot share a
  // blend with those of the cube.
  owned_body const other = shape_from("block 10 0 0 20 10 10");
  FACE *const face = faces_of(block.get())[0], *const support = faces_of(block.get())[1];
  FACE* const beyond = faces_of(other.get())[1];
  plane const across({5, 0, 0}, {1, 0, 0});
  EXPECT_EQ(api_set_ee_cr_blend(block.get(), face, beyond, bl_convex, NULL_REF, 1).error_number(), BL_NOT_SAME_OWNER);
  // The first two faces belong together here, and only the third is from the other body, so it has
  // to be checked as well.
  EXPECT_EQ(api_set_exp_const_round(face, support, beyond, 1, true, across, false, false).error_number(),
            BL_NOT_SAME_OWNER);
}

// Nothing is passed over, though the smooth edges go on beyond it.
TEST_F(marking, a_smooth_edge_cannot_be_blended) {
  // Rounding the two upright edges in front makes the rim of the top run smoothly round those
  // corners.
  ASSERT_TRUE(api_blend_edges({along_z, sharp_edge_at(block.get(), {10, 0, 5})}, 3).ok());
  ENTITY_LIST rim;
  for (EDGE* edge : edges_of(block.get())) {
    // Only edges lying in the top face have their middle at exactly z = 10.
    if (edge_mid_pos(edge).z() == 10) rim.add(edge);
  }
  ASSERT_TRUE(api_blend_edges(rim, 0.3).ok());
  std::vector<EDGE*> const edges = edges_of(block.get());
  // The round of 0.3 on the front edge touches the top at y = 0.3, and there it leaves a smooth
  // edge.
  ENTITY_LIST const smooth{*std::ranges::find_if(edges, [](EDGE* edge) {
    return same_point(edge_mid_pos(edge), {5, 0.3, 10});
  })};
  // Setting the mark succeeds even on a smooth edge, and the refusal comes only from the fix.
  ASSERT_TRUE(api_set_const_rounds(smooth, 1).ok());
  EXPECT_EQ(api_fix_blends(smooth).error_number(), BL_SMOOTH_EDGE);
}

TEST_F(marking, an_edge_of_a_wire_has_no_faces_to_blend) {
  owned_body const tool = shape_from("block 5 5 5 15 15 15");
  BODY* wires = nullptr;
  // The slice yields a body of bare edges where the faces of the two blocks cross, so these edges
  // have no face on either side.
  ASSERT_TRUE(api_tvk_slice(tool.get(), block.get(), wires).ok());
  owned_body const graph(wires);
  ENTITY_LIST const edge{edges_of(wires)[0]};
  // The same edge gives different errors: marking it reports a sheet boundary, while the direct
  // chamfer reports that it is not on a solid.
  EXPECT_EQ(api_set_const_rounds(edge, 1).error_number(), BL_ON_SH_BNDRY);
  EXPECT_EQ(api_chamfer_edges(edge, 1).error_number(), GEOMHUSK_NOT_ON_SOLID);
  EXPECT_EQ(api_unite(wires, block.get()).error_number(), BOOL_NOT_SOLID);
}

TEST_F(marking, a_mark_replaces_the_previous_one_until_it_is_deleted) {
  std::string const unmarked = save_to_string(block.get());
  ASSERT_TRUE(api_set_const_chamfers({along_x}, 1, 2).ok());
  EXPECT_EQ(find<ATTRIB_CONST_CHAMFER>(along_x)->right_range(), 2);
  // Two equal radii make a constant round, which is why the constant type is looked for below. The
  // single attribute left on the edge shows that the chamfer has gone.
  ASSERT_TRUE(api_set_var_blends({along_x, along_y, along_z}, 1.5, 1.5).ok());
  ASSERT_EQ(attribs_of(along_x).size(), 1u);
  ATTRIB_CONST_ROUND const* round = find<ATTRIB_CONST_ROUND>(along_x);
  EXPECT_EQ(round->radius(), 1.5);

  // An edge may run either way, so the end at the corner has to be found before its setback can be
  // read.
  blend_end const at_corner = along_x->start() == corner ? at_start : at_end;
  ASSERT_TRUE(api_set_vblend(corner, 0.5, 3).ok());
  EXPECT_EQ(find_vblend_attrib(corner)->bulge(), 0.5);
  // The vertex blend writes its setback of 3 into the round of the edge, only at the end that
  // meets the corner. The far end keeps 0.
  EXPECT_EQ(round->setback_at(at_corner), 3);
  EXPECT_EQ(round->setback_at(opposite(at_corner)), 0);
  ASSERT_TRUE(api_set_vblend_autoblend(corner).ok());
  EXPECT_EQ(find_vblend_attrib(corner)->bl_v_auto(), bl_v_auto_linear);
  // The automatic setback replaces the 3 and may not be less than the radius of 1.5. The round is
  // still the same object, so the pointer from before can be read again.
  EXPECT_GE(round->setback_at(at_corner), 1.5);

  ASSERT_TRUE(api_delete_blends({along_x, along_y, along_z, corner}).ok());
  // Equal text means that no trace is left on the edges or the vertex, not just that the marks
  // cannot be found.
  EXPECT_EQ(save_to_string(block.get()), unmarked);
}

TEST_F(marking, a_fix_passes_over_edges_without_a_mark) {
  // The hull is a box of 20 by 20 by 10 with a bevel of 1 along one top edge. The three marked
  // edges follow its outline at x = 0, and the middle one is shorter than the radius of 2.
  owned_body const chamfered =
      shape_from("hull 0 0 0 20 0 0 0 20 0 20 20 0 0 20 10 20 20 10 0 0 9 20 0 9 0 1 10 20 1 10");
  ENTITY_LIST const rounded{sharp_edge_at(chamfered.get(), {0, 10, 10}), sharp_edge_at(chamfered.get(), {0, 0, 5}),
                            sharp_edge_at(chamfered.get(), {0, 0.5, 9.5})};
  ASSERT_TRUE(api_set_const_rounds(rounded, 2).ok());
  EXPECT_TRUE(api_fix_blends(ENTITY_LIST(edges_of(chamfered.get()))).ok());
}

TEST_F(marking, bad_arguments_change_nothing) {
  owned_body const sheet = shape_from("wall 0 10 0 0 10 0 10 10");
  EDGE* fold = sharp_edge_at(sheet.get(), {10, 0, 5});
  // The next edge round the face borders the sheet, unlike the fold between the two walls.
  EDGE* rim = fold->coedge()->next()->edge();
  // One good mark is there beforehand, so a refused call that dropped or altered it would show up
  // in the saved text.
  ASSERT_TRUE(api_set_const_rounds({along_x}, 1).ok());
  std::string const before = save_to_string({block.get(), sheet.get()});

  // No outcome has this number, so it stands for cases where only the failure matters and not its
  // code.
  constexpr int any = -1;
  std::pair<std::function<outcome()>, int> const cases[] = {
      {[&] { return api_set_const_rounds({along_x}, -1); }, any},
      {[&] { return api_set_const_chamfers({along_x}, 1, NAN); }, any},
      {[&] {
         return api_set_const_rounds({along_y, corner}, 1);
       },
       API_NO_EDGE},
      {[&] { return api_set_const_rounds({along_x}, 2, 6, 6); }, BL_SETBACK_TOO_LARGE},
      {[&] {
         return api_set_const_rounds({fold, rim}, 1);
       },
       BL_ON_SH_BNDRY},
      {[&] { return api_set_vblend(corner, 3); }, any},
      {[&] { return api_set_vblend(corner, 1, 11); }, BL_SETBACK_TOO_LARGE},
      {[&] { return api_set_vblend_auto(fold->start()); }, BL_ON_SH_BNDRY},
      {[&] { return api_delete_exp_blends({along_x}); }, any},
      {[&] { return api_blend_edges({}, 1); }, API_EMPTY_LIST},
      {[&] { return api_blend_edges({fold}, 1); }, GEOMHUSK_NOT_ON_SOLID},
      {[&] { return api_chamfer_edges({along_y}, -1); }, any},
      {[&] {
         return api_fix_blends({along_x, along_x->coedge()});
       },
       any},
  };
  // The cases share the same bodies, which works only because each refused call leaves them
  // unchanged. Lists that start with a good edge, such as along_y before the corner, also show
  // that nothing is marked halfway.
  for (auto const& [call, code] : cases) {
    SCOPED_TRACE(&call - &cases[0].first);
    outcome const result = call();
    EXPECT_FALSE(result.ok());
    EXPECT_TRUE(code == any || result.error_number() == code) << find_err_ident(result.error_number());
    EXPECT_EQ(save_to_string({block.get(), sheet.get()}), before);
  }
  // Setbacks of 6 at both ends need 12 on an edge that is 10 long. The error must also name the
  // edge at fault.
  outcome const too_long = api_set_const_rounds({along_x}, 2, 6, 6);
  EXPECT_EQ(blend_error_of(too_long)->entity0(), along_x);
}

TEST_F(marking, a_graph_holds_the_marks_that_touch) {
  // The fourth edge is marked like the others but touches none of them, so it must not turn up in
  // their graph.
  ASSERT_TRUE(api_set_const_rounds({along_x, along_y, along_z, far_edge}, 1).ok());
  ENTITY_LIST graph{along_x, along_y, along_z};
  mark_blend_vertices(graph, graph);
  EXPECT_EQ(find_vblend_attrib(corner)->bulge(), 1);

  // The list still holds the three edges and is refilled by the call. The edge asked for comes
  // first, and the order of the rest is left open.
  ASSERT_TRUE(api_blend_graph(along_y, graph).ok());
  EXPECT_EQ(graph.first(), along_y);
  EXPECT_TRUE(std::ranges::is_permutation(graph.array(), std::vector<ENTITY*>{along_x, along_y, along_z, corner}));
  // An edge without a mark belongs to no graph, and the old contents of the list must go.
  ASSERT_TRUE(api_blend_graph(sharp_edge_at(block.get(), {5, 0, 0}), graph).ok());
  EXPECT_TRUE(graph.empty());
}

TEST_F(marking, sequences_follow_a_tangent_rim) {
  // The arc from (10, -5) to (10, 5) through (15, 0) has its centre at (10, 0) and radius 5, so it
  // meets both lines tangentially.
  owned_body const prism = shape_from("prism 0 8 0 -5 10 -5 via 15 0 10 5 0 5");
  EDGE* line = sharp_edge_at(prism.get(), {5, -5, 8});
  EDGE* arc = sharp_edge_at(prism.get(), {15, 0, 8});
  EDGE* other_line = sharp_edge_at(prism.get(), {5, 5, 8});

  ENTITY_LIST chain, sequence;
  ASSERT_TRUE(api_smooth_edge_seq(line, chain).ok());
  EXPECT_EQ(chain.array<EDGE>(), (std::vector{line, arc, other_line}));

  ASSERT_TRUE(api_set_const_rounds({line, arc}, 1).ok());
  ASSERT_TRUE(api_set_const_rounds({other_line}, 2).ok());
  // The second line is still tangent to the arc, but its radius of 2 ends the sequence of radius
  // 1.
  ASSERT_TRUE(api_blend_seq(line, sequence).ok());
  EXPECT_EQ(sequence.array<EDGE>(), (std::vector{line, arc}));

  ASSERT_TRUE(api_delete_blends({line, arc}).ok());
  // With the marks of radius 1 gone, the radius of 2 passes from the second line over the arc to
  // the first.
  EXPECT_EQ(propogate_round_attribute(other_line, sequence), propagation::done);
  EXPECT_EQ(find<ATTRIB_CONST_ROUND>(line)->radius(), 2);
}

TEST_F(marking, the_journal_records_each_call) {
  // The process number keeps test runs that go on at the same time out of each other's folder.
  auto const folder = std::filesystem::path(testing::TempDir()) / ("journal-" + std::to_string(getpid()));
  OrvoOptions options;
  options.start_journal((folder / "calls.scm").c_str());
  // The folder does not exist yet, so the journal file cannot be opened.
  EXPECT_TRUE(api_set_const_rounds({along_x}, 2, 0, 0, 0, 0, /*start_sb_diff_set=*/true, /*end_sb_diff_set=*/true, 0, 0,
                                   bl_how_default, &options)
                  .ok())
      << "a journal that cannot be opened does not stop the call";

  std::filesystem::create_directories(folder);
  ENTITY_LIST found;
  // From here on the outcomes are mostly ignored, because the text written for each call is what
  // counts. The same options now find their folder.
  api_set_const_rounds({along_x}, 2, 0, 0, 0, 0, /*start_sb_diff_set=*/true, /*end_sb_diff_set=*/true, 0, 0,
                       bl_how_default, &options);
  // This call with a bulge of -1 has no line in the expected text; the one vertex line there, with
  // 0.5, comes from the automatic call after it.
  api_set_vblend(corner, -1, 0, slope_continuous, bl_v_unset, &options);
  api_set_vblend_auto(corner, 0.5, slope_continuous, bl_v_unset, &options);
  api_blend_seq(along_x, found, &options);
  api_delete_blends({along_x, corner}, &options);
  api_set_const_chamfers({along_x}, 1, 2, 0, 0, 0, 0, /*start_sb_diff_set=*/true, /*end_sb_diff_set=*/true, 0, 0,
                         &options);
  api_blend_graph(along_x, found, &options);
  api_smooth_edge_seq(along_x, found, &options);
  // The fix may rebuild the cube, so the calls after it look up their edges and vertices afresh
  // instead of using the fixture's.
  api_fix_blends({along_x}, &options);
  api_blend_edges({sharp_edge_at(block.get(), {5, 10, 10})}, 1, &options);
  api_chamfer_vertices({vertex_at(block.get(), {0, 0, 0})}, 1, false, &options);
  api_chamfer_vertex(vertex_at(block.get(), {10, 0, 0}), 1, QELvector(1, -1, -1), &options);
  api_chamfer_vertex(vertex_at(block.get(), {10, 10, 0}), 1, sharp_edge_at(block.get(), {10, 10, 5}), 2,
                     sharp_edge_at(block.get(), {5, 10, 0}), 3, sharp_edge_at(block.get(), {10, 5, 0}), false,
                     &options);
  api_make_flat_on_faces({0, 10, 0}, 1, nullptr, nullptr, 0, block.get(), &options);

  owned_body const other = shape_from("block 0 0 0 10 10 10");
  api_chamfer_edges({sharp_edge_at(other.get(), {5, 0, 0})}, 1, 1, &options);
  ENTITY_LIST const staged{sharp_edge_at(other.get(), {5, 10, 10})};
  // Made without options, so it leaves no line in the journal.
  api_set_const_rounds(staged, 1);
  BODY *sheet = nullptr, *wire = nullptr;
  // The last three calls form a chain: the sheet comes from the marks, the wire from the sheet and
  // the body, and the completion needs both.
  api_make_blend_sheet(staged, sheet, &options);
  api_make_blend_wire(sheet, other.get(), wire, &options);
  EXPECT_TRUE(api_complete_blends(wire, sheet, other.get(), &options).ok());

  std::string commands;
  std::ifstream file(folder / "calls.scm");
  for (std::string line; std::getline(file, line);) {
    // Only the commands and the notes about missing procedures are compared; whatever else the
    // journal holds is passed over.
    if (line.find("(blend:") != line.npos || line.find("(solid:") != line.npos || line.starts_with("; Sorry"))
      commands += line + "\n";
  }
  // The lines must stand in the order of the calls.
  EXPECT_EQ(commands,
            "(blend:const-rad-on-edge entityList radius start_setback end_setback )\n"
            "(blend:vertex vertex \"bulge\" 5.00000000000000000000e-01 \"autosetback\" )\n"
            "; Sorry. Journal procedure not available.\n"
            "(blend:delete entity )\n"
            "(blend:chamfer-on-edge entityList left_offset right_offset start_setback end_setback )\n"
            "(define resultList (blend:get-network in_entity ))\n"
            "(define edgeList (blend:get-smooth-edges edge ))\n"
            "(blend:network entityList )\n"
            "(define resultBody (solid:blend-edges edge_list radius ))\n"
            "(define resultBody (solid:chamfer-vertices vertex_list offset straight ))\n"
            "(define resultBody (solid:chamfer-vertex vertex offset normal ))\n"
            "(define resultBody (solid:chamfer-vertex vertex offset1 edge1 offset2 edge2 offset3 edge3 straight ))\n"
            " (define resultBody (solid:flat-on-face point offset   body ))\n"
            "(define resultBody (solid:chamfer-edges edge_list left_range right_range ))\n"
            " (define sheet_body (blend:make-sheet entity_list ))\n"
            " (define wire_body (blend:make-wire sheet_body blank_body ))\n"
            "(define resultBody (blend:complete wire_body sheet_body blank_body )) \n");
  std::filesystem::remove_all(folder);
}

}  // namespace

}  // namespace qel
