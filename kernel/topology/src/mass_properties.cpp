// A face has no simple limits in u and v, and it would take millions of triangles to come as near to the truth as is
// promised. By Green's theorem the integral over a face is that, along its boundary in v, of the integral across it in
// u. Most of this file is about integrands that are not smooth: at poles, at the joints of marched curves, and where a
// ball all but stands still.
#include "kernel/topology/mass_properties.hpp"

#include <algorithm>
#include <array>
#include <cmath>
#include <functional>
#include <optional>
#include <span>

#include "kernel/base/messages/topology.hpp"
#include "kernel/blend_surfaces/rb_blend_spl_sur.hpp"
#include "kernel/blend_surfaces/spring_int_cur.hpp"
#include "kernel/blend_surfaces/vbl_surf.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/model/api_checks.hpp"
#include "kernel/topology/boxes.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/face_domain.hpp"
#include "kernel/topology/src/edge_path.hpp"

namespace qel {

namespace {

// An area, and the flux through it of the position vector: three times the volume of the cone that it subtends.
struct moments {
  double area = 0.0, flux = 0.0;

  moments& operator+=(moments const& more) { return *this = {area + more.area, flux + more.flux}; }
};
moments operator*(double factor, moments const& m) { return {factor * m.area, factor * m.flux}; }

// A Kronrod rule, with the Gauss rule that it contains.
struct rule_point {
  double x, kronrod, gauss;
};
using rule = std::span<rule_point const>;

template <std::size_t Half>
constexpr std::array<rule_point, 2 * Half - 1> mirrored(rule_point const (&half)[Half]) {
  std::array<rule_point, 2 * Half - 1> whole{};
  for (std::size_t i = 0; i < Half; ++i) {
    whole[Half - 1 - i] = {-half[i].x, half[i].kronrod, half[i].gauss};
    whole[Half - 1 + i] = half[i];
  }
  return whole;
}

constexpr auto fine_rule = mirrored({{0.0, 0.209482141084727828, 0.417959183673469388},
                                     {0.207784955007898468, 0.204432940075298892, 0.0},
                                     {0.405845151377397167, 0.190350578064785410, 0.381830050505118945},
                                     {0.586087235467691130, 0.169004726639267903, 0.0},
                                     {0.741531185599394440, 0.140653259715525919, 0.279705391489276668},
                                     {0.864864423359769073, 0.104790010322250184, 0.0},
                                     {0.949107912342758525, 0.063092092629978553, 0.129484966168869693},
                                     {0.991455371120812639, 0.022935322010529225, 0.0}});
constexpr auto rough_rule = mirrored({{0.0, 0.450916538658474142, 8.0 / 9.0},
                                      {0.434243749346802558, 0.401397414775962223, 0.0},
                                      {0.774596669241483377, 0.268488089868333441, 5.0 / 9.0},
                                      {0.960491268708020283, 0.104656226026467265, 0.0}});

rule rule_for(double accuracy) {
  constexpr double reach_of_rough_rule = 1e-5;
  return accuracy >= reach_of_rough_rule ? rule(rough_rule) : rule(fine_rule);
}

template <class Value>
using at_rule_points = std::array<Value, fine_rule.size()>;

// Over a stretch of an angle, without loss where that is short.
struct turn_integrals {
  double length, cosine, sine, cosine_squared, product;

  turn_integrals(double from, double to, double zero = 0.0) : length(to - from) {
    double const middle = 0.5 * (from + to) - zero, c = std::cos(middle), s = std::sin(middle);
    double const half_chord = std::sin(0.5 * length), chord = std::sin(length);
    cosine = 2.0 * c * half_chord;
    sine = 2.0 * s * half_chord;
    cosine_squared = 0.5 * (length + (c * c - s * s) * chord);
    product = c * s * chord;
  }
  double sine_squared() const { return length - cosine_squared; }
};

// Stretches of several functions, told apart by number, whose integrals are wanted in sum.
struct stretch {
  int function;
  double from, to;
  moments value{};
  double error = 0.0;
  // How often it was halved, and the share of the error that this has left.
  int depth = 0;
  double left_over = 1.0;

  // Halving leaves half the error at a jump, far less where the function is smooth, and nearly all of it in noise.
  bool is_noise(double size) const {
    constexpr int generations = 4;
    constexpr double most_gained = 0.25, faint = 2e-8;
    return depth >= generations && left_over > most_gained && error < faint * size;
  }

