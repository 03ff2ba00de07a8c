// Rounds that reach exactly as far as a line on one of their faces.
//
// The holdline is a CURVE, or edges. With the smoothing flag, an edge stands for the smooth chain through it. Several
// holdline edges serve several chains, each being held by the one that bounds its faces.
#pragma once

#include "blnd/blend_util_init/blend_enums.hpp"
#include "kernel/base/errors.hpp"
#include "kernel/base/opt_ref.hpp"
#include "kernel/base/vector.hpp"

namespace qel {

class ENTITY_LIST;
class FACE;
class OrvoOptions;

// A CURVE is in the coordinates of the body, like the geometry of an edge.
outcome api_blend_holdline(ENTITY_LIST const& bl_ents, ENTITY_LIST const& hl_ents, bool find_smooth_bl,
                           bool find_smooth_hl, OrvoOptions* options = nullptr);

// Between two faces that need not share an edge. Only the first holdline edge counts. Here a CURVE is in model space.
outcome api_blend_holdline_face_face(FACE* first, FACE* second, ENTITY_LIST const& hl_ents, bool find_smooth_hl,
                                     opt_ref<QELposition const> hlp_pos, bl_convexity convexity,
                                     OrvoOptions* options = nullptr);

}  // namespace qel
