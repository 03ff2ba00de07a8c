// Splitting faces where two bodies meet. Both bodies stay.
#pragma once

#include "kernel/base/errors.hpp"

namespace qel {

class BODY;
class ENTITY_LIST;
class OrvoOptions;

// The curves in which the bodies meet, as a new body of wires. It is the caller's to delete, before the others change.
outcome api_tvk_slice(BODY* tool, BODY* blank, BODY*& graph, OrvoOptions* options = nullptr);

// Imprints some of those edges on both bodies, which uses the graph's wires up. Fails for anything else.
outcome api_tvk_imprint(BODY* graph, ENTITY_LIST const& edges, OrvoOptions* options = nullptr);

}  // namespace qel
