// Both are a circle swept round an axis: for a sphere, one that is centred on the axis.
#include <limits>

#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/geometry/src/geometry_support.hpp"

namespace qel {

namespace {

// Both surfaces are turned into this one form, so evaluation, normals, curvatures, feet, boxes and
// parameter lines are worked out once. u runs round the small circle and v round the axis z. A
// sphere is the case with major zero. The object is built afresh from the surface for each call,
// so it holds nothing that could go stale when the surface changes.
struct swept_circle {
  // Members are initialised in the order they are declared, and y is computed from x, so x must
  // stay ahead of y.
  QELposition centre;
  QELvector x, y, z;
  // The sign of the given radius is split off here: minor is its size and outward its sign. Points
  // depend on minor alone, while normals and curvatures also take outward.
  double major, minor, outward;

  explicit swept_circle(sphere const& s)
      : swept_circle(s.centre, s.pole_dir, s.uv_oridir, s.reverse_v, 0.0, s.radius) {}
  explicit swept_circle(torus const& t)
      : swept_circle(t.centre, t.normal, t.origin_dir, t.reverse_v, t.major_radius, t.minor_radius) {}
  // The stored origin is used untouched when it is already square to the axis, which keeps v from
  // drifting by rounding. Otherwise square_to supplies a replacement. With clockwise set, y is
  // reversed, so v runs the other way round the same axis.
  swept_circle(QELposition const& middle, QELunit_vector const& axis, QELunit_vector const& origin, bool clockwise,
               double major_radius, double signed_minor)
      : centre(middle),
        x(std::fabs(dot(origin, axis)) < 1e-14 && origin.len_sq() > 0.0 ? origin : square_to(axis, origin)),
        y(clockwise ? cross(x, axis) : cross(axis, x)),
        z(axis),
        major(major_radius),
        minor(std::fabs(signed_minor)),
        outward(sign_of(signed_minor)) {}

  // A hint too nearly parallel to the axis, judged relative to its own length, gives way to any
  // perpendicular. A short remainder carries a large relative rounding error, so it is normalised,
  // made perpendicular a second time and normalised again.
  static QELunit_vector square_to(QELunit_vector const& axis, QELvector const& hint) {
    QELvector const part = perpendicular_part(hint, axis);
    return part.is_zero(QELresnor * hint.len()) ? any_perpendicular(axis)
                                                : normalise(perpendicular_part(normalise(part), axis));
  }

  // This is the signed distance from the axis. It goes negative where the tube passes through the
  // axis: major 2 and minor 3 give -1 at u = pi.
  double radius(phase const& tube) const { return major + minor * tube.cos; }

  QELposition evaluate(QELpar_pos const& uv, int order, QELvector* derivatives) const {
    phase const tube(uv.u), round(uv.v);
    // With order 0 the loop does not run at all, so derivatives is not touched and may be null.
    // With order 2 it fills (1,0), (2,0), then (0,1), (1,1), then (0,2).
    for (int j = 0; j <= order && order > 0; ++j) {
      QELvector const radial = round.derivative(j).combine(x, y);
      if (j > 0) derivatives[derivative_index(0, j)] = radius(tube) * radial;
      // Once differentiated in u the constant major drops out, leaving only minor. The z part does
      // not depend on v, so it counts only for j == 0.
      for (int i = 1; i + j <= order; ++i) {
        derivatives[derivative_index(i, j)] = minor * tube.derivative(i).combine(radial, j == 0 ? z : QELvector());
      }
    }
    return position(tube, round);
  }

  QELposition position(phase const& tube, phase const& round) const {
    return centre + (radius(tube) * round.combine(x, y) + minor * tube.sin * z);
  }

  // The direction runs from the centre of the tube circle to the point. It needs no division by a
  // radius, so it is still defined at the poles of a sphere.
  QELunit_vector normal(phase const& tube, phase const& round) const {
    return QELunit_vector::from_unit(outward * tube.combine(round.combine(x, y), z));
  }

