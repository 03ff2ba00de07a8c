/*
 * Treats a cone or cylinder as a base ellipse that moves along its axis and grows in proportion,
 * so that a point depends linearly on u. cone_rates turns the angle, the scale and the sense of u
 * into the two rates on which evaluation, sections, apex and bounds rest. Circular cones get their
 * foot and curvatures by direct formulas; for elliptical ones the foot on a section is only the
 * start of an iteration. The apex ends the surface, and the methods that search or bound it stop
 * there.
 */
#include <limits>

#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/geometry/src/geometry_support.hpp"
#include "kernel/splines/surface_foot.hpp"

namespace qel {

namespace {

// What one unit of u does to the section.
struct cone_rates {
  double rise;    // Along the axis.
  double growth;  // As a share of the base.

  explicit cone_rates(cone const& c) {
    // The sign of the cosine tells only which way the surface faces, so it is cancelled here. With
    // sine 0.6, cosine 0.8, scale 1 and a base radius of 3, rise is 0.8 and growth 0.2, which puts
    // the apex at u = -5, 4 below the base.
    double const step = (c.reverse_u ? -1.0 : 1.0) * c.u_param_scale * sign_of(c.cosine_angle);
    rise = step * c.cosine_angle;
    growth = c.cylinder() ? 0.0 : step * c.sine_angle / c.base.major_axis.len();
  }
  double size(double u) const { return 1.0 + u * growth; }
};

ellipse section_of(cone const& c, double u) {
  cone_rates const rates(c);
  ellipse section = c.base;
  section.unlimit();
  section.centre += u * rates.rise * c.base.normal;
  section.major_axis *= rates.size(u);
  return section;
}

// Of a circular cone at a radius, in a radial direction.
surf_princurv circular_curvatures(cone const& c, QELvector const& radial, double radius) {
  double const along = (c.reverse_u ? -1.0 : 1.0) * sign_of(c.cosine_angle);
  QELvector const generator = along * (c.sine_angle * radial + c.cosine_angle * c.base.normal);
  // Near the apex the radius vanishes, so the curvature is given as infinite, with the sign that
  // the cosine would have given it.
  double const round = radius > QELresabs ? c.cosine_angle / radius
                                          : std::copysign(std::numeric_limits<double>::infinity(), c.cosine_angle);
  return {{QELunit_vector::from_unit(generator), QELunit_vector::from_unit(cross(c.base.normal, radial))},
          {0.0, round}};
}

// Most cones are circular. Were this a part of `find_foot`, its size would cost them time, too.
[[gnu::noinline]] QELpar_pos elliptical_foot(cone const& c, QELposition const& point, opt_ref<QELpar_pos const> guess) {
  cone_rates const rates(c);
  double const level = rates.rise != 0.0 ? dot(point - c.base.centre, c.base.normal) / rates.rise : 0.0;
  if (c.cylinder()) return {level, guess ? c.base.foot_param(point, guess->v) : c.base.foot_param(point)};
  // A section keeps its shape however near to the apex it is, but gives no direction there.
  constexpr double smallest_section = 1e-3;
  // Starts at the section of size 1e-3 if the point is level with the apex or beyond it. With a
  // growth of 0.2 that is u = -4.995.
  double const start = rates.size(level) < smallest_section ? (smallest_section - 1.0) / rates.growth : level;
  ellipse const section = section_of(c, start);
  QELpar_pos uv(start, guess ? section.foot_param(point, guess->v) : section.foot_param(point));
  foot_limits limits;
  (rates.growth > 0.0 ? limits.low : limits.high)[u_direction] = c.apex_param();
  limits.max_step[v_direction] = 0.5;
  relax_to_foot([&](QELpar_pos const& at, QELvector* d) { return c.evaluate(at, 2, d); }, point, limits, uv);
  return uv;
}

}  // namespace

cone::cone(ellipse const& base_ellipse, double sine, double cosine, double u_scale)
    : base(base_ellipse), u_param_scale(u_scale == 0.0 ? base_ellipse.major_axis.len() : std::fabs(u_scale)) {
  double const norm = std::hypot(sine, cosine);
  if (base.undefined() || !is_direction(base.major_axis) || !std::isfinite(norm + u_scale) || norm == 0.0) {
    sys_error(SURFACE_BAD_DATA);
  }
  base.unlimit();
  reverse_u = u_scale < 0.0;
  // A sine this small is rounding, and exact zero keeps the apex from landing immensely far away.
  // Otherwise only the ratio of the two matters: 3 and 4 become 0.6 and 0.8.
  bool const parallel_sides = std::fabs(sine) <= QELresmch * norm;
  sine_angle = parallel_sides ? 0.0 : sine / norm;
  cosine_angle = parallel_sides ? sign_of(cosine) : cosine / norm;
}

cone::cone(QELposition const& centre, QELvector const& axis, QELvector const& major, double ratio, double sine,
           double cosine, double u_scale)
    : cone(ellipse(centre, axis, major, ratio), sine, cosine, u_scale) {}

cone cone::operator-() const { return cone(*this).negate(); }

double cone::apex_param() const {
  if (cylinder()) sys_error(SURFACE_NO_APEX);
  // The size 1 + u * growth is zero here. A cylinder has no growth and was turned away above.
  return -1.0 / cone_rates(*this).growth;
}

QELposition cone::get_apex() const { return base.centre + apex_param() * cone_rates(*this).rise * base.normal; }

std::unique_ptr<surface> cone::copy_surf() const { return std::make_unique<cone>(*this); }

cone& cone::negate() {
  // Changing both signs turns the surface normal round but leaves rise and growth alone, so each
  // point keeps its parameters. Subtracting from 0.0 keeps the zero sine of a cylinder from
  // becoming -0.0.
  sine_angle = 0.0 - sine_angle;
  cosine_angle = -cosine_angle;
  return *this;
}

cone& cone::operator*=(QELtransf const& transf) {
  base *= transf;
  u_param_scale *= transf.scaling();
  if (transf.reflect()) {  // The base has turned its normal round.
    // The points must follow their images. Reversing u makes up for the turned base normal in the
    // rise, and the new sign of the sine cancels that reversal in the growth. The surface normal
    // comes out right as well.
    sine_angle = 0.0 - sine_angle;
    reverse_u = !reverse_u;
  }
  return *this;
}

bool cone::same_shape(surface const& other, double tol) const {
  if (!SUR_is_cone(other)) return false;
  auto const& that = as<cone>(other);
  if (sign_of(cosine_angle) != sign_of(that.cosine_angle)) return false;
  if (!biparallel(base.normal, that.base.normal, angle_tolerance(tol))) return false;
  if (circular() && !same_vector(sine_angle * base.normal, that.sine_angle * that.base.normal, angle_tolerance(tol))) {
    return false;
  }
  constexpr int points_of_a_conic = 5;
  // The second section lies on the side of the base away from the apex, so its points do not crowd
  // together. Parameters may differ between the cones, as only the distance to the foot counts.
  for (double const u : {0.0, sign_of(cone_rates(that).growth)}) {
    for (int i = 0; i < points_of_a_conic; ++i) {
      QELposition const point = that.eval_position({u, i * QEL_TWO_PI / points_of_a_conic});
      if (distance(find_foot(point).point, point) > tol) return false;
    }
  }
  return true;
}

QELposition cone::evaluate(QELpar_pos const& uv, int order, QELvector* derivatives, int, int) const {
  cone_rates const rates(*this);
  phase const round(uv.v - base.param_off);
  QELvector const minor = base.minor_axis();
  double const size = rates.size(uv.u);
  QELvector const radial = round.combine(base.major_axis, minor);
  if (order > 0) {
    std::fill_n(derivatives, derivatives_up_to(order), QELvector());
    // The surface is linear in u, so the second and higher derivatives in u keep the zeros filled
    // in above.
    derivatives[0] = rates.rise * base.normal + rates.growth * radial;
    for (int j = 1; j <= order; ++j) {
      QELvector const turned = round.derivative(j).combine(base.major_axis, minor);
      derivatives[derivative_index(0, j)] = size * turned;
      if (j < order) derivatives[derivative_index(1, j)] = rates.growth * turned;
    }
  }
  return base.centre + (uv.u * rates.rise * base.normal + size * radial);
}

QELunit_vector cone::eval_normal(QELpar_pos const& uv) const {
  // The normal is the same all along a generator, so the base stands in for the apex.
  QELvector d[2];
  evaluate({0.0, uv.v}, 1, d);
  return normalise(left_handed_uv() ? cross(d[1], d[0]) : cross(d[0], d[1]));
}

surf_princurv cone::eval_prin_curv(QELpar_pos const& uv) const {
  double const size = cone_rates(*this).size(uv.u);
  if (circular()) {
    return circular_curvatures(*this, normalise(base.eval_position(uv.v) - base.centre), size * base.major_axis.len());
  }
  surface_derivs const at_base = eval_derivs({0.0, uv.v}, 2);
  QELunit_vector const generator = normalise(at_base.Su());
  // On an elliptical cone the v direction is in general not square to the generator. The part
  // along the generator adds nothing to the curvature, as the surface is straight that way, so Svv
  // serves with the shortened length.
  QELvector const across = perpendicular_part(at_base.Sv(), generator);
  double const round = -dot(at_base.Svv(), eval_normal(uv)) / across.len_sq();
  // Sections are scaled copies of each other, so the curvature at the base divided by the size
  // gives the one at u.
  return {{generator, normalise(across)},
          {0.0, singular_u(uv.u) ? round * std::numeric_limits<double>::infinity() : round / size}};
}

surface_foot cone::find_foot(QELposition const& point, opt_ref<QELpar_pos const> guess, foot_request request) const {
  surface_foot foot;
  if (!circular()) {
    foot.uv = elliptical_foot(*this, point, guess);
    foot.uv.v = choose_turn(v_direction, foot.uv.v, guess);
    foot.point = eval_position(foot.uv);
    foot.normal = eval_normal(foot.uv);
    if (request.curvatures) foot.curvatures = eval_prin_curv(foot.uv);
    return foot;
  }
  double const base_radius = base.major_axis.len();
  QELvector const x = base.major_axis / base_radius, y = cross(base.normal, x), offset = point - base.centre;
  double const px = dot(offset, x), py = dot(offset, y), from_axis = std::sqrt(px * px + py * py);
  bool const on_axis = from_axis <= QELresmch;
  bool const needs_angle = on_axis || request.params;
  // On the axis all directions are equally near, so the guess settles the angle. Off the axis the
  // atan2 is spared if no parameters are wanted, and foot.uv.v is then not set.
  double const angle = !needs_angle ? 0.0 : !on_axis ? std::atan2(py, px) : guess ? guess->v - base.param_off : 0.0;
  QELvector const radial = (on_axis ? phase(angle) : phase(px / from_axis, py / from_axis)).combine(x, y);

  double const widening = sine_angle * sign_of(cosine_angle), rising = std::fabs(cosine_angle);
  // Projects onto the generator in the half-plane of radius and height. With sine 0.6, cosine 0.8
  // and base radius 3, a point at radius 3 and height 5 gives a slant of 4, and its foot has
  // radius 5.4 and height 3.2.
  double slant = (from_axis - base_radius) * widening + dot(offset, base.normal) * rising;
  // Past the apex the radius would be negative, so the foot is the apex itself. There widening
  // cannot be zero, since the base radius is positive.
  if (base_radius + slant * widening < 0.0) slant = -base_radius / widening;
  double const radius = base_radius + slant * widening;
  foot.uv.u = (reverse_u ? -slant : slant) / u_param_scale;
  if (needs_angle) foot.uv.v = choose_turn(v_direction, angle + base.param_off, guess);
  foot.point = base.centre + (slant * rising * base.normal + radius * radial);
  foot.normal = QELunit_vector::from_unit(cosine_angle * radial - sine_angle * base.normal);
  if (request.curvatures) foot.curvatures = circular_curvatures(*this, radial, radius);
  return foot;
}

QELinterval cone::natural_range(int direction) const {
  if (direction == v_direction) return base.natural_range();
  if (cylinder()) return QELinterval(interval_infinite);
  double const apex = apex_param();
  // Keeps the half of the double cone that holds the base, at u = 0.
  return QELinterval(apex < 0.0 ? interval_finite_below : interval_finite_above, apex, apex);
}

closed_forms cone::natural_form(int direction) const { return direction == v_direction ? PERIODIC : OPEN; }

bool cone::singular(int direction, double value) const {
  // Multiplying by the scale makes this a length along the side of a circular cone, fit to compare
  // with QELresabs.
  return direction == u_direction && !cylinder() && std::fabs(value - apex_param()) * u_param_scale <= QELresabs;
}

QELpar_box cone::param_range(QELbox const& box) const {
  QELpar_box range = param_range();
  if (box.empty() || !box.finite()) return range;
  cone_rates const rates(*this);
  if (std::fabs(cosine_angle) > QELresnor) {
    range.range(u_direction) &= extent_along(box, base.centre, base.normal / rates.rise);
  }
  if (!cylinder()) {  // On a flat cone the width of the box says more than its height.
    // No point of the box is farther from the axis than this. Divided by the shorter half-axis of
    // the base it limits the size: with a radius of 3, a growth of 0.2 and a farthest point at 6,
    // the size is at most 2 and u at most 5.
    double const farthest = perpendicular_part(box.mid() - base.centre, base.normal).len() + 0.5 * box.diagonal();
    double const largest = farthest / (base.major_axis.len() * std::min(1.0, base.radius_ratio));
    range.range(u_direction) &= QELinterval(apex_param(), (largest - 1.0) / rates.growth);
  }
  return range;
}

QELbox cone::bound(QELpar_box const& range) const {
  QELinterval const u = range.u_range() & natural_range(u_direction);
  if (u.empty() || range.empty()) return {};
  // Between two sections the surface is made of straight lines, so a box round both holds all
  // between them. An end without a bound is replaced by the section nearest to the base.
  auto const section_box = [&](bool bounded, double end) {
    return section_of(*this, bounded ? end : u.clamp(0.0)).bound(range.v_range());
  };
  QELbox box = section_box(u.bounded_below(), u.start_pt()) | section_box(u.bounded_above(), u.end_pt());
  cone_rates const rates(*this);
  // The box of the steps that one unit of u makes along the generators, taken as points about the
  // origin, to sweep the sections out to infinity.
  auto const generators = [&](double sense) {
    return arc_box(QELposition(sense * rates.rise * base.normal), sense * rates.growth * base.major_axis,
                   sense * rates.growth * base.minor_axis(), range.v_range() - base.param_off);
  };
  if (!u.bounded_below()) box = sweep_box(box, generators(-1.0));
  if (!u.bounded_above()) box = sweep_box(box, generators(1.0));
  return box;
}

std::unique_ptr<curve> cone::whole_param_line(int running_direction, double other_value) const {
  if (running_direction == v_direction) return std::make_unique<ellipse>(section_of(*this, other_value));
  QELvector d[2];
  QELposition const root = evaluate({0.0, other_value}, 1, d);
  // Starting from u = 0 at the speed of the generator gives the line the same parameter as u. On a
  // circular cone that speed is exactly u_param_scale, so no square root is needed.
  return std::make_unique<straight>(root, d[0], circular() ? u_param_scale : d[0].len());
}

void cone::debug(char const* leader, FILE* file) const {
  orvo_fprintf(file, "%s on a base ", cylinder() ? "cylinder" : "cone");
  base.debug(leader, file);
  debug_line(leader, "sine", sine_angle, file);
  debug_line(leader, "cosine", cosine_angle, file);
  debug_line(leader, "u scale", reverse_u ? -u_param_scale : u_param_scale, file);
  debug_limits(leader, file);
}

void cone::save_data() const {
  base.save_data();
  write_real(sine_angle);
  write_real(cosine_angle);
  write_real(u_param_scale);
  write_logical(reverse_u, "forward", "reversed");
}

cone cone::restore_data() {
  cone restored;
  restored.base = ellipse::restore_data();
  restored.sine_angle = read_real();
  restored.cosine_angle = read_real();
  restored.u_param_scale = read_real();
  restored.reverse_u = read_logical("forward", "reversed");
  // The members are filled directly, without the scaling done in the constructor, so the pair must
  // already have unit length. A NaN fails these comparisons too. A cone saved undefined may lack a
  // major axis.
  bool const sound = std::fabs(std::hypot(restored.sine_angle, restored.cosine_angle) - 1.0) < QELresabs &&
                     restored.u_param_scale > 0.0 && (restored.undefined() || is_direction(restored.base.major_axis));
  if (!sound) restore_failed("cone has no size or angle");
  return restored;
}

}  // namespace qel