  double param(rule_point const& point) const { return 0.5 * (from + to) + 0.5 * (to - from) * point.x; }
};

template <class Integrand>
at_rule_points<moments> sample(rule nodes, stretch const& part, Integrand const& integrand) {
  at_rule_points<moments> values;
  for (int i = 0; i < std::ssize(nodes); ++i) values[i] = integrand(part.param(nodes[i]));
  return values;
}

// `lever` is a length that makes a flux comparable with an area.
void estimate(rule nodes, stretch& part, at_rule_points<moments> const& values, double lever) {
  double const half = 0.5 * (part.to - part.from);
  moments fine, excess;
  for (int i = 0; i < std::ssize(nodes); ++i) {
    fine += nodes[i].kronrod * values[i];
    excess += (nodes[i].kronrod - nodes[i].gauss) * values[i];
  }
  part.value = half * fine;
  part.error = std::fabs(half) * (std::fabs(excess.area) + std::fabs(excess.flux) / lever);
}

// The polynomial that has these values at these places, taken at the rule's points.
at_rule_points<moments> resampled(rule nodes, at_rule_points<double> const& places, at_rule_points<moments> values) {
  int const count = static_cast<int>(nodes.size());
  for (int order = 1; order < count; ++order) {
    for (int i = count - 1; i >= order; --i)
      values[i] = 1.0 / (places[i] - places[i - order]) * (values[i] += -1.0 * values[i - 1]);
  }
  at_rule_points<moments> result{};
  for (int i = count - 1; i >= 0; --i) {
    for (int j = 0; j < count; ++j) result[j] = (nodes[j].x - places[i]) * result[j] += values[i];
  }
  return result;
}

// A marched curve is smooth in shape, but its speed has a kink at every knot of its guide, and the rule would halve its
// way down to each. So the variable of integration is changed to the advance along the chord, if that is steady.
at_rule_points<moments> along_chord(rule nodes, stretch const& part, QELposition const& start, QELposition const& end,
                                    at_rule_points<boundary_point> const& points,
                                    at_rule_points<moments> const& values) {
  constexpr double most_unsteady = 0.2;
  constexpr double shortest_chord = 1e-4;  // of the distance from the origin: rounding would blur the advance
  QELvector const chord = end - start;
  if (!(chord.len() > shortest_chord * start.from_origin().len())) return values;
  QELvector const gradient = chord / chord.len_sq();
  at_rule_points<double> places;
  at_rule_points<moments> per_advance;
  for (int i = 0; i < std::ssize(nodes); ++i) {
    double const pace = dot(points[i].velocity, gradient) * (part.to - part.from);
    places[i] = 2.0 * dot(points[i].position - start, gradient) - 1.0;
    double const stride = i > 0 ? (places[i] - places[i - 1]) / (nodes[i].x - nodes[i - 1].x) : 1.0;
    if (!(std::fabs(pace - 1.0) < most_unsteady && std::fabs(stride - 1.0) < most_unsteady)) return values;
    per_advance[i] = 1.0 / pace * values[i];
  }
  return resampled(nodes, places, per_advance);
}

// Halves the worst stretch until the errors are small enough for the accuracy and the size, or for that of which this
// is a part. The budget stops the chase after noise, and what is mere noise may be taken anew, more simply.
template <class Sampler, class Calmer>
moments integrate(std::vector<stretch>& parts, Sampler const& values_on, Calmer const& calm_value, double accuracy,
                  double lever, int budget, double whole = 0.0) {
  // If neither half shows anything of the error, there may be a jump so near the middle that no point of the rule lies
  // between.
  constexpr double clean = 1e-6;
  std::vector<stretch> pieces;
  auto const cut = [&](std::initializer_list<double> places, stretch const& part) {
    pieces.clear();
    double from = part.from, error = 0.0;
    for (double const to : places) pieces.push_back({part.function, std::exchange(from, to), to});
    pieces.push_back({part.function, from, part.to});
    for (stretch& piece : pieces) {
      estimate(rule_for(accuracy), piece, values_on(piece), lever);
      error += piece.error;
    }
    return error;
  };
  double error = 0.0, size = whole;
  for (stretch& part : parts) {
    estimate(rule_for(accuracy), part, values_on(part), lever);
    error += part.error;
    size += std::fabs(part.value.area);
  }
  std::ranges::make_heap(parts, {}, &stretch::error);
  moments sum;
  for (; budget > 0 && error > accuracy * size && !parts.empty(); --budget) {
    std::ranges::pop_heap(parts, {}, &stretch::error);
    stretch const worst = parts.back();
    parts.pop_back();
    error -= worst.error;
    std::optional<moments> const calm = worst.is_noise(size) ? calm_value(worst) : std::nullopt;
    if (calm) {
      sum += *calm;
      continue;
    }
    double const middle = 0.5 * (worst.from + worst.to);
    double left = cut({middle}, worst);
    if (left < clean * worst.error) {
      double const unseen = 2.0 * std::fabs(pieces.back().param(rule_for(accuracy).front()) - middle);
      double const reach = std::copysign(unseen, worst.to - worst.from);
      left = cut({middle - reach, middle, middle + reach}, worst);
    }
    error += left;
    for (stretch& piece : pieces) {
      piece.depth = worst.depth + 1;
      piece.left_over = worst.left_over * left / worst.error;
      parts.push_back(piece);
      std::ranges::push_heap(parts, {}, &stretch::error);
    }
  }
  for (stretch const& part : parts) sum += part.value;
  return sum;
}

// The parameters at which an integrand is not smooth, which repeat if there is a period.
struct breaks {
  std::vector<double> values;
  double period = 0.0;

