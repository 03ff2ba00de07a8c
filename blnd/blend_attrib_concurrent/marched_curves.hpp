// The spine and the springs of a marched blend as curves, and the blend surface on them.
#pragma once

#include <memory>
#include <optional>

#include "kernel/splines/bs_curve.hpp"

namespace qel {

class blend_slice;
class concurrent_march;
class curve;
class surface;

// Finds the section at any v between two slices of a chain, and links each that it makes into the chain.
class QELConcurrentBlendCurveGeom {
 public:
  QELConcurrentBlendCurveGeom(blend_slice* start, blend_slice* end) : start_(start), end_(end) {}

  // Raises BL_INTERNAL_ERR when there is none.
  blend_slice& slice_at(double v) const;
  // Rows of the spine, the left spring and the right one: the points, their first derivatives and their second ones. A
  // side is -1 or +1 for one side of a discontinuity.
  void eval(double v, int side, double* rows) const;

 private:
  blend_slice* start_;
  blend_slice* end_;
};

// The curves through the slices: quintics with v as their parameter, on common knots.
struct marched_curves {
  bs3_curve_ptr spine;
  bs3_curve_ptr spring[2];
};

// Fits the curves to the march from one slice to another. Empty when they cannot be followed closely enough.
std::optional<marched_curves> fit_marched_curves(blend_slice* start, blend_slice* end);
// A coarser spine, through the slices as they are. It will do for a round, whose true spine follows from its supports.
// Null when there are not two.
bs3_curve_ptr spine_through_slices(blend_slice const* first);

// A blend surface with its normal out of the body, and the spine. Each support is given its spring, running with the
// blend, on the surface.
struct marched_surface {
  std::unique_ptr<surface> shape;
  std::unique_ptr<curve> spine;
};

// The surfaces through the curves, which they take over.
marched_surface make_marched_round(concurrent_march& march, marched_curves curves);
marched_surface make_marched_chamfer(concurrent_march& march, marched_curves curves);

}  // namespace qel
