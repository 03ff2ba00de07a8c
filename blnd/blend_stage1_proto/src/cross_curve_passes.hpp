// Walking along a proto face, and cutting it across wherever the blend changes what it touches.
#pragma once

#include "blnd/blend_stage1_proto/proto_processing.hpp"

namespace qel {

class RenderingObject;

// `cond` is the condition at the end towards which the pass runs. Leaves `pair` where the walk stopped.
void do_one_cross_curve_pass(BODY* proto_body, contact_pair& pair, cap_rf const& context,
                             proto_face_request const& request, bl_end_condition cond);

// Whether the contact's two capping coedges are partners.
bool blend_int_at_scar(blend_int const* contact);

// The drawing and the text may be null.
void show_transition(corner_pair const& corners, surface const& blend_surface, RenderingObject* drawing,
                     char const* text);
// Draws the way from contact to contact that is straight in the surface's parameters.
void show_cross_path(corner_pair const& corners, surface const& blend_surface, int color, RenderingObject* drawing);

}  // namespace qel
