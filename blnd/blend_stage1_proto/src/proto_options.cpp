/*
 * Defines the debug break at transitions, under its two names.
 */
#include "blnd/blend_stage1_proto/src/proto_options.hpp"

namespace qel {

debug_break const blend_transitions_break("Blend-Transitions", "Blend");

}  // namespace qel
