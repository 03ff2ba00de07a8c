// The path of a ball, handed on from the blend that found it to those that continue it.
#pragma once

#include <memory>

#include "kernel/geometry/curve.hpp"
#include "kernel/splines/bs_curve.hpp"

namespace qel {

struct shared_spine {
  std::unique_ptr<curve> path;
  // On the surfaces of the first and the second support; null where there is none.
  bs2_curve_ptr springs[2];
};

}  // namespace qel
