// The debug modules of blending, for QEL_TRACE. Level 20 gives results, 30 decisions, 40 every step.
#pragma once

#include "kernel/base/debug.hpp"

namespace qel {

extern module_debug blending_module_header;      // the fix driver, attributes and blend geometry
extern module_debug blendmix_module_header;      // sequences of mixed convexity
extern module_debug blend1_module_header;        // stage one
extern module_debug blend1ee_module_header;      // entity-entity blends in stage one
extern module_debug nblend_module_header;        // proto faces and sheet construction
extern module_debug blndtop_module_header;       // sheet topology
extern module_debug spine_interp_module_header;  // fitting of spines
extern module_debug vblend_module_header;        // vertex blends
extern module_debug blend2_module_header;        // stage two
extern module_debug blend3_module_header;        // stage three
extern module_debug blend4_module_header;        // stage four

}  // namespace qel
