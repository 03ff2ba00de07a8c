// Placing extended variable blends on the edges of a smooth chain.
#pragma once

#include "blnd/blend_attrib/face_face_blend.hpp"
#include "tvx/tvx_husk_attrib/extended_blend.hpp"

namespace qel {

// The smooth chain that a blend lies on, in the direction of its curve.
struct blend_chain {
  CURVE* calibration_curve = nullptr;
  EDGE* first = nullptr;
  EDGE* last = nullptr;
};

// An edge that a blend rests on in place of a face, if there is one.
struct side_edge {
  EDGE* edge = nullptr;
  bool tangent = true;
};

// Raises BL_ON_SH_BNDRY or BL_SETBACK_TOO_LARGE.
void set_vor_var_blends(ENTITY_LIST const& edges, blend_laws laws, var_cross_section const* section,
                        blend_chain const& chain, side_edge const& first_side, side_edge const& second_side,
                        ffblend_end const& start, ffblend_end const& end, EDGE* loft_edge);

}  // namespace qel
