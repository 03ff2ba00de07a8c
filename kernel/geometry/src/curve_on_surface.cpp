// One would seek the foot of each point by itself. But the nearest one may lie on another leg of the surface, or a
// whole period off, and the curve of the feet would leap. So each is sought from the nearest foot that is known.
#include "kernel/geometry/src/curve_on_surface.hpp"

#include <map>

#include "kernel/base/messages/intersect.hpp"
#include "kernel/geometry/analytic_curves.hpp"
#include "kernel/geometry/extend.hpp"
#include "kernel/geometry/src/geometry_support.hpp"
#include "kernel/splines/bs2_curve.hpp"

namespace qel {

namespace {

// Finds feet from the nearest one found so far, which keeps them on one branch and one turn.
class foot_tracker {
 public:
  struct foot {
    QELpar_pos uv;
    QELpar_vec rate;
    bool at_point = false;  // Rather than above or below it.
  };

  foot_tracker(curve_sampler const& sample, QELinterval const& range, surface const& on)
      : sample_(sample), range_(range), on_(on) {}

  // Without a guess the start may be on a seam, on either side of it; the middle is less often so.
  void walk(opt_ref<QELpar_pos const> start_guess) {
    double const from = start_guess ? range_.start_pt() : range_.mid_pt();
    known_[from] = find(from, 0, start_guess);
    walk(from, range_.end_pt());
    walk(from, range_.start_pt());
  }

  std::vector<double> params() const {
    std::vector<double> all;
    for (auto const& [t, unused] : known_) all.push_back(t);
    return all;
  }

  foot at(double t, int side) {
    auto near = known_.lower_bound(t);
    if (near != known_.end() && near->first == t && side == 0) return near->second;
    if (near == known_.begin() || near == known_.end()) {
      if (near == known_.end()) --near;
      return known_[t] = find(t, side, near->second.uv + (t - near->first) * near->second.rate);
    }
    auto next = std::prev(near);
    if (t - next->first < near->first - t) std::swap(near, next);
    return known_[t] = find(t, side, guess_between(t, *near, *next));
  }

  double separation(QELpar_pos const& a, QELpar_pos const& b) const {
    surface_derivs const at_a = on_.eval_derivs(a, 1);
    return ((b.u - a.u) * at_a.Su() + (b.v - a.v) * at_a.Sv()).len();
  }

 private:
  using known_foot = std::pair<double const, foot>;

  // Where the surface all but folds its parameters race, and the rate there leads far past the next foot.
  static QELpar_pos guess_between(double t, known_foot const& near, known_foot const& next) {
    QELpar_vec const ahead = (t - near.first) * near.second.rate, gap = next.second.uv - near.second.uv;
    double const share = (t - near.first) / (next.first - near.first);
    constexpr double most_stray = 4.0;
    bool const races = ahead.len() > most_stray * gap.len();
    return near.second.uv + (races ? share * gap : ahead);
  }

  // Where a ball comes to rest on an edge it stands still, so that the rate there leads past all the surface.
  QELpar_vec within_surface(QELpar_vec ahead) const {
    constexpr double short_stride = 0.125;
    for (int const d : {u_direction, v_direction}) {
      QELinterval const range = on_.natural_range(d);
      if (range.finite() && std::fabs(ahead[d]) > range.length())
        ahead[d] = std::copysign(short_stride * range.length(), ahead[d]);
    }
    return ahead;
  }

  // Where a surface goes on no farther its feet stay at the end, though the rate leads past that.
  static QELpar_pos held_at_end(QELpar_pos predicted, QELpar_pos const& last, QELpar_pos const& found) {
    for (int const d : {u_direction, v_direction}) {
      if (found[d] == last[d]) predicted[d] = found[d];
    }
    return predicted;
  }

