// Following a coedge through its surface's parameter space. Feet at even steps would not do: the pieces have to be
// monotone in u and in v, and between two feet a parameter may turn back unseen. So a piece is held against the cubic
// through its ends, and is divided where the two differ or a parameter turns.
#include <algorithm>
#include <bit>
#include <cmath>
#include <cstdint>
#include <optional>

#include "kernel/blend_surfaces/vbl_surf.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/geometry/evaluation_memory.hpp"
#include "kernel/numerics/false_position.hpp"
#include "kernel/topology/face_domain.hpp"
#include "kernel/topology/src/edge_path.hpp"

namespace qel {

namespace {

constexpr int max_refinement_depth = 44;  // enough to land on a pole in the middle of a very long edge
// Of a coedge. The hardest that could be traced took about a hundred; where feet jump about, no number is enough.
constexpr int most_pieces_at_least = 200, most_pieces_per_span = 20;
constexpr int max_stray_depth = 5;
constexpr double far_off_surface = 100.0;    // in tolerances
constexpr double shortest_piece = 0.05;      // in QELresabs; what is unresolved at that length is noise
constexpr double max_turn_cosine = 0.7;      // of the angle through which a piece may turn
constexpr double max_hermite_misfit = 0.02;  // as a fraction of the piece's length
constexpr double max_period_fraction = 0.3;

// A movement that is too small to matter.
double negligible_length() { return 0.01 * QELresabs; }

QELpar_vec in_space(QELpar_vec const& step, QELpar_vec const& metric) {
  return {step.du * metric.du, step.dv * metric.dv};
}

// The rate at which the foot moves. Where the curve stands off the surface that depends on the surface's bending too.
QELpar_vec rate_of_foot(surface_chart const& chart, boundary_point const& point, surface_chart::frame const& frame) {
  double e = frame.su.len_sq(), f = dot(frame.su, frame.sv), g = frame.sv.len_sq();
  QELpar_vec const along(dot(point.velocity, frame.su), dot(point.velocity, frame.sv));
  int held = point.pole_direction;
  if (held < 0 && !chart.planar() && !point.lift.is_zero(negligible_length())) {
    surface_derivs const bend = chart.geometry().eval_derivs(point.uv, 2);
    e -= dot(point.lift, bend.Suu());
    f -= dot(point.lift, bend.Suv());
    g -= dot(point.lift, bend.Svv());
    // A foot that is not perpendicular is sliding along the end of the surface. Elsewhere that is noise.
    QELpar_vec const slant(dot(point.lift, normalise(frame.su)), dot(point.lift, normalise(frame.sv)));
    int const steeper = std::fabs(slant.du) > std::fabs(slant.dv) ? 0 : 1;
    bool const at_end = !chart.range(steeper).contains(point.uv[steeper], -QELresnor);
    if (slant.len() > QELresabs && at_end) held = steeper;
  }
  if (held == 0) return {0.0, g > 0.0 ? along.dv / g : 0.0};
  if (held == 1) return {e > 0.0 ? along.du / e : 0.0, 0.0};
  double const determinant = e * g - f * f;
  if (determinant <= QELresmch * std::fabs(e * g)) return {};
  return {(g * along.du - f * along.dv) / determinant, (e * along.dv - f * along.du) / determinant};
}

QELpar_pos foot_of(surface_chart const& chart, edge_path const& path, boundary_point const& point,
                   QELpar_pos const* guess) {
  std::optional<QELpar_pos> const known = path.known_foot(point.t, chart.geometry());
  if (!known || !(chart.geometry().param_range() >> *known))
    return chart.project(point.position, guess, path.reach()).uv;
  return guess ? chart.near(*known, *guess) : *known;
}

boundary_point locate(surface_chart const& chart, edge_path const& path, double t, QELpar_pos const* guess) {
  boundary_point point;
  point.t = t;
  point.position = path.evaluate(t, point.velocity);
  point.uv = foot_of(chart, path, point, guess);

  surface_chart::frame frame = chart.evaluate(point.uv);
  point.pole_direction = chart.pole_direction(point.uv, frame);
  if (point.at_pole() && guess) {
    point.uv[point.pole_direction] = (*guess)[point.pole_direction];
    frame = chart.evaluate(point.uv);
  }
  point.lift = point.position - frame.position;
  point.metric = {frame.su.len(), frame.sv.len()};
  point.rate = rate_of_foot(chart, point, frame);
  return point;
}

// A side of an n-sided patch is run through evenly, so no foot need be sought. That matters where two sides close in to
// a cusp, and a point of one is as near to the other.
boundary_point on_patch_side(surface_chart const& chart, edge_path const& path, double t, QELpar_pos const& uv,
                             QELpar_vec const& rate) {
  boundary_point point;
  point.t = t;
  point.position = path.evaluate(t, point.velocity);
  point.uv = uv;
  point.rate = rate;
  surface_chart::frame const frame = chart.evaluate(uv);
  point.lift = point.position - frame.position;
  point.metric = {frame.su.len(), frame.sv.len()};
  return point;
}

// Another point of a circle about the axis.
boundary_point further_round(edge_path const& path, boundary_point const& from, double t) {
  boundary_point point = from;
  point.t = t;
  point.position = path.evaluate(t, point.velocity);
  point.uv.v += (t - from.t) * from.rate.dv;
  return point;
}

// All that is known of such a piece is known at its ends.
bool runs_straight(surface_chart const& chart, boundary_piece const& piece) {
  return piece.coedge && runs_straight(chart, edge_path(piece.coedge));
}

// Whether a curve is a circle about the axis of a surface of revolution. Its foot then goes round the axis as it does.
bool circles_axis(surface_chart const& chart, curve const& shape) {
  if (!CUR_is_ellipse(shape) || !as<ellipse>(shape).circular()) return false;
  auto const is_about = [&circle = as<ellipse>(shape)](QELposition const& centre, QELunit_vector const& axis) {
    return biparallel(circle.normal, axis) &&
           perpendicular_part(circle.centre - centre, axis).is_zero(negligible_length());
  };
  surface const& on = chart.geometry();
  if (SUR_is_cone(on)) return as<cone>(on).circular() && is_about(as<cone>(on).base.centre, as<cone>(on).base.normal);
  return SUR_is_torus(on) && !as<torus>(on).degenerate() && is_about(as<torus>(on).centre, as<torus>(on).normal);
}

bool is_patch_side(surface_chart const& chart, boundary_piece const& piece) {
  return piece.from.rate.du == piece.to.rate.du && piece.from.rate.dv == piece.to.rate.dv &&
         SUR_is_vertex_blend(chart.geometry());
}

// Whether a parameter changes so little along the piece that the misfit of its cubic says nothing of where it has a
// value.
bool is_all_but_level(boundary_piece const& piece, int direction) {
  constexpr double least_slope = 5.0 * max_hermite_misfit;
  QELpar_vec const way = in_space(piece.to.uv - piece.from.uv, 0.5 * (piece.from.metric + piece.to.metric));
  return std::fabs(way[direction]) < least_slope * std::fabs(way[1 - direction]);
}

class coedge_tracer {
 public:
  coedge_tracer(surface_chart const& chart, COEDGE const* coedge, std::vector<boundary_piece>& pieces)
      : chart_(chart),
        coedge_(coedge),
        path_(coedge),
        pieces_(pieces),
        most_pieces_(pieces.size() + most_pieces_at_least) {}

