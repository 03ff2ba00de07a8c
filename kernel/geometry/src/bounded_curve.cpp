/*
 * Handles curves cut to a stretch of parameters, their images in a plane, and two tasks on points
 * and lines in space. A bounded_curve keeps a curve and two limits. project_to_plane swaps the
 * curve for its image and passes the limits on, so the images of lines and ellipses are built to
 * run with the same parameter as the original. Where neither applies, a procedural projection
 * takes over.
 */
#include "kernel/geometry/bounded_curve.hpp"

#include <vector>

#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/geometry/procedural_curves.hpp"
#include "kernel/geometry/src/geometry_support.hpp"

namespace qel {

namespace {

// The image of an ellipse, or null if that is flat. Its axes are where the projected radius is longest and shortest.
std::unique_ptr<curve> projected_ellipse(ellipse const& arc, plane const& onto) {
  QELvector const a = perpendicular_part(arc.major_axis, onto.normal);
  QELvector const b = perpendicular_part(arc.minor_axis(), onto.normal);
  // The squared radius is extreme where tan(2 * turn) = 2ab / (aa - bb). For a = (1, 0) and b =
  // (0.6, 0.8) the turn is 45 degrees and the new axes are about 1.265 and 0.632 long. Adding the
  // turn to the offset below keeps each point at its old parameter.
  double const turn = perpendicular(a, b) ? 0.0 : 0.5 * std::atan2(2.0 * dot(a, b), a.len_sq() - b.len_sq());
  QELvector const major = phase(turn).combine(a, b), minor = phase(turn).derivative(1).combine(a, b);
  if (major.is_zero() || minor.is_zero()) return nullptr;
  return std::make_unique<ellipse>(onto.find_foot(arc.centre).point, cross(major, minor), major,
                                   minor.len() / major.len(), arc.param_off + turn);
}

// The direction in which points spread least, by Jacobi rotations of a frame.
QELunit_vector flattest_direction(std::vector<QELvector> const& offsets, double& narrower_spread) {
  constexpr int sweeps = 8;
  QELvector frame[] = {{1.0, 0.0, 0.0}, {0.0, 1.0, 0.0}, {0.0, 0.0, 1.0}};
  auto const moment = [&](QELvector const& a, QELvector const& b) {
    double sum = 0.0;
    for (QELvector const& offset : offsets) sum += dot(offset, a) * dot(offset, b);
    return sum / offsets.size();
  };
  for (int i = 0; i < 3 * sweeps; ++i) {
    QELvector const a = frame[i % 3], b = frame[(i + 1) % 3];
    double const excess = moment(a, a) - moment(b, b);
    // This angle makes the mixed moment of the pair zero. Taking the size of the excess holds the
    // turn within 45 degrees either way, so the axes do not swap places.
    phase const turn(0.5 * std::atan2(sign_of(excess) * 2.0 * moment(a, b), std::fabs(excess)));
    frame[i % 3] = turn.combine(a, b);
    frame[(i + 1) % 3] = turn.derivative(1).combine(a, b);
  }
  std::ranges::sort(frame, {}, [&](QELvector const& axis) { return moment(axis, axis); });
  narrower_spread = std::sqrt(moment(frame[1], frame[1]));
  return normalise(frame[0]);
}

}  // namespace

bounded_curve::bounded_curve(curve const* shape, double start, double end)
    : shape_(copy_curve(shape)), start_(start), end_(end) {
  // Callers here pass the address of a temporary, which is gone after construction, so shape_ must
  // not refer to it.
  if (!shape_) sys_error(CURVE_UNDEFINED);
}

std::unique_ptr<bounded_curve> bounded_curve::project_to_plane(QELposition const& root,
                                                               QELunit_vector const& normal) const {
  plane const onto(root, normal);
  auto const image = [&](double fraction) {
    return onto.find_foot(eval_position(range().interpolate(fraction))).point;
  };
  // Equal ends may just mean a closed curve, so a third point decides. Halfway would not do: a
  // circle seen edge-on and started at 90 degrees is back at the same image there.
  if (image(0.0) == image(1.0) && image(0.0) == image(0.43)) return nullptr;
  std::unique_ptr<curve> projected;
  if (CUR_is_straight(*shape_)) {
    QELvector const velocity = perpendicular_part(shape_->eval_deriv(0.0), normal);
    projected = std::make_unique<straight>(onto.find_foot(eval_position(0.0)).point, velocity, velocity.len());
  } else if (CUR_is_ellipse(*shape_)) {
    projected = projected_ellipse(as<ellipse>(*shape_), onto);
  }
  if (!projected) projected = std::make_unique<intcurve>(make_handle<proj_int_cur>(*shape_, range(), onto));
  return std::make_unique<bounded_curve>(projected.get(), start_, end_);
}

// The major axis points to the start, so the arc begins at parameter 0. Equal start and end give
// the full circle, not an empty arc.
bounded_arc::bounded_arc(QELposition const& centre, QELposition const& start, QELposition const& end,
                         QELunit_vector const& normal)
    : bounded_curve(std::make_unique<ellipse>(centre, normal, start - centre).get(), 0.0,
                    start == end ? QEL_TWO_PI : angle_between(start - centre, end - centre, normal)) {}

bool get_plane_from_non_planar_curves(std::span<bounded_curve const* const> curves, QELposition& root,
                                      QELunit_vector& normal) {
  constexpr int steps = 8;
  std::vector<QELvector> offsets;
  QELvector sum;
  for (bounded_curve const* each : curves) {
    for (int i = 0; each && i <= steps; ++i) {
      offsets.push_back(each->eval_position(each->range().interpolate(double(i) / steps)).from_origin());
      sum += offsets.back();
    }
  }
  if (offsets.empty()) return false;
  root = QELposition(sum / offsets.size());
  // Spread is measured about the mean; otherwise the distance from the origin would swamp it.
  for (QELvector& offset : offsets) offset -= root.from_origin();
  double spread = 0.0;
  normal = flattest_direction(offsets, spread);
  // Points along one line have hardly any spread in the second direction either, and then no plane
  // is fixed. True does not mean that the curves lie in the plane.
  return spread > QELresabs;
}

void closest_points(QELposition const& first_root, QELunit_vector const& first_direction,
                    QELposition const& second_root, QELunit_vector const& second_direction, QELposition& on_first,
                    QELposition& on_second) {
  QELvector const gap = second_root - first_root, across = cross(first_direction, second_direction);
  bool const skew = !across.is_zero(angle_tolerance(QELresabs));
  double const s =
      skew ? triple_product(gap, second_direction, across) / across.len_sq() : 0.5 * dot(gap, first_direction);
  // Parallel lines meet halfway: from roots (0, 0, 0) and (4, 1, 0), both along x, s = 2 and t =
  // -2 give (2, 0, 0) and (2, 1, 0).
  double const t =
      skew ? triple_product(gap, first_direction, across) / across.len_sq() : -0.5 * dot(gap, second_direction);
  // Worked out before on_first is written, as that may be the same object as second_root.
  QELposition const second = second_root + t * second_direction;
  on_first = first_root + s * first_direction;
  on_second = second;
}

}  // namespace qel