  void cut(int function, double from, double to, std::vector<stretch>& parts) const {
    QELinterval const range(from, to);
    std::vector<double> inner;
    for (double const value : values) {
      double const near = nearest_periodic(value, period, range.mid_pt());
      if (range.contains(near, -QELresnor)) inner.push_back(near);
    }
    std::ranges::sort(inner, [&](double a, double b) { return from < to ? a < b : a > b; });
    for (double const value : inner) parts.push_back({function, std::exchange(from, value), value});
    parts.push_back({function, from, to});
  }
};

constexpr int smooth_order = 3;
// The higher derivatives of an n-sided patch jump, so that the estimates of error fall far more slowly than the errors.
constexpr double patch_accuracy = 1e-8;

// A boundary that skirts a pole turns about it within the resolution. A sphere can as well be measured from poles that
// lie clear of its edges. Null where they do.
std::unique_ptr<surface> with_clear_poles(FACE const* face) {
  constexpr int points_per_edge = 8;
  constexpr double clear = 0.02;  // of the radius, as the depth of a cap round the pole
  if (!SUR_is_sphere(face->geometry()->equation())) return nullptr;
  auto const& own = as<sphere>(face->geometry()->equation());
  std::vector<QELunit_vector> directions;
  for (EDGE const* edge : edges_of(face)) {
    for (int i = 0; i <= points_per_edge; ++i) {
      double const t = edge->param_range().interpolate(static_cast<double>(i) / points_per_edge);
      directions.emplace_back(edge_param_pos(edge, t) - own.centre);
    }
  }
  auto const clearance = [&](QELunit_vector const& pole) {
    double nearest = 1.0;
    for (QELunit_vector const& direction : directions)
      nearest = std::min(nearest, 1.0 - std::fabs(dot(pole, direction)));
    return nearest;
  };
  if (clearance(own.pole_dir) > clear) return nullptr;
  QELunit_vector best = own.pole_dir;
  for (int x : {0, 1}) {
    for (int y : {-1, 0, 1}) {
      for (int z : {-1, 0, 1}) {
        if (QELvector const pole(x, y, z); !pole.is_zero() && clearance(normalise(pole)) > clearance(best))
          best = normalise(pole);
      }
    }
  }
  auto turned = std::make_unique<sphere>(own.centre, own.radius, best, any_perpendicular(best));
  turned->reverse_v = own.reverse_v;
  return turned;
}

class face_integrator {
 public:
  face_integrator(FACE const* face, QELposition const& origin, double accuracy)
      : turned_(with_clear_poles(face)),
        domain_(turned_ ? domain_on(*turned_, face) : domain_of(face)),
        chart_(domain_->chart()),
        origin_(origin),
        accuracy_(accuracy) {
    if (!domain_->extent().finite()) sys_error(TOPO_UNBOUNDED_FACE);
    lever_ = std::max((get_face_box(face) | origin).diagonal(), QELresabs);
    if (chart_.planar()) flat_density_ = density(0.0, 0.0);
    ball_ = spl_sur_of<rb_blend_spl_sur>(chart_.geometry());
    lines_ = domain_->closing_lines();
    radial_ = lines_.empty() && SUR_is_vertex_blend(chart_.geometry());
    if (radial_) accuracy_ = std::max(accuracy_, patch_accuracy);
    for (int direction : {u_direction, v_direction}) {
      breaks_[direction] = {chart_.geometry().discontinuities(direction, smooth_order), chart_.period(direction)};
    }
    if (smoother_in_v()) inner_ = v_direction;
    start_ = domain_->pieces().empty() ? lines_.front().u : nearest_side();
    for (boundary_piece const& piece : domain_->pieces()) {
      if (!goes_by_its_ends(piece)) continue;
      lines_.push_back(level_line(piece));
      // Within the resolution there is nothing to see but noise.
      if (!chart_.geometry().parametric() || same_point(piece.from.position, piece.to.position)) continue;
      constexpr double least_share = 1e-8;
      break_where_slow(piece, {piece.from.t, piece.from.uv[outer()], piece.from.position},
                       {piece.to.t, piece.to.uv[outer()], piece.to.position},
                       least_share * domain_->hull().range(outer()).length());
    }
  }

  // The accuracy is that of an area, to which this face adds.
  moments total(double added_to = 0.0) const {
    int const splits_per_part = radial_ ? 2 : 8, spare_splits = radial_ ? 30 : 300;
    moments sum;
    double size = added_to;
    std::vector<boundary_piece const*> others;
    for (boundary_piece const& piece : domain_->pieces()) {
      std::optional<moments> const exact = in_closed_form(piece);
      if (!exact) {
        others.push_back(&piece);
        continue;
      }
      sum += *exact;
      size += std::fabs(exact->area);
    }
    std::vector<stretch> parts = boundary_parts(others);
    if (parts.empty()) return sum;
    int const budget = splits_per_part * static_cast<int>(parts.size()) + spare_splits;
    auto const integrand = [this](stretch const& part) { return along_boundary(part); };
    auto const calm = [this](stretch const& part) { return by_chords(part); };
    return sum += integrate(parts, integrand, calm, accuracy_, lever_, budget, size);
  }

