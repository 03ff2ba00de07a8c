// Whether the faces of an edge run on into each other, judged by their normals alone: at the feet of the edge's points
// on both, so that a gap between them does not matter.
#pragma once

namespace qel {

class EDGE;

// The sine of the angle between the normals, below which faces still to be healed count as tangent.
inline constexpr double healing_tangency = 0.05;

// Whether the faces are tangent along the whole length: those that touch at one end only, as at a mitre, meet in a
// sharp edge. False for a free edge.
bool stch_check_edge_tangency(EDGE const* edge, double tol = healing_tangency);
bool rq_is_edge_tangential(EDGE const* edge);

// Whether a tangent edge lies on a spline and fits its faces. It could not be had by intersecting them.
bool rq_is_edge_spline_tangential(EDGE const* edge);
// Whether the edge is not the border of two faces with surfaces, or has no curve.
bool rq_is_edge_bad(EDGE const* edge);

}  // namespace qel
