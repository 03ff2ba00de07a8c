// Cutting a proto face down to the faces that the sheet needs: end caps where the blend must stop, cross curves where
// it changes what it touches, and the removal of what is left over.
#pragma once

#include "blnd/blend_stage1_proto/face_discarding.hpp"
#include "blnd/blend_stage1_proto/proto_pass.hpp"

namespace qel {

// How the face is to be processed, and what is known of its ends.
struct proto_face_request {
  surface const& blend_surface;
  int blend_type = 0;
  bool start_definite = false;  // The blend starts at the given pair.
  bool end_definite = false;    // And its end is cut already too.
  bool single_face = false;     // A pass stops at the first cross edge.
  bool obey_insts = false;      // The user's instructions choose among the transitions.
  bl_end_condition start_cond = bl_end_unknown;
  bl_end_condition end_cond = bl_end_unknown;
  bool opens_rings = false;     // A face all round the blend may be cut where one of the springs is off its support.
  BODY* blend_sheet = nullptr;  // Where to look for cross edges to mate with; may be null.
  contact_pair section = {};    // Where the cross edge at a definite start ends, if these do not match.
};

// Sets out from a matching pair of contacts. `context.fwd_wrt_edge` says whether the face runs with the blended edge.
discard_result process_proto_blend_face(FACE* face, contact_pair const& given, cap_rf const& context,
                                        proto_face_request const& request);

// The one stretch over which the spring lies outside, in the order of the loop. False, writing nothing, if there are
// none or several.
bool estimate_remote_region(support_entity const* support, blend_int*& from, blend_int*& to);

// Marks the coedges from one contact to the other, splitting those that run through them. False if it is not reached.
bool mark_remote_coedges(blend_int* from, blend_int* to, FACE* face, bool forward);

}  // namespace qel
