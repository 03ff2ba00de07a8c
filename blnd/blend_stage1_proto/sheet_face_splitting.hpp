// Cutting a face of the sheet along a new edge between two contacts of its boundary.
//
// The edge has no curve yet. Unless only the blend side is cut, the back face is cut too, so that the edge has four
// coedges. The coedge answered runs from the first contact to the second and stays in the old face; the piece on its
// right is the one to be discarded. Null means that the cut could not be made.
#pragma once

#include "kernel/base/opt_ref.hpp"

namespace qel {

class COEDGE;
class FACE;
class blend_int;

enum split_mode {
  split_and_mark = 0,  // Sets the lose flag of the piece to be discarded.
  split_both_sides = 1,
  split_blend_side = 2
};

// Each contact comes with the coedge that ends at it and the one that starts at it, or with the coedge that runs
// through it and null. When they already bound one coedge, that is relabelled and answered, unless `force` is set.
//
// `opposite` receives the coedge on the other piece of the blend face; `back_kept` and `back_opposite` those behind the
// answer and behind that one. Raises BL_BAD_LOOP or BL_INTERNAL_ERR.
COEDGE* split_at_blend_ints(blend_int* first, COEDGE* before_first, COEDGE* after_first, blend_int* second,
                            COEDGE* before_second, COEDGE* after_second, bool convex, split_mode mode,
                            opt_ref<COEDGE*> opposite = NULL_REF, opt_ref<COEDGE*> back_kept = NULL_REF,
                            opt_ref<COEDGE*> back_opposite = NULL_REF, bool force = false);

// These two mark the other piece, and delete it if it has come loose; its coedges are then reported null.
COEDGE* split_at_blend_ints_and_delete(blend_int* first, COEDGE* before_first, COEDGE* after_first, blend_int* second,
                                       COEDGE* before_second, COEDGE* after_second, bool convex,
                                       opt_ref<COEDGE*> opposite = NULL_REF, opt_ref<COEDGE*> back_kept = NULL_REF,
                                       opt_ref<COEDGE*> back_opposite = NULL_REF);
COEDGE* find_split_and_discard(FACE* face, blend_int* first, blend_int* second, bool convex,
                               opt_ref<COEDGE*> opposite = NULL_REF, opt_ref<COEDGE*> back_kept = NULL_REF,
                               opt_ref<COEDGE*> back_opposite = NULL_REF);

// Removes the edge of no length that stood for a spring shrunk to a point; with `whole_face`, its back face too.
void cleanup_isol_vertex_coed(COEDGE* coedge, bool whole_face);

}  // namespace qel
