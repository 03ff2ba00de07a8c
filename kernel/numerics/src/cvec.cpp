/*
 * Evaluates a point on a curve on demand and moves it to the foot of a point or into a plane. A
 * move goes through `overwrite`, which builds a new object, so the cached point and derivatives go
 * with the old parameter. Both moves leave the object as it was when they return false.
 */
#include "kernel/numerics/cvec.hpp"

#include <algorithm>
#include <cmath>

#include "kernel/base/messages/numerics.hpp"
#include "kernel/geometry/curve.hpp"

namespace qel {

namespace {

constexpr int max_plane_iterations = 40;
constexpr int samples_in_bounds = 16;

// Tries the two ends and 15 parameters between them, so the range must be finite. On equal
// distances the earlier sample wins.
double nearest_sample(curve const& shape, QELinterval const& range, QELposition const& point) {
  double best = range.start_pt();
  double least = distance_sq(shape.eval_position(best), point);
  for (int i = 1; i <= samples_in_bounds; ++i) {
    double const t = range.interpolate(static_cast<double>(i) / samples_in_bounds);
    if (double const gap = distance_sq(shape.eval_position(t), point); gap < least) {
      least = gap;
      best = t;
    }
  }
  return best;
}

}  // namespace

double CVEC::base_t() const { return has_param() ? reduce_to_range(bounded_->range(), cu().natural_period(), t_) : t_; }

int CVEC::get_data(int level) const {
  level = std::clamp(level, 0, max_level);
  // A lower level is served from the cache. A higher one evaluates the point and the lower
  // derivatives again too.
  if (level > level_ && bounded_ && has_param()) {
    point_ = cu().evaluate(t_, std::span(derivatives_, level), side_);
    level_ = level;
  }
  return level_;
}

void CVEC::evaluate_or_raise(int level) const {
  if (!bounded_) sys_error(NUMERICS_NO_GEOMETRY);
  // `get_data` clamps to `max_level`, so asking for a fourth derivative falls short here even with
  // a parameter set.
  if (get_data(level) < level) sys_error(has_param() ? NUMERICS_BAD_SIZE : NUMERICS_NO_PARAMETER);
}

bool CVEC::estimate_and_relax(QELposition const& point) {
  if (!bounded_) sys_error(NUMERICS_NO_GEOMETRY);
  double t = 0.0;
  if (has_param()) {
    t = cu().param(point, t_);
  } else {
    QELinterval const& range = bounded_->range();
    t = reduce_to_range(range, cu().natural_period(), cu().param(point));
    // The first search had no starting guess and may have found a foot outside the bounds. The
    // second starts from the closest sample within them.
    if (range.finite() && !(range >> t)) t = cu().param(point, nearest_sample(cu(), range, point));
  }
  if (!std::isfinite(t)) return false;
  overwrite(t);
  return true;
}

bool CVEC::relax_to_plane(QELposition const& root, QELunit_vector const& normal) {
  CVEC moving = *this;
  if (!moving.has_param() && !moving.estimate_and_relax(root)) return false;
  for (int iteration = 0; iteration < max_plane_iterations; ++iteration) {
    moving.get_data(2);
    double const height = dot(moving.P() - root, normal);
    double const slope = dot(moving.Pt(), normal);
    if (std::abs(height) <= 1e-4 * QELresabs) {
      *this = moving;
      return true;
    }
    if (std::abs(slope) <= QELresnor * moving.Pt().len()) return false;
    // A step turns the tangent by half a radian at most.
    double step = -height / slope;
    // With a step of 2 and both derivatives of length 1 the turn is 2, so the step is scaled by
    // 0.25 to 0.5.
    double const turn = std::abs(step) * moving.Ptt().len() / moving.Pt().len();
    if (turn > 0.5) step *= 0.5 / turn;
    moving.overwrite(moving.t() + step);
  }
  return false;
}

bool cvec_in_cu(CVEC const& point) {
  if (!point.has_param()) return false;
  double const speed = std::max(point.Pt().len(), QELresnor);
  // Dividing by the speed turns a distance into a parameter tolerance. The floor on the speed
  // avoids a division by zero where the curve stands still.
  return point.bcu()->range().contains(point.base_t(), QELresabs / speed);
}

}  // namespace qel
