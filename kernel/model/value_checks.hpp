// Tests of the numbers that an operation leaves in the model. A model that holds NaN or infinity cannot be saved.
//
// Each fails with API_OUT_OF_RANGE. The word names the argument in the error.
#pragma once

#include "kernel/base/vector.hpp"
#include "kernel/model/api_frame.hpp"

namespace qel {

void check_finite(double value, char const* word);
void check_finite(QELposition const& position, char const* word);
// For a curve, a radius law and the like: `save` writes it as it would be saved.
void check_savable(api_step save, char const* word);

}  // namespace qel
