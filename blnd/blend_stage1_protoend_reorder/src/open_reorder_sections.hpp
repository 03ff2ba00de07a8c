// The sections of a blend that is reordered at an open end. The ball rolls from the left of the sequence to the right.
#pragma once

#include "blnd/blend_stage1_protoend_reorder/src/reorder_sections.hpp"
#include "kernel/blend_surfaces/sides_and_ends.hpp"

namespace qel {

struct open_reorder {
  ATT_BL_SEG* neighbour;  // The open end of the neighbour's sheet.
  blend_end end;          // Of the edge, where that neighbour is.
  FACE* existing;         // Its face.
  COEDGE* third;          // Leaves the vertex at the other end of the edge, in the face that is no support.

  struct side {
    FACE* face = nullptr;  // A small round.
    double radius = 0.0;
    blend_int* contact = nullptr;  // Where the neighbour's spring reaches it,
    COEDGE* boundary = nullptr;    // and the coedge of that spring's support there.
  };
  left_and_right<side> sides;

  side const& on(blend_side side) const { return sides[side]; }
};

// The section at a contact of the neighbour. With `in_order` the first face is the section's left one, else its right.
std::unique_ptr<segend> make_segend(blend_int const* contact, double radius, FACE* first, FACE* second, bool in_order);

// For unequal rounds: the two sections of the face on the side of the smaller, the one nearer the larger round last;
// null on failure. With `ahead` that face lies between the neighbour and the third face, else between the smaller
// round's other support and the larger round.
section_pair make_non_term_segends(open_reorder const& blend, blend_side small_side, bool ahead);

}  // namespace qel
