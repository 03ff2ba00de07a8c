// What both ways to march between two entities ask of a slice.
#pragma once

#include "kernel/blend_surfaces/blend_section.hpp"

namespace qel {

// Whether the ball can be there at all.
bool usable(v_bl_contacts const& slice);

// Whether the centre lies on the side of the edge where its face is, so that the ball cuts the face. `along` is the
// direction of the edge, and `inwards` points to that side of it.
bool centre_over_face(v_bl_contacts const& slice, blend_surface_side on_edge, QELunit_vector const& along,
                      QELvector const& inwards);

}  // namespace qel
