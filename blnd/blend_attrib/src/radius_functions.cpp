/*
 * Builds the functions that give a blend's radius along its curve, as 2D splines with the radius
 * in u and the parameter in the knots. Samples come as parameters or as positions, which are first
 * turned into parameters, snapped and checked. They are then sorted, given slopes and joined by
 * cubic spans. On a periodic or closing range the two ends share one radius and one slope. Input
 * from which no function can be made yields null.
 */
#include "blnd/blend_attrib/radius_functions.hpp"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <numeric>

#include "blnd/blend_util_init/blend_debug.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/base/debug.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/model/geometry_holders.hpp"
#include "kernel/splines/bs2_curve.hpp"
#include "kernel/splines/bs3_curve.hpp"

namespace qel {

namespace {

constexpr int cubic = 3;

struct sample {
  double param;
  double radius;
  std::optional<double> slope;
};

// Equal parameters keep their order.
std::vector<sample> sorted(radius_samples const& samples, std::span<double const> slopes = {}) {
  std::vector<sample> result;
  for (std::size_t i = 0; i < samples.params.size(); ++i) {
    result.push_back({samples.params[i], samples.radii[i], std::nullopt});
    // Paired before the sort, so each slope travels with its sample. Slopes, if given, must be as
    // many as the samples.
    if (!slopes.empty()) result.back().slope = slopes[i];
  }
  std::ranges::stable_sort(result, {}, &sample::param);
  return result;
}

// Of those that fall together the first is kept, but the last sample always is.
std::vector<sample> distinct(std::vector<sample> const& samples) {
  std::vector<sample> kept;
  for (sample const& next : samples) {
    if (kept.empty() || next.param > kept.back().param + QELresabs) kept.push_back(next);
  }
  // Keeps the end of the range exact. Parameters 0, 5, 5 with radii 1, 2, 3 leave 1 at 0 and 3 at
  // 5.
  if (!kept.empty()) kept.back() = samples.back();
  return kept;
}

double mid_slope(sample const& before, sample const& at, sample const& after) {
  return set_mid_slope(at.radius - before.radius, after.radius - at.radius, at.param - before.param,
                       after.param - at.param);
}

// The inner control values of a span. A slope that is not given follows from the other.
std::pair<double, double> cubic_bez_from_hermite(sample const& start, sample const& end) {
  double const third = (end.param - start.param) / 3.0;
  // With no slopes the span is a straight line. Radii 1 and 4 give inner values 2 and 3.
  if (!start.slope && !end.slope) {
    return {(2.0 * start.radius + end.radius) / 3.0, (start.radius + 2.0 * end.radius) / 3.0};
  }
  double const near_start = start.slope ? start.radius + third * *start.slope : 0.0;
  // Halfway between its two neighbours, the missing inner value makes the second derivative vanish
  // at that end. From radius 1 at 0 with slope 1 to radius 4 at 3, the inner values are 2 and then
  // 0.5 * (2 + 4) = 3.
  double const near_end = end.slope ? end.radius - third * *end.slope : 0.5 * (near_start + end.radius);
  return {start.slope ? near_start : 0.5 * (near_end + start.radius), near_end};
}

// Spans shorter than the tolerance add nothing. Interior samples without a slope get one from their neighbours.
bs2_curve_ptr rad_function(std::vector<sample> samples) {
  // The samples must already be sorted, as their first and last are taken for the range.
  if (samples.size() < 2 || samples.back().param < samples.front().param + QELresabs) return nullptr;
  if (coinciding_radii_are_merged()) samples = distinct(samples);
  if (samples.size() < 2) return nullptr;
  // The end samples may stay without a slope, which cubic_bez_from_hermite allows for.
  for (std::size_t i = 1; i + 1 < samples.size(); ++i) {
    if (!samples[i].slope) samples[i].slope = mid_slope(samples[i - 1], samples[i], samples[i + 1]);
  }

  std::vector<QELpar_pos> points{{samples.front().radius, 0.0}};
  std::vector<double> knots(cubic + 1, samples.front().param);
  for (std::size_t i = 1; i < samples.size(); ++i) {
    if (samples[i].param - samples[i - 1].param <= QELresabs) continue;
    auto const [first, second] = cubic_bez_from_hermite(samples[i - 1], samples[i]);
    // The radius at a joint is not stored. With a double knot there the spline passes through it
    // by itself, provided both spans use the same slope at the joint, as they do here.
    points.insert(points.end(), {{first, 1.0}, {second, 2.0}});
    knots.insert(knots.end(), 2, samples[i].param);
  }
  points.push_back({samples.back().radius, 3.0});
  // With the two knots added by the last span this makes four at the end, as a clamped cubic
  // needs.
  knots.insert(knots.end(), 2, samples.back().param);
  // Two points mean that every span was skipped. A single span already gives four.
  if (std::cmp_less_equal(points.size(), cubic)) return nullptr;
  return bs2_curve_from_ctrlpts(cubic, /*closed=*/false, /*periodic=*/false, points, {}, knots);
}

bs2_curve_ptr traced(bs2_curve_ptr function) {
  if (blending_module_header.at_least(30)) {
    orvo_fprintf(debug_file_ptr, "Radius function bs2\n");
    bs2_curve_debug(function.get(), "\t", debug_file_ptr);
    orvo_fprintf(debug_file_ptr, "\n");
  }
  return function;
}

// ---- Radii at positions

class position_layout {
 public:
  // Keeps references to the path and the layout, so both must outlive this object.
  position_layout(curve const& path, radius_layout const& layout)
      : path_(path), layout_(layout), whole_(path.param_range()) {
    range_ = layout.range ? *layout.range : whole_;
    tolerance_ = positions_snap_within_the_resolution() ? QELresabs : 100.0 * QELresabs;
    if (!path.closed()) return;
    double start = whole_.start_pt();
    double const period = whole_.length();
    // Finds the first seam at or after the start of the range. With a turn of 0 to 6 and a range
    // of 7 to 15, start moves to 6, then to 12, which lies inside.
    start += period * std::floor((range_.start_pt() - start) / period);
    if (start < range_.start_pt() - QELresnor) start += period;
    seam_inside_ = start > range_.start_pt() - QELresnor && start < range_.end_pt() + QELresnor;
  }

