#include "tvx/tvx_husk_api/src/arc_radius.hpp"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <numeric>

#include "blnd/blend_attrib/radius_functions.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/base/maths.hpp"
#include "kernel/geometry/analytic_curves.hpp"
#include "kernel/model/topology.hpp"

namespace qel {

namespace {

constexpr double quarter_turn = 0.5 * std::numbers::pi;
constexpr double curvature_share = 0.99;  // Of an arc's radius, that a ball may have.

// The law that keeps the centres in a line. Angles are in quarter turns from the major axis, or from the minor one back
// to it if `from_minor`; radii are divided by the half axis at the apex.
struct sin_law {
  ellipse const& arc;
  bool from_minor;
  double apex;  // The value at a quarter turn.
  double slant = 0.0;
  double tilt = 0.0;  // Of circles.

  bool slanted() const { return std::fabs(slant) > QELresnor; }
};

double elliptical_factor(sin_law const& law, double x) {
  if (law.arc.circular()) return 1.0;
  double const q = law.arc.radius_ratio, t = x * quarter_turn;
  return std::hypot(law.from_minor ? orvo_cos(t) / q : q * orvo_cos(t), orvo_sin(t));
}

double slant_addition(sin_law const& law, double x) {
  if (law.arc.circular() || !law.slanted()) return 0.0;
  double const q = law.arc.radius_ratio, t = x * quarter_turn;
  return ((1.0 - law.apex) / orvo_sin(t) + 1.0 / (q * q) - 1.0) / (1.0 - orvo_tan(t) / (q * law.slant));
}

double sin_function(sin_law const& law, double x) {
  double const t = x * quarter_turn, rest = 1.0 - law.apex;
  if (law.arc.circular()) return 1.0 - rest / (orvo_sin(t) - law.tilt * orvo_cos(t));
  if (std::fabs(x) < QELresnor) {
    return law.slanted() ? 1.0 / law.arc.radius_ratio + rest / law.slant : -QELresabs / QELresnor;
  }
  return (1.0 - rest / orvo_sin(t) + slant_addition(law, x)) * elliptical_factor(law, x);
}

double sin_derivative(sin_law const& law, double x) {
  double const off_root = std::fabs(x) > QELresnor ? x : std::copysign(static_cast<double>(QELresabs), x);
  double const t = x * quarter_turn, rest = 1.0 - law.apex;
  double const sine = orvo_sin(off_root * quarter_turn), cosine = orvo_cos(t);
  if (law.arc.circular()) {
    double const height = sine - law.tilt * cosine;
    return quarter_turn * rest * (cosine + law.tilt * sine) / (height * height);
  }
  double const q = law.arc.radius_ratio;
  double const factor = elliptical_factor(law, x);
  double const factor_slope = 0.5 * quarter_turn * orvo_sin(std::numbers::pi * off_root) *
                              (1.0 - (law.from_minor ? 1.0 / (q * q) : q * q)) / factor;
  double const plain_slope = quarter_turn * rest * cosine / (sine * sine);
  double slant_slope = 0.0;
  if (law.slanted()) {
    double const b = law.slant, D = 1.0 - orvo_tan(t) / (q * b), spread = cosine - sine / (q * b);
    slant_slope =
        quarter_turn * (rest / (D * D) * ((1.0 + 1.0 / (cosine * cosine)) / (q * b * sine) - cosine / (sine * sine)) +
                        (1.0 - q * q) / (b * q * q * q * spread * spread));
  }
  return factor * (plain_slope + slant_slope) + factor_slope * (1.0 - rest / sine + slant_addition(law, off_root));
}

// The n + 1 Chebyshev nodes of a range, from its end.
double optimum_interpolation_node(int k, int n, double from, double to) {
  return std::midpoint(from, to) + 0.5 * (to - from) * orvo_cos((2 * k + 1) * std::numbers::pi / (2 * n + 2));
}

// A cubic that starts flat.
struct flat_start_cubic {
  double start, end;
  double start_value, end_value, end_slope;