  void trace() {
    if (!path_.has_curve() || path_.range().length() <= 0.0) return;
    if (runs_straight(chart_, path_)) return follow_line();
    int const spans = path_.first_span_count();
    if (circles_axis(chart_, coedge_->edge()->geometry()->equation()) && follow_circle(spans)) return;
    most_pieces_ += most_pieces_per_span * spans;
    uv_guide const guide(coedge_, chart_.geometry());
    if (SUR_is_vertex_blend(chart_.geometry()) && follow_patch_side(guide)) return;
    std::optional<QELpar_pos> const first_guess = guide.at(path_.range().start_pt());
    boundary_point from = locate(chart_, path_, path_.range().start_pt(), first_guess ? &*first_guess : nullptr);
    for (int i = 1; i <= spans; ++i) {
      double const t = path_.division(i, spans);
      QELpar_pos const guess = guide.at(t).value_or(from.uv);
      boundary_point const to = locate(chart_, path_, t, &guess);
      // Both poles of a surface may be one point, and only the way on tells which this is.
      if (i == 1 && from.at_pole()) from = locate(chart_, path_, from.t, &to.uv);
      // On a plane a line, or a short arc of an ellipse, hides nothing between its ends.
      if (chart_.planar() && path_.analytic()) {
        add_monotone(from, to, 0);
      } else {
        refine(from, to, 0);
      }
      from = to;
    }
  }

