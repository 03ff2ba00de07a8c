/*
 * Lists the points where two curves meet, or where one curve meets itself, as a chain of records
 * that hold a parameter on each curve and the relation just below and above it. Both entry points
 * for a pair of curves lead to one routine, which takes a ready answer from plain_meetings if
 * there is one. Otherwise it cuts an infinite first line to a finite window, wraps the second
 * curve as the target of a contact scan and turns the contacts into records. The surface variant
 * adds uv values to such records, and the self-intersection search runs the pair search on
 * stretches of a single curve.
 */
#include "kernel/intersect/curve_curve.hpp"

#include <algorithm>
#include <cmath>
#include <vector>

#include "kernel/base/messages/intersect.hpp"
#include "kernel/geometry/analytic_curves.hpp"
#include "kernel/geometry/pcurve.hpp"
#include "kernel/geometry/surface.hpp"
#include "kernel/intersect/linear.hpp"
#include "kernel/intersect/src/contact_scan.hpp"
#include "kernel/intersect/src/plain_meetings.hpp"

namespace qel {

namespace {

class curve_target final : public scan_target {
 public:
  curve_target(curve const& shape, QELinterval const& range)
      : shape_(shape), range_(range), period_(shape.natural_period()) {
    // With pieces present, foot_param follows the guess; without them it takes the foot on the
    // whole shape and ignores the guess.
    if (CUR_is_intcurve(shape)) pieces = flat_pieces(shape, range);
  }

  void locate(approach& at, QELpar_pos const& guess) const override {
    at.place.u = foot_param(at.point, guess.u);
    QELvector derivative;
    at.gap = at.point - shape_.evaluate(at.place.u, {&derivative, 1});
    at.frame = normalise(derivative);
    // Square to the tangent, the gap at an inner foot leaves nothing here. Once the foot has been
    // clamped to an end, this is how far the point lies past that end.
    at.overshoot = dot(at.gap, at.frame) * at.frame;
    at.lean = perpendicular_part(at.velocity, at.frame);
  }

  // The foot on the whole shape is shifted by the period towards the range and then clamped, so on
  // a line with range 0 to 1 a foot at 1.5 becomes 1. An arc of a non-circular ellipse needs more,
  // since the end closest in parameter need not be the closest in space.
  double foot_param(QELposition const& point, double guess) const {
    double const t = pieces.empty() ? shape_.foot_param(point) : shape_.foot_param(point, guess);
    double const near = reduce_to_range(range_, period_, t);
    if (range_ >> near || !CUR_is_ellipse(shape_)) return range_.clamp(near);
    auto const& oval = as<ellipse>(shape_);
    return oval.circular() ? range_.clamp(near) : nearest_on_arc(oval, point, t);
  }

 private:
  // The nearest point of the whole ellipse, at t, is off the arc; but there may be a second foot on the other flank.
  double nearest_on_arc(ellipse const& oval, QELposition const& point, double t) const {
    // The search for the second foot starts from t mirrored about param_off: with param_off 0 and
    // t 0.3, the guess is -0.3.
    double const across = oval.foot_param(point, 2.0 * oval.param_off - t);
    // Both ends compete and the third candidate is clamped, so the result stays in the range
    // wherever the second search lands.
    return std::ranges::min(
        {range_.start_pt(), range_.end_pt(), range_.clamp(reduce_to_range(range_, period_, across))}, {},
        [&](double each) { return distance_sq(oval.eval_position(each), point); });
  }

