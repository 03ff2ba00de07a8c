// The setters, and what the marks on edges do as those are split, merged and moved.
#include "blnd/blend_attrib/chamfer_setters.hpp"
#include "blnd/blend_attrib/const_chamfer.hpp"
#include "blnd/blend_attrib/const_round.hpp"
#include "blnd/blend_attrib/face_face_setting.hpp"
#include "blnd/blend_attrib/vertex_blend.hpp"
#include "blnd/blend_attrib/vertex_blend_setting.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "kernel/base/version.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/model/copy.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/primitives.hpp"
#include "kernel/topology/split_merge.hpp"
#include "tests/blnd/blend_attrib/marked_block.hpp"

namespace qel {

namespace {

using Marking = leak_checked;

// Left and right depend on the edge's direction, so tests ask by face instead. A face that is not
// the left one is taken to be the right one.
double range_on(FACE const* face, EDGE const* edge) {
  ATTRIB_CONST_CHAMFER const* const chamfer = find<ATTRIB_CONST_CHAMFER>(edge);
  return chamfer->left_face() == face ? chamfer->left_range() : chamfer->right_range();
}

// Turns a vertex into an end of the edge. A vertex that is not the start counts as the end.
double setback_at(VERTEX const* vertex, EDGE const* edge) {
  return find_ffblend_attrib(edge)->setback_at(edge->start() == vertex ? at_start : at_end);
}

TEST_F(Marking, AChainOfChamfersKeepsOneRangeOnOneSide) {
  marked_block const block;
  for (FACE const* face : faces_of(block.body.get())) {
    std::vector<EDGE*> rim = edges_of(face);
    // Puts the edges out of order, so the setter has to find the chain itself.
    std::swap(rim[1], rim[2]);
    set_const_chamfers(ENTITY_LIST(rim), 1.0, 2.0);
    // The first edge in the list decides: its left side gets 1.0, and the rest must follow on the
    // same side of the chain, whatever their own directions.
    double const first = side_coedge(rim[0], left_side)->face() == face ? 1.0 : 2.0;
    for (EDGE const* edge : rim) {
      EXPECT_EQ(range_on(face, edge), first);
      // Neighbouring faces share edges, so most of these were marked in an earlier round and the
      // old chamfer must have been replaced.
      EXPECT_EQ(attribs_of<ATTRIB_BLEND>(edge).size(), 1u);
    }
  }
}

TEST_F(Marking, AMirroredChamferKeepsEachRangeOnItsFace) {
  marked_block const block;
  set_const_chamfers({block.edge}, 1.0, 2.0);
  double const on_top = range_on(block.top, block.edge);
  // A reflection swaps left and right, so the two ranges must change places to stay on their
  // faces.
  transform_entity(block.body.get(), reflect_transf({1, 0, 0}));
  EXPECT_EQ(range_on(block.top, block.edge), on_top);
  EXPECT_TRUE(find_ffblend_attrib(block.edge)->convex());
}

TEST_F(Marking, LengthsAreStoredInTheBodysCoordinates) {
  marked_block const block;
  // Puts the scaling into the body's transform. A radius of 4 given in the outer space is then
  // stored as 2, and a setback of 12 as 6.
  check_outcome(api_apply_transf(block.body.get(), scale_transf(2.0)));
  auto const stored = [&] {
    auto const* const round = find<ATTRIB_CONST_ROUND>(block.edge);
    return std::pair(round->radius(), round->setback_at_end());
  };
  set_const_rounds({block.edge}, 4.0, 0.0, 12.0);
  EXPECT_EQ(stored(), std::pair(2.0, 6.0));
  // Setting a round without setbacks clears the old ones as well.
  set_const_round(block.edge, 6.0);
  EXPECT_EQ(stored(), std::pair(3.0, 0.0));

  // Under this older version lengths are stored just as given.
  orvo_version_span const old(OrvoVersion(10, 0, 0));
  set_const_rounds({block.edge}, 4.0, 0.0, 2.0);
  EXPECT_EQ(stored(), std::pair(4.0, 2.0));
}

TEST_F(Marking, SetbacksMustFitTheEdge) {
  marked_block const block;
  // The edge is 10 long: 4 + 5 fits and 6 + 5 does not. The last row adds up to 9 but is refused,
  // so a negative setback at one end makes no room for the other.
  for (auto const& [start, end, fit] :
       {std::tuple(0.0, 0.0, true), {4.0, 5.0, true}, {6.0, 5.0, false}, {12.0, 0.0, false}, {-3.0, 12.0, false}}) {
    // Removes the round of an earlier row, which would otherwise be found after a refusal.
    delete_blend(block.edge);
    outcome const result = bulletin_block([&] { set_const_rounds({block.edge}, 1.0, start, end); });
    EXPECT_EQ(result.error_number(), fit ? 0 : int{BL_SETBACK_TOO_LARGE}) << start << " " << end;
    EXPECT_EQ(find_ffblend_attrib(block.edge) != nullptr, fit);
    if (!fit) {
      EXPECT_EQ(blend_error_of(result)->entity0(), block.edge);
    }
  }
}

TEST_F(Marking, SetbacksAreMeasuredAlongTheEdge) {
  // An eighth of an ellipse, whose speed is about 7 at one end and 1 at the other, and its length 3.2. The edge runs
  // against it, so negating the parameter moves both ends.
  marked_block const block;
  ellipse const shape({0, 0, 0}, {0, 0, 1}, {10, 0, 0}, 0.1);
  auto const vertex = [&](double t) { return new VERTEX(new APOINT(shape.eval_position(t))); };
  (void)bulletin_block([&] {
    EDGE const* const edge = new EDGE(vertex(0.8), vertex(0.0), make_curve(shape), REVERSED);
    for (double const setback : {2.0, 3.1, 3.3}) {
      EXPECT_EQ(setback_too_large(edge, setback, 0.0), setback > 3.2);
      EXPECT_EQ(setback_too_large(edge, 0.0, setback), setback > 3.2);
      EXPECT_EQ(setback_too_large(edge, 0.5 * setback, 0.5 * setback), setback > 3.2);
    }
    // Before, each was judged by the speed at its own end.
    orvo_version_span const earlier(OrvoVersion(16, 0, 0));
    // The parameter range is 0.8. At a speed of about 7 it seems 5.7 long at the start, enough for
    // 2.0, but at a speed of 1 it seems only 0.8 long at the end.
    EXPECT_FALSE(setback_too_large(edge, 2.0, 0.0));
    EXPECT_TRUE(setback_too_large(edge, 0.0, 2.0));
    // Returns a failure on purpose: it makes the block roll back, which removes the edge and
    // vertices that belong to no body.
    return outcome(BL_INTERNAL_ERR);
  });
}

TEST_F(Marking, TheBoundaryOfASheetIsRefused) {
  // Two walls 5 high that meet in a fold. The fold has a face on either side, while the rim next
  // to it has only one.
  owned_body const wall(make_wall({{{0, 0}}, {{10, 0}}, {{10, 10}}}, 0.0, 5.0));
  VERTEX* const corner = vertex_at(wall.get(), {10, 0, 5});
  EDGE* const fold = sharp_edge_at(wall.get(), {10, 0, 2});
  EDGE* const rim = fold->coedge()->next()->edge();
  EXPECT_EQ(failure_of([&] { set_const_rounds({fold, rim}, 1.0); }), BL_ON_SH_BNDRY);
  EXPECT_EQ(failure_of([&] { set_const_chamfer(rim, 1.0, 1.0); }), BL_ON_SH_BNDRY);
  EXPECT_EQ(failure_of([&] { set_vblend(corner, 1.0, 0.0); }), BL_ON_SH_BNDRY);
  EXPECT_EQ(failure_of([&] { set_vblend_auto(corner, 1.0); }), BL_ON_SH_BNDRY);
  // The fold came first in the refused list and is valid by itself, so this shows that a refusal
  // leaves nothing half done.
  EXPECT_FALSE(find_ffblend_attrib(fold));
  EXPECT_EQ(failure_of([&] { set_const_rounds({fold}, 1.0); }), 0);
}

TEST_F(Marking, SetbacksStayAtTheFarEndsThroughASplitAndAMerge) {
  for (bool const round : {true, false}) {
    marked_block const block;
    round ? set_const_rounds({block.edge}, 1.0, 2.0, 3.0) : set_const_chamfers({block.edge}, 1.0, 1.5, 2.0, 3.0);
    VERTEX* const start = block.edge->start();
    VERTEX* const end = block.edge->end();
    auto* const middle = new VERTEX(new APOINT(block.edge->mid_pos()));
    EDGE* const piece = sg_split_edge_at_vertex(block.edge, middle);
    // Holds although the setbacks now differ, 2 and 0 on one piece against 0 and 3 on the other,
    // so equality does not take them into account.
    EXPECT_TRUE(*find_ffblend_attrib(piece) == *find_ffblend_attrib(block.edge));
    EXPECT_EQ(setback_at(start, block.edge), 2.0);
    EXPECT_EQ(setback_at(middle, block.edge), 0.0);
    EXPECT_EQ(setback_at(end, piece), 3.0);
    // A vertex in the middle of a straight edge has no corner to blend.
    EXPECT_EQ(failure_of([&] { set_vblend(middle, 1.0, 0.0); }), BL_UNBL_VERTEX);

    // Joins the two pieces again. The zero setbacks at the middle vertex vanish with it, and the
    // ones at the far ends must both survive on a single attribute.
    merge_edges_on_same_surfaces(block.body.get());
    EDGE const* const whole = sharp_edge_at(block.body.get(), {5, 0, 10});
    EXPECT_EQ(attribs_of<ATTRIB_BLEND>(whole).size(), 1u);
    EXPECT_EQ(setback_at(start, whole), 2.0);
    EXPECT_EQ(setback_at(end, whole), 3.0);
  }
}

TEST_F(Marking, VertexBlendsSetTheirEdgesBack) {
  marked_block const block;
  std::vector<EDGE*> const edges = edges_around(block.vertex);
  auto const expect_setbacks = [&](double expected) {
    for (EDGE const* edge : edges) {
      EXPECT_NEAR(setback_at(block.vertex, edge), expected, 1e-12);
      EXPECT_EQ(setback_at(edge->other_vertex(block.vertex), edge), 0.0);
    }
  };
  set_const_rounds(ENTITY_LIST(edges), 2.0);
  set_vblend(block.vertex, 1.0, 3.0);
  // A negative setback means that the edges keep what they have, so 3.0 is still expected while
  // the bulge changes.
  set_vblend(block.vertex, 1.5, -1.0);
  expect_setbacks(3.0);
  EXPECT_EQ(ENTITY_LIST(find_vblend_attrib(block.vertex)->supports()).count(), 3);
  EXPECT_EQ(failure_of([&] { set_vblend(block.vertex, 1.0, 11.0); }), BL_SETBACK_TOO_LARGE);

  // At a square corner the springs cross one radius from the vertex, and as much again is left for the patch.
  set_vblend_auto(block.vertex, 1.0);
  // With a radius of 2 that is 2 + 2.
  expect_setbacks(4.0);

  // The same rule now asks for 6 + 6 = 12 on edges 10 long. The plain setter refuses this, while
  // the autoblend one stores it.
  set_const_rounds(ENTITY_LIST(edges), 6.0);
  EXPECT_EQ(failure_of([&] { set_vblend_auto(block.vertex, 1.0); }), BL_SETBACK_TOO_LARGE);
  set_vblend_autoblend(block.vertex, 1.0);
  expect_setbacks(12.0);
  EXPECT_EQ(attribs_of<ATTRIB_VBLEND>(block.vertex).size(), 1u);
  EXPECT_EQ(find_vblend_attrib(block.vertex)->bl_v_auto(), bl_v_auto_linear);
}

TEST_F(Marking, OnlyARoundOntoASmallerOneOfItsOwnConvexityIsReordered) {
  owned_body const rod(make_cylinder({0, 0, 0}, {0, 0, 10}, 2.0));
  EDGE* const rim = sharp_edge_at(rod.get(), {2, 0, 10});
  // The rod has a radius of 2. A round of the same size still counts as not larger, and only 3.0
  // exceeds it.
  for (auto const& [radius, reordered] : {std::pair(1.0, false), {2.0, false}, {3.0, true}}) {
    set_const_round(rim, radius);
    EXPECT_EQ(find_ffblend_attrib(rim)->needs_reorder(), reordered) << radius;
  }
  EXPECT_EQ(find_ffblend_attrib(rim)->left_reorder(false), reorder_not_needed);
  EXPECT_EQ(find_ffblend_attrib(rim)->right_reorder(false), reorder_not_needed);
  // A chamfer of the same size on the same edge needs no reordering.
  set_const_chamfer(rim, 3.0, 3.0);
  EXPECT_FALSE(find_ffblend_attrib(rim)->needs_reorder());
}

}  // namespace

}  // namespace qel