 private:
  void follow_line() {
    boundary_point const from = locate(chart_, path_, path_.range().start_pt(), nullptr);
    boundary_point to = from;
    to.t = path_.range().end_pt();
    to.position = path_.position(to.t);
    to.uv = from.uv + (to.t - from.t) * from.rate;
    to.lift = to.position - chart_.evaluate(to.uv).position;
    pieces_.push_back({coedge_, from, to});
  }

  // False if the circle keeps to a pole.
  bool follow_circle(int spans) {
    boundary_point from = locate(chart_, path_, path_.range().start_pt(), nullptr);
    if (from.at_pole()) return false;
    from.rate = {0.0, std::copysign(1.0, from.rate.dv)};
    for (int i = 1; i <= spans; ++i) {
      boundary_point const to = further_round(path_, from, path_.division(i, spans));
      pieces_.push_back({coedge_, from, to, true});
      from = to;
    }
    return true;
  }

  // False if the coedge is not such a side.
  bool follow_patch_side(uv_guide const& guide) {
    constexpr int spans = 4;
    constexpr double largest_lift = 0.1;  // in QELresabs
    QELinterval const& range = path_.range();
    std::optional<QELpar_pos> const start = guide.at(range.start_pt()), end = guide.at(range.end_pt());
    if (!start || !end) return false;
    boundary_point points[spans + 1];
    for (int i = 0; i <= spans; ++i) {
      double const share = static_cast<double>(i) / spans;
      points[i] = on_patch_side(chart_, path_, range.interpolate(share), interpolate(share, *start, *end),
                                (*end - *start) / range.length());
      if (!points[i].lift.is_zero(largest_lift * QELresabs)) return false;
    }
    // Mass properties want no piece with a corner at both ends.
    for (int const i : {0, spans / 2}) pieces_.push_back({coedge_, points[i], points[i + spans / 2]});
    return true;
  }

  void refine(boundary_point from, boundary_point to, int depth) {
    to.uv = chart_.near(to.uv, from.uv);
    QELpar_pos const guess = interpolate(0.5, from.uv, to.uv);
    boundary_point const middle = locate(chart_, path_, 0.5 * (from.t + to.t), &guess);
    if (from.at_pole() && middle.at_pole() && to.at_pole()) return;
    approach_pole(from, middle);
    approach_pole(to, middle);

    double const length = (to.t - from.t) * std::max({from.velocity.len(), middle.velocity.len(), to.velocity.len()});
    int const most_halvings = strays(from) || strays(middle) || strays(to) ? max_stray_depth : max_refinement_depth;
    bool const exhausted = depth >= most_halvings || pieces_.size() >= most_pieces_ || length < noise_;
    if (exhausted || (!middle.at_pole() && resolved(from, middle, to))) {
      add_monotone(from, to, 0);
      note_piece(length);
    } else {
      refine(from, middle, depth + 1);
      refine(middle, to, depth + 1);
    }
  }

  // Whether the curve has left the surface, as where one of the two has folded over. It has no image worth following.
  bool strays(boundary_point const& point) const {
    return !point.lift.is_zero(far_off_surface * std::max(path_.reach(), QELresfit));
  }

  // A pole or a corner takes a few tiny pieces. Many of them mean that the noise is coarser than was thought.
  void note_piece(double length) {
    constexpr int allowed = 32;
    constexpr double tiny = 0.01, growth = 1.2;
    if (length < tiny * QELresfit && ++tiny_pieces_ > allowed) noise_ = std::min(growth * noise_, tiny * QELresfit);
  }

