// The section of a slice from the left contact (u = 0) to the right (u = 1), as it moves with v.
#pragma once

#include <vector>

#include "kernel/base/vector.hpp"

namespace qel {

struct section_point {
  QELposition P;
  QELvector Su, Sv, Suu, Suv, Svv;
};

// A section as one rational Bezier curve from left to right, with its derivatives by v. Empty when there is none.
struct ratBez_section {
  int size() const { return static_cast<int>(points.size()); }
  void add(QELposition const& point, double weight, QELvector const& point_rate, double weight_rate);

  std::vector<QELposition> points;
  std::vector<double> weights;
  std::vector<QELvector> point_rates;
  std::vector<double> weight_rates;
};

// Its derivatives in v are good up to the level of the slice.
class section_curve {
 public:
  virtual ~section_curve() = default;

  virtual section_point at(double u) const = 0;
  // How far its tangent turns.
  virtual double angle() const = 0;
  virtual bool circular() const { return false; }
  // Where the section, or its continuation, is nearest to a point, near a first guess.
  virtual double u_towards(QELposition const& target, double near) const;
  // Its parameter need not be u. Empty if it takes more than one piece.
  virtual ratBez_section bezier() const = 0;
  virtual std::vector<ratBez_section> beziers() const { return {bezier()}; }
};

}  // namespace qel
