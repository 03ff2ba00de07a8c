// The spine of a constant round, as the intersection of its two supports offset by the radius.
//
// The marcher is given (left, right) for a convex round and (right, left) for a concave one, so that the spine runs
// with the blended edge.
#pragma once

#include <memory>

#include "kernel/base/turned_box.hpp"
#include "kernel/blend_surfaces/sides_and_ends.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/geometry/pcurve.hpp"

namespace qel {

class ATTRIB_CONST_ROUND;
class ATTRIB_FFBLEND;
class BOUNDED_SURFACE;
class SVEC;
class ffblend_geom;
class segend;

struct offset_spine {
  std::unique_ptr<curve> spine;  // Null when none was found.
  // The feet of the spine on the supports; null for a spine that was given.
  std::unique_ptr<pcurve> left_pcurve;
  std::unique_ptr<pcurve> right_pcurve;
  // The spine does not pass through that section.
  bool start_rejected = false;
  bool end_rejected = false;
};

// A spine in `given` is taken over, and turned round in place with its springs if need be. The intercepts of the
// sections, which may be null, are moved onto the supports.
offset_spine get_offset_int(ATTRIB_CONST_ROUND* round, ffblend_geom* given, bool open_at_start, bool open_at_end,
                            segend* start, segend* end, turned_box const& box);

// A copy of one support's working surface, with the normal of its face.
std::unique_ptr<surface> oriented_support(ATTRIB_FFBLEND const* blend, blend_side side);

// Narrows the bounds to the patch round `uv` that has no crease.
void bracket_bsf_by_G1_discontinuity(BOUNDED_SURFACE& bounded, QELpar_pos const& uv);
// Whether the normal turns by more than `tol` across the line u = t, or else v = t, within the evaluator's bounds.
bool test_sf_discontinuity(SVEC& probe, bool in_u, double t, double tol);

}  // namespace qel
