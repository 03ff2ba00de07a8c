#include "kernel/boolean/src/boundary_side.hpp"

#include <algorithm>
#include <cmath>
#include <optional>

#include "kernel/base/version.hpp"
#include "kernel/boolean/face_face_int.hpp"
#include "kernel/boolean/src/contact.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

// Directions further apart than this sine are told apart by their angle alone.
constexpr double plain_angle = 0.02;
// Below this sine, and this difference of curvatures, there is only noise.
constexpr double noise = 1e-7;
// How far to follow a curve that may run along an edge, as a fraction of the edge's length or radius.
constexpr double probe_fraction = 0.1;
constexpr double least_part_of_bends = 0.1;

// A curve that parts from an edge only beyond the first stretch of it is followed. Before, it was taken to run along.
bool slow_partings_are_followed() { return version_at_least(17, 0, 0); }

// A curve seen from one of its points, in one direction.
struct ray {
  ray(curve const& on, double at, double way) : path(&on), t(at), sense(way) {
    QELvector first, second;
    on.eval(at, NULL_REF, first, second, way > 0.0 ? 1 : -1);
    if (sets_out_by_a_root(first, second)) return;
    speed = first.len();
    direction = normalise(way * first);
    // A curve that comes to rest here leaves by its acceleration, either way.
    if (speed * speed < QELresabs * second.len()) {
      speed = 0.0;
      direction = normalise(second);
    }
    if (speed > 0.0) curvature = perpendicular_part(second, direction) / (speed * speed);
  }

  // Where the ball of a blend just fills a face, its contact leaves with the root of the way, and the curve has no
  // derivative. Two places a little way on then tell how it sets out.
  bool sets_out_by_a_root(QELvector const& first, QELvector const& second) {
    constexpr double little = 1e-6;  // of the range
    QELinterval const range = path->param_range();
    if (!CUR_is_intcurve(*path) || !range.finite()) return false;
    double const step = little * range.length();
    if (step * second.len() < 0.1 * first.len()) return false;
    QELposition const from = path->eval_position(t);
    auto const chord = [&](double steps) {
      double const there = t + steps * step;
      return range.contains(there, 0.0) ? path->eval_position(there) - from : QELvector();
    };
    auto const is_root = [&](double way) {
      double const to_far = chord(4.0 * way).len();
      return to_far > 0.0 && to_far < 3.0 * chord(way).len();
    };
    QELvector const near = chord(sense), far = chord(4.0 * sense);
    double const to_near = near.len(), to_far = far.len();
    if (to_near == 0.0 || to_far <= to_near || !(is_root(sense) || is_root(-sense))) return false;
    QELvector const bend = (far / to_far - near / to_near) / (to_far - to_near);
    direction = normalise(near / to_near - to_near * bend);
    curvature = 2.0 * perpendicular_part(bend, direction);
    speed = to_near / step;
    return true;
  }

  curve const* path;
  double t;
  double sense;
  double speed;
  QELunit_vector direction;
  QELvector curvature;
};

// The boundary going away from the point: forwards along a coedge, or backwards.
struct boundary_ray : ray {
  boundary_ray(COEDGE const* coedge, double edge_param, bool forwards)
      : ray(coedge->edge()->geometry()->equation(), coedge->edge()->sense() ? -edge_param : edge_param,
            (coedge->edge()->sense() != coedge->sense()) != forwards ? 1.0 : -1.0),
        edge(coedge->edge()),
        normal(coedge_param_norm(coedge, coedge->sense() ? -edge_param : edge_param)),
        inward(normalise(cross(normal, forwards ? direction : -direction))) {}

  bool nearly_along(ray const& other) const {
    return dot(direction, other.direction) > 0.0 && std::fabs(dot(inward, other.direction)) < plain_angle;
  }

  // How far the other has strayed into the face a little way on.
  double stray(ray const& other) const {
    return stray_after(other, std::min(probe_fraction * length(), clear_way(other)));
  }

  // The same where it first strays farther than this, up to the end of the edge.
  double first_stray(ray const& other, double reach) const {
    double step = std::min(4.0 * probe_fraction * length(), clear_way(other)), strayed = 0.0;
    do {
      step = std::min(step, length());
      strayed = stray_after(other, step);
    } while (std::fabs(strayed) <= reach && (step *= 4.0) < 4.0 * length());
    return strayed;
  }

  // For a ray that starts out nearly along this one.
  containment side_of(ray const& other) const {
    double const angle = dot(inward, other.direction);
    double const bend = dot(inward, other.curvature - curvature);
    double const reach = reach_of(edge);
    double strayed = stray(other);
    // A curve that bends otherwise may part from the edge only towards its far end.
    bool const bends_otherwise = std::fabs(bend) > least_part_of_bends * (curvature.len() + other.curvature.len()) ||
                                 (slow_partings_are_followed() && std::fabs(bend) * length() * length() > 8.0 * reach);
    if (std::fabs(strayed) <= reach && bends_otherwise) strayed = first_stray(other, reach);
    if (std::fabs(strayed) <= reach) return cont_on;
    // A crossing so shallow that the curve is back before it has left the tolerance is a touch.
    if (std::fabs(angle) > noise && angle * angle > 4.0 * std::fabs(bend) * reach && std::fabs(bend) > noise)
      return angle > 0.0 ? cont_in : cont_out;
    bool const bend_decides = std::fabs(bend) > std::sqrt(noise) * (curvature.len() + other.curvature.len()) + noise;
    return (bend_decides ? bend : strayed) > 0.0 ? cont_in : cont_out;
  }

