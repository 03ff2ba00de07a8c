// Positions, vectors and directions in space.
//
// `a * b` or `cross(a, b)` is the vector product; `a % b` or `dot(a, b)` the scalar product. Equality of positions and
// vectors is within QELresabs. Normalising a zero vector is no error: it gives `null_unitvec`.
#pragma once

#include <cmath>
#include <cstdio>

#include "kernel/base/tolerances.hpp"

namespace qel {

class QELvector {
 public:
  constexpr QELvector() = default;
  constexpr QELvector(double x, double y, double z) : c_{x, y, z} {}

  constexpr double x() const { return c_[0]; }
  constexpr double y() const { return c_[1]; }
  constexpr double z() const { return c_[2]; }
  constexpr double operator[](int axis) const { return c_[axis]; }
  constexpr double& operator[](int axis) { return c_[axis]; }

  constexpr double len_sq() const { return c_[0] * c_[0] + c_[1] * c_[1] + c_[2] * c_[2]; }
  double len() const { return std::sqrt(len_sq()); }
  // Free of overflow and underflow.
  double numerically_stable_len() const { return std::hypot(c_[0], c_[1], c_[2]); }
  bool is_zero(double tol = QELresabs) const { return len_sq() <= tol * tol; }

  constexpr QELvector& operator+=(QELvector const& v) { return *this = {x() + v.x(), y() + v.y(), z() + v.z()}; }
  constexpr QELvector& operator-=(QELvector const& v) { return *this = {x() - v.x(), y() - v.y(), z() - v.z()}; }
  constexpr QELvector& operator*=(double s) { return *this = {x() * s, y() * s, z() * s}; }
  constexpr QELvector& operator/=(double s) { return *this = {x() / s, y() / s, z() / s}; }

  void debug(FILE* file) const;

 private:
  double c_[3] = {0.0, 0.0, 0.0};
};

constexpr QELvector operator-(QELvector const& a) { return {-a.x(), -a.y(), -a.z()}; }
constexpr QELvector operator+(QELvector const& a, QELvector const& b) {
  return {a.x() + b.x(), a.y() + b.y(), a.z() + b.z()};
}
constexpr QELvector operator-(QELvector const& a, QELvector const& b) {
  return {a.x() - b.x(), a.y() - b.y(), a.z() - b.z()};
}
constexpr QELvector operator*(double s, QELvector const& a) { return {s * a.x(), s * a.y(), s * a.z()}; }
constexpr QELvector operator*(QELvector const& a, double s) { return s * a; }
constexpr QELvector operator/(QELvector const& a, double s) { return {a.x() / s, a.y() / s, a.z() / s}; }
constexpr double dot(QELvector const& a, QELvector const& b) { return a.x() * b.x() + a.y() * b.y() + a.z() * b.z(); }
constexpr QELvector cross(QELvector const& a, QELvector const& b) {
  return {a.y() * b.z() - a.z() * b.y(), a.z() * b.x() - a.x() * b.z(), a.x() * b.y() - a.y() * b.x()};
}
constexpr double operator%(QELvector const& a, QELvector const& b) { return dot(a, b); }
constexpr QELvector operator*(QELvector const& a, QELvector const& b) { return cross(a, b); }
constexpr double triple_product(QELvector const& a, QELvector const& b, QELvector const& c) {
  return dot(cross(a, b), c);
}
constexpr QELvector interpolate(double fraction, QELvector const& a, QELvector const& b) {
  return a + fraction * (b - a);
}

inline bool same_vector(QELvector const& a, QELvector const& b, double tol = QELresabs) { return (a - b).is_zero(tol); }
inline bool operator==(QELvector const& a, QELvector const& b) { return same_vector(a, b); }

// Of length 1, or the null direction (the default).
class QELunit_vector : public QELvector {
 public:
  constexpr QELunit_vector() = default;
  QELunit_vector(double x, double y, double z) : QELunit_vector(QELvector(x, y, z)) {}
  explicit QELunit_vector(QELvector const& v) {
    double const length = v.len();
    if (length > 0.0) QELvector::operator=(v / length);
  }

