// The seeded marcher: traces the branches through given points of the intersection of two surfaces, each offset along
// its normal. The offset surfaces are never built.
//
// Put the two evaluators of `fval()` near a wanted point, settle it with `nearpoint` or `turning_point`, add it as a
// help point, explore, and collect with `make_curves`. The surfaces are never exchanged, and every curve runs along
// N1 x N2: it starts at an entry point and ends at an exit point. It also ends, with a terminator, wherever the
// surfaces are tangent, whether or not that was announced; at the bounds of a spline; and a little outside the box.
#pragma once

#include <deque>
#include <memory>
#include <vector>

#include "kernel/base/turned_box.hpp"
#include "kernel/intersect/surface_surface.hpp"
#include "kernel/numerics/svec.hpp"

namespace qel {

class SSI;

// A place on each surface. Everything else is worked out from the two evaluators when asked for, so they may be moved
// directly.
class SSI_FVAL {
 public:
  explicit SSI_FVAL(SSI& owner);

  SSI& ssi() const { return *owner_; }
  // The evaluators of the surfaces as given, not of the offset ones; 0 is the first.
  SVEC& svec(int side) { return svecs_[side]; }
  SVEC const& svec(int side) const { return svecs_[side]; }
  void overwrite_svecs(QELpar_pos const& uv1, QELpar_pos const& uv2);

  // Whether both evaluators have parameters and a normal. What follows needs that.
  bool evaluated() const;
  // The point midway between the two offset points.
  QELposition P() const;
  // N1 x N2, normalised.
  QELunit_vector T() const;
  // The squared gradient of the gap between the surfaces, |N1 x N2|^2: zero where they are tangent.
  double gradient_measure() const;

  // Moves to where the curve crosses the plane through a point. Stays put on failure.
  bool relax(QELposition const& point, QELunit_vector const& plane_normal);

 private:
  SSI* owner_;
  SVEC svecs_[2];
};

struct HELP_POINT {
  SSI_FVAL fval;
  help_point_type type;
};

enum explore_direction { explore_both_ways = 0, explore_forwards = 2, explore_backwards = 3 };

class SSI {
 public:
  // The bounded surfaces stay the caller's, and their bounds are read as marching starts. They must outlive any call on
  // this object, but not the object nor its results. A tolerance that is not positive stands for the default.
  SSI(BOUNDED_SURFACE const* first, BOUNDED_SURFACE const* second, turned_box const& box, double fit_tolerance = -1.0,
      double tolerance = -1.0, double first_offset = 0.0, double second_offset = 0.0);
  SSI(SSI const&) = delete;
  SSI& operator=(SSI const&) = delete;
  ~SSI();

  BOUNDED_SURFACE const* bsf(int side) const { return surfaces_[side]; }
  double offset(int side) const { return offsets_[side]; }
  turned_box const& box() const { return box_; }
  double fit_tolerance() const { return fit_tolerance_; }
  double tolerance() const { return tolerance_; }
  // A working value.
  SSI_FVAL& fval() { return working_; }

  // These move the value and return it; on failure they leave it and return null. `nearpoint` goes to the nearest point
  // of the curve, and `turning_point` to where the normals are parallel, whether or not the surfaces meet there.
  SSI_FVAL* nearpoint(SSI_FVAL& value) const;
  SSI_FVAL* turning_point(SSI_FVAL& value) const;

  // These copy the value; the point stays this object's. Null if the value is not evaluated. One place may be added
  // more than once.
  HELP_POINT* add_help_point(SSI_FVAL const& value) { return add(value, help_plain); }
  HELP_POINT* add_entry_point(SSI_FVAL const& value) { return add(value, help_entry); }
  HELP_POINT* add_exit_point(SSI_FVAL const& value) { return add(value, help_exit); }
  HELP_POINT* add_terminator(SSI_FVAL const& value) { return add(value, help_terminator); }

  // Traces one branch. Nothing is traced from a terminator, or from a point on a branch that is already held.
  void explore_help_point(HELP_POINT const* start, explore_direction direction);
  // Hands over one record for each branch, in the order of exploring, and forgets them. A loop is one periodic curve.
  // The pcurves, on the surfaces as given, are always there.
  surf_surf_list make_curves();
  // Explores every help point both ways, and makes the curves.
  surf_surf_list intersect();

 private:
  struct traced_branches;

  HELP_POINT* add(SSI_FVAL const& value, help_point_type type);

  BOUNDED_SURFACE const* surfaces_[2];
  double offsets_[2];
  turned_box box_;
  double fit_tolerance_;
  double tolerance_;
  SSI_FVAL working_;
  std::deque<HELP_POINT> help_points_;
  std::unique_ptr<traced_branches> traced_;
};

}  // namespace qel
