// Positions, vectors, directions and boxes in a surface's (u, v) space. Index 0 is u and 1 is v. Nothing here knows of
// periods. Equality and containment allow QELresnor.
#pragma once

#include <cmath>
#include <cstdio>

#include "kernel/base/interval.hpp"

namespace qel {

// Does the arithmetic of a surface's parameter plane. Two positions differ by a vector, a position
// moves by a vector, and a box holds one interval for each of u and v. The compound operators do
// the work; most of the free operators take their left operand by value, apply the compound form
// to that copy and return it, so the two forms agree. Directions are vectors scaled to unit length
// when they are built.
class QELpar_vec {
 public:
  double du = 0.0;
  double dv = 0.0;

  constexpr QELpar_vec() = default;
  constexpr QELpar_vec(double along_u, double along_v) : du(along_u), dv(along_v) {}

  // Any index other than 0 gives dv; there is no range check.
  constexpr double operator[](int index) const { return index ? dv : du; }
  constexpr double& operator[](int index) { return index ? dv : du; }
  constexpr double len_sq() const { return du * du + dv * dv; }
  double len() const { return std::sqrt(len_sq()); }
  // Compares squares to save the root. A NaN component makes the comparison false, so such a
  // vector does not count as zero.
  bool is_zero(double tol = QELresnor) const { return len_sq() <= tol * tol; }

  constexpr QELpar_vec& operator+=(QELpar_vec const& d) { return *this = {du + d.du, dv + d.dv}; }
  constexpr QELpar_vec& operator-=(QELpar_vec const& d) { return *this = {du - d.du, dv - d.dv}; }
  // The factor comes by value and both products are formed before the assignment, so v *= v.du
  // works: (2, 3) becomes (4, 6).
  constexpr QELpar_vec& operator*=(double s) { return *this = {du * s, dv * s}; }
  constexpr QELpar_vec& operator/=(double s) { return *this = {du / s, dv / s}; }

  void debug(FILE* file) const;
};

constexpr QELpar_vec operator-(QELpar_vec const& a) { return {-a.du, -a.dv}; }
constexpr QELpar_vec operator+(QELpar_vec a, QELpar_vec const& b) { return a += b; }
constexpr QELpar_vec operator-(QELpar_vec a, QELpar_vec const& b) { return a -= b; }
constexpr QELpar_vec operator*(QELpar_vec a, double s) { return a *= s; }
constexpr QELpar_vec operator*(double s, QELpar_vec a) { return a *= s; }
constexpr QELpar_vec operator/(QELpar_vec a, double s) { return a /= s; }
constexpr double dot(QELpar_vec const& a, QELpar_vec const& b) { return a.du * b.du + a.dv * b.dv; }
// Positive when b lies anticlockwise from a, with u to the right and v up: (1, 0) and (0, 1) give
// 1, and swapping them gives -1.
constexpr double cross(QELpar_vec const& a, QELpar_vec const& b) { return a.du * b.dv - a.dv * b.du; }
constexpr double operator%(QELpar_vec const& a, QELpar_vec const& b) { return dot(a, b); }
// Between two vectors * is the cross product, while with a number it scales; the dot product is %.
constexpr double operator*(QELpar_vec const& a, QELpar_vec const& b) { return cross(a, b); }
// Not transitive, because of the tolerance: vectors at 0, 0.7 and 1.4 times QELresnor along u are
// equal in neighbouring pairs, but the first and last differ.
inline bool operator==(QELpar_vec const& a, QELpar_vec const& b) { return (a - b).is_zero(); }

// Normalised; zero stays zero.
class QELpar_dir : public QELpar_vec {
 public:
  constexpr QELpar_dir() = default;
  QELpar_dir(double along_u, double along_v) : QELpar_dir(QELpar_vec(along_u, along_v)) {}
  // The test is against exact zero and not QELresnor, so a very short vector still yields a
  // direction: (3e-20, 4e-20) becomes (0.6, 0.8).
  explicit QELpar_dir(QELpar_vec const& d) : QELpar_vec(d.len_sq() > 0.0 ? d / d.len() : d) {}

  // Hides the vector form of unary minus, so that the opposite of a direction is still a
  // direction.
  QELpar_dir operator-() const { return {-du, -dv}; }
};

class QELpar_pos {
 public:
  double u = 0.0;
  double v = 0.0;

  constexpr QELpar_pos() = default;
  constexpr QELpar_pos(double u_value, double v_value) : u(u_value), v(v_value) {}

  constexpr double operator[](int index) const { return index ? v : u; }
  constexpr double& operator[](int index) { return index ? v : u; }
  constexpr QELpar_pos& operator+=(QELpar_vec const& d) { return *this = {u + d.du, v + d.dv}; }
  constexpr QELpar_pos& operator-=(QELpar_vec const& d) { return *this = {u - d.du, v - d.dv}; }

