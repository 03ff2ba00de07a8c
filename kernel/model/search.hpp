// Looking through a body, lump or shell without listing its parts first, in the order of coedges_of and edges_of.
//
// A test may be asked of an entity more than once, and must not change the topology. Null is for none that passes.
#pragma once

#include <functional>

#include "kernel/model/entity_list.hpp"

class COEDGE;
class EDGE;

COEDGE* first_coedge_where(ENTITY const* holder, std::function<bool(COEDGE const*)> const& test);
EDGE* first_edge_where(ENTITY const* holder, std::function<bool(EDGE const*)> const& test);
ENTITY_LIST edges_where(ENTITY const* holder, std::function<bool(EDGE const*)> const& test);
