// Messages of the Boolean operations.
//
// Callers retry with a raised tolerance after rows 2, 4, 16, 22, 30, 32, 35, 37, 40, 44, 62, 63 and 64, so those are
// for near misses; after rows 4 and 30 they also try tolerant handling.
#pragma once

#include "kernel/base/errors.hpp"

inline constexpr kernel_message_module qelorvo_boolean_errmod(12);

KERNEL_MESSAGE(qelorvo_boolean_errmod, 15, BOOL_TOLERANCE_RAISED, "succeeded with a raised tolerance");
