// The debug module of re-blending: level 20 gives results, 30 decisions and 40 every step.
#pragma once

#include "blnd/blend_util_init/trace_items.hpp"

namespace qel {

extern module_debug bhl_remake_blend_geom_module_header;

#define REBLEND_TRACE(level, ...) QEL_TRACE_ITEMS(bhl_remake_blend_geom_module_header, level, __VA_ARGS__)

}  // namespace qel