  // At a pole one parameter is free: it takes the value with which the coedge arrives.
  void approach_pole(boundary_point& end, boundary_point const& middle) const {
    constexpr double close_by = 0.01;
    if (!end.at_pole() || middle.at_pole()) return;
    QELpar_pos guess = interpolate(close_by, end.uv, middle.uv);
    guess[end.pole_direction] = middle.uv[end.pole_direction];
    boundary_point inner = locate(chart_, path_, interpolate(close_by, end.t, middle.t), &guess);
    if (inner.at_pole()) inner = middle;
    int const free = end.pole_direction;
    end.uv[free] = inner.uv[free] + inner.rate[free] * (end.t - inner.t);
    end.rate[free] = inner.rate[free];
    // The other rate was measured along an arbitrary line into the pole.
    int const other = 1 - free;
    end.rate[other] = 2.0 * (end.uv[other] - inner.uv[other]) / (end.t - inner.t) - inner.rate[other];
  }

  // Whether the ends tell the whole story: the stretch is nearly their cubic, turns little and does not wiggle.
  bool resolved(boundary_point const& from, boundary_point const& middle, boundary_point const& to) const {
    double const h = to.t - from.t;
    QELpar_vec const chord = to.uv - from.uv;
    for (int direction : {0, 1}) {
      double const period = chart_.period(direction);
      if (period > 0.0 && std::fabs(chord[direction]) > max_period_fraction * period) return false;
    }
    double const length = in_space(chord, middle.metric).len();
    if (std::max(length, h * in_space(middle.rate, middle.metric).len()) < QELresabs) return true;
    // The feet stand still where the surface ends short of the curve.
    auto const apart = [&](boundary_point const& end) { return in_space(end.uv - middle.uv, middle.metric).len(); };
    if (std::max({length, apart(from), apart(to)}) < negligible_length()) return true;

    QELpar_pos const cubic_middle = interpolate(0.5, from.uv, to.uv) + (h / 8.0) * (from.rate - to.rate);
    if (in_space(middle.uv - cubic_middle, middle.metric).len() > max_hermite_misfit * length) return false;

    QELpar_vec const start = in_space(from.rate, middle.metric), end = in_space(to.rate, middle.metric);
    if (dot(start, end) < max_turn_cosine * start.len() * end.len()) return false;
    return !wiggles(from, middle, to, 0) && !wiggles(from, middle, to, 1);
  }

  // Whether a parameter turns back between the ends although their rates do not show it.
  static bool wiggles(boundary_point const& from, boundary_point const& middle, boundary_point const& to,
                      int direction) {
    if (turns_back(from, to, direction)) return false;
    double const scale = (to.t - from.t) * middle.metric[direction];
    double const a = from.rate[direction] * scale, m = middle.rate[direction] * scale, b = to.rate[direction] * scale;
    QELinterval rates = QELinterval(a, b) | m;
    double const bend = 2.0 * (a + b) - 4.0 * m, slope = 4.0 * m - 3.0 * a - b;
    if (double const vertex = bend != 0.0 ? -slope / (2.0 * bend) : 0.0; vertex > 0.0 && vertex < 1.0) {
      rates |= a + 0.5 * slope * vertex;
    }
    return rates.start_pt() < -QELresabs && rates.end_pt() > QELresabs;
  }

  static bool turns_back(boundary_point const& from, boundary_point const& to, int direction) {
    double const h = to.t - from.t;
    double const a = from.rate[direction] * from.metric[direction] * h;
    double const b = to.rate[direction] * to.metric[direction] * h;
    return a * b < 0.0 && std::min(std::fabs(a), std::fabs(b)) > negligible_length();
  }

  void add_monotone(boundary_point const& from, boundary_point const& to, int first_direction) {
    for (int direction = first_direction; direction < 2; ++direction) {
      if (!turns_back(from, to, direction)) continue;
      boundary_point const turn = turning_point(from, to, direction);
      add_monotone(from, turn, direction + 1);
      add_monotone(turn, to, direction + 1);
      return;
    }
    pieces_.push_back({coedge_, from, to});
  }

