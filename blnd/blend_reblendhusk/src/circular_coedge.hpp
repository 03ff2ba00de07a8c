// Whether a coedge is an arc of a circle, as the cross edges of a round are.
#pragma once

#include "kernel/base/opt_ref.hpp"

namespace qel {

class COEDGE;
class ellipse;

// A spline is tried against the circle through three of its points, to `tol` times the radius. The circle found runs
// with the coedge. Nothing is written on failure.
bool circular(COEDGE const* coedge, double tol, opt_ref<double> radius = NULL_REF, opt_ref<ellipse> circle = NULL_REF);

}  // namespace qel