  // The first curvature is along u and the second along v. For major 2 and minor 1 the second is
  // 1/3 at u = 0 and -1 at u = pi. On a sphere cos u / radius would be 0/0 at a pole, so the
  // constant 1 / minor is used there. On a torus that reaches the axis the value becomes infinite,
  // with the sign of cos u.
  surf_princurv curvatures(phase const& tube, phase const& round) const {
    double const around = major == 0.0               ? 1.0 / minor
                          : radius(tube) > QELresmch ? tube.cos / radius(tube)
                                                     : std::copysign(std::numeric_limits<double>::infinity(), tube.cos);
    return {{QELunit_vector::from_unit(tube.derivative(1).combine(round.combine(x, y), z)),
             QELunit_vector::from_unit(round.derivative(1).combine(x, y))},
            {outward / minor, outward * around}};
  }

  // The angle of a point in a plane, or the fallback at the origin.
  static phase direction_of(double px, double py, double fallback, double& angle, double& length) {
    // The phase is made from the ratios rather than from the angle, so the foot does not pick up
    // the rounding of atan2 followed by sine and cosine.
    length = std::sqrt(px * px + py * py);
    angle = length > QELresmch ? std::atan2(py, px) : fallback;
    return length > QELresmch ? phase(px / length, py / length) : phase(fallback);
  }

  surface_foot foot(QELposition const& point, QELinterval const& u_range, QELpar_pos const& guess,
                    foot_request request) const {
    QELvector const offset = point - centre;
    surface_foot found;
    double from_axis, from_core;
    // The distance from the axis comes out of this call and the next one needs it, so the order
    // matters. For major 3 and minor 1, a point 5 from the axis at height 2 gives atan2(2, 2),
    // which is u = 45 degrees. On the axis v is undetermined and the guess is kept.
    phase const round = direction_of(dot(offset, x), dot(offset, y), guess.v, found.uv.v, from_axis);
    phase tube = direction_of(from_axis - major, dot(offset, z), guess.u, found.uv.u, from_core);
    // Where the tube stops at the axis, the nearest point of the full circle may lie on the part
    // that is left out. With major -1 and minor 2 the range ends at 60 degrees, and a point on the
    // axis at height 10 gives about 84, so it is moved to the apex at 60. The phase must be
    // rebuilt with it, or point and parameter would disagree.
    if (u_range.length() < QEL_TWO_PI && !u_range.contains(found.uv.u, 0.0)) {
      tube = phase(found.uv.u = u_range.clamp(found.uv.u));
    }
    found.point = position(tube, round);
    found.normal = normal(tube, round);
    if (request.curvatures) found.curvatures = curvatures(tube, round);
    return found;
  }

  // A coordinate is linear in the radial direction, so is extreme where that is.
  QELbox bound(QELpar_box const& range) const {
    if (range.empty()) return {};
    // Trying both ends of the radial range is enough, even though u varies as well. For a full
    // torus of major 3 and minor 1 about the third axis, the first coordinate has shares -1 and 1,
    // giving -4 to -2 and 2 to 4, joined to -4 to 4.
    auto const along = [&](int axis) {
      QELinterval const radial = sinusoid_range(x[axis], y[axis], range.v_range());
      QELinterval values;
      for (double const share : {radial.start_pt(), radial.end_pt()}) {
        values |= sinusoid_range(minor * share, minor * z[axis], range.u_range()) + major * share;
      }
      return values + centre[axis];
    };
    return {along(0), along(1), along(2)};
  }

