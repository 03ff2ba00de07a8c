// Similarity transforms: a rotation or reflection, a uniform scaling and a translation.
//
// A transform is applied from the right, `position * transf`, so `a * b` is a followed by b.
#pragma once

#include <cstdio>

#include "kernel/base/box.hpp"
#include "kernel/base/vector.hpp"

namespace qel {

class QELtransf {
 public:
  // The identity.
  constexpr QELtransf() = default;
  // Made from the images of the three axes, which must be orthonormal; a positive scale; and the image of the origin.
  constexpr QELtransf(QELvector const& x_image, QELvector const& y_image, QELvector const& z_image, double scale,
                      QELvector const& shift)
      : axes_{x_image, y_image, z_image}, scale_(scale), shift_(shift) {}

  constexpr QELvector const& axis_image(int axis) const { return axes_[axis]; }
  // Always positive: a mirror shows in `reflect`.
  constexpr double scaling() const { return scale_; }
  constexpr QELvector const& translation() const { return shift_; }
  constexpr bool reflect() const { return triple_product(axes_[0], axes_[1], axes_[2]) < 0.0; }
  bool identity() const;
  QELtransf inverse() const;

  // The rotation or reflection alone.
  constexpr QELvector turn(QELvector const& v) const { return v.x() * axes_[0] + v.y() * axes_[1] + v.z() * axes_[2]; }

  QELtransf& operator*=(QELtransf const& then);
  bool operator==(QELtransf const& other) const;

  void debug(FILE* file) const;

 private:
  QELvector axes_[3] = {{1.0, 0.0, 0.0}, {0.0, 1.0, 0.0}, {0.0, 0.0, 1.0}};
  double scale_ = 1.0;
  QELvector shift_;
};

inline QELtransf operator*(QELtransf first, QELtransf const& then) { return first *= then; }
constexpr QELvector operator*(QELvector const& v, QELtransf const& t) { return t.scaling() * t.turn(v); }
constexpr QELunit_vector operator*(QELunit_vector const& v, QELtransf const& t) {
  return QELunit_vector::from_unit(t.turn(v));
}
constexpr QELposition operator*(QELposition const& p, QELtransf const& t) {
  return QELposition(p.from_origin() * t + t.translation());
}
QELbox operator*(QELbox const& box, QELtransf const& t);

constexpr QELvector& operator*=(QELvector& v, QELtransf const& t) { return v = v * t; }
constexpr QELunit_vector& operator*=(QELunit_vector& v, QELtransf const& t) { return v = v * t; }
constexpr QELposition& operator*=(QELposition& p, QELtransf const& t) { return p = p * t; }
inline QELbox& operator*=(QELbox& box, QELtransf const& t) { return box = box * t; }

QELtransf translate_transf(QELvector const& shift);
// Turns right-handed about an axis through the origin.
QELtransf rotate_transf(double angle, QELvector const& axis);
// Scales about the origin. A negative factor also reflects through it.
QELtransf scale_transf(double factor);
// Mirrors in the plane through the origin with this normal.
QELtransf reflect_transf(QELvector const& normal);
// Takes the origin and the x and y axes to those given; y is first made perpendicular to x.
QELtransf coordinate_transf(QELposition const& origin, QELvector const& x_axis, QELvector const& y_axis);

}  // namespace qel
