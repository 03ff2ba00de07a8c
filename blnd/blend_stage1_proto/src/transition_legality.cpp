#include "blnd/blend_stage1_proto/transition_legality.hpp"

#include "kernel/base/errors.hpp"

bool illegal_blend_transition(ATT_BL_SEG const*, bool, blend_edge const*, blend_edge const*, blend_edge const*) {
  not_built_yet("illegal_blend_transition");
}

bool edge_rollon_possible(ATT_BL_SEG const*, bool, blend_edge const*) { not_built_yet("edge_rollon_possible"); }
