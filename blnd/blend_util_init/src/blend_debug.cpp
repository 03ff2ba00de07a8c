/*
 * Defines a debug header for each named module of blending, so that the trace level of one can be
 * asked for, as QEL_TRACE_ITEMS does, apart from the others.
 */
#include "blnd/blend_util_init/blend_debug.hpp"

namespace qel {

module_debug blending_module_header("blending");
module_debug blendmix_module_header("blendmix");
module_debug blend1_module_header("blend1");
module_debug blend1ee_module_header("blend1ee");
module_debug nblend_module_header("nblend");
module_debug blndtop_module_header("blndtop");
module_debug spine_interp_module_header("spine_interp");
module_debug vblend_module_header("vblend");
module_debug blend2_module_header("blend2");
module_debug blend3_module_header("blend3");
module_debug blend4_module_header("blend4");

}  // namespace qel
