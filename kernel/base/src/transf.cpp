/*
 * Builds, combines, compares and inverts similarity transforms. Rotations, scalings and
 * reflections go through one helper, which records where a map takes the three axes. Scale is kept
 * apart from these unit images, so a product multiplies the scales and an inverse transposes the
 * axes.
 */
#include "kernel/base/transf.hpp"

#include <cmath>

#include "kernel/base/debug.hpp"
#include "kernel/base/messages/base.hpp"

namespace qel {

namespace {

template <class Map>
QELtransf linear_transf(Map const& image, double scale = 1.0) {
  return {image(QELvector(1, 0, 0)), image(QELvector(0, 1, 0)), image(QELvector(0, 0, 1)), scale, QELvector()};
}

QELunit_vector required_direction(QELvector const& v) {
  // Only an exact zero is refused here; `normalise` would quietly turn it into the null direction.
  if (v.is_zero(0.0)) sys_error(BASE_BAD_TRANSFORM);
  return normalise(v);
}

}  // namespace

bool QELtransf::identity() const { return *this == QELtransf(); }

bool QELtransf::operator==(QELtransf const& other) const {
  for (int axis = 0; axis < 3; ++axis) {
    if (!same_vector(axes_[axis], other.axes_[axis], QELresnor)) return false;
  }
  return std::fabs(scale_ - other.scale_) <= QELresnor && same_vector(shift_, other.shift_, QELresnor);
}

QELtransf QELtransf::inverse() const {
  QELtransf back =
      linear_transf([&](QELvector const& v) { return QELvector(dot(v, axes_[0]), dot(v, axes_[1]), dot(v, axes_[2])); },
                    1.0 / scale_);
  // Vectors ignore translation, so `back` can be applied before its own shift is set. Without a
  // turn, scale 2 and shift (4, 0, 0) give scale 0.5 and shift (-2, 0, 0).
  back.shift_ = -(shift_ * back);
  return back;
}

QELtransf& QELtransf::operator*=(QELtransf const& then) {
  return *this = {then.turn(axes_[0]), then.turn(axes_[1]), then.turn(axes_[2]), scale_ * then.scale_,
                  shift_ * then + then.shift_};
}

void QELtransf::debug(FILE* file) const {
  for (QELvector const& axis : axes_) {
    axis.debug(file);
    orvo_fprintf(file, "; ");
  }
  orvo_fprintf(file, "scale %.10g; shift ", scale_);
  shift_.debug(file);
}

QELbox operator*(QELbox const& box, QELtransf const& t) {
  if (box.empty()) return box;
  if (!box.finite()) return QELbox::everywhere();
  QELbox image;
  // The result encloses the turned box: a unit cube turned 45 degrees about z becomes 1.414 wide
  // in x and y.
  for (int corner = 0; corner < QELbox::corner_count; ++corner) image |= box.corner(corner) * t;
  return image;
}

QELtransf translate_transf(QELvector const& shift) { return {{1, 0, 0}, {0, 1, 0}, {0, 0, 1}, 1.0, shift}; }

QELtransf rotate_transf(double angle, QELvector const& axis) {
  QELunit_vector const n = required_direction(axis);
  return linear_transf([&](QELvector const& v) {
    // The part along n stays and the rest turns: a quarter turn about z takes x to y.
    return dot(v, n) * n + std::cos(angle) * perpendicular_part(v, n) + std::sin(angle) * cross(n, v);
  });
}

QELtransf scale_transf(double factor) {
  if (factor == 0.0) sys_error(BASE_BAD_TRANSFORM);
  // The sign goes into the axes: -2 gives negated axes and scale 2.
  return linear_transf([&](QELvector const& v) { return factor < 0.0 ? -v : v; }, std::fabs(factor));
}

QELtransf reflect_transf(QELvector const& normal) {
  QELunit_vector const n = required_direction(normal);
  return linear_transf([&](QELvector const& v) { return v - 2.0 * dot(v, n) * n; });
}

QELtransf coordinate_transf(QELposition const& origin, QELvector const& x_axis, QELvector const& y_axis) {
  QELunit_vector const x = required_direction(x_axis);
  // With x (2, 0, 0) and y (1, 1, 0) this gives (0, 1, 0). A y with nothing left square to x is an
  // error.
  QELunit_vector const y = required_direction(perpendicular_part(y_axis, x));
  return {x, y, cross(x, y), 1.0, origin.from_origin()};
}

}  // namespace qel
