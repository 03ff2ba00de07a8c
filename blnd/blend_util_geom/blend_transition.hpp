// What a blend does where it runs into an entity of the body.
#pragma once

#include "kernel/base/enum_table.hpp"

namespace qel {

enum blend_transition : int { blend_unknown = 0, blend_runout = 1, blend_cap = 2, blend_rollon = 3 };

extern enum_table const transition_map;

}  // namespace qel
