/*
 * Fits the spine and both springs of a march as B-splines in v. The three are fitted together as
 * one curve of nine coordinates, so they share their knots, and are split afterwards. The fitter
 * gets its samples from QELConcurrentBlendCurveGeom, which adds slices to the march's own list
 * where none is near enough. A march can be fitted whole by fit_marched_curves or span by span as
 * it grows by attach_span_at_the_end, while spine_through_slices interpolates a spine alone from
 * the slices there are.
 */
#include "blnd/blend_attrib_concurrent/marched_curves.hpp"

#include <algorithm>
#include <cmath>
#include <utility>
#include <vector>

#include "blnd/blend_attrib_concurrent/blend_slice.hpp"
#include "blnd/blend_attrib_concurrent/march_record.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "kernel/base/tolerances.hpp"
#include "kernel/splines/bs3_curve.hpp"

namespace qel {

namespace {

constexpr int curve_count = 3;
constexpr int row_width = 3 * curve_count;
constexpr int most_slices_per_param = 5;

// The fit must be far closer than points that count as one.
double fit_tolerance() { return QELresabs / 100.0; }

// The worst of the three distances counts, not their sum: an offset of (3, 4, 0) on one spring
// gives 5 even if the other curves fit exactly.
double widest_gap(double const* exact, double const* fitted) {
  double widest = 0.0;
  for (int i = 0; i < row_width; i += 3) {
    widest =
        std::max(widest, std::hypot(exact[i] - fitted[i], exact[i + 1] - fitted[i + 1], exact[i + 2] - fitted[i + 2]));
  }
  return widest;
}

// Takes three neighbouring columns out of the control rows, for index 1 those from 3 to 5, and
// keeps degree and knots.
bs3_curve_ptr curve_of_rows(bspline const& rows, int index) {
  std::vector<double> coefficients;
  for (int i = 0; i < rows.count(); ++i) {
    double const* const point = rows.row(i) + 3 * index;
    coefficients.insert(coefficients.end(), point, point + 3);
  }
  return std::make_unique<bs3_curve_def>(bspline(rows.degree(), 3, rows.knots(), std::move(coefficients)),
                                         CLOSURE_UNSET);
}

// Nothing for a span without length. Raises when the curves cannot be followed closely enough.
std::optional<marched_curves> fit_span(blend_slice* start, blend_slice* end) {
  // `end` must have the greater v, so a span given backwards yields nothing, as does one shorter
  // than the knot tolerance.
  if (!start || !end || !(end->v - start->v > bs3_curve_knottol())) return std::nullopt;
  QELConcurrentBlendCurveGeom const sections(start, end);
  bspline_fit_request request;
  request.width = row_width;
  request.quintic = true;
  request.sample = [&](double v, int side, double* rows) { sections.eval(v, side, rows); };
  request.distance = [](double const* exact, double const* fitted) { return widest_gap(exact, fitted); };
  request.seeds = {start->v, end->v};
  request.tolerance = fit_tolerance();
  // Only slices strictly inside the span can become breaks.
  for (blend_slice const* slice = start->next; slice && slice != end; slice = slice->next) {
    if (slice->discontinuity) request.breaks.push_back(slice->v);
  }
  double achieved = 0.0;
  bspline const rows = fit_bspline(request, &achieved);
  if (achieved > request.tolerance) sys_error(BL_INTERNAL_ERR);
  marched_curves curves{curve_of_rows(rows, 0), {}};
  for (int const side : {0, 1}) curves.spring[side] = curve_of_rows(rows, 1 + side);
  return curves;
}

bs3_curve_ptr joined(bs3_curve_ptr const& stored, bs3_curve_ptr& added) {
  // Joining a copy leaves the stored curve intact if the join fails.
  bs3_curve_ptr first = bs3_curve_copy(stored.get());
  return bs3_curve_connect(first, added);
}

}  // namespace

blend_slice& QELConcurrentBlendCurveGeom::slice_at(double v) const {
  blend_slice* low = start_;
  while (low != end_ && low->next && low->next->v <= v) low = low->next;
  if (low == end_ || !low->next) return *low;
  blend_slice* high = low->next;
  // Steps from the nearer neighbour and narrows the bracket with the slice that results. Between
  // slices at 2 and 4, a request for 2.5 steps 0.5 from 2; if that lands at 2.45, that slice
  // becomes the lower one and the next step is 0.05. Slices made on the way stay in the list, and
  // the search raises when five have not been enough.
  for (int made = 0;; ++made) {
    bool const low_is_nearer = v - low->v < high->v - v;
    blend_slice& nearest = low_is_nearer ? *low : *high;
    if (std::abs(nearest.v - v) < bs3_curve_knottol()) return nearest;
    if (made == most_slices_per_param) sys_error(BL_INTERNAL_ERR);
    blend_slice* const slice = nearest.make_next_slice(v - nearest.v, low_is_nearer ? high : low, true).release();
    if (!slice) sys_error(BL_INTERNAL_ERR);
    slice->next = high;
    low->next = slice;
    (v > slice->v ? low : high) = slice;
  }
}

// Writes 27 numbers: nine for the positions, then nine each for the first and second derivatives,
// in the order spine, left spring, right spring. Where derivatives differ on the two sides of a
// slice, `side` chooses between them.
void QELConcurrentBlendCurveGeom::eval(double v, int side, double* rows) const {
  blend_slice& slice = slice_at(v);
  if (!slice.eval_derivs(2)) sys_error(BL_INTERNAL_ERR);
  slice_derivs const& derivs = slice.derivs[side > 0 ? cb_above : cb_below];
  QELvector const values[3][curve_count] = {
      {slice.spine_pos.from_origin(), slice.get_spring_pos(0).from_origin(), slice.get_spring_pos(1).from_origin()},
      {derivs.spine_dir, derivs.spring_dir[0], derivs.spring_dir[1]},
      {derivs.spine_Pvv, derivs.spring_Pvv[0], derivs.spring_Pvv[1]}};
  for (auto const& order : values) {
    for (QELvector const& value : order) {
      for (int axis = 0; axis < 3; ++axis) *rows++ = value[axis];
    }
  }
}

std::optional<marched_curves> fit_marched_curves(blend_slice* start, blend_slice* end) {
  std::optional<marched_curves> curves;
  // An error in the fit becomes an empty result here, whereas attach_span_at_the_end calls
  // fit_span directly and lets it through.
  outcome const result = trap_errors([&] { curves = fit_span(start, end); });
  return result.ok() ? std::move(curves) : std::nullopt;
}

bs3_curve_ptr spine_through_slices(blend_slice const* first) {
  std::vector<QELposition> points;
  std::vector<QELvector> tangents, curvatures;
  std::vector<double> params;
  for (blend_slice const* slice = first; slice; slice = slice->next) {
    // The last one counts, however near the one before it is.
    if (!params.empty() && slice->v - params.back() < QELresfit) {
      // With slices at 0, 1, 2 and a last one just after 2, the one at 2 is removed so that the
      // end is met exactly. The first slice is never given up, so a very short march ends with one
      // point and no spine.
      if (slice->next || params.size() == 1) continue;
      for (auto* const list : {&tangents, &curvatures}) list->pop_back();
      points.pop_back();
      params.pop_back();
    }
    points.push_back(slice->spine_pos);
    tangents.push_back(slice->get_spine_dir());
    curvatures.push_back(slice->get_spine_Pvv());
    params.push_back(slice->v);
  }
  if (params.size() < 2) return nullptr;
  bs3_curve_ptr spine = bs3_curve_hermite_interp(points, tangents, curvatures, params);
  bs3_curve_set_form(spine.get());
  return spine;
}

bool march_record::attach_span_at_the_end(blend_slice* from, blend_slice* to) {
  if (!from || !to) return false;
  if (no_fitted_curves || analytic_kind != marched_blend) return true;
  // A backward march has the smaller v at `to`, and fit_span needs rising v.
  std::optional<marched_curves> span = forwards() ? fit_span(from, to) : fit_span(to, from);
  if (span && fitted.spine) {
    span = marched_curves{joined(fitted.spine, span->spine),
                          {joined(fitted.spring[0], span->spring[0]), joined(fitted.spring[1], span->spring[1])}};
  }
  if (!span || !span->spine || !span->spring[0] || !span->spring[1]) {
    // The slices beyond `from` are deleted, so the caller must not go on using `to` after a false
    // result. The curves in `fitted` are still the earlier ones.
    drop_slices_beyond(from);
    return false;
  }
  fitted = std::move(*span);
  return true;
}

void march_record::drop_slices_beyond(blend_slice* kept) {
  // The chain is cut loose first and ends in null going forwards, but in `kept` going backwards.
  // With slices 0, 1, 2, 3 and `kept` at 1, a forward march loses 2 and 3, a backward one loses 0.
  blend_slice* dropped = forwards() ? std::exchange(kept->next, nullptr) : std::exchange(first_slice, kept);
  while (dropped && dropped != kept) delete std::exchange(dropped, dropped->next);
}

}  // namespace qel
