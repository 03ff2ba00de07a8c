// Deciding, for a pair of contacts on a proto face, whether a cross curve joins them and what lies beyond it.
#pragma once

#include <optional>

#include "blnd/blend_stage1_proto/proto_pass.hpp"

namespace qel {

// Any of these may be null.
struct cross_transition {
  entering_and_leaving<bl_ent_list*> options = {};  // Taken by the two contacts.
  COEDGE* mate = nullptr;                           // Of the sheet, on which the cross curve lies.
  FACE* face = nullptr;                             // Of the body, in which it lies.
  blend_int* stop = nullptr;                        // Is to be marked, for the next blend to stop there.
};

// Nothing when there is to be no cross curve. The options must have been sorted; the sheet may be null.
std::optional<cross_transition> rationalise_transitions(corner_pair const& corners, cap_rf const& context,
                                                        surface const& blend_surface, BODY const* sheet,
                                                        bl_end_condition end, blend_how how);

}  // namespace qel