 private:
  // A ball that all but stands still sweeps much of a face within hardly any of the outer parameter, where no rule
  // would look for it. The boundary shows the place, since it goes on.
  struct boundary_place {
    double t, outer;
    QELposition position;
  };
  void break_where_slow(boundary_piece const& piece, boundary_place const& from, boundary_place const& to, double least,
                        int depth = 0) {
    constexpr int least_depth = 3, most_depth = 16, most_places = 60;
    constexpr double slow = 0.2;
    double const t = 0.5 * (from.t + to.t);
    boundary_point const halfway = point_of_piece(chart_, piece, t);
    boundary_place const middle{t, halfway.uv[outer()], halfway.position};
    double const before = std::fabs(middle.outer - from.outer), after = std::fabs(to.outer - middle.outer);
    if (before + after < least) return;
    double const first = distance(from.position, middle.position) * after;
    double const second = distance(middle.position, to.position) * before;
    // Noise may look uneven all along.
    bool const uneven = slow_places_ < most_places && std::min(first, second) < slow * std::max(first, second);
    if (uneven) {
      breaks_[outer()].values.push_back(middle.outer);
      ++slow_places_;
    }
    if (depth >= (uneven ? most_depth : least_depth)) return;
    break_where_slow(piece, from, middle, least, depth + 1);
    break_where_slow(piece, middle, to, least, depth + 1);
  }

  static std::shared_ptr<face_domain const> domain_on(surface const& shape, FACE const* face) {
    std::vector<face_domain::ring> rings;
    for (LOOP const* loop : loops_of(face)) {
      std::vector<COEDGE*> const coedges = coedges_of(loop);
      rings.emplace_back(coedges.begin(), coedges.end());
    }
    return std::make_shared<face_domain const>(shape, face->sense(), rings);
  }

  rule nodes() const { return rule_for(accuracy_); }
  int piece_count() const { return static_cast<int>(domain_->pieces().size()); }

  // Every inner integral runs over all the breaks in its direction. Between marched rails a ruled surface has hundreds
  // in u and none in v, so there the two change places, if nothing but the pieces bounds the face.
  bool smoother_in_v() const {
    constexpr std::size_t few = 8;
    return chart_.geometry().parametric() && !radial_ && lines_.empty() && chart_.period(v_direction) == 0.0 &&
           breaks_[u_direction].values.size() > breaks_[v_direction].values.size() + few &&
           std::ranges::none_of(domain_->pieces(), &boundary_piece::touches_pole);
  }

  int outer() const { return 1 - inner_; }
  // Of the boundary, as the plane of (inner, outer) sees it.
  int turning() const { return inner_ == u_direction ? domain_->orientation() : -domain_->orientation(); }

  // The inner integral starts from the side of the hull that the boundary follows more closely. That costs least, and
  // keeps it off the surface beside a face's tip, which need not be well behaved.
  double nearest_side() const {
    QELinterval const across = domain_->hull().range(inner_);
    double lean = 0.0;
    for (boundary_piece const& piece : domain_->pieces()) {
      lean += (piece.range(inner_).mid_pt() - across.mid_pt()) * piece.range(outer()).length();
    }
    return lines_.empty() && lean > 0.0 ? across.end_pt() : across.start_pt();
  }

  // Most pieces are lines, arcs on planes, or sections of round surfaces.
  std::optional<moments> in_closed_form(boundary_piece const& piece) const {
    double const length = piece.to.t - piece.from.t;
    if (!piece.coedge || !std::isnormal(length)) return std::nullopt;
    if (is_own_spring(piece)) return moments();
    edge_path const path(piece.coedge);
    if (runs_straight(chart_, path)) {
      // The integrand is linear, so that its middle says all.
      return length * at_boundary(piece, point_of_piece(chart_, piece, 0.5 * (piece.from.t + piece.to.t)));
    }
    if (!piece.from.lift.is_zero(accuracy_ * lever_)) return std::nullopt;
    if (piece.even) {
      // The mean of a + b cos t + c sin t is that of these two values.
      double const half = 0.5 * length, aside = std::acos(std::sin(half) / half);
      double const u = piece.from.uv.u, middle = piece.from.uv.v + half * piece.from.rate.dv;
      return half * turning() * piece.from.rate.dv * (across(u, middle - aside) += across(u, middle + aside));
    }
    curve const& shape = piece.coedge->edge()->geometry()->equation();
    if (!CUR_is_ellipse(shape)) return std::nullopt;
    auto const& arc = as<ellipse>(shape);
    turn_integrals const over(path.curve_param(piece.from.t), path.curve_param(piece.to.t), arc.param_off);
    if (chart_.planar()) return along_arc_on_plane(piece, arc, over);
    if (SUR_is_cone(chart_.geometry())) return along_slanting_section(piece, arc, over);
    return std::nullopt;
  }

  // The spring of this very surface, which is just the level line that stands for it.
  bool is_own_spring(boundary_piece const& piece) const {
    auto const* const spring = int_cur_of<spring_int_cur>(piece.coedge->edge()->geometry()->equation());
    return spring && inner_ == u_direction && piece.from.uv.u == piece.to.uv.u && !piece.touches_pole() &&
           spl_sur_of<spl_sur>(*spring->surf(0)) == spl_sur_of<spl_sur>(chart_.geometry());
  }