  void debug(FILE* file) const;
};

constexpr QELpar_vec operator-(QELpar_pos const& a, QELpar_pos const& b) { return {a.u - b.u, a.v - b.v}; }
constexpr QELpar_pos operator+(QELpar_pos p, QELpar_vec const& d) { return p += d; }
constexpr QELpar_pos operator-(QELpar_pos p, QELpar_vec const& d) { return p -= d; }
// A fraction of 0.25 from (0, 0) to (4, 8) gives (1, 2). Rounding may leave the result at fraction
// 1 slightly off b.
constexpr QELpar_pos interpolate(double fraction, QELpar_pos const& a, QELpar_pos const& b) {
  return a + fraction * (b - a);
}
inline bool same_par_pos(QELpar_pos const& a, QELpar_pos const& b, double tol = QELresnor) {
  return (a - b).is_zero(tol);
}
inline bool operator==(QELpar_pos const& a, QELpar_pos const& b) { return same_par_pos(a, b); }

// The default box is empty. The operators are those of QELinterval.
class QELpar_box {
 public:
  constexpr QELpar_box() = default;
  constexpr explicit QELpar_box(QELpar_pos const& p) : QELpar_box(p, p) {}
  // Regroups the corners by direction: (1, 5) and (3, 9) give the u interval from 1, 3 and the v
  // interval from 5, 9.
  constexpr QELpar_box(QELpar_pos const& a, QELpar_pos const& b) : range_{{a.u, b.u}, {a.v, b.v}} {}
  constexpr QELpar_box(QELinterval const& u, QELinterval const& v) : range_{u, v} {}
  static constexpr QELpar_box everywhere() { return {QELinterval(interval_infinite), QELinterval(interval_infinite)}; }

  constexpr QELinterval const& u_range() const { return range_[0]; }
  constexpr QELinterval const& v_range() const { return range_[1]; }
  constexpr QELinterval const& range(int index) const { return range_[index]; }
  constexpr QELinterval& range(int index) { return range_[index]; }
  constexpr QELpar_pos low() const { return {range_[0].start_pt(), range_[1].start_pt()}; }
  constexpr QELpar_pos high() const { return {range_[0].end_pt(), range_[1].end_pt()}; }
  constexpr QELpar_pos mid() const { return {range_[0].mid_pt(), range_[1].mid_pt()}; }
  constexpr QELpar_pos clamp(QELpar_pos const& p) const { return {range_[0].clamp(p.u), range_[1].clamp(p.v)}; }

  // One empty range is enough, whatever the other holds.
  constexpr bool empty() const { return range_[0].empty() || range_[1].empty(); }
  constexpr bool finite() const { return range_[0].finite() && range_[1].finite(); }
  // Lacks a bound on some side.
  constexpr bool infinite() const { return !finite(); }

  bool operator>>(QELpar_pos const& p) const { return range_[0] >> p.u && range_[1] >> p.v; }
  bool operator>>(QELpar_box const& other) const {
    return range_[0] >> other.range_[0] && range_[1] >> other.range_[1];
  }
  bool operator<<(QELpar_box const& other) const { return other >> *this; }
  bool operator&&(QELpar_box const& other) const {
    // The parentheses matter: the inner two apply QELinterval's own &&, and the middle one joins
    // their results. Without them the chain would group from the left and mix a result with an
    // interval.
    return (range_[0] && other.range_[0]) && (range_[1] && other.range_[1]);
  }
  bool operator==(QELpar_box const& other) const = default;

  constexpr QELpar_box& operator|=(QELpar_box const& other) {
    return *this = {range_[0] | other.range_[0], range_[1] | other.range_[1]};
  }
  constexpr QELpar_box& operator|=(QELpar_pos const& p) { return *this |= QELpar_box(p); }
  constexpr QELpar_box& operator&=(QELpar_box const& other) {
    return *this = {range_[0] & other.range_[0], range_[1] & other.range_[1]};
  }
  // There is no matching -=; to shift back, add the negated vector.
  constexpr QELpar_box& operator+=(QELpar_vec const& d) { return *this = {range_[0] + d.du, range_[1] + d.dv}; }

  void debug(FILE* file) const;

 private:
  QELinterval range_[2];
};

constexpr QELpar_box operator|(QELpar_box a, QELpar_box const& b) { return a |= b; }
// Needs its own overload because the box constructor from a position is explicit.
constexpr QELpar_box operator|(QELpar_box a, QELpar_pos const& p) { return a |= p; }
constexpr QELpar_box operator&(QELpar_box a, QELpar_box const& b) { return a &= b; }
constexpr QELpar_box operator+(QELpar_box a, QELpar_vec const& d) { return a += d; }

}  // namespace qel
