// The supports of a chamfer, and how far to offset them so that they meet in its spine.
#pragma once

#include "blnd/blend_stage1_geom/src/chamfer_iteration.hpp"
#include "kernel/blend_surfaces/sides_and_ends.hpp"

namespace qel {

class ATTRIB_CONST_CHAMFER;

// A copy, with the face's normal, of the support's surface or of the one that a local operation is giving it.
std::unique_ptr<surface> chamfer_support_surface(ATTRIB_CONST_CHAMFER const& chamfer, blend_side side);

// How far the spine lies from the supports, along their normals.
struct chamfer_offsets {
  double left;
  double right;
};

// How far the two points are from where their normals meet. Raises BL_CHAMFER_TOO_BIG when they are parallel.
chamfer_offsets offsets_to_spine(ATTRIB_CONST_CHAMFER const& chamfer, QELposition const& root,
                                 chamfer_point const& left, chamfer_point const& right);

}  // namespace qel
