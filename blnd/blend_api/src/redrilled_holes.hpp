// Holes that were filled on a copy of the body while blends were made there. They go on through what that has added.
//
// What has filled them, the plugs, is drawn out beyond their mouths and cut out of what is added.
#pragma once

namespace qel {

class BODY;
struct mouth_surfaces;

// The filled body less the drilled one, which is used up.
BODY* plugs_between(BODY* filled, BODY* drilled);

// Uses the plugs up. Holes that lie apart in the body may run into each other in what has been added, as one through a
// wall and one through the floor do.
void drill_through(BODY* plugs, mouth_surfaces const& mouths, double depth, BODY const* blended, BODY* added);

// A hole ends where it comes out of what has been added. Farther on it would end blind at the opposite wall. But what
// lies there beside a slot, on no wall, is a remainder that it goes through.
void keep_what_is_open(BODY* plugs, BODY const* blended, BODY* drilled);

}  // namespace qel
