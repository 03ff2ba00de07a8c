// Whether a blend that has shrunk to a piece of a sphere must wait for its neighbours.
#pragma once

namespace qel {

class EDGE;
class ffblend_geom;

// True when the blend on the edge may be made now.
bool check_sphere_next_attrib(EDGE* edge, ffblend_geom* geometry);

}  // namespace qel
