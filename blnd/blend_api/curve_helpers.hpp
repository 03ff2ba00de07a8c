// Curves that describe a blend which has not been built.
#pragma once

#include <memory>

#include "kernel/base/errors.hpp"

namespace qel {

class ATTRIB_BLEND;
class CURVE;
class EDGE;
class ENTITY;
class ENTITY_LIST;
class OrvoOptions;
class curve;

// One curve along the smooth chain that the first edge belongs to, in that edge's direction, and the two ends of the
// chain. Variable radii can be laid out along it. Once the edges are marked, delete it with `api_del_entity`.
outcome api_smooth_edges_to_curve(ENTITY_LIST const& edges, CURVE*& along, EDGE*& first, EDGE*& last,
                                  OrvoOptions* options = nullptr);

// The arc of a round at a parameter of its edge, from the left face to the right one. A variable radius takes the
// parameter of its defining curve, along the edge. For any other blend it succeeds and leaves `cross` alone. Fails with
// BL_BLEND_TOO_BIG when the ball finds no place, and with VRBLN_BAD_SLICE where a variable radius has no section.
outcome api_make_blend_cross_curve(ATTRIB_BLEND const* blend, double param, std::unique_ptr<curve>& cross,
                                   OrvoOptions* options = nullptr);

// These raise. An edge to be blended needs a curve and two faces; of a holdline, only an edge needs a curve.
void check_blended_edge(EDGE const* edge);
void check_holdline_blend_entity(ENTITY const* entity);

}  // namespace qel
