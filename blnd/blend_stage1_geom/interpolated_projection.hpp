// Projecting a curve onto a surface where the result has no closed form.
#pragma once

#include "kernel/base/interval.hpp"

class curve;

// The common part of two stretches of the curve, which may be periodic.
QELinterval interval_overlap(QELinterval a, QELinterval b, curve const& cur);