  // An arc is its chord, with the segment that this cuts off.
  std::optional<moments> along_arc_on_plane(boundary_piece const& piece, ellipse const& arc,
                                            turn_integrals const& over) const {
    QELvector const section = cross(arc.major_axis, arc.minor_axis());
    QELunit_vector const normal = chart_.geometry().eval_normal({});
    if (!perpendicular_part(section, normal).is_zero(accuracy_ * section.len())) return std::nullopt;
    double const enclosed = chart_.geometry().left_handed_uv() ? -dot(section, normal) : dot(section, normal);
    double const segment = 0.5 * (over.length - std::sin(over.length)) * enclosed / flat_density_.area;
    double const trapezium = (0.5 * (piece.from.uv.u + piece.to.uv.u) - start_) * (piece.to.uv.v - piece.from.uv.v);
    return (turning() * (trapezium + segment)) * flat_density_;
  }

  // Where a plane cuts a cylinder aslant, both u and the flux across a strip beside the generator are sinusoids.
  std::optional<moments> along_slanting_section(boundary_piece const& piece, ellipse const& arc,
                                                turn_integrals const& over) const {
    auto const& round = as<cone>(chart_.geometry());
    QELunit_vector const axis = round.base.normal;
    QELvector const major = arc.major_axis, minor = arc.minor_axis();
    double const radius = round.base.major_axis.len(), least = accuracy_ * lever_;
    if (!round.cylinder() || !round.circular() || std::fabs(minor.len() - radius) > least ||
        std::fabs(dot(minor, axis)) > least || std::fabs(perpendicular_part(major, axis).len() - radius) > least ||
        !perpendicular_part(arc.centre - round.base.centre, axis).is_zero(least)) {
      return std::nullopt;
    }
    QELvector const generator = chart_.evaluate(piece.from.uv).su, rise = generator / generator.len_sq();
    QELvector const offset = arc.centre - origin_;
    // u less that of the start, and the flux, each as a + b cos t + c sin t.
    double const u[] = {piece.from.uv.u - start_ + dot(arc.centre - piece.from.position, rise), dot(major, rise),
                        dot(minor, rise)};
    double const flux[] = {-triple_product(generator, major, minor), triple_product(generator, minor, offset),
                           -triple_product(generator, major, offset)};
    double const swept = u[0] * over.length + u[1] * over.cosine + u[2] * over.sine;
    bool const forward = (piece.to.uv.v > piece.from.uv.v) == (over.length > 0.0);
    return moments{(forward ? turning() : -turning()) * generator.len() * radius * swept,
                   flux[0] * swept + flux[1] * (u[0] * over.cosine + u[1] * over.cosine_squared + u[2] * over.product) +
                       flux[2] * (u[0] * over.sine + u[1] * over.product + u[2] * over.sine_squared())};
  }

  // Those pieces of the boundary, and after them the closing lines.
  std::vector<stretch> boundary_parts(std::span<boundary_piece const* const> pieces) const {
    std::vector<stretch> parts;
    COEDGE const* last = nullptr;
    breaks along_curve;
    for (boundary_piece const* each : pieces) {
      boundary_piece const& piece = *each;
      int const i = static_cast<int>(each - domain_->pieces().data());
      // A turn that fell on a pole, or on an end as near as numbers go.
      if (!std::isnormal(piece.to.t - piece.from.t)) continue;
      if (!piece.coedge) {
        parts.push_back({i, piece.from.t, piece.to.t});
        continue;
      }
      if (std::exchange(last, piece.coedge) != piece.coedge) along_curve = breaks_of(piece.coedge);
      along_curve.cut(i, piece.from.t, piece.to.t, parts);
    }
    for (int i = 0; i < std::ssize(lines_); ++i) {
      std::vector<stretch> of_line;
      breaks_[outer()].cut(piece_count() + i, lines_[i].v.start_pt(), lines_[i].v.end_pt(), of_line);
      for (stretch const& part : of_line) cut_off_jumps(part, lines_[i].u, parts);
    }
    return parts;
  }

  // What is swept at once at the very end of a stretch lies beyond the outermost points of the rule.
  void cut_off_jumps(stretch part, double level, std::vector<stretch>& parts) const {
    constexpr double noticeable = 2e-3, beside_end = 1e-3;
    if (chart_.geometry().parametric() && nodes().size() == fine_rule.size()) {
      double const unseen = part.param(nodes().front()) - part.from;
      auto const jumps = [&](double end, double inwards) {
        double const there = across(level, end + beside_end * inwards).area, near = across(level, end + inwards).area;
        return std::fabs(there - near) > noticeable * std::max(std::fabs(there), std::fabs(near));
      };
      if (jumps(part.from, unseen)) {
        double const from = std::exchange(part.from, part.from + 2.0 * unseen);
        parts.push_back({part.function, from, part.from});
      }
      if (jumps(part.to, -unseen)) {
        double const to = std::exchange(part.to, part.to - 2.0 * unseen);
        parts.push_back({part.function, part.to, to});
      }
    }
    parts.push_back(part);
  }

