// Walks round a vertex from face to face, in the order on which the blend code's choices depend.
#pragma once

#include <vector>

namespace qel {

class COEDGE;
class EDGE;
class FACE;
class VERTEX;

// The edge's first coedge if that starts at the vertex, else its partner; null when there is none.
COEDGE* coedge_leaving(EDGE const* edge, VERTEX const* vertex);

struct coedge_fan {
  std::vector<COEDGE*> coedges;
  bool open = false;  // The walk met the boundary of a sheet.
};

// The coedges that start where `first` does, beginning with it; each is the partner of the one before the last in its
// loop. At an open boundary the walk goes on from the far side of the gap, or stops if `cross_gap` is clear.
coedge_fan fan_from(COEDGE* first, bool cross_gap = true);

// The same round an end of an edge, beginning with the edge's own coedge. A free edge that runs into the vertex has
// none that leaves it; there the walk begins on the far side of the gap.
coedge_fan fan_round(EDGE const* edge, VERTEX const* vertex, bool cross_gap = true);

// The coedges met after `from`, which may start or end at the vertex, stepping to the partner of the neighbour at the
// vertex until the edge of `from` comes back (its coedge is listed last) or the sheet ends.
coedge_fan fan_beyond(COEDGE* from, VERTEX const* vertex);

// The face in front of which the coedge ends, between the other two edges there; null where more than two others meet.
FACE* face_at_end(COEDGE const* coedge);

// The parameters on the EDGE, to the bit, at which a coedge starts and ends.
double edge_param_at_start(COEDGE const* coedge);
double edge_param_at_end(COEDGE const* coedge);
// Turns a parameter of the coedge into one of its edge, or back.
double by_sense_of(COEDGE const* coedge, double t);

}  // namespace qel
