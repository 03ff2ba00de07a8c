/*
 * Builds the faces of a blend between two neighbours, as a middle piece with an optional outer
 * piece on either side. Each side first yields its sections, and the middle piece reuses the inner
 * section of both with the two neighbour faces as its supports. Geometry is found for the whole
 * plan before the first face is made. The faces then gather in the shell of the middle piece, so
 * that deleting its body clears up after a failure.
 */
#include "blnd/blend_stage1_protoend_reorder/src/closed_reorder_faces.hpp"

#include "blnd/blend_stage1_imprint/segment_attribute.hpp"
#include "blnd/blend_stage1_protoend_reorder/reorder_lookups.hpp"
#include "blnd/blend_stage1_protoend_reorder/src/reorder_sections.hpp"
#include "blnd/blend_util_geom/blend_int.hpp"
#include "blnd/blend_util_init/blend_debug.hpp"
#include "blnd/blend_util_init/trace_items.hpp"
#include "kernel/model/deletion.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/model/topology.hpp"

namespace qel {

namespace {

// A face before it exists. The first section is its right end and the second its left end, as the
// ball rolls from right to left. If either is missing the face is not needed, which is no error
// for an outer piece.
struct planned_piece {
  section_pair sections;
  ffblend_geom_ptr geom;

  bool wanted() const { return sections.first && sections.second; }

  bool find_geometry(double radius) {
    if (wanted()) geom = build_one_reordered_geom(radius, sections.first.get(), sections.second.get());
    // Fails only if a wanted piece gets no geometry. A piece that is not wanted passes with a null
    // geom.
    return geom || !wanted();
  }

  reordered_piece make(ATTRIB_FFBLEND* att, COEDGE* at_first, COEDGE* at_second) const {
    return create_face(att, geom.get(), sections.first.get(), sections.second.get(), {at_first}, {at_second});
  }
};

section_pair sections_of_side(closed_reorder const& blend, blend_side side) {
  if ((side == right_side ? blend.right : blend.left).reordered) {
    return compute_l_or_r_segends(blend.start_seg, blend.end_seg, blend.radius, side);
  }
  // Without reordering there is just one section on this side, and it goes into the slot next to
  // the middle piece: second for the right, first for the left. The other slot stays null, so no
  // outer piece is wanted here.
  section_pair sections;
  (side == right_side ? sections.second : sections.first) =
      compute_l_or_r_term_segend(blend.start_seg, blend.end_seg, blend.radius, side);
  return sections;
}

// An outer piece rests on the support of the neighbour that it does not touch, and ends on that face's boundary with
// the small round.
COEDGE* boundary_with_round(closed_reorder const& blend, segend const& outer, blend_side side) {
  bool const on_start_face = outer.left_intercept.face() == blend.start_face;
  // Finds the same contact that neighbours_agree looked at for this side. For a right piece on the
  // start face it is the at_end contact of the end segment; for a left piece on the start face,
  // the at_start contact of that segment.
  blend_end const end = on_start_face == (side == right_side) ? at_end : at_start;
  return (on_start_face ? blend.end_seg : blend.start_seg)->contact(end)->sequence_coed(edge_side_of_cross(end));
}

bool make_outer_piece(closed_reorder& blend, planned_piece const& plan, blend_side side) {
  if (!plan.wanted()) return true;
  // The outermost section tells which neighbour the piece rests on: first on the right, second on
  // the left. The inner one borders on the middle piece, so no boundary is passed for it.
  COEDGE* const boundary =
      boundary_with_round(blend, side == right_side ? *plan.sections.first : *plan.sections.second, side);
  if (side == right_side && !boundary) return false;
  reordered_piece& piece = (side == right_side ? blend.right : blend.left).piece;
  piece = side == right_side ? plan.make(blend.att, boundary, nullptr) : plan.make(blend.att, nullptr, boundary);
  // Needs the middle piece to exist already. The body in which this face was made goes away with
  // the move.
  if (piece) move_faces_to_shell(piece.face()->shell(), blend.mid.face()->shell());
  return static_cast<bool>(piece);
}

bool give_up(char const* reason) {
  QEL_TRACE(nblend_module_header, 20, "%s - returning\n", reason);
  return false;
}

}  // namespace

bool make_closed_reorder_faces(closed_reorder& blend) {
  planned_piece right{sections_of_side(blend, right_side), nullptr};
  planned_piece left{sections_of_side(blend, left_side), nullptr};
  // The middle piece meets the outer ones at the same ball positions, but touches the two
  // neighbours there. Hence both sides must have their sections first.
  planned_piece mid{{section_on_faces(right.sections.second.get(), blend.start_face, blend.end_face),
                     section_on_faces(left.sections.first.get(), blend.start_face, blend.end_face)},
                    nullptr};
  if (!mid.wanted()) return give_up("Segends no good");
  QEL_TRACE_ITEMS(nblend_module_header, 30, "right_right: ", or_null(right.sections.first),
                  "\nmid_right: ", or_null(mid.sections.first), "\nmid_left: ", or_null(mid.sections.second),
                  "\nleft_left: ", or_null(left.sections.second), "\n");

  // No topology has been made yet, so a failure here leaves nothing to delete.
  for (planned_piece* plan : {&right, &mid, &left}) {
    if (!plan->find_geometry(blend.radius)) return give_up("Geometry no good");
  }
  QEL_TRACE_ITEMS(nblend_module_header, 30, "Right geometry:", or_null(right.geom),
                  "\nMid geometry:", or_null(mid.geom), "\nLeft geometry:", or_null(left.geom), "\n");

  blend.mid = mid.make(blend.att, nullptr, nullptr);
  if (blend.mid && make_outer_piece(blend, right, right_side) && make_outer_piece(blend, left, left_side)) return true;
  // An outer piece that was finished before the failure lies in this body too and goes with it.
  if (blend.mid) delete_body(get_owning_body(blend.mid.face()));
  return give_up("Faces not ok");
}

}  // namespace qel
