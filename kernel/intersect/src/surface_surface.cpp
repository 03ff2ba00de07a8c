/*
 * Intersects two surfaces by closed form where it can and marches for the rest. Exact and marched
 * curves end up in one list, exact ones first.
 */
#include "kernel/intersect/surface_surface.hpp"

#include <cmath>

#include "kernel/base/messages/intersect.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/intersect/src/general_section.hpp"

namespace qel {

namespace {

void check_usable(surface const& shape) {
  // Evaluating one point shows up infinities and NaNs in the definition of an analytic surface.
  // Parametric surfaces are not sampled, as parameters (0, 0) may lie outside their range.
  if (shape.undefined() || (!shape.parametric() && !std::isfinite(shape.eval_position({}).from_origin().len_sq())))
    sys_error(INTERSECT_BAD_GEOMETRY);
}

}  // namespace

// The curves are exact, so no fit tolerance comes into it.
surf_surf_list d3_sf_sf_int(surface const& first, surface const& second, QELbox const& box, double /*fit_tolerance*/,
                            std::span<help_point const> help) {
  check_usable(first);
  check_usable(second);
  if (box.empty()) return nullptr;
  exact_section const section = find_exact_section(first, second, box);
  if (section.complete) return exact_records(section, first, second, box);

  surf_surf_list marched = marched_records(first, second, box, section.curves, help);
  // A coincidence stands alone, so any exact curves are dropped.
  if (marched && marched->int_type == int_coincident) return marched;
  // This must come before the append, which moves the marched list away while the exact records
  // still need to read it.
  surf_surf_list records = exact_records(section, first, second, box, marched.get());
  append_records(records, std::move(marched));
  return records;
}

surf_surf_list int_surf_surf(surface const& first, surface const& second, QELbox const& box) {
  return d3_sf_sf_int(first, second, box, QELresfit);
}

}  // namespace qel
