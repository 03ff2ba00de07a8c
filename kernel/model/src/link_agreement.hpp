// Whether the links of entities that came from a file agree with each other, so that it is safe to walk along them.
#pragma once

#include <span>

namespace qel {

class ENTITY;

// What is wrong with them, or null: a ring that does not close, or a neighbour or an owner that does not point back.
// Links that are missing are no fault, as an unfinished body may be saved.
char const* contradiction_in_links(std::span<ENTITY* const> entities);

}  // namespace qel
