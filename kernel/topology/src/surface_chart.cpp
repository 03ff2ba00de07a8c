/*
 * Turns parameters into points and points into parameters on one surface, allowing for limits,
 * seams and poles. The constructor settles the range and period of both directions, and the later
 * calls only read them; a zero period marks a direction that does not come round. Projection finds
 * the foot first, then shifts its parameters by whole periods towards the caller's guess. The
 * surface is held by address, so it has to outlive the chart.
 */
#include "kernel/topology/surface_chart.hpp"

#include <cmath>

#include "kernel/geometry/surface.hpp"

namespace qel {

surface_chart::surface_chart(surface const& geometry) : geometry_(&geometry), planar_(SUR_is_plane(geometry)) {
  for (int direction : {u_direction, v_direction}) {
    // Inversion on an analytic surface ignores its limits.
    bool const limited = geometry.parametric();
    range_.range(direction) = limited ? geometry.range(direction) : geometry.natural_range(direction);
    periodic_[direction] = limited ? geometry.periodic(direction) : geometry.natural_form(direction) == PERIODIC;
    // A direction that is closed but not periodic gets a period too, so a seam can be crossed, yet
    // it stays marked as not periodic and within_range() brings its parameters back before
    // evaluating.
    if (periodic_[direction] || (limited && geometry.closed(direction))) period_[direction] = range(direction).length();
  }
}

QELpar_pos surface_chart::within_range(QELpar_pos const& uv) const {
  QELpar_pos reduced = uv;
  for (int direction : {u_direction, v_direction}) {
    if (!periodic_[direction])
      reduced[direction] = reduce_to_range(range(direction), period_[direction], uv[direction]);
  }
  return reduced;
}

surface_chart::frame surface_chart::evaluate(QELpar_pos const& uv) const {
  QELvector derivatives[derivatives_up_to(1)];
  QELposition const position = geometry_->evaluate(within_range(uv), 1, derivatives);
  return {position, derivatives[0], derivatives[1]};
}

surface_chart::foot surface_chart::project(QELposition const& position, QELpar_pos const* guess, double reach) const {
  surface_foot found;
  if (guess && geometry_->parametric()) {
    QELpar_pos start;
    for (int direction : {u_direction, v_direction}) {
      // A patch of a round surface may have no period of its own. The natural one lets a guess a
      // whole turn away come back before it is clamped.
      double const period = std::max(period_[direction], geometry_->natural_period(direction));
      start[direction] = range(direction).clamp(reduce_to_range(range(direction), period, (*guess)[direction]));
    }
    found = geometry_->find_foot(position, start);
    // A search from the guess can settle on a farther foot. The unguided one replaces it only when
    // nearer by more than a small margin, so a tie keeps the foot beside the guess.
    if (double const gap = distance(position, found.point); gap > reach) {
      surface_foot const nearest = geometry_->find_foot(position);
      if (distance(position, nearest.point) < gap - 0.01 * QELresabs) found = nearest;
    }
  } else {
    found = geometry_->find_foot(position);
  }
  if (!guess) return {found.point, found.normal, found.uv};

  // Where a torus's tube just touches the axis, both ends of u are the same point.
  if (SUR_is_torus(*geometry_) && period_[u_direction] == 0.0) {
    double const other_end = nearest_periodic(found.uv.u, QEL_TWO_PI, guess->u);
    if (range(u_direction).contains(other_end, std::sqrt(QELresabs))) found.uv.u = range(u_direction).clamp(other_end);
  }
  return {found.point, found.normal, near(found.uv, *guess)};
}

QELpar_pos surface_chart::near(QELpar_pos const& uv, QELpar_pos const& reference) const {
  return {nearest_periodic(uv.u, period_[0], reference.u), nearest_periodic(uv.v, period_[1], reference.v)};
}

// Gives the direction whose parameter can run its whole range without moving the point, trying v
// first, or -1. Speed times range estimates the path: a circle of radius r with an angle as
// parameter gives 2 pi r, so the limit is reached at r equal to QELresabs.
int surface_chart::pole_direction(QELpar_pos const& uv, frame const& at) const {
  if (planar_) return -1;
  double const longest = QEL_TWO_PI * QELresabs;
  for (int const direction : {v_direction, u_direction}) {
    auto const length = [&](frame const& place) {
      return (direction == v_direction ? place.sv : place.su).len() * range(direction).length();
    };
    if (!(length(at) < longest)) continue;
    if (!geometry_->parametric()) return direction;
    // The surface may only stand still for a moment, as where a ball comes to rest on an edge.
    QELpar_pos elsewhere = uv;
    // On a range from 0 to 4, a parameter of 1 is compared with 3, so the two places lie well
    // apart.
    elsewhere[direction] = range(direction).interpolate(uv[direction] < range(direction).mid_pt() ? 0.75 : 0.25);
    if (distance(evaluate(elsewhere).position, at.position) > longest) continue;
    // A sliver stays about as narrow as this for some way, even if it is wider elsewhere, and has no pole.
    constexpr double some_way = 0.02;  // of the range
    int const along = 1 - direction;
    for (double const step : {-some_way, some_way}) {
      elsewhere = uv;
      elsewhere[along] += step * range(along).length();
      // At an end of a direction without a period, one step is clamped back onto the point and
      // shows no growth, which is why both steps are tried.
      if (period_[along] == 0.0) elsewhere[along] = range(along).clamp(elsewhere[along]);
      if (length(evaluate(elsewhere)) > 2.0 * length(at)) return direction;
    }
  }
  return -1;
}

bool surface_chart::ends_in_pole(int direction, int end) const {
  QELinterval const& whole = range(direction);
  if (period_[direction] > 0.0 || !(end ? whole.bounded_above() : whole.bounded_below())) return false;
  return geometry_->singular(direction, end ? whole.end_pt() : whole.start_pt());
}

}  // namespace qel
