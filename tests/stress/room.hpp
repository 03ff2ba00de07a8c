// How large blends may be and still lie within their faces, judged from the body's geometry alone.
#pragma once

#include <vector>

#include "kernel/base/interval.hpp"

namespace qel {

class BODY;
class EDGE;
class VERTEX;

namespace stress {

// Sizes here are in proportion to each other, and are all multiplied by one factor in the end.
struct edge_blend {
  EDGE const* edge = nullptr;
  bool chamfer = false;
  double size = 1;  // the radius, or the longer range
};

struct corner_blend {
  VERTEX const* vertex = nullptr;
  double setback = 0;
};

// The largest factor at which no blend reaches another edge or blend, or uses up an edge at its ends. It is sharp for
// planar faces and allows a margin on curved ones; 0 when an edge is nearly flat or nearly a knife.
double fitting_factor(BODY const* body, std::vector<edge_blend> const& blends,
                      std::vector<corner_blend> const& corners = {});

// The least and the greatest angle between the normals of its faces.
QELinterval bend_along(EDGE const* edge);

// Whether one edge runs smoothly into the other at the vertex, or back along it.
bool tangent_at(VERTEX const* vertex, EDGE const* a, EDGE const* b);

}  // namespace stress

}  // namespace qel
