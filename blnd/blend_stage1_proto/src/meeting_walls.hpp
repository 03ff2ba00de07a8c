// Blends that come to a point, as that of the chamfered corner of a pocket does on the land round it: the walls at the
// two ends of the edge, carried on, meet before they come to where the ball would touch the far face.
#pragma once

#include "kernel/blend_surfaces/sides_and_ends.hpp"

namespace qel {

class ATTRIB_FFBLEND;
class support_face;

// What the face has beyond that point, or where it ends, is of no account. If both walls cross the spring outside the
// face, or past a place where that ends, it gets a contact at one of them, as if the face went on for ever. Answers
// whether it did.
bool end_spring_at_meeting_walls(support_face& support, support_face const& other, ATTRIB_FFBLEND const& att,
                                 blend_side side);

}  // namespace qel
