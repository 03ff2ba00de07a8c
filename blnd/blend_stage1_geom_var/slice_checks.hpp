// Whether the slices of a variable-radius blend will do. A slice that could not be made has a negative level.
#pragma once

#include <optional>

#include "kernel/blend_surfaces/blend_section.hpp"

namespace qel {

class ATTRIB_VAR_BLEND;

// Where the cubic through two radii with these slopes comes near zero or below it. It may lie outside the span.
std::optional<double> neg_cubic(double w0, double r0, double s0, double w1, double r1, double s1);

// Whether the radius of either side goes below zero between two slices, given in order of v.
bool neg_rad_in_span(ATTRIB_VAR_BLEND* att, v_bl_contacts const* a, v_bl_contacts const* b);

// Whether the slice is a sound one, by itself and, if it is given, next to another.
bool far_slice_ok(v_bl_contacts const& slice, v_bl_contacts const* other, ATTRIB_VAR_BLEND* att);
// Whether a trial slice beyond an end of the blend may be added to it.
bool slice_check(v_bl_contacts const& trial, v_bl_contacts const& end_slice, ATTRIB_VAR_BLEND* att);

// Whether a contact passes over the edge and comes back. With unequal offsets it does so where the faces meet too
// flatly. One that is beyond the edge at an end is left to the search for a cap.
bool contact_passes_edge(ATTRIB_VAR_BLEND const& att);

bool is_constant_radius_blend(ATTRIB_VAR_BLEND* att, v_bl_contacts const* a, v_bl_contacts const* b);

void vbl_debug_slice(ATTRIB_VAR_BLEND* att);

}  // namespace qel