  double spline_value(double x) const {
    double const h = end - start, rise = end_value - start_value;
    if (std::fabs(h) <= QELresabs) return 0.0;
    double const u = (x - start) / h;
    return start_value + u * u * ((3.0 * rise - h * end_slope) + u * (h * end_slope - 2.0 * rise));
  }
  double spline_slope(double x) const {
    double const h = end - start, rise = end_value - start_value;
    if (std::fabs(h) <= QELresabs) return 0.0;
    double const u = (x - start) / h;
    return u * (2.0 * (3.0 * rise - h * end_slope) + 3.0 * u * (h * end_slope - 2.0 * rise)) / h;
  }
};

// At an angle from the major axis.
double radius_of_curvature(ellipse const& arc, double t) {
  double const a = arc.major_axis_length(), b = a * arc.radius_ratio;
  return std::pow(std::hypot(a * orvo_sin(t), b * orvo_cos(t)), 3) / (a * b);
}

// ---- Laying the arc out from the small end to the big one

struct arc_layout {
  sin_law law;
  double scale;
  double start;
  double end;
  double small;  // The scaled radius at the start.
};

bool reaches(arc_layout const& at) { return at.start <= 0.0 || sin_function(at.law, at.start) < at.small; }

std::optional<arc_layout> lay_out_circle(ellipse const& arc, double length, double small, double big) {
  double const a = arc.major_axis_length();
  arc_layout const layout{{arc, true, big / a}, a, 1.0 - length / a / quarter_turn, 1.0, small / a};
  return reaches(layout) ? std::optional(layout) : std::nullopt;
}

// Where an end of the arc lies: the quadrant, and how far into it.
struct arc_end {
  int quadrant;
  double offset;
  bool on_axis;
};

// An end on an axis belongs to the quadrant that the arc is in.
arc_end place_end(ellipse const& arc, QELposition const& position, bool starts) {
  QELvector const out = position - arc.centre;
  QELvector const minor = arc.minor_axis();
  double x = std::atan2(dot(out, minor) / minor.len_sq(), dot(out, arc.major_axis) / arc.major_axis.len_sq());
  x /= quarter_turn;
  if (x < -QELresnor) x += 4.0;
  int const nearest = static_cast<int>(std::lround(x));
  if (std::fabs(x - nearest) < QELresnor) {
    return starts ? arc_end{nearest % 4, 0.0, true} : arc_end{(nearest + 3) % 4, 1.0, true};
  }
  int const quadrant = static_cast<int>(std::floor(x));
  return {quadrant, x - quadrant, false};
}

// Angles are counted in quarter turns. The radius rises from `start` to `end`, which need not be the larger number:
//
//     big end on an axis           big end within a quadrant
//
//     start 0 o----.               end 0.2 o----.
//      small        `.                big        `.
//                     \                            \  the axis, at 1
//                 end 1 o big            start 1.2 o small
//
// In the second case the law slants, and has a pole that the small end must not pass.
std::optional<arc_layout> lay_out_ellipse(ellipse const& arc, arc_end const& first, arc_end const& last,
                                          bool small_first, double small, double big) {
  double const a = arc.major_axis_length(), q = arc.radius_ratio, b = q * a;
  // How many quadrants the arc enters.
  int const quadrants =
      last.quadrant - first.quadrant +
      (last.quadrant > first.quadrant || (last.quadrant == first.quadrant && last.offset > first.offset) ? 1 : 5);
  arc_end const& small_end = small_first ? first : last;
  arc_end const& big_end = small_first ? last : first;
  bool const small_even = small_end.quadrant % 2 == 0, big_even = big_end.quadrant % 2 == 0;

  if (big_end.on_axis) {
    bool const at_major = (static_cast<int>(big_end.offset + QELresabs) + big_end.quadrant) % 2 == 0;
    double const scale = at_major ? a : b;
    double const start = small_first ? small_end.offset - quadrants + 1 : 2 - small_end.offset - quadrants;
    arc_layout const layout{{arc, at_major, big / scale}, scale, start, 1.0, small / scale};
    double const small_angle = quarter_turn * (small_even ? small_end.offset : 1.0 - small_end.offset);
    bool const fits = reaches(layout) && big < curvature_share * (at_major ? b * b / a : a * a / b) &&
                      small < curvature_share * radius_of_curvature(arc, small_angle);
    return fits ? std::optional(layout) : std::nullopt;
  }

  double const end = big_even ? big_end.offset : 1.0 - big_end.offset;
  double const t = end * quarter_turn, sine = orvo_sin(t);
  double const slant = -q / orvo_tan(t);
  double const apex = 1.0 - 1.0 / sine + big / b * std::hypot(q * orvo_cos(t), sine) / sine;
  bool const onwards = big_even != small_first;  // Angles grow from the big end to the small one.
  double const start = (big_even ? small_end.offset : 1.0 - small_end.offset) + (onwards ? 1 : -1) * (quadrants - 1);
  double const pole = orvo_atan(slant * q) / quarter_turn + (onwards ? 2.0 : 0.0);
  arc_layout const layout{{arc, false, apex, slant}, b, start, end, small / b};
  bool const beyond_pole = onwards ? start > pole : start < pole;
  bool const fits = (beyond_pole || sin_function(layout.law, start) < layout.small) &&
                    big < curvature_share * radius_of_curvature(arc, t) &&
                    small < curvature_share * radius_of_curvature(arc, start * quarter_turn);
  return fits ? std::optional(layout) : std::nullopt;
}

// ---- The composite function

// Where the law takes over from a cubic that leaves the small end flat. The cubic is to stay above the law.
flat_start_cubic find_junction(arc_layout const& at) {
  constexpr int halvings = 100, samples = 200;
  sin_law const& law = at.law;
  double const q = law.arc.radius_ratio, direction = law.slanted() && at.start > at.end ? -1.0 : 1.0;
  double high = at.end, low = 0.0;
  if (law.slanted()) {
    double const pole = orvo_atan(law.slant * q) / quarter_turn + (1.0 - direction);
    low = direction * at.start > direction * pole ? at.start : pole + direction * QELresnor;
  } else {
    double const height = law.arc.circular() || !law.from_minor ? (1.0 - law.apex) / (1.0 - at.small) : 1.0 - law.apex;
    low = orvo_asin(height) / quarter_turn;
  }

  flat_start_cubic lead{};
  for (int i = 0; i < halvings; ++i) {
    double const middle = std::midpoint(low, high);
    lead = {at.start, middle, at.small, sin_function(law, middle), sin_derivative(law, middle)};
    if (std::fabs(high - low) < QELresabs) break;
    bool below_law = false;
    for (int j = 1; j < samples; ++j) {
      double const x = middle - j * (middle - low) / samples;
      double const wanted = sin_function(law, x);
      if (wanted <= at.small) break;
      below_law = lead.spline_value(x) < wanted;
      if (below_law) break;
    }
    (below_law ? high : low) = middle;
  }
  return lead;
}

// Whether one cubic from end to end would fall below the law somewhere.
bool cubic_falls_short(arc_layout const& at, flat_start_cubic const& lead) {
  constexpr int samples = 100;
  flat_start_cubic const whole{at.start, at.end, at.small, sin_function(at.law, at.end), 0.0};
  if (whole.spline_value(lead.end) < lead.end_value) return true;
  for (int i = 1; i < samples; ++i) {
    double const x = std::lerp(lead.end, at.end, static_cast<double>(i) / samples);
    if (whole.spline_value(x) < sin_function(at.law, x) - QELresnor) return true;
  }
  return false;
}

bool fits_arc(arc_layout const& at, flat_start_cubic const& lead) {
  constexpr int samples = 100;
  double const direction = at.start > at.end ? -1.0 : 1.0;
  for (int i = 1; i < samples; ++i) {
    double const x = std::lerp(at.start, at.end, static_cast<double>(i) / samples);
    bool const on_law = direction * x >= direction * lead.end;
    double const radius = at.scale * (on_law ? sin_function(at.law, x) : lead.spline_value(x));
    double const angle = quarter_turn * (at.law.from_minor ? 1.0 - x : x);
    if (radius > curvature_share * radius_of_curvature(at.law.arc, angle)) return false;
  }
  return true;
}

bs2_curve_ptr sample_composite(arc_layout const& at, flat_start_cubic const& lead, radius_end const& small,
                               radius_end const& big) {
  constexpr int most_nodes = 18;
  double const span = at.end - at.start, along = big.param - small.param;
  radius_samples points;
  std::vector<double> slopes;
  auto const add = [&](double x, double value, double slope) {
    points.params.push_back(small.param + (x - at.start) / span * along);
    points.radii.push_back(at.scale * value);
    slopes.push_back(at.scale * slope * span / along);
  };
  for (double const x : {lead.start, lead.end}) add(x, lead.spline_value(x), lead.spline_slope(x));
  int const nodes = std::clamp(static_cast<int>(20.0 * (at.end - lead.end) / span + 0.5), 1, most_nodes);
  for (int i = 1; i <= nodes; ++i) {
    double const x = i < nodes ? optimum_interpolation_node(i - 1, nodes - 2, lead.end, at.end) : at.end;
    add(x, sin_function(at.law, x), sin_derivative(at.law, x));
  }
  return rad_fcn_from_params(std::move(points), std::move(slopes));
}

bs2_curve_ptr composite_function(EDGE const* edge, bool against, radius_end const& first, radius_end const& second) {
  if (!edge || !edge->geometry() || !CUR_is_ellipse(edge->geometry()->equation())) return nullptr;
  if (edge->param_range().length() >= 2.0 * std::numbers::pi - QELresabs) return nullptr;
  if (std::fabs(first.radius - second.radius) <= QELresabs) return nullptr;
  auto const& arc = as<ellipse>(edge->geometry()->equation());

  // The arc runs as its ellipse does, whatever the edge and the parameter do.
  bool const reversed = edge->sense() == REVERSED;
  bool const first_starts_arc = against == reversed;
  bool const first_small = first.radius <= second.radius;
  radius_end const& small = first_small ? first : second;
  radius_end const& big = first_small ? second : first;
  std::optional<arc_layout> layout =
      arc.circular() ? lay_out_circle(arc, edge->length(), small.radius, big.radius)
                     : lay_out_ellipse(arc, place_end(arc, reversed ? edge->end_pos() : edge->start_pos(), true),
                                       place_end(arc, reversed ? edge->start_pos() : edge->end_pos(), false),
                                       first_starts_arc == first_small, small.radius, big.radius);
  if (!layout) return nullptr;
  if (arc_laws_must_stay_on_their_arc() && (layout->small > 1.0 || layout->law.apex > 1.0)) return nullptr;
  if (first.slope && std::fabs(*first.slope) > QELresnor) layout->law.tilt = -*first.slope;

  flat_start_cubic const lead = find_junction(*layout);
  if (!cubic_falls_short(*layout, lead) || !fits_arc(*layout, lead)) return nullptr;
  return sample_composite(*layout, lead, small, big);
}

}  // namespace

bs2_curve_ptr optimum_single_edge_rad_fcn(EDGE const* edge, bool against, radius_end const& first,
                                          radius_end const& second) {
  if (bs2_curve_ptr composite = composite_function(edge, against, first, second)) return composite;
  return rad_fcn_from_params({{first.param, second.param}, {first.radius, second.radius}}, {first.slope, second.slope});
}

}  // namespace qel