  boundary_point turning_point(boundary_point const& from, boundary_point const& to, int direction) const {
    boundary_piece const whole{coedge_, from, to};
    double const scale = (to.t - from.t) * std::max(from.metric[direction], to.metric[direction]);
    boundary_point turn;
    auto const rate_at = [&](double t) {
      turn = point_of_piece(chart_, whole, t);
      return turn.rate[direction] * scale;
    };
    // An end that is all but level itself must not pass for the turn, which may be well before it.
    double const first = from.rate[direction] * scale, last = to.rate[direction] * scale;
    double const accuracy = std::min({QELresabs, 0.5 * std::fabs(first), 0.5 * std::fabs(last)});
    if (chart_.planar() && path_.analytic()) {
      // Along an ellipse the rate is a sinusoid.
      double const h = to.t - from.t, a = from.rate[direction], b = to.rate[direction];
      double const t = from.t + std::atan(a * std::sin(h) / (a * std::cos(h) - b));
      if (t > from.t && t < to.t && std::fabs(rate_at(t)) <= QELresabs) return turn;
    }
    bracketed_root(rate_at, from.t, first, to.t, last, accuracy);
    return turn;
  }

  surface_chart const& chart_;
  COEDGE const* coedge_;
  edge_path path_;
  std::vector<boundary_piece>& pieces_;
  std::size_t most_pieces_;
  double noise_ = shortest_piece * QELresabs;
  int tiny_pieces_ = 0;
};

// The pieces depend on these alone. Stamps are never used again, so they stand for the geometry as it is now.
struct trace_key {
  bool operator==(trace_key const&) const = default;

