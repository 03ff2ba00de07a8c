// Marching from one section to the next.
//
// The next section is looked for across a plane ahead, at the distance that the curvature of the spine gives; or, with
// a section further on, across the point of the spine that is interpolated between the two.
#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>

#include "blnd/blend_attrib_concurrent/blend_slice.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "kernel/base/quadrature.hpp"
#include "kernel/base/tolerances.hpp"
#include "kernel/geometry/analytic_curves.hpp"
#include "kernel/splines/bs3_curve.hpp"

namespace qel {

namespace {

// How far to go: along the tangent of the spine to the plane of the next section, and along the spine itself.
struct march_step {
  // Signed like the step asked for, while length is not; the caller puts the sign back when it
  // sets v.
  double to_plane;
  double length;
  // Set only when a second section allows interpolation; the next section is then sought through
  // this point and not at a distance.
  std::optional<QELposition> target;
};

march_step step_on_known_spine(curve const& spine, double step, bool towards_other) {
  auto const* const round = as<ellipse>(&spine);
  // A known spine that is not an ellipse is taken as straight, so the distance to the plane is the
  // step itself.
  if (!round) return {step, std::abs(step), {}};
  double const radius = round->major_axis_length();
  if (radius <= QELresabs) sys_error(BL_INTERNAL_ERR);
  double length = std::abs(step);
  // The distance to the plane, radius * sin(angle), stops growing at a quarter turn, so longer
  // steps are cut to just under an eighth. A step towards another section cannot be shortened
  // without missing its aim, so that is an error.
  if (length >= radius * std::numbers::pi / 2 - QELresabs) {
    if (towards_other) sys_error(BL_INTERNAL_ERR);
    length = radius * std::numbers::pi / 4 - QELresabs;
  }
  // With radius 10 and step -5, the turn is 0.5 and the plane lies at -10 * sin(0.5) = -4.79,
  // while the length stays 5.
  return {std::copysign(radius * std::sin(length / radius), step), length, {}};
}

march_step step_along_curvature(double curvature, double step) {
  // The circle of curvature is trusted for turns below one radian; beyond that, or on a nearly
  // straight spine, the step goes straight along the tangent.
  bool const curved = curvature > QELresabs && std::abs(step) * curvature < 1.0;
  return {curved ? std::sin(step * curvature) / curvature : step, std::abs(step), {}};
}

// The quintic between two sections, over the given length of parameters. Each gives the derivatives on its inner side.
class spine_between {
 public:
  // The cubic, where only the directions are known.
  spine_between(QELposition const& start, QELvector const& start_dir, QELposition const& end, QELvector const& end_dir,
                double span)
      : span_(span), start_(start) {
    // Directions are per unit of length, so they are scaled by the span to become derivatives by
    // the share s, which runs from 0 to 1. At s = 1 the rows add up to end - start.
    QELvector const apart = end - start - span * start_dir, turned = span * (end_dir - start_dir);
    rows_ = {span * start_dir, 3.0 * apart - turned, turned - 2.0 * apart, QELvector(), QELvector()};
  }
  spine_between(blend_slice const& first, blend_slice const& second, double span) : span_(span) {
    // The sections may be passed in either order. Sorting by v makes the curve run forwards, so v
    // must be set on both.
    bool const in_order = first.v < second.v;
    blend_slice const& start = in_order ? first : second;
    blend_slice const& end = in_order ? second : first;
    start_ = start.spine_pos;
    QELvector const tangent = span * start.get_spine_dir(cb_above);
    QELvector const curvature = span * span * start.get_spine_Pvv(cb_above);
    // What the tangent and curvature at the start leave open at the end in position, direction and
    // second derivative. The three highest powers make up for it without disturbing the start.
    QELvector const apart = end.spine_pos - start_ - tangent - 0.5 * curvature;
    QELvector const turned = span * end.get_spine_dir(cb_below) - tangent - curvature;
    QELvector const bent = span * span * end.get_spine_Pvv(cb_below) - curvature;
    rows_ = {tangent, 0.5 * curvature, 10.0 * apart - 4.0 * turned + 0.5 * bent, -15.0 * apart + 7.0 * turned - bent,
             6.0 * apart - 3.0 * turned + 0.5 * bent};
  }

  QELposition position(double t) const {
    double const s = t / span_;
    return start_ + s * (rows_[0] + s * (rows_[1] + s * (rows_[2] + s * (rows_[3] + s * rows_[4]))));
  }

  double length() const {
    constexpr double accuracy = 1e-12;
    constexpr int halvings = 14;
    // The derivative by the share of the span, so integrating from 0 to 1 gives the length with no
    // further scaling.
    auto const speed = [&](double s) {
      return (rows_[0] + s * (2.0 * rows_[1] + s * (3.0 * rows_[2] + s * (4.0 * rows_[3] + s * (5.0 * rows_[4])))))
          .len();
    };
    return adaptive_integral(speed, 0.0, 1.0, accuracy, halvings);
  }

