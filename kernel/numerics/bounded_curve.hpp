// A piece of curve as a value: its own copy of the geometry between two parameters.
#pragma once

#include <memory>
#include <span>

#include "kernel/base/interval.hpp"
#include "kernel/base/vector.hpp"

class curve;

class bounded_curve {
 public:
  bounded_curve(curve const* geometry, double start, double end);
  virtual ~bounded_curve();

  curve const& geometry() const { return *curve_; }
  double start_param() const { return range_.start_pt(); }
  double end_param() const { return range_.end_pt(); }
  QELinterval const& range() const { return range_; }
  QELposition eval_position(double t) const;

 private:
  std::unique_ptr<curve> curve_;
  QELinterval range_;
};

// The circular arc from one point to another, anticlockwise about the normal.
class bounded_arc : public bounded_curve {
 public:
  bounded_arc(QELposition const& centre, QELposition const& start, QELposition const& end,
              QELunit_vector const& normal);
};

// The plane that fits the curves best, through their centroid; null entries are skipped. The normal is the one that
// the curves wind anticlockwise about. False when they do not determine a plane.
bool get_plane_from_non_planar_curves(std::span<const std::unique_ptr<bounded_curve>> curves, QELposition& root,
                                      QELunit_vector& normal);
