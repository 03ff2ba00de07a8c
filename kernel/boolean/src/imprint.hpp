// The second stage of the Boolean, for callers that know already which kind it is.
#pragma once

#include <optional>

#include "kernel/boolean/boolean_stages.hpp"
#include "kernel/boolean/src/graph_sketch.hpp"

namespace qel {

// Whether a piece of face stays in the result; nothing if the relation is unknown.
std::optional<bool> is_kept(face_body_rel relation, body_side side, BOOL_TYPE type);

// Of a face that is cut, a piece that this kind of Boolean keeps stays the original FACE.
ENTITY_LIST imprint_graph(BODY* graph, BOOL_TYPE type);

// Takes off an edge and its coedges what the imprint has put there.
void strip_imprint_records(EDGE* edge);

}  // namespace qel