  // Calls depend on each other, since a position at the seam uses up one end of the curve.
  // Positions must therefore come in the order given.
  double param_of(QELposition const& position) {
    double t = path_.foot_param(position);
    bool const may_leave_turn = CUR_is_ellipse(path_) && !positions_lie_on_the_turn_of_their_edge();
    if (path_.closed() && !may_leave_turn) t = in_window(t);
    if (!positions_snap_to_the_ends()) return t;
    // Comes before the general snapping, which would send both positions at a seam to the same
    // end.
    if (seams_may_have_two_radii() && seam_inside_) {
      if (std::optional<double> const end = seam_param(t)) return *end;
    }
    return snapped(t);
  }

  // A sample at each end of the range, where none is. Round a closed curve it takes the radius from across the seam.
  void cover_range(std::vector<sample>& samples) const {
    // Copies, because the insertion below would invalidate references into the vector.
    sample const first = samples.front();
    sample const last = samples.back();
    QELinterval const& wanted = range_;
    if (first.param > wanted.start_pt() + QELresnor) {
      bool const across = meets_seam(wanted.start_pt(), whole_.start_pt()) && at_end(last.param, false);
      // Away from the seam the nearest radius is carried on unchanged. Samples at 2 and 8 with
      // radii 1 and 3 on a range of 0 to 10 gain radius 1 at 0 and 3 at 10.
      samples.insert(samples.begin(), {wanted.start_pt(), across ? last.radius : first.radius, std::nullopt});
    }
    if (last.param < wanted.end_pt() - QELresnor) {
      bool const across = meets_seam(wanted.end_pt(), whole_.end_pt()) && at_end(first.param, true);
      samples.push_back({wanted.end_pt(), across ? first.radius : last.radius, std::nullopt});
    }
  }

