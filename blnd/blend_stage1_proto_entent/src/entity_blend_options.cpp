/*
 * Defines the debug break for spline face-face blend geometry.
 */
#include "blnd/blend_stage1_proto_entent/entity_blend_options.hpp"

namespace qel {

debug_break const spline_face_face_geometry_break("make_blend_geom_spline_ff", "Blend");

}  // namespace qel
