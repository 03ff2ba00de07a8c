/*
 * Copies a holdline's curve into space by the transform of the body it belongs to, and limits the
 * copy where a single edge covers only part of a periodic curve.
 */
#include "tvx/tvx_husk_api/src/holdline_path.hpp"

#include "kernel/geometry/curve.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/model/topology.hpp"

namespace qel {

std::optional<QELinterval> holdline_path::part_covered() const {
  curve const& whole = along->equation();
  if (!first || first != last || !whole.periodic()) return std::nullopt;
  QELinterval const range = first->param_range();
  // A half circle, pi out of a period of 2 pi, is limited to its range, while a full circle stays
  // whole.
  if (range.length() + QELresnor >= whole.param_period()) return std::nullopt;
  return range;
}

std::unique_ptr<curve> holdline_path::in_space(ENTITY const* placed) const {
  std::unique_ptr<curve> held = along->equation().make_copy();
  BODY const* const body = get_owning_body(placed);
  if (body && body->transform()) *held *= body->transform()->transform();
  if (std::optional<QELinterval> const part = part_covered()) held->limit(*part);
  return held;
}

}  // namespace qel
