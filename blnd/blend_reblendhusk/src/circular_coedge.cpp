/*
 * Decides whether a coedge runs along a circle and, if so, gives the radius and the circle. An
 * ellipse that is circular is taken as it is; for an intcurve a circle is laid through three
 * points and checked at points along the coedge; any other curve is refused. The results are
 * written only on success.
 */
#include "blnd/blend_reblendhusk/src/circular_coedge.hpp"

#include "blnd/blend_reblendhusk/src/reblend_debug.hpp"
#include "kernel/geometry/analytic_curves.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

constexpr double collinear_share = 0.01;

// `tol` is a length here: fit_circle passes its own tolerance times the radius, so 0.001 at radius
// 20 allows 0.02.
bool passes_near(COEDGE const* coedge, QELinterval const& range, QELposition const& centre, double radius, double tol) {
  for (int i = 1; i <= 8; ++i) {
    double const off = std::abs(distance(coedge_param_pos(coedge, range.interpolate(0.1 * i)), centre) - radius);
    REBLEND_TRACE(40, "\n\t\ti=", i, "\n\t\tdisp=", off, " ", off > tol ? "not " : "", "ok");
    if (off > tol) return false;
  }
  return true;
}

bool fit_circle(COEDGE const* coedge, double tol, opt_ref<double> radius, opt_ref<ellipse> circle) {
  QELinterval const range = coedge->param_range();
  auto const at = [&](double share) { return coedge_param_pos(coedge, range.interpolate(share)); };
  QELposition const first = at(0.1), middle = at(0.5), last = at(0.9);
  QELvector const a = middle - first, b = last - middle;
  double const before = a.len(), after = b.len(), whole = distance(first, last), shortest = collinear_share * tol;
  QELvector const normal = cross(a, b);
  double const bend = normal.len() * 0.5 * (before + after) / (before * after);
  // `bend` is the mean chord length times the sine of the turn between the chords. As the whole
  // condition is negated, a NaN from chords of zero length is rejected too.
  if (!(before >= shortest && after >= shortest && whole >= shortest && bend >= shortest)) {
    REBLEND_TRACE(40, "\n\t\t3 points collinear");
    return false;
  }

  // Where the perpendicular bisectors of the two chords meet.
  QELvector const s = cross(normal, a), t = cross(normal, b), apart = (first + 0.5 * a) - (middle + 0.5 * b);
  // For the points (1,0), (0,1) and (-1,0), s is (-2,-2), t is (2,-2) and `apart` is (1,0), so
  // beta is -16 / -64 = 0.25 and the centre (0,0). The divisor is 0 only for parallel chords,
  // which the test above has turned away.
  double const st = dot(s, t), s2 = dot(s, s);
  double const beta = (st * dot(apart, s) - s2 * dot(apart, t)) / (st * st - s2 * dot(t, t));
  QELposition const centre = middle + 0.5 * b + beta * t;
  double const found = distance(middle, centre);
  if (!passes_near(coedge, range, centre, found, tol * found)) return false;
  radius.set(found);
  if (circle) *circle = ellipse(centre, normal, middle - centre);
  return true;
}

}  // namespace

bool circular(COEDGE const* coedge, double tol, opt_ref<double> radius, opt_ref<ellipse> circle) {
  REBLEND_TRACE(40, "\n\tcircular len_tol=", tol, " called for coedge ", coedge);
  curve const& path = coedge->edge()->geometry()->equation();
  bool found = false;
  if (CUR_is_ellipse(path) && as<ellipse>(path).circular()) {
    radius.set(as<ellipse>(path).major_axis_length());
    circle.set(as<ellipse>(path));
    found = true;
  } else if (CUR_is_intcurve(path)) {
    found = fit_circle(coedge, tol, radius, circle);
  }
  REBLEND_TRACE(40, "\n\tcircular returning ", found);
  return found;
}

}  // namespace qel