  static breaks breaks_of(COEDGE const* coedge) {
    curve const& shape = coedge->edge()->geometry()->equation();
    breaks found{shape.discontinuities(smooth_order), shape.natural_period()};
    edge_path const path(coedge);
    for (double& value : found.values) value = path.curve_param(value);
    return found;
  }

  // Whether a stretch starts (-1) or ends (1) at a corner of an n-sided patch. The shares of the two sides change ever
  // faster there, so that the rule needs ever more of its points.
  int corner_of(stretch const& part, boundary_piece const& piece) const {
    if (!radial_ || !piece.coedge) return 0;
    QELinterval const side = edge_path(piece.coedge).range();
    return part.from == side.start_pt() ? -1 : part.to == side.end_pt() ? 1 : 0;
  }

  at_rule_points<moments> along_boundary(stretch const& part) const {
    if (part.function >= piece_count()) {
      face_domain::closing_line const& line = lines_[part.function - piece_count()];
      return sample(nodes(), part, [&](double v) { return line.weight * across(line.u, v); });
    }
    boundary_piece const& piece = domain_->pieces()[part.function];
    at_rule_points<boundary_point> points;
    at_rule_points<moments> values;
    bool const straight = is_all_but_a_point(piece), certain = goes_by_its_ends(piece);
    int const corner = corner_of(part, piece);
    for (int i = 0; i < std::ssize(nodes()); ++i) {
      // The square of the way from the corner takes the place of that way.
      double const way = corner != 0 ? 0.5 - 0.5 * corner * nodes()[i].x : 0.0;
      double const t = corner == 0  ? part.param(nodes()[i])
                       : corner < 0 ? interpolate(way * way, part.from, part.to)
                                    : interpolate(way * way, part.to, part.from);
      points[i] = point_of_piece(chart_, piece, t);
      if (straight) points[i].rate = (piece.to.uv - piece.from.uv) / (piece.to.t - piece.from.t);
      values[i] = certain ? beside_level_line(piece, points[i]) : at_boundary(piece, points[i]);
      if (corner != 0) values[i] = 2.0 * way * values[i];
    }
    if (!piece.coedge || piece.touches_pole() || corner != 0) return values;
    edge_path const path(piece.coedge);
    if (path.analytic()) return values;
    return along_chord(nodes(), part, part.from == piece.from.t ? piece.from.position : path.position(part.from),
                       part.to == piece.to.t ? piece.to.position : path.position(part.to), points, values);
  }

  // Where two surfaces are all but tangent, the derivatives of their curve may be noise. Its points are better, so they
  // are joined by chords. A line across the surface has no noise, but a kink wherever the ball's speed jumps.
  std::optional<moments> by_chords(stretch const& part) const {
    constexpr int chords = 16;
    if (part.function >= piece_count()) return std::nullopt;
    boundary_piece const& piece = domain_->pieces()[part.function];
    if (!goes_by_its_ends(piece)) return part.value;
    moments sum;
    boundary_point from = point_of_piece(chart_, piece, part.from);
    for (int i = 1; i <= chords; ++i) {
      boundary_point const to = point_of_piece(chart_, piece, interpolate(double(i) / chords, part.from, part.to));
      sum += along_one_chord(piece, from, to);
      from = to;
    }
    return sum;
  }

  moments along_one_chord(boundary_piece const& piece, boundary_point const& from, boundary_point const& to) const {
    stretch chord{0, from.t, to.t};
    double const length = to.t - from.t;
    auto const value_at = [&](double t) {
      double const share = (t - from.t) / length;
      boundary_point point = from;
      point.t = t;
      point.uv = interpolate(share, from.uv, to.uv);
      point.position = interpolate(share, from.position, to.position);
      point.lift = interpolate(share, from.lift, to.lift);
      point.rate = (to.uv - from.uv) / length;
      point.velocity = (to.position - from.position) / length;
      return beside_level_line(piece, point);
    };
    estimate(nodes(), chord, sample(nodes(), chord, value_at), lever_);
    return chord.value;
  }

  // Where a blend all but folds at its spring, a parameter races along within the resolution, and a piece's rates there
  // do not add up to the way between its ends.
  bool is_all_but_a_point(boundary_piece const& piece) const {
    constexpr double tiny = 1e-5;  // of the size of the face
    return piece.coedge && chart_.geometry().parametric() && !piece.touches_pole() &&
           distance(piece.from.position, piece.to.position) < tiny * lever_;
  }

  // Whether the outer parameter stands still there, so that nothing is swept.
  bool runs_level(boundary_point const& point) const {
    return std::fabs(point.rate[outer()]) * point.metric[outer()] <= QELresmch * point.velocity.len();
  }

  moments at_boundary(boundary_piece const& piece, boundary_point const& point) const {
    moments sum;
    if (radial_) {
      sum = domain_->orientation() * cross(point.uv - QELpar_pos(), point.rate) * from_centre(point.uv);
    } else if (boundary_point const* const pole = pole_of(piece)) {
      sum = from_pole(piece, *pole, point);
    } else if (!piece.coedge || !runs_level(point)) {
      sum = turning() * point.rate[outer()] * across(point.uv[inner_], point.uv[outer()]);
    }
    sum.flux += flux_of_lift(point);
    return sum;
  }

