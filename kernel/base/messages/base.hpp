// Messages of the base library.
#pragma once

#include "kernel/base/errors.hpp"

namespace qel {

// Numbers the failures of the base library in the block from 1000 to 1999, so even row 0 is a real
// code, 1000. A new row needs a number that is unused here and below 1000, or its code would fall
// in the next module's block.
inline constexpr kernel_message_module qelbase_errorbase_errmod(1);

QEL_MESSAGE(qelbase_errorbase_errmod, 0, BASE_ZERO_VECTOR_ANGLE, "angle asked of a zero vector");
QEL_MESSAGE(qelbase_errorbase_errmod, 1, BASE_INTERRUPTED, "operation interrupted");
QEL_MESSAGE(qelbase_errorbase_errmod, 3, BASE_BAD_TRANSFORM, "transform has a zero axis or scale");
QEL_MESSAGE(qelbase_errorbase_errmod, 4, BASE_OPTION_TYPE, "value is of the wrong type for the option");
QEL_MESSAGE(qelbase_errorbase_errmod, 5, BASE_INTERNAL_ERROR, "internal inconsistency");
QEL_MESSAGE(qelbase_errorbase_errmod, 6, BASE_NO_MEMORY, "out of memory");
QEL_MESSAGE(qelbase_errorbase_errmod, 7, BASE_ITERATION_LIMIT, "an iteration did not end within its limit");

}  // namespace qel
