// Walls of holes, planes and cylinders, that all run one way, as those of a bore or a slot do.
#pragma once

#include <optional>
#include <vector>

#include "kernel/base/save_stream.hpp"
#include "kernel/base/vector.hpp"

namespace qel {

class BODY;
class COEDGE;
class EDGE;
class ENTITY_LIST;
class FACE;

// The way that all walls behind a mouth lead, as those of a bore do, however that leaves the body. It may point
// inwards.
std::optional<QELunit_vector> way_behind(std::vector<COEDGE*> const& rims);

bool runs_along(EDGE const* edge, QELunit_vector const& way);
bool contains_way(FACE const* wall, QELunit_vector const& way);

// Whether the walls bound more than a slit.
bool have_a_section(ENTITY_LIST const& walls, QELunit_vector const& way);

bool have_one_surface(FACE const* one, FACE const* other);

// What lies between planes and cylinders that all run one way, along a part of that. These may bound a hole, or what
// fills it.
std::vector<BODY*> fill_between(ENTITY_LIST const& walls, QELposition const& root, QELunit_vector const& way,
                                QELinterval const& range, bool are_hollow);

}  // namespace qel