 private:
  double in_window(double t) const {
    double const period = whole_.length();
    // One period long, centred on the range. With period 6 and a range of 5 to 9 the window is 4
    // to 10, and a parameter of 1 becomes 7.
    QELinterval const window(range_.mid_pt() - 0.5 * period, range_.mid_pt() + 0.5 * period);
    while (t > window.end_pt() + tolerance_) t -= period;
    while (t < window.start_pt() - tolerance_) t += period;
    return t;
  }

  double end_of_whole(bool start) const { return start ? whole_.start_pt() : whole_.end_pt(); }
  bool at_end(double t, bool start) const {
    double const speed = path_.eval_deriv_len(end_of_whole(start));
    // Divided by the speed, a distance in space becomes one in the parameter. Where the curve
    // hardly moves, the plain tolerance serves instead.
    double const tolerance = speed > QELresnor ? QELresabs / speed : QELresabs;
    return std::fabs(t - end_of_whole(start)) < tolerance;
  }
  bool meets_seam(double end, double seam) const {
    return seams_may_have_two_radii() && path_.closed() && std::fabs(end - seam) < QELresnor;
  }

  // Two positions at the seam get an end each.
  std::optional<double> seam_param(double t) {
    if (!at_end(t, true) && !at_end(t, false)) return std::nullopt;
    // The first position at the seam gets the start, the second the end, as far as the range
    // contains them. Later ones are snapped like any other.
    for (bool const start : {true, false}) {
      if (seam_taken_[start] || !range_.contains(end_of_whole(start), QELresnor)) continue;
      seam_taken_[start] = true;
      return end_of_whole(start);
    }
    return std::nullopt;
  }

  // The ends of the range take precedence over known parameters. Among those the first within
  // tolerance is taken, not the nearest.
  double snapped(double t) const {
    if (std::fabs(t - range_.start_pt()) < tolerance_) return range_.start_pt();
    if (std::fabs(t - range_.end_pt()) < tolerance_) return range_.end_pt();
    auto const known =
        std::ranges::find_if(layout_.known_params, [&](double other) { return std::fabs(t - other) < tolerance_; });
    return known != layout_.known_params.end() ? *known : t;
  }

