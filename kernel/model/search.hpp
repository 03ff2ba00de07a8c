// Looking through the edges of a body, lump or shell without listing them first, in the order of edges_of.
//
// The test may be asked of an edge more than once, and must not change the topology.
#pragma once

#include <functional>

#include "kernel/model/entity_list.hpp"

class EDGE;

using edge_test = std::function<bool(EDGE const*)>;

// Null if none passes.
EDGE* first_edge_where(ENTITY const* holder, edge_test const& test);
ENTITY_LIST edges_where(ENTITY const* holder, edge_test const& test);
