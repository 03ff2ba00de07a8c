// Stretches of curves that need no edge, and small constructions on lines and planes.
#pragma once

#include <memory>
#include <span>

#include "kernel/geometry/curve.hpp"

namespace qel {

// Keeps its own copy of the curve.
class bounded_curve {
 public:
  bounded_curve(curve const* shape, double start, double end);

  curve const& get_curve() const { return *shape_; }
  double start_param() const { return start_; }
  double end_param() const { return end_; }
  QELinterval range() const { return {start_, end_}; }
  QELposition eval_position(double t) const { return shape_->eval_position(t); }

  // The curve's image along the plane's normal, with the same parameters. Null if only a point is left.
  std::unique_ptr<bounded_curve> project_to_plane(QELposition const& root, QELunit_vector const& normal) const;

 private:
  std::shared_ptr<curve const> shape_;
  double start_;
  double end_;
};

// The arc about a centre from one point to another, anticlockwise about the normal.
class bounded_arc : public bounded_curve {
 public:
  bounded_arc(QELposition const& centre, QELposition const& start, QELposition const& end,
              QELunit_vector const& normal);
};

// The plane that fits the curves best; entries may be null. False if they lie on one line.
bool get_plane_from_non_planar_curves(std::span<bounded_curve const* const> curves, QELposition& root,
                                      QELunit_vector& normal);

// The points of two lines that are nearest to each other. For parallel lines, the feet of the point midway between the
// two roots.
void closest_points(QELposition const& first_root, QELunit_vector const& first_direction,
                    QELposition const& second_root, QELunit_vector const& second_direction, QELposition& on_first,
                    QELposition& on_second);

}  // namespace qel
