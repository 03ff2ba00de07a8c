/*
 * Builds, copies, turns round and prints one record in a linked list of intersection results,
 * which is either a curve with optional terminators or a single point. Turning round and
 * exchanging the surfaces each change several fields that must stay in agreement, so neither
 * should be done piecemeal.
 */
#include <algorithm>
#include <utility>

#include "kernel/base/debug.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/geometry/pcurve.hpp"
#include "kernel/geometry/surface.hpp"
#include "kernel/intersect/surface_surface.hpp"

namespace qel {

surf_surf_int::surf_surf_int(std::unique_ptr<curve> path, std::unique_ptr<surf_surf_int> rest, surf_surf_term_ptr start,
                             surf_surf_term_ptr end)
    : linked_record(std::move(rest)), cur(std::move(path)), start_term(std::move(start)), end_term(std::move(end)) {}

// A point has no curve, and both of its ends share one terminator.
surf_surf_int::surf_surf_int(QELposition const& point, std::unique_ptr<surf_surf_int> rest)
    : linked_record(std::move(rest)), start_term(make_handle<surf_surf_term>(point)), end_term(start_term) {}

// The curve, pcurves and auxiliary surface are duplicated, so reversing the copy leaves the
// original alone, but the terminators are shared.
surf_surf_int::surf_surf_int(surf_surf_int const& other)
    : linked_record(other),
      cur(copy_curve(other.cur.get())),
      pcur1(copy_pcurve(other.pcur1.get())),
      pcur2(copy_pcurve(other.pcur2.get())),
      start_term(other.start_term),
      end_term(other.end_term),
      start_param(other.start_param),
      end_param(other.end_param),
      split_param(other.split_param),
      int_type(other.int_type),
      left_surf_rel(other.left_surf_rel),
      right_surf_rel(other.right_surf_rel),
      aux_surf(copy_surf(other.aux_surf.get())),
      aux_left_rel(other.aux_left_rel) {}

surf_surf_int::~surf_surf_int() = default;

void surf_surf_int::reverse() {
  if (cur) cur->negate();
  if (pcur1) pcur1->negate();
  if (pcur2) pcur2->negate();
  std::swap(start_term, end_term);
  // The negated curve runs over negated parameters, so a range from 2 to 5 becomes -5 to -2. The
  // exchange hands over the old end as it stores the new one.
  start_param = -std::exchange(end_param, -start_param);
  // Reversing the order as well as the signs keeps increasing splits increasing: 3, 4 becomes -4,
  // -3.
  std::ranges::reverse(split_param);
  for (double& split : split_param) split = -split;
  // Left and right are judged along the direction of the curve, so they change places.
  std::swap(left_surf_rel, right_surf_rel);
  for (surf_surf_rel& relation : aux_left_rel) {
    // The left side is now the former right side, across the auxiliary surface. Relations other
    // than inside and outside stay as they are.
    if (relation == surf_inside || relation == surf_outside)
      relation = relation == surf_inside ? surf_outside : surf_inside;
  }
}

void surf_surf_int::transpose() {
  std::swap(pcur1, pcur2);
  // Each relation array has one entry for each surface, so reversing it follows the exchange of
  // the surfaces.
  for (auto* relations : {&left_surf_rel, &right_surf_rel, &aux_left_rel}) std::ranges::reverse(*relations);
}

QELinterval surf_surf_int::param_range() const {
  if (!cur) return {};
  QELinterval const own = cur->param_range();
  // An end without a terminator has no parameter of its own here and falls back to the curve's
  // range, which may be unbounded.
  return {start_term ? start_param : own.start_pt(), end_term ? end_param : own.end_pt()};
}

void surf_surf_int::debug(FILE* file) const {
  debug_int("Type", int_type, file);
  debug_title("Relations", file);
  orvo_fprintf(file, "left %d %d, right %d %d\n", left_surf_rel[0], left_surf_rel[1], right_surf_rel[0],
               right_surf_rel[1]);
  auto const print_end = [&](char const* title, surf_surf_term_ptr const& term, double param) {
    if (!term) return;
    debug_title(title, file);
    term->term_pos.debug(file);
    orvo_fprintf(file, " at %.10g\n", param);
  };
  print_end("Start", start_term, start_param);
  print_end("End", end_term, end_param);
  if (!cur) return;
  debug_title("Curve", file);
  cur->debug(debug_leader(), file);
  debug_newline(file);
}

}  // namespace qel