  std::uint64_t surface, curve, pcurve;
  double from, to, tolerance, resolution;
  bool same_sense;
  relative_sense sense;
};

// One operation makes the domains of a face, and of some of its loops, again and again as the links around them change.
// As with all that is remembered of evaluations, each operation starts with none.
struct remembered_trace {
  trace_key key{};
  unsigned long forgettings = 0;
  std::vector<boundary_piece> pieces;
};

remembered_trace& place_for(trace_key const& key) {
  constexpr std::size_t places = 256;
  static std::vector<remembered_trace> memory(places);
  std::uint64_t const mixed = (key.curve * 31 + key.surface) * 2 + (key.sense == FORWARD ? 0 : 1);
  return memory[(mixed + std::bit_cast<std::uint64_t>(key.from) % 251) % places];
}

std::optional<trace_key> key_of(surface_chart const& chart, COEDGE const* coedge) {
  EDGE const* const edge = coedge->edge();
  if (!edge->geometry() || surface_or_null(coedge->face()) != &chart.geometry()) return std::nullopt;
  QELinterval const range = edge->param_range();
  return trace_key{coedge->face()->geometry()->change_stamp(),
                   edge->geometry()->change_stamp(),
                   coedge->geometry() ? coedge->geometry()->change_stamp() : 0,
                   range.start_pt(),
                   range.end_pt(),
                   edge->get_tolerance(),
                   QELresabs,
                   edge->sense() == coedge->sense(),
                   coedge->sense()};
}

}  // namespace

bool runs_straight(surface_chart const& chart, edge_path const& path) {
  if (!path.straight()) return false;
  if (chart.planar()) return true;
  if (!SUR_is_cone(chart.geometry()) || !as<cone>(chart.geometry()).cylinder()) return false;
  QELvector const way = path.position(path.range().end_pt()) - path.position(path.range().start_pt());
  return perpendicular_part(way, as<cone>(chart.geometry()).base.normal).is_zero(QELresabs);
}

double boundary_piece::length() const { return in_space(to.uv - from.uv, 0.5 * (from.metric + to.metric)).len(); }

void trace_coedge(surface_chart const& chart, COEDGE const* coedge, std::vector<boundary_piece>& pieces) {
  bool const quick = runs_straight(chart, edge_path(coedge));
  std::optional<trace_key> const key = quick ? std::nullopt : key_of(chart, coedge);
  if (!key) return coedge_tracer(chart, coedge, pieces).trace();
  remembered_trace& known = place_for(*key);
  if (known.key != *key || known.forgettings != count_of_forgettings()) {
    known.forgettings = 0;
    known.pieces.clear();
    coedge_tracer(chart, coedge, known.pieces).trace();
    known.key = *key;
    known.forgettings = count_of_forgettings();
  }
  std::size_t const first = pieces.size();
  pieces.insert(pieces.end(), known.pieces.begin(), known.pieces.end());
  for (std::size_t i = first; i < pieces.size(); ++i) pieces[i].coedge = coedge;
}

boundary_point point_of_piece(surface_chart const& chart, boundary_piece const& piece, double t) {
  double const h = piece.to.t - piece.from.t, share = h > 0.0 ? (t - piece.from.t) / h : 0.0;
  QELpar_pos const on_chord = interpolate(share, piece.from.uv, piece.to.uv);
  if (runs_straight(chart, piece)) {
    boundary_point point = piece.from;
    point.lift += share * (piece.to.lift - piece.from.lift);
    point.t = t;
    point.uv = on_chord;
    point.position += (t - piece.from.t) * point.velocity;
    return point;
  }
  if (piece.even) return further_round(edge_path(piece.coedge), piece.from, t);
  if (piece.coedge && is_patch_side(chart, piece))
    return on_patch_side(chart, edge_path(piece.coedge), t, on_chord, piece.from.rate);
  if (piece.coedge) {
    boundary_point point = locate(chart, edge_path(piece.coedge), t, &on_chord);
    // A piece that skirts a pole at the very tolerance dips into it here and there, and follows its chord meanwhile.
    if (point.at_pole() && !piece.touches_pole() && h > 0.0)
      point.rate[point.pole_direction] = (piece.to.uv - piece.from.uv)[point.pole_direction] / h;
    return point;
  }

  boundary_point point = piece.from;
  point.t = t;
  point.uv = on_chord;
  point.position = interpolate(share, piece.from.position, piece.to.position);
  point.lift = point.position - chart.evaluate(on_chord).position;
  if (h > 0.0) {
    point.rate = (piece.to.uv - piece.from.uv) / h;
    point.velocity = (piece.to.position - piece.from.position) / h;
  }
  return point;
}

rough_crossing rough_crossing_of_piece(surface_chart const& chart, boundary_piece const& piece, int direction,
                                       double value) {
  // Beside a turning point a small error one way is a larger one the other way.
  constexpr double misfit = 10.0 * max_hermite_misfit;
  boundary_point const &from = piece.from, &to = piece.to;
  bool const straight = !piece.coedge || piece.even || runs_straight(chart, piece);
  if (piece.touches_pole() || (!straight && is_all_but_level(piece, direction)))
    return {crossing_of_piece(chart, piece, direction, value).uv[1 - direction], 0.0};
  double const h = to.t - from.t;
  auto const at = [&](int d, double s) {
    double const chord = to.uv[d] - from.uv[d];
    if (straight) return from.uv[d] + s * chord;
    double const start = h * from.rate[d] - chord, end = h * to.rate[d] - chord;
    return from.uv[d] + s * chord + s * (1.0 - s) * ((1.0 - s) * start - s * end);
  };
  double const before = from.uv[direction] - value, after = to.uv[direction] - value;
  double s = std::fabs(before) < std::fabs(after) ? 0.0 : 1.0;
  if (before * after < 0.0) {
    auto const miss = [&](double where) { return at(direction, where) - value; };
    double const accuracy = 0.1 * max_hermite_misfit * std::fabs(after - before);
    s = straight ? before / (before - after) : bracketed_root(miss, 0.0, before, 1.0, after, accuracy);
  }
  double const scale = std::min(from.metric[1 - direction], to.metric[1 - direction]);
  return {at(1 - direction, s), straight ? 0.0 : misfit * piece.length() / scale};
}

boundary_point crossing_of_piece(surface_chart const& chart, boundary_piece const& piece, int direction, double value) {
  double const before = piece.from.uv[direction] - value, after = piece.to.uv[direction] - value;
  boundary_point point = std::fabs(before) < std::fabs(after) ? piece.from : piece.to;
  auto const offset_at = [&](double t) {
    point = point_of_piece(chart, piece, t);
    return point.uv[direction] - value;
  };
  if (before * after < 0.0) {
    double const accuracy = 0.01 * QELresmch * (1.0 + std::fabs(value));
    bracketed_root(offset_at, piece.from.t, before, piece.to.t, after, accuracy);
  }
  point.uv[direction] = value;
  return point;
}

}  // namespace qel
