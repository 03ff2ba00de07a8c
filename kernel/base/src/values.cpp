/*
 * Holds the modeller's changeable resolutions, measures angles, moves periodic values into a range
 * and prints the small value types. Both angle functions pass a sine and a cosine with the same
 * factor to one arctangent, so their vectors need not have unit length.
 */
#include "kernel/base/values.hpp"

#include <cmath>

#include "kernel/base/debug.hpp"
#include "kernel/base/messages/base.hpp"

namespace qel {

double QELresabs = 1e-6;
double QELresnor = 1e-10;
double QELresfit = 1e-3;
double QELresmch = 1e-11;

tolerance_scope::~tolerance_scope() { tolerance_ = saved_; }

double orvo_atan2(double y, double x) {
  // Zero y is settled by hand because `std::atan2` gives -pi for a y of -0.0 and a negative x;
  // here that is +pi.
  if (y != 0.0) return std::atan2(y, x);
  if (x == 0.0) sys_error(BASE_ZERO_VECTOR_ANGLE);
  return x > 0.0 ? 0.0 : QEL_PI;
}

QELunit_vector any_perpendicular(QELvector const& v) {
  int least = 0;
  for (int axis = 1; axis < 3; ++axis) {
    // The axis least aligned with v leaves the longest perpendicular part. A tie keeps the lower
    // axis, so (0, 0, 5) gives x.
    if (std::fabs(v[axis]) < std::fabs(v[least])) least = axis;
  }
  QELvector seed;
  seed[least] = 1.0;
  return normalise(perpendicular_part(seed, normalise(v)));
}

double angle_between(QELvector const& a, QELvector const& b) { return orvo_atan2(cross(a, b).len(), dot(a, b)); }

double angle_between(QELvector const& a, QELvector const& b, QELvector const& normal) {
  QELunit_vector const axis = normalise(normal);
  // Parts along the normal drop out of both arguments. From x to -y about z they are -1 and 0, so
  // -pi/2 becomes 3 pi/2.
  double const angle = orvo_atan2(triple_product(a, b, axis), dot(perpendicular_part(a, axis), b));
  // Rounding must not turn no angle into a whole turn.
  return angle < -QELresmch ? angle + QEL_TWO_PI : std::max(angle, 0.0);
}

double reduce_to_range(QELinterval const& range, double period, double value) {
  if (period <= 0.0 || range.empty() || range >> value) return value;
  double const low = range.start_pt();
  double const high = range.end_pt();
  // Moves by the fewest whole periods that reach the nearer end: for 2 to 5 with period 4, 11
  // moves by 2 periods to 3. The slack keeps a value barely outside an end from jumping a period.
  double const moved = value < low ? value + period * std::ceil((low - QELresnor - value) / period)
                                   : value - period * std::ceil((value - high - QELresnor) / period);
  return range >> moved ? moved : nearest_periodic(value, period, range.mid_pt());
}

void QELvector::debug(FILE* file) const { orvo_fprintf(file, "%.10g, %.10g, %.10g", x(), y(), z()); }

void QELposition::debug(FILE* file) const { c_.debug(file); }

void QELpar_vec::debug(FILE* file) const { orvo_fprintf(file, "%.10g, %.10g", du, dv); }

void QELpar_pos::debug(FILE* file) const { orvo_fprintf(file, "%.10g, %.10g", u, v); }

void QELinterval::debug(FILE* file) const {
  if (empty()) {
    orvo_fprintf(file, "empty");
    return;
  }
  orvo_fprintf(file, "%.10g : %.10g", bounded_below() ? low_ : -HUGE_VAL, bounded_above() ? high_ : HUGE_VAL);
}

void QELpar_box::debug(FILE* file) const {
  u_range().debug(file);
  orvo_fprintf(file, ", ");
  v_range().debug(file);
}

void QELbox::debug(FILE* file) const {
  for (int axis = 0; axis < 3; ++axis) {
    if (axis > 0) orvo_fprintf(file, ", ");
    range_[axis].debug(file);
  }
}

}  // namespace qel
