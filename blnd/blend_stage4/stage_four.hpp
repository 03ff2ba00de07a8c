// Stage four: tidies the blended body and makes the blends that were put off.
#pragma once

namespace qel {

class BODY;
class ENTITY_LIST;

// `tol` is the resolution that the caller asked for.
void blend_stage_four(BODY* blank, ENTITY_LIST& blend_faces, bool tolerance_changed, double tol,
                      bool past_tight_corner = false);
// Whether the ball of a marked round cannot follow one of the edges, because it bends too tightly. Where one ball has
// taken the place of such a chain, it has stopped there, and the rest of the chain is still to be made.
bool has_tight_corner(ENTITY_LIST const& ents);

// Marks the listed edges that carry a face-face blend, so that stage four can find what is left of them.
void add_ffblend_mark(ENTITY_LIST const& ents);
void remove_ffblend_mark(BODY* body);

}  // namespace qel
