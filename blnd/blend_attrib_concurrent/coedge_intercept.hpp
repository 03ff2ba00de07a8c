// Where the ball leaves a face while it rests on a curve: its spring on the face comes to a boundary coedge.
#pragma once

#include <optional>

#include "kernel/base/param.hpp"

namespace qel {

class BOUNDED_SURFACE;
class COEDGE;
class curve;

struct coedge_intercept {
  double coedge_param = 0.0;
  QELpar_pos uv;             // on the face
  double other_param = 0.0;  // on the curve
  bool on_coedge = false;    // rather than beyond an end of it
};

// Looks from a parameter of the coedge. The height is the signed offset of the centre from the face, and the radius its
// distance from the curve.
std::optional<coedge_intercept> iterate_to_coed_intercept(COEDGE const* coedge, double from,
                                                          BOUNDED_SURFACE const* face, curve const& other,
                                                          double height, double radius);

}  // namespace qel
