// Where surfaces cut each other, remembered for bodies that are combined in turn.
//
// Blends that are each made on a copy of one body leave most of its faces as they were, and each two copies are then
// intersected in full. Wherever older blends lie side by side, marching would find the same curves each time, and again
// in each further try.
#pragma once

#include "kernel/base/counted_scope.hpp"
#include "kernel/intersect/surface_surface.hpp"

namespace qel {

// What is found while one lives is remembered until the operation ends.
class known_meetings : public counted_scope<known_meetings> {
 public:
  known_meetings();
};

// As `int_surf_surf` gives it.
std::shared_ptr<surf_surf_int const> meeting_of(surface const& first, surface const& second, QELbox const& box);

// While one of these lives, faces of two copies may run smoothly into each other's surfaces, as a patch of the one does
// into a round that both have. Where they cannot be told apart there, they do not meet.
class copies_run_together : public counted_scope<copies_run_together> {};

}  // namespace qel
