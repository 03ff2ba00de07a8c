// Stage four: tidies the blended body and makes the blends that were put off.
#pragma once

namespace qel {

class BODY;
class ENTITY_LIST;

// `tol` is the resolution that the caller asked for.
void blend_stage_four(BODY* blank, ENTITY_LIST& blend_faces, bool tolerance_changed, double tol);

// Marks the listed edges that carry a face-face blend, so that stage four can find what is left of them.
void add_ffblend_mark(ENTITY_LIST const& ents);
void remove_ffblend_mark(BODY* body);

}  // namespace qel