  void walk(double t, double end) {
    constexpr double shortest_share = 1.0 / 512.0, longest_share = 1.0 / 4.0;
    constexpr std::size_t most_stops = 200;  // Some 30 are usual. Feet that jump all along have no path.
    double share = 0.5 * longest_share;
    while (t != end) {
      double const step = share * range_.length();
      double const ahead = t + std::copysign(step, end - t);
      // A step in a minute range may be lost to rounding.
      double const next = std::fabs(end - t) < 1.25 * step || ahead == t ? end : ahead;
      foot const& last = known_[t];
      QELpar_pos const predicted = last.uv + within_surface((next - t) * last.rate);
      foot const found = find(next, 0, predicted);
      double const miss = separation(last.uv, last.uv + (found.uv - held_at_end(predicted, last.uv, found.uv)));
      double const stride = separation(last.uv, predicted) + QELresabs;
      // On a narrow strip the search may miss by little, and yet settle on a foot elsewhere.
      bool const leaves = last.at_point && !found.at_point;
      if (share > shortest_share && (leaves || miss > 0.4 * stride)) {
        share *= 0.5;
        continue;
      }
      known_[t = next] = found;
      if (known_.size() > most_stops) sys_error(INTERSECT_NO_CONVERGENCE);
      if (miss < 0.15 * stride) share = std::min(2.0 * share, longest_share);
    }
  }

  foot find(double t, int side, opt_ref<QELpar_pos const> guess) const {
    bool singular = false;
    foot const found = find_directly(t, side, guess, singular);
    if (!singular) return found;
    // At a pole one parameter is free, and takes the value with which the curve leaves.
    double const nudge = 1e-4 * range_.length() * (side != 0 ? side : t < range_.mid_pt() ? 1 : -1);
    foot const near = find_directly(t + nudge, 0, guess, singular);
    return {near.uv - nudge * near.rate, near.rate, near.at_point};
  }

  foot find_directly(double t, int side, opt_ref<QELpar_pos const> guess, bool& singular) const {
    QELvector velocity[1];
    QELposition const point = sample_(t, velocity, side);
    QELpar_pos const uv = back_from_fold(point, on_.param(point, guess));
    surface_derivs const derivs = on_.eval_derivs(uv, 1);
    QELvector const across = cross(derivs.Su(), derivs.Sv());
    singular = across.len() <= 1e-6 * std::max(derivs.Su().len_sq(), derivs.Sv().len_sq()) &&
               (all_but_closed(u_direction, derivs.Su()) || all_but_closed(v_direction, derivs.Sv()) ||
                across.len() <= 1e-6 * derivs.Su().len() * derivs.Sv().len());
    bool const at_point = same_point(derivs.P, point, QELresfit);
    if (singular) return {uv, on_.param_dir(velocity[0], uv), at_point};
    if (derivs.P != point) {
      double const height = dot(point - derivs.P, normalise(on_.left_handed_uv() ? -across : across));
      velocity[0] = on_.eval_prin_curv(uv).foot_velocity(velocity[0], height);
    }
    QELpar_vec const rate(triple_product(velocity[0], derivs.Sv(), across),
                          triple_product(derivs.Su(), velocity[0], across));
    return {uv, rate / across.len_sq(), at_point};
  }

  // A surface that ends where it turns back on itself, as a blend does at a cusp, has a second foot beyond its end.
  QELpar_pos back_from_fold(QELposition const& point, QELpar_pos const& uv) const {
    QELpar_pos mirrored = uv;
    for (int const d : {u_direction, v_direction}) {
      QELinterval const range = on_.natural_range(d);
      if (!range.finite() || on_.periodic(d)) continue;
      double const past_end = uv[d] - range.clamp(uv[d]);
      if (std::fabs(past_end) > 1e-6 * range.length()) mirrored[d] = range.clamp(range.clamp(uv[d]) - past_end);
    }
    if (mirrored == uv) return uv;
    QELpar_pos const within = on_.param(point, mirrored);
    bool const inside = on_.natural_range(u_direction) >> within.u && on_.natural_range(v_direction) >> within.v;
    return inside && same_point(on_.eval_position(within), point) ? within : uv;
  }

  // Whether a parameter line shrinks to a point here. Those of a wide tube, or across a long strip, only run slowly
  // beside the others.
  bool all_but_closed(int direction, QELvector const& rate) const {
    QELinterval const range = on_.natural_range(direction);
    return range.finite() && rate.len() * range.length() <= QELresfit;
  }