  curve const& path_;
  radius_layout const& layout_;
  QELinterval whole_;
  QELinterval range_;
  double tolerance_;
  bool seam_inside_ = false;
  // Indexed by whether the end is the start of the curve, so element 1 is the start and element 0
  // the end.
  bool seam_taken_[2] = {false, false};
};

// Two different radii at one parameter cannot both be met. Only neighbours are compared, so the
// samples must be sorted.
bool contradictory(std::vector<sample> const& samples) {
  return std::ranges::adjacent_find(samples, [](sample const& a, sample const& b) {
           return std::fabs(b.param - a.param) < QELresnor && std::fabs(b.radius - a.radius) > QELresabs;
         }) != samples.end();
}

// Between the samples nearest to the ends of the turn, in proportion to their distances from the seam.
double seam_radius(std::vector<sample> const& samples, QELinterval const& turn) {
  sample const& after = samples.front();
  sample const& before = samples.back();
  double const to_seam = turn.end_pt() - before.param;
  double const gap = to_seam + after.param - turn.start_pt();
  // Both samples lie at the seam, where a ratio of distances would mean nothing. Otherwise, on a
  // turn of 0 to 10, radius 2 at 1 and radius 6 at 7 give distances of 1 and 3 from the seam, and
  // a radius of 3 there.
  if (gap < to_seam * QELresnor || gap <= 0.0) return 0.5 * (before.radius + after.radius);
  return std::lerp(before.radius, after.radius, to_seam / gap);
}

// Once round, with one radius and one slope on both sides of the seam.
std::vector<sample> round_turn(std::vector<sample> samples, QELinterval const& turn) {
  for (sample& each : samples) each.param = reduce_to_range(turn, turn.length(), each.param);
  // Bringing parameters into the turn can change their order, and seam_radius relies on the first
  // and last.
  std::ranges::stable_sort(samples, {}, &sample::param);
  double const radius = seam_radius(samples, turn);
  samples.push_back({turn.start_pt(), radius, std::nullopt});
  samples.push_back({turn.end_pt(), radius, std::nullopt});
  // The stable sort puts a given sample ahead of an added one at the same parameter, and unique
  // then keeps the given one.
  std::ranges::stable_sort(samples, {}, &sample::param);
  auto const [repeats, end] = std::ranges::unique(
      samples, [](sample const& a, sample const& b) { return std::fabs(b.param - a.param) < QELresabs; });
  samples.erase(repeats, end);

  std::size_t const last = samples.size() - 1;
  if (last > 0) {
    // The last span before the seam and the first one after it are treated as neighbours, so the
    // function runs on smoothly across it.
    samples.front().slope = samples.back().slope =
        set_mid_slope(samples[last].radius - samples[last - 1].radius, samples[1].radius - samples[0].radius,
                      samples[last].param - samples[last - 1].param, samples[1].param - samples[0].param);
  }
  return samples;
}

}  // namespace

// Takes changes in radius and lengths of parameter, not absolute values. Changes of 1 and 3 over
// lengths of 2 and 2 give a slope of 4 / 4 = 1.
double set_mid_slope(double radius_before, double radius_after, double param_before, double param_after) {
  double const span = param_before + param_after;
  double const larger = std::max(std::fabs(radius_before), std::fabs(radius_after));
  // Measured against the larger change, the test for flatness no longer depends on the size of the
  // model.
  double const unit = flat_sides_of_radii_are_told_by_their_neighbours() ? larger * larger : 1.0;
  // A radius that turns from growing to shrinking, or is flat on one side, gets a level tangent,
  // which keeps the cubic from overshooting the sample.
  if (radius_before * radius_after < QELresfit * unit || std::fabs(span) < QELresnor) return 0.0;
  return (radius_before + radius_after) / span;
}

// A single span, clamped at both ends by four equal knots. Either slope may be absent.
bs2_curve_ptr bs2_rad_from_hermite(double start_radius, double end_radius, radius_end_slopes const& slopes,
                                   QELinterval const& range) {
  sample const start{range.start_pt(), start_radius, slopes.start};
  sample const end{range.end_pt(), end_radius, slopes.end};
  auto const [first, second] = cubic_bez_from_hermite(start, end);
  QELpar_pos const points[] = {{start_radius, 0.0}, {first, 1.0}, {second, 2.0}, {end_radius, 3.0}};
  std::vector<double> knots(cubic + 1, start.param);
  knots.insert(knots.end(), cubic + 1, end.param);
  return bs2_curve_from_ctrlpts(cubic, /*closed=*/false, /*periodic=*/false, points, {}, knots);
}

bs2_curve_ptr rad_fcn_from_params(radius_samples samples, radius_end_slopes const& slopes) {
  std::vector<sample> ordered = sorted(samples);
  if (ordered.empty()) return nullptr;
  // Set after the sort, so the slopes belong to the lowest and highest parameters, whatever order
  // the samples came in.
  ordered.front().slope = slopes.start;
  ordered.back().slope = slopes.end;
  return traced(rad_function(std::move(ordered)));
}

bs2_curve_ptr rad_fcn_from_params(radius_samples samples, std::vector<double> slopes) {
  return rad_function(sorted(samples, slopes));
}

// There must be a radius for every position, as the two are paired by index.
bs2_curve_ptr rad_fcn_from_positions(CURVE const* calibration, std::span<QELposition const> positions,
                                     std::span<double const> radii, radius_end_slopes const& slopes,
                                     radius_layout const& layout, radius_samples* used) {
  if (!calibration || positions.size() < 2) return nullptr;
  curve const& path = calibration->equation();
  position_layout placing(path, layout);
  radius_samples given{{}, {radii.begin(), radii.end()}};
  for (QELposition const& position : positions) given.params.push_back(placing.param_of(position));
  std::vector<sample> samples = sorted(given);
  // Tested after snapping, which can bring separate positions to the same parameter.
  if (contradictory(samples)) return nullptr;

  bool const periodic = is_parameter_periodic(path, layout.range);
  // Closes the radius over a range of at most one turn of a closed path, even if its parameter is
  // not periodic. Such a function has matching ends but is not marked periodic.
  bool const closes = layout.closes && path.closed() && layout.range && layout.range->finite() &&
                      path.param_range().length() > layout.range->length() - QELresnor;
  if (periodic || closes) {
    // The end slopes passed in are not used here, as round_turn works out one for both sides.
    samples = round_turn(std::move(samples), layout.range ? *layout.range : path.param_range());
  } else {
    placing.cover_range(samples);
    // Follows cover_range, so the slopes apply at the ends of the range even where those samples
    // were added.
    samples.front().slope = slopes.start;
    samples.back().slope = slopes.end;
  }
  bs2_curve_ptr function = rad_function(samples);
  if (!function) return nullptr;
  if (periodic) bs2_curve_set_periodic(function.get());
  if (used) {
    *used = {};
    // Reports the samples after snapping, sorting and completion, so they can differ in number and
    // order from the positions.
    for (sample const& each : samples) {
      used->params.push_back(each.param);
      used->radii.push_back(each.radius);
    }
  }
  return traced(std::move(function));
}

// Reads x of the curve as the parameter and y as the radius.
bs2_curve_ptr rad_fcn_from_bs3_curve(bs3_curve_def const& points, CURVE const* calibration, bool periodic) {
  bs3_curve_def source = points;
  periodic = periodic && (!calibration || calibration->equation().periodic());
  if (periodic) {
    QELinterval const range = source.range();
    // The sum of the two unit tangents points midway between them. Giving it to both ends, with
    // their positions kept, removes the kink at the seam.
    QELvector const tangent =
        normalise(normalise(source.derivative(range.start_pt())) + normalise(source.derivative(range.end_pt())));
    for (double const end : {range.start_pt(), range.end_pt()}) {
      bs3_curve_modify(&source, end, source.position(end), tangent);
    }
  }

  // The knots move to the parameters that the points name.
  std::vector<double> knots = source.knots();
  // A knot of 0.5 where the curve passes through x = 4 becomes 4. For the knots to stay in order,
  // x must not decrease along the curve.
  for (double& knot : knots) knot = source.position(knot).x();
  std::vector<QELpar_pos> values;
  for (QELposition const& point : source.control_points()) {
    values.push_back({point.y(), static_cast<double>(values.size())});
  }
  bs2_curve_ptr function =
      bs2_curve_from_ctrlpts(source.degree(), /*closed=*/false, /*periodic=*/false, values, source.weights(), knots);
  if (function && periodic) bs2_curve_set_periodic(function.get());
  return function;
}

bool is_parameter_periodic(curve const& c, opt_ref<QELinterval const> range, bool finite_only) {
  constexpr double whole_turn = 2.0 * std::numbers::pi;
  // An ellipse that covers a full turn counts even if the curve does not call itself periodic.
  bool const periodic = c.periodic() || (CUR_is_ellipse(c) && c.param_range().length() > whole_turn - QELresnor);
  if (!periodic || !range || (finite_only && !range->finite())) return periodic;
  // Half a turn of a full circle is not periodic, since its ends do not meet.
  return range->length() >= c.natural_period() - QELresabs;
}

bs2_curve_ptr bs2_radius_scale(bs2_curve_def const* function, double factor) {
  if (!function) return nullptr;
  std::vector<QELpar_pos> points = function->control_points();
  // Only the radius is scaled. Knots and weights stay, so a radius of 2 with factor 3 becomes 6 at
  // the same parameter.
  for (QELpar_pos& point : points) point.u *= factor;
  return bs2_curve_from_ctrlpts(function->degree(), /*closed=*/false, /*periodic=*/false, points, function->weights(),
                                function->knots());
}

}  // namespace qel