  // The strip from the surface to a tolerant edge, or across the gap at a tolerant vertex, closes the body, without
  // which it would have no one volume.
  double flux_of_lift(boundary_point const& point) const {
    return triple_product(point.lift, point.velocity, point.position - origin_);
  }

  // Where a piece enters or leaves a pole of constant u, if it does.
  static boundary_point const* pole_of(boundary_piece const& piece) {
    for (boundary_point const* end : {&piece.from, &piece.to}) {
      if (piece.coedge && end->pole_direction == v_direction) return end;
    }
    return nullptr;
  }

  // The v with which a piece reaches a pole is only an estimate, and one that passes the pole within the resolution
  // swings round it faster than the rule can follow. So the piece is taken to go evenly along the pole, from the v of
  // one end to that of the other, and what lies between the pole and the piece is added: the nearer, the less.
  moments from_pole(boundary_piece const& piece, boundary_point const& pole, boundary_point const& point) const {
    double const slope = (piece.to.uv.v - piece.from.uv.v) / (piece.to.t - piece.from.t);
    moments sum;
    if (std::fabs(slope) > QELresmch)
      sum += slope * across(pole.uv.u, piece.from.uv.v + slope * (point.t - piece.from.t));
    if (!runs_level(point)) sum += point.rate.dv * between(pole.uv.u, point.uv.u, point.uv.v);
    return domain_->orientation() * sum;
  }

  // Only the way between the ends of such a piece is certain: where two surfaces become tangent their curve may slide
  // or leap within the resolution, which its derivative doesn't say, and beside a pole, or where a blend all but stands
  // still at a spring, the noise of v is magnified. So the piece's way is taken along one line of constant u, and what
  // lies between that and the piece is added: hardly anything, and with it hardly any of the noise.
  bool goes_by_its_ends(boundary_piece const& piece) const {
    return piece.coedge && !radial_ && !piece.touches_pole() &&
           (chart_.geometry().parametric() || !edge_path(piece.coedge).analytic());
  }

  // The same from both sides of an edge, whose errors then cancel out.
  face_domain::closing_line level_line(boundary_piece const& piece) const {
    int const forward = piece.to.uv[outer()] > piece.from.uv[outer()] ? 1 : -1;
    return {level_of(piece), piece.range(outer()), turning() * forward};
  }
  double level_of(boundary_piece const& piece) const { return piece.range(inner_).start_pt(); }

  moments beside_level_line(boundary_piece const& piece, boundary_point const& point) const {
    moments sum;
    if (!runs_level(point))
      sum = turning() * point.rate[outer()] * between(level_of(piece), point.uv[inner_], point.uv[outer()]);
    sum.flux += flux_of_lift(point);
    return sum;
  }

  moments density_at(double inner, double outer) const {
    return inner_ == u_direction ? density(inner, outer) : density(outer, inner);
  }

  moments density(double u, double v) const { return density(chart_.evaluate({u, v})); }
  moments density(surface_chart::frame const& at) const {
    QELvector const normal = cross(at.su, at.sv);
    return {normal.len(), domain_->orientation() * dot(at.position - origin_, normal)};
  }

  // An n-sided patch may fold outside its polygon, which rays from the middle never leave.
  moments from_centre(QELpar_pos const& uv) const {
    constexpr int budget = 5;
    scratch_.assign(1, {0, 0.0, 1.0});
    return inner_integral([&](double share) { return share * density(share * uv.u, share * uv.v); }, budget);
  }

  moments across(double to, double level) const { return between(start_, to, level); }

  moments between(double from, double to, double level) const {
    constexpr int budget = 24;
    double const width = to - from, middle = 0.5 * (from + to);
    if (std::fabs(width) <= QELresmch) return {};
    if (chart_.planar()) return width * flat_density_;
    if (SUR_is_torus(chart_.geometry())) {
      auto const& ring = as<torus>(chart_.geometry());
      return across_tube({ring.centre, ring.normal, ring.major_radius, std::fabs(ring.minor_radius), ring.reverse_v},
                         from, to, level);
    }
    if (SUR_is_sphere(chart_.geometry())) {
      auto const& ball = as<sphere>(chart_.geometry());
      return across_tube({ball.centre, ball.pole_dir, 0.0, std::fabs(ball.radius), ball.reverse_v}, from, to, level);
    }
    if (SUR_is_cone(chart_.geometry())) {
      // Along a generator the density is a quadratic, for which two points are exact.
      double const offset = 0.5 * width * std::numbers::inv_sqrt3;
      return 0.5 * width * (density(middle - offset, level) += density(middle + offset, level));
    }
    if (ball_ && inner_ == u_direction) {
      if (std::optional<moments> const exact = across_ball(width, middle, level)) return *exact;
    }
    scratch_.clear();
    breaks_[inner_].cut(0, from, to, scratch_);
    return inner_integral([&](double at) { return density_at(at, level); }, budget);
  }

