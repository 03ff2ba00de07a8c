// A curve or surface together with the parameter range of interest, for evaluators (CVEC, SVEC) to work on.
//
// Each keeps its own copy of the geometry, and must outlive any use of an evaluator on it. The bounds only say what is
// inside: evaluation is never clamped or wrapped, and the bounds may be infinite.
#pragma once

#include <memory>

#include "kernel/base/param.hpp"
#include "kernel/base/turned_box.hpp"

namespace qel {

class curve;
class surface;
class CVEC;
class SVEC;

class BOUNDED_CURVE {
 public:
  BOUNDED_CURVE(curve const* geometry, QELinterval const& range);
  BOUNDED_CURVE(BOUNDED_CURVE const& other);
  BOUNDED_CURVE& operator=(BOUNDED_CURVE const&) = delete;
  ~BOUNDED_CURVE();

  curve const& cu() const { return *curve_; }
  QELinterval const& range() const { return range_; }
  void set_range(QELinterval const& range) { range_ = range; }
  // Whether a parameter can be outside at all: not when the range is unbounded or a whole period.
  bool clamps() const;

 private:
  std::unique_ptr<curve> curve_;
  QELinterval range_;
};

enum boundary_relation { bounds_inside = 0, bounds_outside = 1, bounds_on_boundary = 2 };

class BOUNDED_SURFACE {
 public:
  BOUNDED_SURFACE(surface const* geometry, QELpar_box const& box);
  BOUNDED_SURFACE(BOUNDED_SURFACE const& other);
  BOUNDED_SURFACE& operator=(BOUNDED_SURFACE const&) = delete;
  ~BOUNDED_SURFACE();

  surface const& sf() const { return *surface_; }
  QELpar_box const& box() const { return box_; }
  QELinterval const& u_range() const { return box_.u_range(); }
  QELinterval const& v_range() const { return box_.v_range(); }
  void set_box(QELpar_box const& box) { box_ = box; }

  // The tolerance is a length. Periodic parameters count from whichever turn is nearest, and a range of a whole period
  // has no boundary.
  boundary_relation on_boundary(SVEC const& point, double tol) const;
  bool out_of_bounds(SVEC const& point, double tol) const { return on_boundary(point, tol) == bounds_outside; }

 private:
  std::unique_ptr<surface> surface_;
  QELpar_box box_;
};

std::unique_ptr<BOUNDED_SURFACE> BSF_make_bounded_surface(surface const* geometry, QELpar_box const& box);
// The part within the box.
std::unique_ptr<BOUNDED_SURFACE> BSF_make_bounded_surface(surface const* geometry, turned_box const& box);

}  // namespace qel
