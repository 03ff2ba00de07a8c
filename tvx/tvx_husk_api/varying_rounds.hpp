// Marking edges with rounds that ease from one radius to another: the slope is zero at the ends of each straight edge.
#pragma once

#include "kernel/base/errors.hpp"

namespace qel {

class EDGE;
class ENTITY_LIST;
class OrvoOptions;

outcome api_tvk_vblend(EDGE* in_edge, double radius1, double radius2, OrvoOptions* options = nullptr);
// Along a chain, the radii at its vertices grow with the length. The first radius is at the start of the first edge.
// Fails with BL_WRONG_INPUT, naming an edge, when the edges are more than one chain.
outcome api_tvk_vblend(ENTITY_LIST const& in_edges, double radius1, double radius2, OrvoOptions* options = nullptr);

}  // namespace qel