  std::unique_ptr<curve> param_line(int running_direction, double other_value) const {
    phase const at(other_value);
    if (running_direction == v_direction) {
      // cross(x, y) is used and not z, because it turns over together with y when v is reversed,
      // so the ellipse runs the same way as v.
      return std::make_unique<ellipse>(centre + minor * at.sin * z, cross(x, y), radius(at) * x);
    }
    QELvector const radial = at.combine(x, y);
    // The normal is chosen so that the ellipse starts at radial and turns towards z, which makes
    // its parameter equal to u.
    return std::make_unique<ellipse>(centre + major * radial, cross(radial, z), minor * radial);
  }
};

constexpr QELinterval whole_turn(-QEL_PI, QEL_PI);

}  // namespace

// ---- sphere

sphere::sphere(QELposition const& middle, double signed_radius) : centre(middle), radius(signed_radius) {
  // The radius may have either sign, and zero is accepted too.
  if (!is_finite(middle) || !std::isfinite(signed_radius)) sys_error(SURFACE_BAD_DATA);
}

sphere::sphere(QELposition const& middle, double signed_radius, QELvector const& pole,
               QELvector const& origin_direction)
    : sphere(middle, signed_radius) {
  // Only the pole has to be a proper direction. An origin parallel to it is accepted, as square_to
  // then picks another.
  if (!is_direction(pole) || !is_finite(origin_direction)) sys_error(SURFACE_BAD_DATA);
  pole_dir = normalise(pole);
  uv_oridir = swept_circle::square_to(pole_dir, origin_direction);
}

sphere sphere::operator-() const { return sphere(*this).negate(); }

std::unique_ptr<surface> sphere::copy_surf() const { return std::make_unique<sphere>(*this); }

// Changing the sign of the radius turns the normal and the curvatures over but leaves every point
// at the same parameters, since swept_circle takes the size and the sign apart.
sphere& sphere::negate() {
  radius = -radius;
  return *this;
}

sphere& sphere::operator*=(QELtransf const& transf) {
  // This has to come first: swept_circle reads the pole and reverse_v as they were before the
  // change. Using its x also stores an origin that is truly square to the pole.
  uv_oridir = QELunit_vector::from_unit(swept_circle(*this).x) * transf;
  pole_dir = pole_dir * transf;
  centre *= transf;
  radius *= transf.scaling();
  // A reflection changes the sense of a cross product, so the flag is toggled to keep each point
  // at its old v.
  reverse_v = reverse_v != transf.reflect();
  return *this;
}

// Pole and origin are ignored, so two equal balls with different parameters count as the same. The
// radii are compared with their signs, so a ball and its negated copy differ.
bool sphere::same_shape(surface const& other, double tol) const {
  if (!SUR_is_sphere(other)) return false;
  auto const& ball = as<sphere>(other);
  return distance(centre, ball.centre) <= tol && std::fabs(radius - ball.radius) <= tol;
}

QELposition sphere::evaluate(QELpar_pos const& uv, int order, QELvector* derivatives, int, int) const {
  return swept_circle(*this).evaluate(uv, order, derivatives);
}

QELunit_vector sphere::eval_normal(QELpar_pos const& uv) const {
  return swept_circle(*this).normal(phase(uv.u), phase(uv.v));
}

surf_princurv sphere::eval_prin_curv(QELpar_pos const& uv) const {
  return swept_circle(*this).curvatures(phase(uv.u), phase(uv.v));
}

surface_foot sphere::find_foot(QELposition const& point, opt_ref<QELpar_pos const> guess, foot_request request) const {
  // The distance from the axis is not negative and major is zero, so u already falls between the
  // poles. Only v can need moving by a turn.
  surface_foot foot = swept_circle(*this).foot(point, natural_range(u_direction), guess.value_or({}), request);
  foot.uv.v = choose_turn(v_direction, foot.uv.v, guess);
  return foot;
}

QELinterval sphere::natural_range(int direction) const {
  return direction == v_direction ? whole_turn : QELinterval(-QEL_HALF_PI, QEL_HALF_PI);
}

closed_forms sphere::natural_form(int direction) const { return direction == v_direction ? PERIODIC : OPEN; }

bool sphere::singular(int direction, double value) const {
  // The test is on the distance from the axis, not on the angle, so on a larger sphere a narrower
  // band of u counts as singular.
  return direction == u_direction && std::fabs(radius * std::cos(value)) <= QELresabs;
}

QELbox sphere::bound(QELpar_box const& range) const {
  // Values of u beyond a pole are cut off, so they add nothing to the box.
  return swept_circle(*this).bound({range.u_range() & natural_range(u_direction), range.v_range()});
}

std::unique_ptr<curve> sphere::whole_param_line(int running_direction, double other_value) const {
  return swept_circle(*this).param_line(running_direction, other_value);
}

void sphere::debug(char const* leader, FILE* file) const {
  orvo_fprintf(file, "sphere");
  debug_line(leader, "centre", centre, file);
  debug_line(leader, "radius", radius, file);
  debug_line(leader, "pole", pole_dir, file);
  debug_limits(leader, file);
}

// restore_data reads the fields in this same order, so a change to one needs the same change in
// the other.
void sphere::save_data() const {
  write_position(centre);
  write_real(radius);
  write_vector(uv_oridir);
  write_vector(pole_dir);
  write_logical(reverse_v, "forward_v", "reverse_v");
}

sphere sphere::restore_data() {
  sphere ball;
  ball.centre = read_position();
  ball.radius = read_real();
  ball.uv_oridir = read_unit_vector();
  ball.pole_dir = read_unit_vector();
  ball.reverse_v = read_logical("forward_v", "reverse_v");
  // The origin needs no test here, because swept_circle replaces one that is not square to the
  // pole.
  if (!is_direction(ball.pole_dir)) restore_failed("sphere has no pole");
  return ball;
}

// ---- torus

torus::torus(QELposition const& middle, QELvector const& axis, double major, double signed_minor)
    : torus(middle, axis, major, signed_minor, QELvector()) {}

torus::torus(QELposition const& middle, QELvector const& axis, double major, double signed_minor,
             QELvector const& origin_direction)
    : centre(middle), normal(axis), major_radius(major), minor_radius(signed_minor) {
  // One test of the sum covers both radii, as an infinity or a NaN in either makes it not finite.
  // The origin is worked out only afterwards, when the axis is known to be good.
  if (!is_finite(middle) || !is_direction(axis) || !is_finite(origin_direction) ||
      !std::isfinite(major + signed_minor)) {
    sys_error(SURFACE_BAD_DATA);
  }
  origin_dir = swept_circle::square_to(normal, origin_direction);
}

torus torus::operator-() const { return torus(*this).negate(); }

std::unique_ptr<surface> torus::copy_surf() const { return std::make_unique<torus>(*this); }

torus& torus::negate() {
  minor_radius = -minor_radius;
  return *this;
}

torus& torus::operator*=(QELtransf const& transf) {
  // As for the sphere, the origin is taken from the old normal and old reverse_v, before either is
  // changed.
  origin_dir = QELunit_vector::from_unit(swept_circle(*this).x) * transf;
  normal = normal * transf;
  centre *= transf;
  major_radius *= transf.scaling();
  minor_radius *= transf.scaling();
  reverse_v = reverse_v != transf.reflect();
  return *this;
}

bool torus::same_shape(surface const& other, double tol) const {
  if (!SUR_is_torus(other)) return false;
  auto const& ring = as<torus>(other);
  // The last term measures how far a tilt of the axis moves the centre circle: a major radius of
  // 100 and a sine of 0.001 give 0.1. Opposite normals pass, as their cross product is zero.
  return distance(centre, ring.centre) <= tol && std::fabs(major_radius - ring.major_radius) <= tol &&
         std::fabs(minor_radius - ring.minor_radius) <= tol &&
         std::fabs(major_radius) * cross(normal, ring.normal).len() <= tol;
}

QELposition torus::evaluate(QELpar_pos const& uv, int order, QELvector* derivatives, int, int) const {
  return swept_circle(*this).evaluate(uv, order, derivatives);
}

QELunit_vector torus::eval_normal(QELpar_pos const& uv) const {
  return swept_circle(*this).normal(phase(uv.u), phase(uv.v));
}

surf_princurv torus::eval_prin_curv(QELpar_pos const& uv) const {
  return swept_circle(*this).curvatures(phase(uv.u), phase(uv.v));
}

surface_foot torus::find_foot(QELposition const& point, opt_ref<QELpar_pos const> guess, foot_request request) const {
  QELinterval const u_range = natural_range(u_direction);
  surface_foot foot = swept_circle(*this).foot(point, u_range, guess.value_or({}), request);
  foot.uv = {choose_turn(u_direction, foot.uv.u, guess), choose_turn(v_direction, foot.uv.v, guess)};
  // The two ends of u are one point where the tube just touches the axis.
  if (degenerate() && u_range.length() >= QEL_TWO_PI && singular_u(foot.uv.u)) {
    foot.uv.u = std::copysign(foot.uv.u, guess ? guess->u : range(u_direction).mid_pt());
  }
  return foot;
}

QELinterval torus::natural_range(int direction) const {
  if (direction == v_direction || major_radius > std::fabs(minor_radius) - QELresabs) return whole_turn;
  // The tube meets the axis where major + minor * cos u is zero. Major 1 and minor 2 give
  // acos(-0.5), so u runs from -120 to 120 degrees; major -1 gives -60 to 60.
  double const at_axis = orvo_acos(-major_radius / std::fabs(minor_radius));
  return {-at_axis, at_axis};
}

closed_forms torus::natural_form(int direction) const {
  return direction == u_direction && degenerate() ? OPEN : PERIODIC;
}

bool torus::singular(int direction, double value) const {
  if (direction != u_direction || !degenerate()) return false;
  double const minor = std::fabs(minor_radius);
  // The angle is brought within half a turn of zero, and its gap from the end of the range times
  // minor is a length along the tube. With major 1 and minor 2, u = 240 degrees becomes -120 and
  // is singular.
  return minor * std::fabs(std::fabs(std::remainder(value, QEL_TWO_PI)) - natural_range(direction).end_pt()) <=
         QELresabs;
}

void torus::limit(int direction, QELinterval const& range) {
  // A degenerate torus is open in u, with its natural range centred on zero, so a range given some
  // turns away is shifted back. 300 to 400 degrees has its middle at 350, which rounds to one
  // turn, and becomes -60 to 40. An unbounded range has no middle and is left alone.
  bool const moves = direction == u_direction && degenerate() && range.finite();
  surface::limit(direction, moves ? range - QEL_TWO_PI * std::round(range.mid_pt() / QEL_TWO_PI) : range);
}

QELbox torus::bound(QELpar_box const& range) const {
  // A full turn of u would take in the part of the circle beyond the axis, which a degenerate
  // torus does not have, and make the box too large.
  bool const whole_tube = range.u_range().length() >= QEL_TWO_PI;
  return swept_circle(*this).bound({whole_tube ? natural_range(u_direction) : range.u_range(), range.v_range()});
}

std::unique_ptr<curve> torus::whole_param_line(int running_direction, double other_value) const {
  return swept_circle(*this).param_line(running_direction, other_value);
}

void torus::debug(char const* leader, FILE* file) const {
  orvo_fprintf(file, "torus");
  debug_line(leader, "centre", centre, file);
  debug_line(leader, "normal", normal, file);
  debug_line(leader, "major radius", major_radius, file);
  debug_line(leader, "minor radius", minor_radius, file);
  debug_line(leader, "origin direction", origin_dir, file);
  debug_limits(leader, file);
}

// The order differs from the sphere's: here the axis comes before the radii and the origin after
// them.
void torus::save_data() const {
  write_position(centre);
  write_vector(normal);
  write_real(major_radius);
  write_real(minor_radius);
  write_vector(origin_dir);
  write_logical(reverse_v, "forward_v", "reverse_v");
}

torus torus::restore_data() {
  torus ring;
  ring.centre = read_position();
  ring.normal = read_unit_vector();
  ring.major_radius = read_real();
  ring.minor_radius = read_real();
  ring.origin_dir = read_unit_vector();
  ring.reverse_v = read_logical("forward_v", "reverse_v");
  // An undefined torus is allowed to come back without an axis, so the axis is tested only for the
  // others.
  if (!ring.undefined() && !is_direction(ring.normal)) restore_failed("torus has no axis");
  return ring;
}

}  // namespace qel
