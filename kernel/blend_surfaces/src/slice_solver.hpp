// Finds the slices of a variable blend, with exact derivatives.
#pragma once

#include "kernel/blend_surfaces/blend_section.hpp"
#include "kernel/blend_surfaces/var_radius.hpp"

namespace qel {

struct slice_definition {
  blend_support const* supports[2];
  curve const* held_to[2];  // A contact may be held to a curve on its support; else null.
  var_radius const* radii[2];
  curve const* defining;
  curve const* loft;  // Null if the defining curve holds the centres itself.
  bool convex;
  bool mirrored;
  bool among_others;  // Whether there are slices on both sides of this one.
};

// Fills a slice whose v and level are set, and `ahead` more derivatives of its centre and radii than the level says.
// The neighbour, which may be null, is near. False if there is no such slice.
bool solve_slice(slice_definition const& definition, v_bl_contacts& slice, int side, v_bl_contacts const* neighbour,
                 int ahead);

}  // namespace qel
