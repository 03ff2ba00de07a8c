/*
 * Sews the new faces to each other and into the neighbours' sheet. The pieces are first stitched
 * across their common sections and moved to the shell of the start face. Then the springs that lie
 * on each neighbour are collected in order, the open end of that neighbour is cut back to them,
 * and the new cut is divided and stitched spring by spring. Both cuts must succeed before either
 * is stitched.
 */
#include "blnd/blend_stage1_imprint/segment_attribute.hpp"
#include "blnd/blend_stage1_proto/sheet_stitching.hpp"
#include "blnd/blend_stage1_protoend_capping/cap_topology.hpp"
#include "blnd/blend_stage1_protoend_reorder/reorder_lookups.hpp"
#include "blnd/blend_stage1_protoend_reorder/src/closed_reorder_faces.hpp"
#include "blnd/blend_util_geom/support_entity.hpp"
#include "blnd/blend_util_init/blend_debug.hpp"
#include "kernel/model/topology.hpp"

namespace qel {

namespace {

// The springs of the pieces that lie on one neighbour, in the direction of that neighbour's open end.
using spring_chain = std::vector<COEDGE**>;

// Keeps the order of the candidates, on which the cutting and stitching rely. The entries point to
// the members of the pieces themselves, so the chain must not outlive the blend record.
spring_chain springs_on(FACE const* face, std::initializer_list<COEDGE**> candidates) {
  spring_chain chain;
  for (COEDGE** spring : candidates) {
    ATT_BL_SEG const* const segment = find_seg_attrib(*spring);
    if (segment && segment->support()->entity == face) chain.push_back(spring);
  }
  return chain;
}

COEDGE* cut_back_to(ATT_BL_SEG const* open_end, spring_chain const& chain) {
  if (chain.empty()) return nullptr;
  // The cut runs against the springs, as partners do. It therefore begins where the first spring
  // ends and finishes where the last one starts.
  return cut_back(open_end, (*chain.front())->end()->position(), (*chain.back())->start()->position());
}

void stitch_along(COEDGE* cut, spring_chain const& chain) {
  for (COEDGE** spring : chain) {
    // Splits at the start of each spring but the last, which takes what remains. Three springs
    // need two splits; a single spring takes the whole cut.
    COEDGE* const rest = spring == chain.back() ? nullptr : cap_split_coedge(cut, (*spring)->start()->position());
    stitch_to_spring(cut, *spring);
    cut = rest;
  }
}

}  // namespace

bool join_closed_reorder_faces(closed_reorder& blend) {
  reordered_piece& right = blend.right.piece;
  reordered_piece& mid = blend.mid;
  reordered_piece& left = blend.left.piece;
  // In a piece, next() of the first spring is the section on the right and previous() the one on
  // the left. So the left section of the right piece meets the right section of the middle one.
  if (right) stitch_bl_coedges(right.first->previous(), mid.first->next());
  if (left) stitch_bl_coedges(left.first->next(), mid.first->previous());
  move_faces_to_shell(mid.face()->shell(), blend.start_face->shell());

  spring_chain const on_start = springs_on(blend.start_face, {&right.first, &mid.first, &left.first});
  // Listed from left to right, the reverse of the start face, because the second springs run the
  // other way round the pieces.
  spring_chain const on_end = springs_on(blend.end_face, {&left.second, &mid.second, &right.second});
  COEDGE* const start_cut = cut_back_to(blend.start_seg, on_start);
  COEDGE* const end_cut = cut_back_to(blend.end_seg, on_end);
  if (!start_cut || !end_cut) {
    QEL_TRACE(nblend_module_header, 30, "Failed to trim existing faces\n");
    QEL_TRACE(nblend_module_header, 20, "Failed to stitch faces - returning\n");
    return false;
  }
  stitch_along(start_cut, on_start);
  stitch_along(end_cut, on_end);
  return true;
}

}  // namespace qel
