/*
 * Hands the finished faces over to the blend attribute. Segment attributes that do not belong to
 * the blank are cleared from the pieces, two bare supports are pushed, and each is filled in from
 * the outermost piece on its side. Finally the faces are adopted for the edge.
 */
#include "blnd/blend_attrib/face_face_blend.hpp"
#include "blnd/blend_stage1_graph/blend_graph.hpp"
#include "blnd/blend_stage1_protoend_reorder/reorder_lookups.hpp"
#include "blnd/blend_stage1_protoend_reorder/src/closed_reorder_faces.hpp"
#include "blnd/blend_stage1_protoend_reorder/src/reordered_supports.hpp"
#include "blnd/blend_stage1_support/support_face.hpp"
#include "blnd/blend_util_init/blend_debug.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/model/topology.hpp"

namespace qel {

bool make_closed_reorder_supports(closed_reorder const& blend) {
  BODY const* const blank = get_owning_body(blend.left.face);
  // Joining has to be over by now, since springs_on matches springs to the neighbours by the
  // segment attributes that may be dropped here.
  for (reordered_piece const& piece : {blend.right.piece, blend.mid, blend.left.piece}) {
    clean_non_blank_atts(piece.first, blank);
  }

  // The head of the new list serves the left side and the one after it the right side, matching
  // the order of the faces passed in.
  support_face* const supports = push_bare_supports(blend.att, blend.left.face, blend.right.face);
  for (blend_side side : {right_side, left_side}) {
    reordered_piece const& outer = (side == left_side ? blend.left : blend.right).piece;
    // Without an outer piece the middle one reaches the small round itself. If both are missing,
    // it serves both sides in turn.
    reordered_piece const& piece = outer ? outer : blend.mid;
    if (!add_geometry_and_atts(side == left_side ? supports : static_cast<support_face*>(supports->next()), side,
                               blend.edge->sense, piece.first, piece.second,
                               blend.att->convex() ? bl_convex : bl_concave)) {
      QEL_TRACE(nblend_module_header, 30, "Failed to add geometry and attributes to %s side of blend\n",
                side == left_side ? "left" : "right");
      QEL_TRACE(nblend_module_header, 20, "Failed to munge attributes - returning\n");
      return false;
    }
  }
  adopt_reordered_faces(blend.att, blend.edge, {blend.mid.face(), blend.right.piece.face(), blend.left.piece.face()});
  return true;
}

}  // namespace qel
