/*
 * Holds what a march needs at hand: its two supports, the radius law and the linked slices, which
 * it owns and deletes.
 */
#include "blnd/blend_attrib_concurrent/concurrent_march.hpp"

#include <utility>

#include "blnd/blend_attrib_concurrent/blend_definition.hpp"
#include "blnd/blend_attrib_concurrent/blend_slice.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/support_entity.hpp"
#include "kernel/geometry/curve.hpp"

namespace qel {

concurrent_march::concurrent_march() = default;

concurrent_march::~concurrent_march() { delete_slices(); }

// Side 0 is the first support, any other side the second. With a single support both sides share
// it, and without supports the result is null.
support_entity* concurrent_march::support(int side) const {
  support_entity* const left = supports.get();
  return left && side != 0 && left->next() ? left->next() : left;
}

double concurrent_march::radius(double v, int side) const { return definition ? definition->radius(v, side) : 0.0; }

void concurrent_march::check_radius_is_constant() const {
  if (!definition || !definition->is_const()) sys_error(BL_INTERNAL_ERR);
}

// first_slice moves on before the old head is deleted, so it ends up null and a second call does
// nothing.
void concurrent_march::delete_slices() {
  while (first_slice) delete std::exchange(first_slice, first_slice->next);
}

}  // namespace qel