  // Takes the components bit for bit; the caller vouches for the length.
  static constexpr QELunit_vector from_unit(QELvector const& v) {
    QELunit_vector unit;
    static_cast<QELvector&>(unit) = v;
    return unit;
  }

  constexpr double operator[](int axis) const { return QELvector::operator[](axis); }
  constexpr QELunit_vector operator-() const { return from_unit({-x(), -y(), -z()}); }

 private:
  using QELvector::operator+=;
  using QELvector::operator-=;
  using QELvector::operator*=;
  using QELvector::operator/=;
};

inline constexpr QELunit_vector null_unitvec{};

inline QELunit_vector normalise(QELvector const& v) { return QELunit_vector(v); }

// What is left of v when its part along the axis is taken away.
constexpr QELvector perpendicular_part(QELvector const& v, QELunit_vector const& axis) {
  return v - dot(v, axis) * axis;
}

// Some direction at right angles to v; always the same one for the same v.
QELunit_vector any_perpendicular(QELvector const& v);

// These take vectors of any length and an angular tolerance. A zero vector has no direction, so is parallel to nothing.
inline bool biparallel(QELvector const& a, QELvector const& b, double tol = QELresnor) {
  double const scale = a.len_sq() * b.len_sq();
  return scale > 0.0 && cross(a, b).len_sq() <= tol * tol * scale;
}
inline bool parallel(QELvector const& a, QELvector const& b, double tol = QELresnor) {
  return dot(a, b) > 0.0 && biparallel(a, b, tol);
}
inline bool antiparallel(QELvector const& a, QELvector const& b, double tol = QELresnor) {
  return dot(a, b) < 0.0 && biparallel(a, b, tol);
}
inline bool perpendicular(QELvector const& a, QELvector const& b, double tol = QELresnor) {
  return dot(a, b) * dot(a, b) <= tol * tol * a.len_sq() * b.len_sq();
}

// From 0 to pi.
double angle_between(QELvector const& a, QELvector const& b);
// The angle from a to b, anticlockwise about the normal, in [0, 2 pi).
double angle_between(QELvector const& a, QELvector const& b, QELvector const& normal);

class QELposition {
 public:
  constexpr QELposition() = default;
  constexpr QELposition(double x, double y, double z) : c_{x, y, z} {}
  constexpr explicit QELposition(QELvector const& from_origin) : c_(from_origin) {}

  constexpr double x() const { return c_.x(); }
  constexpr double y() const { return c_.y(); }
  constexpr double z() const { return c_.z(); }
  constexpr double operator[](int axis) const { return c_[axis]; }
  constexpr double& operator[](int axis) { return c_[axis]; }
  constexpr QELvector const& from_origin() const { return c_; }

  constexpr QELposition& operator+=(QELvector const& v) { return *this = QELposition(c_ + v); }
  constexpr QELposition& operator-=(QELvector const& v) { return *this = QELposition(c_ - v); }

  void debug(FILE* file) const;

 private:
  QELvector c_;
};

constexpr QELvector operator-(QELposition const& a, QELposition const& b) { return a.from_origin() - b.from_origin(); }
constexpr QELposition operator+(QELposition const& p, QELvector const& v) { return QELposition(p.from_origin() + v); }
constexpr QELposition operator+(QELvector const& v, QELposition const& p) { return p + v; }
constexpr QELposition operator-(QELposition const& p, QELvector const& v) { return QELposition(p.from_origin() - v); }
constexpr QELposition interpolate(double fraction, QELposition const& a, QELposition const& b) {
  return a + fraction * (b - a);
}

inline double distance(QELposition const& a, QELposition const& b) { return (a - b).len(); }
constexpr double distance_sq(QELposition const& a, QELposition const& b) { return (a - b).len_sq(); }
inline bool same_point(QELposition const& a, QELposition const& b, double tol = QELresabs) {
  return distance_sq(a, b) < tol * tol;
}
inline bool operator==(QELposition const& a, QELposition const& b) { return same_point(a, b); }

}  // namespace qel