  // Across the way of a rolling ball the normal turns evenly, with a density of a + b cos t + c sin t, and the flux has
  // such terms of twice the angle as well. For these, three points are exact. Nothing where the surface folds.
  std::optional<moments> across_ball(double width, double middle, double v) const {
    constexpr double small = 0.02, clear = 1e-6;
    surface_chart::frame const halfway = chart_.evaluate({middle, v});
    QELvector const normal = cross(halfway.su, halfway.sv);
    double const half = 0.5 * std::fabs(width) * halfway.su.len() / ball_->radius();
    double cosine = std::cos(std::sqrt(0.6) * half), share = 5.0 / 9.0;  // as for a polynomial
    if (half > small) {
      double const excess = half - std::sin(half);
      cosine = (2.0 * half - std::sin(2.0 * half)) / (4.0 * excess) - 1.0;
      share = excess / (half * (1.0 - cosine));
    }
    double const aside = half > small ? 0.5 * width * std::acos(cosine) / half : 0.5 * width * std::sqrt(0.6);
    moments sum = (2.0 - 2.0 * share) * density(halfway);
    for (double const u : {middle - aside, middle + aside}) {
      surface_chart::frame const at = chart_.evaluate({u, v});
      QELvector const turned = cross(at.su, at.sv);
      if (!(std::fabs(dot(turned, normal) - cosine * turned.len() * normal.len()) <=
            clear * turned.len() * normal.len()))
        return std::nullopt;
      sum += share * density(at);
    }
    return 0.5 * width * sum;
  }

  // A ball is a tube about its own centre.
  struct tube {
    QELposition centre;
    QELunit_vector axis;
    double major, minor;
    bool outwards;  // Su x Sv
  };
  moments across_tube(tube const& shape, double from, double to, double v) const {
    turn_integrals const over(from, to);
    QELposition const outermost = chart_.geometry().eval_position({0.0, v});
    QELvector const radial = (outermost - shape.centre) / (shape.major + shape.minor);
    QELvector const offset = shape.centre - origin_;
    double const out = dot(offset, radial) + shape.major, up = dot(offset, shape.axis);
    double const flux = shape.major * (out * over.cosine + up * over.sine + shape.minor * over.length) +
                        shape.minor * (out * over.cosine_squared + up * over.product + shape.minor * over.cosine);
    return {shape.minor * (shape.major * over.length + shape.minor * over.cosine),
            (shape.outwards ? domain_->orientation() : -domain_->orientation()) * shape.minor * flux};
  }

  template <class Integrand>
  moments inner_integral(Integrand const& integrand, int budget) const {
    auto const values_on = [&](stretch const& part) { return sample(nodes(), part, integrand); };
    return integrate(
        scratch_, values_on, [](stretch const& part) { return std::optional(part.value); }, accuracy_, lever_, budget);
  }

  std::unique_ptr<surface> turned_;
  std::shared_ptr<face_domain const> domain_;
  surface_chart const& chart_;
  QELposition origin_;
  double accuracy_, lever_;
  int inner_ = u_direction;  // The direction of the inner integral.
  double start_;             // Where that starts.
  bool radial_;
  moments flat_density_;                    // of a plane
  rb_blend_spl_sur const* ball_ = nullptr;  // of a blend
  std::vector<face_domain::closing_line> lines_;
  breaks breaks_[2];
  int slow_places_ = 0;
  mutable std::vector<stretch> scratch_;
};

// A point near the faces keeps the fluxes small, and so their sum exact.
QELposition middle_of(ENTITY const* entity) {
  QELbox const box = get_entity_box(entity);
  return box.finite() && !box.empty() ? box.mid() : QELposition();
}

mass_properties properties_of(SHELL const* shell, double accuracy) {
  QELposition const origin = middle_of(shell);
  std::vector<std::pair<double, FACE const*>> faces;
  for (FACE const* face : faces_of(shell)) faces.emplace_back(get_face_box(face).diagonal(), face);
  // A sliver's own accuracy would be lost in the noise of its edges, and the larger faces have made it needless.
  std::ranges::stable_sort(faces, std::greater(), [](auto const& each) { return each.first; });
  mass_properties sum;
  for (auto const& [size, face] : faces) {
    double const fair_share = sum.area / static_cast<double>(faces.size());
    moments const part = face_integrator(face, origin, accuracy).total(fair_share);
    sum.area += part.area;
    if (face->sides() == single_sided) sum.volume += part.flux / 3.0;
  }
  return sum;
}

}  // namespace

double face_area(FACE const* face, double accuracy) {
  check_face(face);
  return face_integrator(face, middle_of(face), accuracy).total().area;
}

double shell_volume(SHELL const* shell, double accuracy) { return properties_of(shell, accuracy).volume; }

mass_properties body_mass_properties(BODY const* body, double accuracy) {
  check_body(body);
  double const scale = body->transform() ? body->transform()->transform().scaling() : 1.0;
  mass_properties sum;
  for (SHELL const* shell : shells_of(body)) {
    mass_properties const part = properties_of(shell, accuracy);
    sum.area += scale * scale * part.area;
    sum.volume += scale * scale * scale * part.volume;
  }
  return sum;
}

double body_volume(BODY const* body) { return body_mass_properties(body).volume; }

double body_area(BODY const* body) { return body_mass_properties(body).area; }

}  // namespace qel
