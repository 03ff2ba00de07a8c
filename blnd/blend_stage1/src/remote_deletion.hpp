// Whether the closed springs of a blend on a closed edge take in parts of the body that lie away from that edge.
#pragma once

#include "kernel/blend_surfaces/sides_and_ends.hpp"

namespace qel {

class ATTRIB_FFBLEND;
class EDGE;
class ffblend_geom;
class blend_seq;
class pcurve;
class point_cur;
class QELpar_vec;
class QELposition;
class surface;

bool detect_remote_deletion(EDGE* edge, ATTRIB_FFBLEND* att, ffblend_geom* geom);
// The test before `too_large_rings_show_by_their_springs`, on the boxes of the pcurves.
bool edge_outside_spring_boxes(EDGE* edge, ATTRIB_FFBLEND* att, ffblend_geom* geom);

// Whether the closed pcurve winds round the edge, or spans a whole period of its surface.
bool edge_pc_contained_within_spring_pc(EDGE const* edge, pcurve const* spring);

// Whether turns round the surface can be counted: on others, a loop may slip over a pole.
bool counts_turns(surface const& support);
// How the edge's parameters on the surface change from its start to its end, without jumps at seams.
QELpar_vec travel_on(surface const& support, EDGE const* edge);

// Whether a closed spring goes round its support where the ring of edges does not, or the reverse. The two then bound
// no strip: the ball has slipped off the edge on to another track.
bool spring_winds_unlike_ring(blend_seq const& ring, point_cur const& spring);

// The same for the spring of one edge of such a ring, between the two places where it meets its neighbours.
bool spring_winds_unlike_edge(EDGE const* edge, point_cur const& spring, blend_side side, QELposition const& start,
                              QELposition const& end);

}  // namespace qel
