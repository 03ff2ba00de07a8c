/*
 * Sorts blend attributes into rounds, chamfers and others by their class.
 */
#include "blnd/blend_attrib/blend_kinds.hpp"

#include "blnd/blend_attrib/const_chamfer.hpp"
#include "blnd/blend_attrib/const_round.hpp"
#include "blnd/blend_attrib/legacy_attributes.hpp"
#include "blnd/blend_attrib/var_blend.hpp"
#include "blnd/blend_util_init/version_changes.hpp"

namespace qel {

bl_blend_type get_blend_type(ATTRIB_BLEND const* att) {
  if (is_ATTRIB_CONST_ROUND(att)) return bl_type_round;
  if (is_ATTRIB_CONST_CHAMFER(att)) return bl_type_chamfer;
  // A variable blend is a chamfer only if the version switch is on and its own test agrees;
  // otherwise it is reported as other.
  auto const* variable = entity_cast<ATTRIB_VAR_BLEND>(att);
  return variable && flat_variable_blends_are_chamfers() && variable->is_VOR_VAR_CHAMFER() ? bl_type_chamfer
                                                                                           : bl_type_other;
}

// Accepts the early ATTRIB_CHAMFER too, which get_blend_type reports as other.
bool is_chamfer(ATTRIB_BLEND const* blend) { return is_ATTRIB_CHAMFER(blend) || is_ATTRIB_CONST_CHAMFER(blend); }

}  // namespace qel