  // Held by reference, so the curve must outlive the target.
  curve const& shape_;
  QELinterval range_;
  double period_;
};

// Only an infinite range on a straight curve is cut. A finite box decides the window first, then
// the bound of the second curve; a second line that is itself infinite has no such bound, so the
// points where the two lines come nearest serve instead.
QELinterval window_on(curve const& first, QELinterval const& range, curve const& second,
                      QELinterval const& second_range, QELbox const& box) {
  if (range.finite() || !CUR_is_straight(first)) return range;
  if (box.finite()) return finite_window(first, range, shadow_of_box(first, box));
  if (second_range.finite() || !CUR_is_straight(second))
    return finite_window(first, range, shadow_of_box(first, second.bound(second_range)));

  double nearest = 0.0;
  double nearest_on_second = 0.0;
  int_2_lines_3d(first.eval_position(0.0), first.eval_deriv(0.0), second.eval_position(0.0), second.eval_deriv(0.0),
                 nearest, nearest_on_second);
  QELinterval interest(0.0, nearest);
  // Collinear lines can begin to overlap far from the points found above. If the second is a ray
  // starting beside parameter 50 of the first, this brings 50 into the window.
  if (second_range.bounded_below()) interest |= first.foot_param(second.eval_position(second_range.start_pt()));
  if (second_range.bounded_above()) interest |= first.foot_param(second.eval_position(second_range.end_pt()));
  return finite_window(first, range, interest);
}

curve_curve_list make_hit(QELposition const& point, double param1, double param2, curve_curve_rel before,
                          curve_curve_rel after) {
  auto hit = std::make_unique<curve_curve_int>(nullptr, point, param1, param2);
  hit->low_rel = before;
  hit->high_rel = after;
  return hit;
}

curve_curve_list intersect(curve const& first, QELinterval const& first_range, curve const& second,
                           QELinterval const& second_range, QELbox const& box, double tolerance) {
  if (first.undefined() || second.undefined()) sys_error(INTERSECT_BAD_GEOMETRY);
  if (box.empty() || second_range.empty()) return nullptr;
  if (tolerance <= 0.0) tolerance = QELresabs;
  // An empty list of meetings is an answer too: it returns no hits, and the scan is not run.
  if (auto const meetings = plain_meetings(first, first_range, second, second_range, tolerance)) {
    curve_curve_list hits;
    for (plain_meeting const& each : *meetings) {
      QELposition const point = first.eval_position(each.t1);
      curve_curve_rel const relation = each.tangent ? cur_cur_tangent : cur_cur_normal;
      if (box.contains(point, tolerance)) append_records(hits, make_hit(point, each.t1, each.t2, relation, relation));
    }
    return hits;
  }
  QELinterval const window = window_on(first, first_range, second, second_range, box);
  // An intcurve's inversion stops at its limits, which the range given overrides.
  std::unique_ptr<curve> const unlimited = CUR_is_intcurve(second) && second.subsetted() ? second.unsubset() : nullptr;
  // The target keeps a reference to the unlimited copy, which therefore has to be declared before
  // it and live through the loop below.
  curve_target const target(unlimited ? *unlimited : second, second_range);

  curve_curve_list hits;
  for (contact const& found : scan_contacts(first, window, target, tolerance)) {
    if (found.kind != contact_kind::stretch) {
      curve_curve_rel const relation = found.kind == contact_kind::tangent ? cur_cur_tangent : cur_cur_normal;
      if (box.contains(found.at.point, tolerance))
        append_records(hits, make_hit(found.at.point, found.at.t, found.at.place.u, relation, relation));
      continue;
    }
    for (stretch_end const& end : reported_ends(found, first, first_range, window, box)) {
      QELposition const point = first.eval_position(end.t);
      bool const is_start = end.found == &found.ends[0];
      // A stretch from 2 to 5 that is clear on both sides gives tangent then coincident at 2, and
      // coincident then tangent at 5. An end where the curve is not known to part from the target
      // gets unknown on its outer side.
      curve_curve_rel const clear = end.opens || end.closes ? cur_cur_tangent : cur_cur_unknown;
      // The end may have been moved to the box, so the foot is found afresh and the scanned one is
      // only the guess.
      append_records(hits, make_hit(point, end.t, target.foot_param(point, end.found->at.place.u),
                                    is_start ? clear : cur_cur_coin, is_start ? cur_cur_coin : clear));
    }
  }
  return hits;
}

QELinterval searched_range(curve const& path, QELinterval const& range) {
  return range.finite() ? range : range & path.param_range();
}

}  // namespace

curve_curve_list int_cur_cur(curve const& first, curve const& second, QELbox const& box, double tolerance) {
  return intersect(first, first.param_range(), second, second.param_range(), box, tolerance);
}

curve_curve_list d3_cu_cu_int(curve const& first, QELinterval const& first_range, curve const& second,
                              QELinterval const& second_range, double tolerance) {
  return intersect(first, searched_range(first, first_range), second, searched_range(second, second_range),
                   QELbox::everywhere(), tolerance);
}

curve_curve_list d3_cu_cu_on_sf_int(curve const& first, QELinterval const& first_range, pcurve const* first_pcurve,
                                    curve const& second, QELinterval const& second_range, pcurve const* second_pcurve,
                                    surface const& support, QELpar_box const& support_range, double tolerance) {
  curve_curve_list hits = d3_cu_cu_int(first, first_range, second, second_range, tolerance);
  for (curve_curve_int& hit : records_of(hits)) {
    if (first_pcurve && !first_pcurve->undefined()) {
      // The pcurve is evaluated at the curve's own parameter, so the two must share a
      // parametrisation.
      hit.uv = support.param(hit.int_point, first_pcurve->eval_position(hit.param1));
    } else if (second_pcurve && !second_pcurve->undefined()) {
      hit.uv = support.param(hit.int_point, second_pcurve->eval_position(hit.param2));
    } else {
      hit.uv = support.param(hit.int_point);
    }
    for (int direction : {u_direction, v_direction}) {
      hit.uv[direction] =
          reduce_to_range(support_range.range(direction), support.natural_period(direction), hit.uv[direction]);
    }
  }
  return hits;
}

// A stretch between two breaks turns too little to cross itself, so each is tried against those that follow.
curve_curve_list d3_cu_self_int(curve const& path, QELinterval const& range, double tolerance) {
  if (!CUR_is_intcurve(path)) return nullptr;
  if (tolerance <= 0.0) tolerance = QELresabs;
  std::vector<double> const breaks = curve_breaks(path, searched_range(path, range));
  std::vector<QELbox> boxes;
  for (std::size_t i = 1; i < breaks.size(); ++i)
    boxes.push_back(box_of_flat_stretch(path.eval_position(breaks[i - 1]), path.eval_position(breaks[i])));

  std::vector<curve_curve_int> crossings;
  auto const is_new = [&](curve_curve_int const& hit) {
    // On a closed curve the first and last stretches meet at the seam. With breaks from 0 to 10, a
    // hit at 0 and 10 spans the whole range and is dropped.
    bool const at_seam = hit.param2 - hit.param1 > breaks.back() - breaks.front() - QELresabs;
    return !at_seam &&
           !same_point(path.eval_position(0.5 * (hit.param1 + hit.param2)), hit.int_point, 2.0 * tolerance) &&
           std::ranges::none_of(crossings, [&](curve_curve_int const& old) {
             return same_point(old.int_point, hit.int_point, 2.0 * tolerance);
           });
  };
  for (std::size_t i = 0; i < boxes.size(); ++i) {
    // Neighbouring stretches share a break and would always meet there, so with three stretches
    // only the first and third are compared.
    for (std::size_t j = i + 2; j < boxes.size(); ++j) {
      if (!boxes[i].overlaps(boxes[j], tolerance)) continue;
      curve_curve_list const hits =
          d3_cu_cu_int(path, {breaks[i], breaks[i + 1]}, path, {breaks[j], breaks[j + 1]}, tolerance);
      for (curve_curve_int const& hit : records_of(hits)) {
        if (!is_new(hit)) continue;
        crossings.push_back(hit);
        // Each crossing is listed once per passage: one at 2 and 7 gives (2, 7) and (7, 2), which
        // the sort then places in order along the curve.
        crossings.push_back(hit);
        std::swap(crossings.back().param1, crossings.back().param2);
      }
    }
  }

  std::ranges::sort(crossings, {}, &curve_curve_int::param1);
  curve_curve_list list;
  for (curve_curve_int const& crossing : crossings) append_records(list, std::make_unique<curve_curve_int>(crossing));
  return list;
}

}  // namespace qel
