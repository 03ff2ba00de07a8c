// Boxes aligned with the axes.
#pragma once

#include <cstdio>

#include "kernel/base/interval.hpp"
#include "kernel/base/vector.hpp"

namespace qel {

// The default box is empty, and neutral in a union. A box may be flat, or unbounded in any direction. The operators are
// those of QELinterval; the tests allow QELresabs.
class QELbox {
 public:
  // All three ranges start as the empty interval.
  constexpr QELbox() = default;
  constexpr explicit QELbox(QELposition const& p) : QELbox(p, p) {}
  // Opposite corners, in any order.
  constexpr QELbox(QELposition const& a, QELposition const& b)
      : range_{{a.x(), b.x()}, {a.y(), b.y()}, {a.z(), b.z()}} {}
  // One empty range makes all three empty. Thus a box is never empty in one axis alone, and
  // empty() can look at x only.
  constexpr QELbox(QELinterval const& x, QELinterval const& y, QELinterval const& z) : range_{x, y, z} {
    if (x.empty() || y.empty() || z.empty()) range_[0] = range_[1] = range_[2] = QELinterval();
  }
  static constexpr QELbox everywhere() {
    QELinterval const all(interval_infinite);
    return {all, all, all};
  }

  constexpr QELinterval const& x_range() const { return range_[0]; }
  constexpr QELinterval const& y_range() const { return range_[1]; }
  constexpr QELinterval const& z_range() const { return range_[2]; }
  // The axis must be 0, 1 or 2; it is not checked.
  constexpr QELinterval const& range(int axis) const { return range_[axis]; }
  // Means little for an empty box: the default ranges run from 1 down to 0, so low() is (1, 1, 1)
  // and high() is (0, 0, 0).
  constexpr QELposition low() const { return {range_[0].start_pt(), range_[1].start_pt(), range_[2].start_pt()}; }
  constexpr QELposition high() const { return {range_[0].end_pt(), range_[1].end_pt(), range_[2].end_pt()}; }
  constexpr QELposition mid() const { return {range_[0].mid_pt(), range_[1].mid_pt(), range_[2].mid_pt()}; }
  // Bits 0, 1 and 2 of the index choose the high end in x, y and z.
  constexpr QELposition corner(int index) const {
    // Index 5 is binary 101: high x, low y, high z. For a box from (0, 0, 0) to (60, 40, 10) that
    // is (60, 0, 10).
    return {(index & 1 ? high() : low()).x(), (index & 2 ? high() : low()).y(), (index & 4 ? high() : low()).z()};
  }
  static constexpr int corner_count = 8;
  // Without the test an empty box would measure from (1, 1, 1) to (0, 0, 0), about 1.73.
  double diagonal() const { return empty() ? 0.0 : distance(low(), high()); }

  constexpr bool empty() const { return range_[0].empty(); }
  constexpr bool finite() const { return range_[0].finite() && range_[1].finite() && range_[2].finite(); }

  // The tolerance applies to each axis by itself, so near a corner a point may be up to 1.73 times
  // as far away and still count.
  constexpr bool contains(QELposition const& p, double tol) const {
    return range_[0].contains(p.x(), tol) && range_[1].contains(p.y(), tol) && range_[2].contains(p.z(), tol);
  }
  // Boxes that only touch overlap, even with a tolerance of 0. An empty box overlaps nothing.
  constexpr bool overlaps(QELbox const& other, double tol) const {
    return range_[0].overlaps(other.range_[0], tol) && range_[1].overlaps(other.range_[1], tol) &&
           range_[2].overlaps(other.range_[2], tol);
  }
  bool operator>>(QELposition const& p) const { return contains(p, QELresabs); }
  // Two opposite corners are enough, as both boxes are aligned with the axes. An empty box lies in
  // every box, even an empty one.
  bool operator>>(QELbox const& other) const {
    return other.empty() || (*this >> other.low() && *this >> other.high());
  }
  bool operator<<(QELbox const& other) const { return other >> *this; }
  // Being overloaded, this && evaluates both operands, unlike the built-in one.
  bool operator&&(QELbox const& other) const { return overlaps(other, QELresabs); }

  // Working axis by axis keeps the ranges all empty or all filled, since each operand's are.
  constexpr QELbox& operator|=(QELbox const& other) {
    for (int axis = 0; axis < 3; ++axis) range_[axis] |= other.range_[axis];
    return *this;
  }
  constexpr QELbox& operator|=(QELposition const& p) { return *this |= QELbox(p); }
  // Goes through the constructor from three ranges, so boxes that miss each other in one axis give
  // a wholly empty box. If just y became empty, empty() would not see it.
  constexpr QELbox& operator&=(QELbox const& other) {
    return *this = {range_[0] & other.range_[0], range_[1] & other.range_[1], range_[2] & other.range_[2]};
  }
  // Empty ranges and unbounded ends stay as they are.
  constexpr QELbox& operator+=(QELvector const& shift) {
    for (int axis = 0; axis < 3; ++axis) range_[axis] += shift[axis];
    return *this;
  }
  constexpr QELbox& operator-=(QELvector const& shift) { return *this += -shift; }

  void debug(FILE* file) const;

 private:
  QELinterval range_[3];
};

constexpr QELbox operator|(QELbox a, QELbox const& b) { return a |= b; }
constexpr QELbox operator|(QELbox a, QELposition const& p) { return a |= p; }
constexpr QELbox operator&(QELbox a, QELbox const& b) { return a &= b; }
constexpr QELbox operator+(QELbox a, QELvector const& shift) { return a += shift; }
constexpr QELbox operator-(QELbox a, QELvector const& shift) { return a -= shift; }

// Grown on all six sides.
[[nodiscard]] constexpr QELbox enlarge_box(QELbox const& box, double amount) {
  // A negative amount shrinks the box. A range from 0 to 10 with -6 would run from 6 to 4, which
  // is empty, and the constructor then empties the whole box.
  return {enlarge_interval(box.x_range(), amount), enlarge_interval(box.y_range(), amount),
          enlarge_interval(box.z_range(), amount)};
}

}  // namespace qel
