// Cleaning up the ends of proto faces: the cross edges that have no curve yet, and the side caps next to them.
#pragma once

#include "kernel/base/opt_ref.hpp"
#include "kernel/blend_surfaces/sides_and_ends.hpp"

namespace qel {

class BODY;
class COEDGE;
class blend_int;

// Cuts each end back to the contacts at which the springs leave their faces. Raises BL_INTERNAL_ERR.
void tidy_endcaps(BODY* body, bool convex);

// Removes the first end cap that has blend face on both sides, and so joins the two there.
void merge_shared_endcaps(BODY* body);

// Takes the two out of their loops into a ring of their own. Where that leaves a loop with nothing, a coedge of no
// length stands for it: that is `made`, and it goes on the edge of `partner` if there is one.
void disconnect_coedges(COEDGE* a, COEDGE* b, bool blend_side, COEDGE* partner, opt_ref<COEDGE*> made = NULL_REF);

// Unlinks the face of a cross coedge from its neighbour there in the chain of blend faces. False for null, and when the
// chain branches.
bool disconnect_face_atts(COEDGE* coedge);

// Splits a cross coedge at a contact and makes one half an end cap again: the first, with `keep_curve_on_new`. Answers
// the second half.
COEDGE* cap_reinstate_endcap(COEDGE* coedge, blend_int* contact, bool keep_curve_on_new);

}  // namespace qel
