/*
 * Lets an edge be evaluated in the direction in which its user runs along it, hiding the senses of
 * edge and curve behind one sign and one range. Direction, curvature and evaluate read the curve
 * unchecked, so ask has_curve first; position falls back on the chord between the vertices. Other
 * methods offer cheaper or stored answers for fitted curves, and counts of spans for sampling. For
 * coedges, uv_guide reads the pcurve at the coedge's parameter, shifted by whole periods where the
 * two ranges differ.
 */
#include "kernel/topology/src/edge_path.hpp"

#include <cmath>

#include "kernel/geometry/procedural_curves.hpp"
#include "kernel/geometry/spline.hpp"
#include "kernel/geometry/surf_int_cur.hpp"
#include "kernel/splines/bs2_curve.hpp"

namespace qel {

// Two reversals cancel. An edge from 2 to 5 run backwards has the range -5 to -2; if the edge is
// itself reversed on its curve, the sign stays positive.
edge_path::edge_path(EDGE const* edge, relative_sense sense) : edge_(edge), sense_(sense) {
  if (!edge) return;
  range_ = sense == REVERSED ? -edge->param_range() : edge->param_range();
  if (edge->geometry()) curve_ = &edge->geometry()->equation();
  if (edge->sense() != sense) sign_ = -1.0;
}

QELposition edge_path::position(double t) const {
  if (curve_) return curve_->eval_position(curve_param(t));
  if (!edge_ || !has_point(edge_->start()) || !has_point(edge_->end())) return {};
  // The fraction counts along the path, so a reversed path turns it round: 0.25 of the way is 0.75
  // from the edge's start.
  double const fraction = range_.length() > 0.0 ? (t - range_.start_pt()) / range_.length() : 0.5;
  return interpolate(sense_ == REVERSED ? 1.0 - fraction : fraction, edge_->start_pos(), edge_->end_pos());
}

// At an end, derivatives must come from within the edge, as the curve may have a kink there. At
// the start that is the side ahead, 1, or -1 when the curve runs the other way.
int edge_path::curve_side(double t) const {
  int const side = t <= range_.start_pt() + QELresnor ? 1 : t >= range_.end_pt() - QELresnor ? -1 : 0;
  return sign_ > 0.0 ? side : -side;
}

QELposition edge_path::evaluate(double t, QELvector& velocity) const {
  QELposition const point = curve_->evaluate(curve_param(t), {&velocity, 1}, curve_side(t));
  velocity *= sign_;
  return point;
}

// Gives the uv that the curve already holds for this surface, sparing a projection. No value means
// that the foot has to be found some other way.
std::optional<QELpar_pos> edge_path::known_foot(double t, surface const& on) const {
  if (analytic() || !on.parametric()) return std::nullopt;
  auto const& shape = as<intcurve>(*curve_);
  spl_sur const* const wanted = spl_sur_of<spl_sur>(on);
  auto const is_on = [&](surface const* made_on) {
    return made_on && SUR_is_spline(*made_on) && spl_sur_of<spl_sur>(*made_on) == wanted;
  };
  // Where a wall meets itself at a seam, it cannot be told which foot is meant.
  if (is_on(shape.surf1()) == is_on(shape.surf2())) return std::nullopt;
  // Exactly one of the two surfaces matches by now, so failing the first it is the second.
  int const which = is_on(shape.surf1()) ? 0 : 1;
  // A reversed intcurve counts against its definition, so the parameter changes sign, and the side
  // with it.
  double const own = shape.reversed() ? -curve_param(t) : curve_param(t);
  if (auto const* const crossing = shape.definition_as<surf_int_cur>()) {
    QELpar_pos const* const feet = crossing->known_feet(own, shape.reversed() ? -curve_side(t) : curve_side(t));
    return feet ? std::optional(feet[which]) : std::nullopt;
  }
  auto const* const line = shape.definition_as<par_int_cur>();
  if (!line || &line->defining_surface() != line->surf(which)) return std::nullopt;
  bs2_curve_def const& path = *line->pcur(which);
  return path.position(reduce_to_range(path.range(), line->period(), own));
}

QELunit_vector edge_path::direction(double t) const {
  QELunit_vector const along = curve_->eval_direction(curve_param(t), curve_side(t));
  return sign_ > 0.0 ? along : -along;
}

// No sign is applied: curvature points to the inside of the bend whichever way the curve is run.
QELvector edge_path::curvature(double t) const { return curve_->eval_curvature(curve_param(t), curve_side(t)); }

// Reads the fitted spline instead of the exact curve, and is off by about the roughness. Where the
// fit does not reach the parameter, the exact position is used.
QELposition edge_path::rough_position(double t) const {
  if (analytic()) return position(t);
  auto const& fitted = as<intcurve>(*curve_);
  bs3_curve_def const& fit = *fitted.cur();
  double const own = reduce_to_range(fit.range(), fitted.natural_period(), curve_param(fitted.reversed() ? -t : t));
  return fit.range() >> own ? fit.position(own) : position(t);
}

double edge_path::roughness() const { return analytic() ? 0.0 : as<intcurve>(curve_)->fitol(); }

// An arc of 2 radians gets two spans, as none may exceed a third of pi. A spline with 40 control
// points, half of it used, gets 0.5 * 0.5 * 40 = 10.
int edge_path::span_count() const {
  constexpr double widest_arc = QEL_PI / 3.0;
  constexpr double fewest = 4.0, most = 128.0;
  if (is_ellipse(curve_)) return static_cast<int>(std::clamp(std::ceil(range_.length() / widest_arc), 1.0, most));
  if (!is_intcurve(curve_)) return 1;
  double const share = range_.length() / std::max(curve_->natural_range().length(), QELresnor);
  double const control_points = as<intcurve>(curve_)->cur()->count();
  return static_cast<int>(std::clamp(0.5 * share * control_points, fewest, most));
}

// A fit has three control points to a span, and many spans to each turn of its curve.
int edge_path::first_span_count() const {
  bool const fitted = is_intcurve(curve_) && as<intcurve>(curve_)->fitol() > 0.0;
  return fitted ? std::max(4, span_count() / 3) : span_count();
}

// Surfaces are compared by address, so a copy of the face's surface gets no guidance.
uv_guide::uv_guide(COEDGE const* coedge, surface const& on) {
  if (!on.parametric() || !coedge->geometry() || surface_or_null(coedge->face()) != &on) return;
  path_ = coedge->geometry()->equation();
  if (path_->undefined()) {
    path_.reset();
  } else {
    shift_ = pcurve_shift(coedge, *path_);
  }
}

std::optional<QELpar_pos> uv_guide::at(double t) const {
  if (!path_) return std::nullopt;
  return path_->eval_position(path_->periodic() ? t + shift_ : path_->param_range().clamp(t + shift_));
}

// The middle is reduced because an end may sit on the seam, where either period would fit. With a
// pcurve from 0 to 6.283 and a coedge from 7 to 8, 7.5 becomes 1.217 and the shift is -6.283.
double pcurve_shift(COEDGE const* coedge, pcurve const& path) {
  if (!coedge->edge() || !coedge->edge()->geometry() || path.periodic()) return 0.0;
  double const middle = coedge->param_range().mid_pt();
  return reduce_to_range(path.param_range(), coedge->edge()->geometry()->equation().natural_period(), middle) - middle;
}

}  // namespace qel