 private:
  double span_;
  QELposition start_;
  std::array<QELvector, 5> rows_;  // By rising powers of the share of the span.
};

march_step step_between(blend_slice const& from, blend_slice const& other, double step, QELvector const& tangent) {
  double const span = other.v - from.v;
  // The curve is measured from the section with the lower v. Going from v = 10 towards v = 4 by a
  // step of -2 gives 6 - 2 = 4 along it, which is v = 8.
  double const at = span > 0.0 ? std::abs(step) : std::abs(span) - std::abs(step);
  QELposition const target = spine_between(from, other, std::abs(span)).position(at);
  return {std::copysign((target - from.spine_pos) % tangent, step), std::abs(step), target};
}

// The length of the spine up to a section that has no v yet, from their tangents.
double length_by_tangents(blend_slice const& from, blend_slice const& to, QELvector const& tangent, double curvature) {
  double chord = (to.spine_pos - from.spine_pos).len();
  if (curvature > QELresabs && chord * curvature < std::numbers::pi / 2) {
    // Turns the chord into the arc of the same curvature: at curvature 0.1 a chord of 9.589
    // becomes 20 * asin(0.479) = 10. The limit above keeps the argument of asin well below 1.
    chord = 2.0 / curvature * std::asin(chord * curvature / 2.0);
  }
  if (chord <= QELresnor) return chord;
  // The cubic must leave and arrive along the tangents, so it starts from whichever section lies
  // behind.
  bool const forwards = (to.spine_pos - from.spine_pos) % tangent > 0.0;
  return forwards ? spine_between(from.spine_pos, tangent, to.spine_pos, to.get_spine_dir(), chord).length()
                  : spine_between(to.spine_pos, to.get_spine_dir(), from.spine_pos, tangent, chord).length();
}

// The height of a point over the line between two others.
double height_over(QELposition const& point, QELposition const& start, QELposition const& end) {
  QELvector const chord = end - start;
  double const length = chord.len();
  return length > 0.0 ? ((point - start) * chord).len() / length : (point - start).len();
}

}  // namespace

std::unique_ptr<blend_slice> blend_slice::make_next_slice(double step, blend_slice* other, bool refine_length,
                                                          opt_ref<int const> param_index,
                                                          opt_ref<double const> param_value) {
  // Second derivatives must already be there, as the step and the prediction rest on them; this
  // method does not evaluate them itself.
  if (!attrib || !data_set || nderivs < 2) return nullptr;
  if (support_type[0] != support_is_face && support_type[1] != support_is_face) return nullptr;
  attrib->check_radius_is_constant();
  cb_side const ahead = discontinuity && step > 0.0 ? cb_above : cb_below;
  QELvector const tangent = get_spine_dir(ahead);
  double const curvature = get_spine_Pvv(ahead).len();
  bool const known_spine = attrib->analytic_kind > 0 && attrib->analytic_spine;

  march_step const march = known_spine ? step_on_known_spine(*attrib->analytic_spine, step, other != nullptr)
                           : other && other->nderivs >= 2 ? step_between(*this, *other, step, tangent)
                                                          : step_along_curvature(curvature, step);
  // Must come before the prediction, which reads the rates from these evaluators. At a
  // discontinuity they have to look the way the march goes.
  if (discontinuity) set_svec_sidedness(step > 0.0 ? cb_above : cb_below, false);

  std::unique_ptr<blend_slice> made = predicted_slice(ahead, march.to_plane);
  // A held parameter counts only between two faces; with an edge it is ignored and the section is
  // found across the plane.
  bool const met = param_index && on_two_faces()
                       ? made->iterate_slice_with_constrained_param(*param_index, param_value.value_or(0.0))
                   : march.target ? made->iterate_slice(*march.target)
                                  : made->iterate_slice(NULL_REF, this, march.to_plane);
  if (!met) return nullptr;

  double const forwards = march.to_plane > 0.0 ? 1.0 : -1.0;
  // Leaving out calls that have another section also ends the recursion:
  // find_spine_section_length_to calls back here, with the other section passed in.
  bool const measured = refine_length && !other && !known_spine;
  double const length = measured ? length_by_tangents(*this, *made, tangent, curvature) : march.length;
  // A first estimate of v has to stand before the derivatives and the measurement, since the
  // measurement takes the span and the order of the sections from v. The refined length then
  // replaces it.
  made->v = v + forwards * length;
  made->eval_derivs(2);
  if (measured) made->v = v + forwards * find_spine_section_length_to(made.get(), length);
  return made;
}

// The next section to first order: its evaluators are where the springs run to, but not on the supports together.
std::unique_ptr<blend_slice> blend_slice::predicted_slice(cb_side from, double plane_step) const {
  slice_rates const rates = find_rates(from);
  if (!rates.found) sys_error(BL_INTERNAL_ERR);
  auto made = std::make_unique<blend_slice>(attrib, v);
  for (int const side : {0, 1}) {
    // The rates are per unit of length along the spine, so multiplying by the distance to the
    // plane gives the parameter moves.
    QELpar_vec const move = plane_step * rates.spring[side];
    made->support_type[side] = support_type[side];
    made->off_face[side] = off_face[side];
    made->rev_offset[side] = rev_offset[side];
    if (support_type[side] == support_is_face) {
      made->svec[side].emplace(svec[side]->bsf(), svec[side]->u() + move.du, svec[side]->v() + move.dv);
    } else {
      made->cvec[side].emplace(cvec[side]->bcu(), cvec[side]->t() + move.du);
    }
  }
  // The new section still carries the v of this one; make_next_slice sets it once the iteration
  // has converged.
  made->data_set = true;
  return made;
}

double spine_arc_length_btw_2_slices(blend_slice* first, blend_slice* second, double span) {
  // Zero stands for a failed measurement, and find_spine_section_length_to gives up its
  // extrapolation on it.
  if (!first || !second || !first->eval_derivs(2) || !second->eval_derivs(2)) return 0.0;
  // Without a usable span the chord serves as the length of parameters.
  if (span < QELresmch) span = (second->spine_pos - first->spine_pos).len();
  if (span <= QELresnor) return 0.0;
  return spine_between(*first, *second, span).length();
}

double blend_slice::curvature_step_size(double tol) {
  constexpr double share_of_radius_at_edges = 0.05;
  constexpr double gain_on_known_spine = 4.0;
  constexpr double no_limit = 1e10;
  if (!eval_derivs(2)) sys_error(BL_INTERNAL_ERR);
  if (!on_two_faces()) return share_of_radius_at_edges * attrib->radius(v, 0);
  double const curvature = get_spine_Pvv().len();
  // A nearly straight spine, or a circle whose whole diameter is below the tolerance, puts no
  // limit on the step.
  if (!(curvature > QELresnor) || 2.0 / curvature < tol) return no_limit;
  // The chord whose arc rises by tol above it on a circle of radius 1 / curvature. At curvature
  // 0.1 and tol 0.1 it is 2 * sqrt(0.1 * 19.9) = 2.82.
  double const chord = 2.0 * std::sqrt(tol * (2.0 / curvature - tol));
  return attrib->analytic_kind > 0 ? gain_on_known_spine * chord : chord;
}

// Measures the section whole and in quarters, and extrapolates from the two.
double blend_slice::find_spine_section_length_to(blend_slice* other, double estimate) {
  if (!other) return estimate;
  QELposition const &start = spine_pos, &end = other->spine_pos;
  double const chord = (end - start).len();
  double const half = 0.5 * (other->v - v);
  // Sections closer than the knot tolerance cannot be told apart by parameter, so they are not
  // divided further.
  if (std::abs(half) <= bs3_curve_knottol()) return chord;
  std::unique_ptr<blend_slice> const middle = make_next_slice(half, other);
  if (!middle || std::abs(0.5 * (middle->v - v)) <= bs3_curve_knottol()) return chord;

  blend_slice* const halves[] = {this, middle.get(), other};
  std::unique_ptr<blend_slice> quarters[2];
  double chords = 0.0;
  double height = 0.0;
  for (int const i : {0, 1}) {
    blend_slice &from = *halves[i], &to = *halves[i + 1];
    quarters[i] = from.make_next_slice(0.5 * (to.v - from.v), &to);
    if (!quarters[i]) {
      // The halves not yet divided count by their plain chords. If the second quarter fails, the
      // first half keeps the two shorter chords already added.
      for (int j = i; j < 2; ++j) chords += (halves[j + 1]->spine_pos - halves[j]->spine_pos).len();
      return chords;
    }
    QELposition const& quarter = quarters[i]->spine_pos;
    chords += (quarter - from.spine_pos).len() + (to.spine_pos - quarter).len();
    // Adds up to the mean of the squared heights of the two quarter points over their half chords.
    height += 0.5 * std::pow(height_over(quarter, from.spine_pos, to.spine_pos), 2);
  }
  // On a smoothly bending spine the middle stands much higher over the whole chord than the
  // quarters do over theirs. If it does not, or if the spine is straight and both are zero, the
  // sum of the chords is returned.
  if (std::pow(height_over(middle->spine_pos, start, end), 2) <= height) return chords;

  double const whole = spine_arc_length_btw_2_slices(this, other, estimate > 0.0 ? estimate : chord);
  blend_slice* const all[] = {this, quarters[0].get(), middle.get(), quarters[1].get(), other};
  double sum = 0.0;
  bool measured = whole > 0.0;
  for (int i = 0; i < 4; ++i) {
    double const part =
        spine_arc_length_btw_2_slices(all[i], all[i + 1], (all[i + 1]->spine_pos - all[i]->spine_pos).len());
    // One part without a length spoils the sum, and the chords are used instead.
    measured &= part > 0.0;
    sum += part;
  }
  if (!measured) return chords;
  // With 10.0 for the whole and 10.15 for the quarters the result is 10.16. When the quarters give
  // no greater length, the whole measurement stands.
  return whole < sum ? sum + (sum - whole) / 15.0 : whole;
}

}  // namespace qel
