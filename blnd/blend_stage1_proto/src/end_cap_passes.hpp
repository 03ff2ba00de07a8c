// Walking along a proto face to the place where the blend must stop, and cutting it there.
#pragma once

#include "blnd/blend_stage1_proto/proto_pass.hpp"

namespace qel {

// Answers the end found on each side, or null, and leaves `pair` where the walk stopped. No end is accepted on a side
// until its `must_pass` contact, if any, has been reached. Raises BL_GEOM_TOO_CMPLX.
contact_pair do_one_endcap_pass(BODY* proto_body, contact_pair& pair, cap_rf const& context,
                                contact_pair const& must_pass = {});

// What carries over from one step of a pass to the next.
struct pass_progress {
  blend_int const* last_passed = nullptr;  // A pass round a periodic blend stops on coming back to this.
  entering_and_leaving<bool> found = {};   // That side has met an end.
  contact_pair must_pass = {};
};

// Moves the pair on by one contact; false ends the walk.
bool advance(contact_pair& pair, pass_progress& progress, bl_point_curve const* spine, SHELL const* shell,
             bool stop_at_cross);

// Whether the side cap ahead of a pass runs along the free boundary of a sheet body in such a way that the blend must
// end there.
bool check_sheet_endcap(COEDGE* side_cap, contact_side side);

}  // namespace qel
