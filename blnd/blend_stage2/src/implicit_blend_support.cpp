/*
 * Decides by the kind of blend, and for a concurrent blend by its supports, whether stage two
 * makes its intersection records.
 */
#include "blnd/blend_stage2/src/implicit_blend_support.hpp"

#include "blnd/blend_attrib/vertex_blend.hpp"
#include "blnd/blend_attrib_concurrent/concurrent_blend.hpp"
#include "blnd/blend_util_geom/support_entity.hpp"
#include "kernel/model/topology.hpp"

namespace qel {

bool supported_impl_attrib(ATTRIB_BLEND const* blend) {
  if (is_ATTRIB_FFBLEND(blend) || is_ATTRIB_VBLEND(blend)) return true;
  auto const* concurrent = entity_cast<ATTRIB_CONC_BLEND>(blend);
  if (!concurrent || concurrent->n_supports() == 0) return false;
  auto const on_face = [&](int index) { return is_FACE(concurrent->support(index)->entity); };
  // With a single support the second index falls back to 0, so that support is asked twice.
  return on_face(0) && on_face(std::min(1, concurrent->n_supports() - 1));
}

}  // namespace qel
