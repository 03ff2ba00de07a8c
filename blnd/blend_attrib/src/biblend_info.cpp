/*
 * Resolves a blend to the active one that its info attribute holds, or to itself without one.
 */
#include "blnd/blend_attrib/biblend_info.hpp"

#include "blnd/blend_attrib/blend_attribute.hpp"

namespace qel {

QEL_ENTITY_DEFINE(ATTRIB_PROP_BIBLEND_INFO);

ATTRIB_BLEND* find_active_biblend_attrib(ATTRIB_BLEND* blend) {
  auto const* const info = find<ATTRIB_PROP_BIBLEND_INFO>(blend);
  return info ? info->active() : blend;
}

}  // namespace qel
