// Telling at a glance that two faces do not meet, so that they need not be searched for a clash. False says nothing.
#pragma once

namespace qel {

class FACE;

// Whether a cone whose tip is the only vertex that the faces share plainly parts them. Of a plane face only what is
// near the other counts.
bool are_parted_at_corner(FACE const* first, FACE const* second);

// Whether the faces lie round one axis, at radii or heights that do not overlap.
bool are_parted_round_axis(FACE const* first, FACE const* second);

}  // namespace qel
