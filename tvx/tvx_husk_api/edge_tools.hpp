// Tubes round edges, and edges drawn beside others. Distances and directions are those in space, whatever transform the
// body has.
#pragma once

#include "kernel/base/errors.hpp"

namespace qel {

class BODY;
class EDGE;
class ENTITY_LIST;
class OrvoOptions;
class QELvector;

// Makes a sheet, all of which is at a distance from the smooth chain through the first edge. The chain takes its edges
// out of the list. Beyond an open chain the tube runs straight on until it has left the body.
outcome api_tvk_edge_offset(BODY* body, double distance, ENTITY_LIST& edges, BODY*& result,
                            OrvoOptions* options = nullptr);

// Draws an edge on a face, beside `in_edge` or, if `smooth`, beside the whole smooth chain through it. Someone who
// looks against the direction sees the two the distance apart, so the direction should point away from the body. The
// face is the one to the left or to the right of the edge. A direction that lies nearly in that face fails.
outcome api_tvk_edge_project(BODY* blank, EDGE* in_edge, bool smooth, double dist, bool left, QELvector const& dir,
                             OrvoOptions* options = nullptr);

}  // namespace qel
