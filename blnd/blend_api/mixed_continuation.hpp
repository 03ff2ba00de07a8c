// Between and after the two passes of a mixed-convexity fix: carrying chamfers over the faces of the first pass, and
// crediting the faces that fill a corner to its vertex.
#pragma once

#include <array>
#include <span>

#include "kernel/base/vector.hpp"

namespace qel {

class ATTRIB_TAG;
class EDGE;
class ENTITY;
class ENTITY_LIST;

// A vertex where convex and concave blends meet. Its entities are held as tags, since blending replaces them.
struct QELmixed_convexity_anno {
  ATTRIB_TAG* vertex_tag = nullptr;
  QELposition position;
  ATTRIB_TAG* base_edge = nullptr;  // The last of its edges to be left for the final pass; may be null.
  ATTRIB_TAG* mix_edge = nullptr;   // The last to be made in the first.
};

enum neighbour_blend_kind { neighbour_round = 1, neighbour_chamfer = 2 };

// The size of a blend at the edge's start and at its end, or 0; and the kind of the last one found.
neighbour_blend_kind find_neighbor_blend_type(EDGE const* edge, std::array<double, 2>& sizes);

// Chamfers the new edges that join two ends of the chamfered chains of `base`, and adds them to `done`, which may be
// the same list.
void propogate_chamfer_attribute(ENTITY_LIST const& base, ENTITY_LIST const& new_edges, ENTITY_LIST& done);

// `requested` stands for the edges that the caller asked to have blended.
void annotate_mixed_convexity_vertices(ENTITY const* body, std::span<QELmixed_convexity_anno const> corners,
                                       std::span<ATTRIB_TAG* const> requested);

}  // namespace qel
