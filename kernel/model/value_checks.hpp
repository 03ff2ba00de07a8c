// Tests of the values that an operation leaves in the model. One that holds NaN or infinity cannot be saved, and one
// that holds a number for which an enumeration has no name cannot be restored.
//
// Each fails with API_OUT_OF_RANGE. The word names the argument in the error.
#pragma once

#include "kernel/base/enum_table.hpp"
#include "kernel/base/vector.hpp"
#include "kernel/model/api_frame.hpp"

namespace qel {

void check_finite(double value, char const* word);
// Nor may it lie so far out that its distance from others is infinite.
void check_finite(QELposition const& position, char const* word);
// An enumeration that callers hand in declares its underlying type, or no other number could be told from its own.
void check_named(int value, enum_table const& names, char const* word);
// For a curve, a radius law and the like: `save` writes it as it would be saved.
void check_savable(api_step save, char const* word);

}  // namespace qel
