// How far vertices and edges stand from the geometry that they should lie on. What lacks geometry has no gap.
#pragma once

#include "kernel/base/vector.hpp"

namespace qel {

class COEDGE;
class EDGE;
class VERTEX;
class curve;
class surface;

struct gap {
  double width = 0.0;
  QELposition where;
};

// The gap between the edge's curve and the surface of the coedge's face.
gap widest_gap_to_face(COEDGE const* coedge);
// The gap between the vertex and the curve, at the end or ends of the edge that the vertex is at.
double gap_to_edge_end(VERTEX const* vertex, EDGE const* edge);
double gap_from_start_to_face(COEDGE const* coedge);

// Whichever way each of them faces.
bool on_one_surface(surface const& a, surface const& b);
// Whether the path is a circle about an axis of the surface, so that they lie in the same way to each other all along.
bool is_circle_round(surface const& shape, curve const& path);

}  // namespace qel
