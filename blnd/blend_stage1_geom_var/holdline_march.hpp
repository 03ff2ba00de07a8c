// Marching a blend whose ball is held to a curve on one of its supports, so that its radius follows from that curve.
#pragma once

#include <vector>

#include "kernel/blend_surfaces/blend_section.hpp"

namespace qel {

class EDGE;
class FACE;
class curve;
class list_of_contacts;
class var_blend_spl_sur;

struct held_blend {
  FACE* face(blend_surface_side side) const { return faces[side]; }

  var_blend_spl_sur* swept = nullptr;
  FACE* faces[2] = {nullptr, nullptr};
  EDGE* edge = nullptr;  // Null for a blend between two given faces.
};

// Sets the surface's legal range from the boundary of the face that holds the ball, where it runs along the reference
// curve, whose parameter is v. The march stops where that boundary goes on smoothly, or where the blend shrinks to a
// point; any other end is only noted in the soft range.
void set_legal_range_for_hl_marching(held_blend const& blend, curve const& reference);

struct holdline_result {
  bool marched = false;  // False when the blend has no surface or lacks a face.
  bool closed = false;   // It has gone right round.
  // Where a contact crosses a discontinuity of its support, in the order found.
  std::vector<double> disc_params;
};

// Adds slices from one that is in the list already, with rising v or falling.
holdline_result holdline_march(held_blend const& blend, v_bl_contacts const& start, list_of_contacts& slices,
                               bool forward, bool find_discontinuities);

}  // namespace qel
