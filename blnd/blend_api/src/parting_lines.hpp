// Where two blends meet on a plane beside their edges, and whether a hole has taken that place.
#pragma once

#include <optional>

#include "blnd/blend_util_geom/smoothness.hpp"
#include "kernel/base/vector.hpp"

namespace qel {

class EDGE;
class FACE;
class VERTEX;

// Where the blends of two straight edges part at their corner, unless they run on in one line.
std::optional<QELposition> parting_place(FACE const* land, VERTEX const* corner, EDGE const* one, EDGE const* other);

// Whether the place lies in a hole of the plane, or under a boss, as its rims tell.
bool lies_in_hole(QELposition const& place, FACE const* land, edge_convexity_class rims = convex_edge_class);

// Whether a hole has taken a part of the line in which two fillets or chamfers of one chain, or of one corner, meet; or
// a boss stands there, between two convex blends.
bool meet_in_a_hole(FACE const* land, VERTEX const* corner, EDGE const* edge, EDGE const* other,
                    edge_convexity_class rims = convex_edge_class);

}  // namespace qel