  containment half_plane(ray const& other) const {
    if (nearly_along(other)) return side_of(other);
    double const angle = dot(inward, other.direction);
    return (std::fabs(angle) > noise ? angle : dot(inward, other.curvature - curvature)) > 0.0 ? cont_in : cont_out;
  }

  EDGE const* edge;
  QELunit_vector normal;
  QELunit_vector inward;

 private:
  double length() const { return speed * edge->param_range().length(); }

  // Over which both curves bend but little.
  double clear_way(ray const& other) const {
    double const bend = std::max(curvature.len(), other.curvature.len());
    return bend > 0.0 ? probe_fraction / bend : length();
  }

  double stray_after(ray const& other, double step) const {
    if (speed == 0.0 || other.speed == 0.0) return 0.0;
    double const far = other.t + other.sense * step / other.speed;
    if (!CUR_is_intcurve(*other.path) || other.path->natural_period() != 0.0) return stray_at(other, far);
    double const last = other.path->natural_range().clamp(far);
    // Where the curve ends at the point, it is taken to go on as it came.
    if (std::fabs(last - other.t) * other.speed < QELresabs)
      return dot(inward, step * other.direction + 0.5 * step * step * (other.curvature - curvature));
    double const strayed = stray_at(other, last);
    if (last == far) return strayed;
    // A short curve may have come back to the edge by its end.
    double const half_way = stray_at(other, interpolate(0.5, other.t, last));
    return std::fabs(half_way) > std::fabs(strayed) ? half_way : strayed;
  }

  double stray_at(ray const& other, double far) const {
    QELposition const probe = other.path->eval_position(far);
    double const guess = t + sense * std::fabs(far - other.t) * other.speed / speed;
    return dot(probe - path->eval_position(path->param(probe, guess)), inward);
  }
};

// The face round the point: it fills the angle from `ahead` anticlockwise to `behind`. Either is missing where the
// edge has no curve yet.
struct corner {
  std::optional<boundary_ray> ahead, behind;

  containment holds(ray const& probe) const {
    if (!ahead && !behind) return cont_unknown;
    if (!ahead || !behind) return (ahead ? ahead : behind)->half_plane(probe);
    bool const near_ahead = ahead->nearly_along(probe);
    bool const near_behind = behind->nearly_along(probe);
    if (near_ahead && near_behind) return holds_in_cusp(probe);
    if (near_ahead || near_behind) return (near_ahead ? ahead : behind)->side_of(probe);
    if (ahead->nearly_along(*behind)) return is_sliver() ? cont_out : cont_in;

    // At an apex the two normals differ, and their mean serves for an axis.
    QELunit_vector const axis = normalise(ahead->normal + behind->normal);
    // Square to that, a curve leaves the face.
    if (perpendicular_part(probe.direction, axis).is_zero(QELresnor)) return cont_out;
    auto const turn = [&](ray const& to) {
      return angle_between(perpendicular_part(ahead->direction, axis), perpendicular_part(to.direction, axis), axis);
    };
    return turn(probe) < turn(*behind) ? cont_in : cont_out;
  }

  // Of a cusp: whether the face is the thin part, and not all the rest.
  bool is_sliver() const { return ahead->side_of(*behind) == cont_in; }

  containment holds_in_cusp(ray const& probe) const {
    containment const first = ahead->side_of(probe);
    containment const second = behind->side_of(probe);
    if (first == cont_on || second == cont_on) return cont_on;
    if (first == second) return first;
    return is_sliver() ? cont_out : cont_in;
  }
};

std::optional<boundary_ray> ray_along(COEDGE const* coedge, double edge_param, bool forwards) {
  if (!coedge || !coedge->edge() || !coedge->edge()->geometry()) return std::nullopt;
  return boundary_ray(coedge, edge_param, forwards);
}

// 2 when the ray runs along the boundary, 1 when it only starts out that way, and otherwise 0.
int closeness(std::optional<boundary_ray> const& boundary, ray const& probe, containment contained) {
  if (!boundary || !boundary->nearly_along(probe)) return 0;
  if (contained == cont_on && boundary->side_of(probe) == cont_on) return 2;
  return biparallel(boundary->direction, probe.direction, std::sqrt(QELresnor)) ? 1 : 0;
}

}  // namespace

void classify_crossing(face_face_int& crossing, curve const& path) {
  corner const face{ray_along(crossing.leaving, crossing.leaving_param, true),
                    ray_along(crossing.entering, crossing.entering_param, false)};
  ray const back(path, crossing.param, -1.0);
  ray const on(path, crossing.param, 1.0);
  crossing.before = face.holds(back);
  crossing.after = face.holds(on);

  int const with = std::max(closeness(face.behind, back, crossing.before), closeness(face.ahead, on, crossing.after));
  int const against =
      std::max(closeness(face.ahead, back, crossing.before), closeness(face.behind, on, crossing.after));
  crossing.tang = with == 0 && against == 0 ? tang_cross : with >= against ? tang_with : tang_against;
}

}  // namespace qel