  curve_sampler const& sample_;
  QELinterval range_;
  surface const& on_;
  std::map<double, foot> known_;
};

// A fit closes in on a single jump of the feet with a few samples. Where they jump back and forth it would spend all
// its spans, at great cost on nested procedural geometry, and the result would be of no use.
class jump_watch {
 public:
  jump_watch(surface const& on, QELinterval const& range) : on_(on), instant_(1e-6 * range.length()) {}

  void note(double t, foot_tracker::foot const& found) {
    constexpr int most_jumps = 32;
    auto const& [uv, rate, unused] = found;
    double const elapsed = std::fabs(t - last_t_);
    // In space, since the parameters jump harmlessly at a pole.
    auto const has_leapt = [&] {
      surface_derivs const derivs = on_.eval_derivs(uv, 1);
      double const stride = elapsed * (rate.du * derivs.Su() + rate.dv * derivs.Sv()).len();
      return !same_point(derivs.P, on_.eval_position(last_uv_), QELresfit + 2.0 * stride);
    };
    bool const jumps = elapsed < instant_ && has_leapt();
    if (jumps && ++count_ > most_jumps) sys_error(INTERSECT_NO_CONVERGENCE);
    last_t_ = t;
    last_uv_ = uv;
  }

 private:
  surface const& on_;
  double instant_;
  double last_t_ = d3_large_value;
  QELpar_pos last_uv_;
  int count_ = 0;
};

bool is_uniform_line(bs2_curve_def const& path) {
  QELpar_pos const start = path.control_point(0), end = path.control_point(path.count() - 1);
  for (int i = 1; i + 1 < path.count(); ++i) {
    double const fraction = (path.spline().greville(i) - path.range().start_pt()) / path.range().length();
    if (!same_par_pos(path.control_point(i), interpolate(fraction, start, end))) return false;
  }
  return true;
}

// The parameters at which a path crosses a line of the surface.
void add_crossings(bs2_curve_def const& path, int direction, double value, foot_sampler const& exact,
                   std::vector<double>& crossings) {
  constexpr int bisections = 48, corrections = 2;
  int const steps = 4 * path.count();
  auto const above = [&](double t) { return path.position(t)[direction] > value; };
  for (int i = 0; i < steps; ++i) {
    double low = path.range().interpolate(double(i) / steps), high = path.range().interpolate(double(i + 1) / steps);
    bool const starts_above = above(low);
    if (above(high) == starts_above) continue;
    double const rise = path.position(high)[direction] - path.position(low)[direction], step = high - low;
    if (std::fabs(rise) < QELresnor) continue;
    for (int k = 0; k < bisections; ++k) (above(0.5 * (low + high)) == starts_above ? low : high) = 0.5 * (low + high);
    for (int k = 0; exact && k < corrections; ++k) {
      double const miss = (exact(low)[direction] - value) / rise;
      if (std::fabs(miss) < 1.0) low -= miss * step;
    }
    if (path.range().contains(low, -QELresnor)) crossings.push_back(low);
  }
}

}  // namespace

double fit_tolerance(curve_sampler const& sample, QELinterval const& range) {
  constexpr int chords = 3;
  double length = 0.0;
  QELposition last = sample(range.start_pt(), {}, 0);
  for (int i = 1; i <= chords; ++i) {
    QELposition const next = sample(range.interpolate(double(i) / chords), {}, 0);
    length += distance(std::exchange(last, next), next);
  }
  return std::max(finest_guess, std::min(1e-3 * length, QELresfit));
}

bs2_curve_ptr fit_feet(curve_sampler const& sample, QELinterval const& range, std::span<double const> breaks,
                       surface const& on, double tol, opt_ref<QELpar_pos const> start_guess) {
  if (!is_stretch(range)) sys_error(CURVE_BAD_RANGE);
  foot_tracker tracker(sample, range, on);
  tracker.walk(start_guess);
  bspline_fit_request request;
  request.width = 2;
  jump_watch watch(on, range);
  request.sample = [&](double t, int side, double* rows) {
    foot_tracker::foot const found = tracker.at(t, side);
    watch.note(t, found);
    auto const& [uv, rate, unused] = found;
    rows[0] = uv.u, rows[1] = uv.v, rows[2] = rate.du, rows[3] = rate.dv;
  };
  request.distance = [&](double const* exact, double const* fitted) {
    return tracker.separation({exact[0], exact[1]}, {fitted[0], fitted[1]});
  };
  request.seeds = tracker.params();
  request.breaks.assign(breaks.begin(), breaks.end());
  request.tolerance = tol > 0.0 ? tol : fit_tolerance(sample, range);
  request.max_spans = 512;
  auto path = std::make_unique<bs2_curve_def>(fit_bspline(request));
  if (!is_uniform_line(*path)) return path;
  return bs2_curve_make_line(path->control_point(0), path->control_point(path->count() - 1), range);
}

std::vector<double> joints_crossed(bs2_curve_def const& path, surface const& on, int order, foot_sampler const& exact) {
  std::vector<double> crossings;
  for (int const direction : {u_direction, v_direction}) {
    for (double const value : on.discontinuities(direction, order))
      add_crossings(path, direction, value, exact, crossings);
  }
  return crossings;
}

QELinterval extend_surface_under(surface& on, bs2_curve_def const& path, QELinterval const& own) {
  constexpr int steps = 32;
  double const old_ends[] = {own.start_pt(), own.end_pt()};
  double const new_ends[] = {path.range().start_pt(), path.range().end_pt()};
  auto const param_at = [&](int end, int step) {
    return std::lerp(old_ends[end], new_ends[end], double(step) / steps);
  };
  QELpar_box needed;
  for (int const end : {0, 1}) {
    for (int step = 1; step <= steps && new_ends[end] != old_ends[end]; ++step) {
      needed |= path.position(param_at(end, step));
    }
  }
  if (needed.empty()) return own;
  QELpar_box carried = extend_surface(on, needed);
  if (!on.parametric()) return path.range();
  for (int const direction : {u_direction, v_direction}) {
    QELinterval& range = carried.range(direction);
    range = on.periodic(direction) ? QELinterval(interval_infinite) : enlarge_interval(range, 1e-4 * range.length());
  }
  QELinterval reached = own;
  for (int const end : {0, 1}) {
    for (int step = 1; step <= steps && carried >> path.position(param_at(end, step)); ++step) {
      reached |= param_at(end, step);
    }
  }
  return reached;
}

QELinterval extend_stretch(curve& shape, QELinterval const& own, QELinterval const& wanted) {
  shape.limit(own);
  QELinterval const reached = extend_curve(shape, wanted);
  shape.unlimit();
  return reached | own;
}

closed_forms form_of_stretch(curve const& shape, QELinterval const& range) {
  return limits_keep_whole(shape.natural_range(), shape.natural_form(), range) ? shape.natural_form() : OPEN;
}

normal_pattern::normal_pattern(curve const& along, surface const& support, bs2_curve_def const* feet) {
  if (!CUR_is_straight(along) && !CUR_is_ellipse(along)) return;
  QELinterval range = feet ? feet->range() : along.param_range();
  if (!range.finite()) range &= enlarge_interval(QELinterval(range.clamp(0.0)), 1.0);
  auto const normal_at = [&](double at) {
    return foot_along(support, feet, at, along.eval_position(at), false).normal;
  };
  t = range.interpolate(0.47);
  normal = normal_at(t);

  auto const* arc = as<ellipse>(&along);
  auto const in_turning_frame = [&](double at, QELvector const& v) {
    QELunit_vector const tangent = along.eval_direction(at);
    return QELvector(triple_product(tangent, arc->normal, v), dot(tangent, v), dot(arc->normal, v));
  };
  double const tol = 10.0 * angle_tolerance(QELresabs);
  constant = true;
  in_plane = arc && std::fabs(dot(normal, arc->normal)) <= tol;
  turning = arc && arc->circular() && std::fabs(in_turning_frame(t, normal).y()) <= tol;
  for (double const fraction : {0.03, 0.19, 0.34, 0.61, 0.8, 0.96}) {
    double const at = range.interpolate(fraction);
    QELunit_vector const there = normal_at(at);
    constant = constant && same_vector(there, normal, tol);
    in_plane = in_plane && std::fabs(dot(there, arc->normal)) <= tol;
    turning = turning && same_vector(in_turning_frame(at, there), in_turning_frame(t, normal), tol);
  }
}

}  // namespace qel
