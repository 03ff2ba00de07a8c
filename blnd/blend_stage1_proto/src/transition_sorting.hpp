// Putting first, among a contact's options, the one that the blend should take.
#pragma once

#include "blnd/blend_stage1_proto/proto_pass.hpp"

namespace qel {

class ATT_BL_SEG;

// Reorders the options on that side of the contact; `corner` is the coedge ahead of it, or null. At a mitred end this
// may put the mitre before them, as a cap option that names no entity. Unless `end_is_known`, an unknown end is judged
// from the sequence.
void sort_transitions(blend_int* contact, blend_int* other, COEDGE* corner, contact_side side, blend_seq const* seq,
                      bool end_is_known, bool preferred_only, bl_end_condition end, bl_point_curve const* spine,
                      surface const& blend_surface);

// Whether the blend can roll along a smooth run of edges in place of this side cap. The answer is kept on the segment.
bool edges_possible(ATT_BL_SEG* segment, blend_seq const* seq, bl_point_curve const* spine,
                    support_entity* other_support);

}  // namespace qel
