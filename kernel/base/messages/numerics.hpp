// Messages of the numerical frameworks.
#pragma once

#include "kernel/base/errors.hpp"

namespace qel {

// Numbers the failures of evaluators and root searches in the block from 5000 to 5999. Rows 0 to 3
// are in use, so a bad search interval is code 5003.
inline constexpr kernel_message_module qelorvo_numerics_errmod(5);

QEL_MESSAGE(qelorvo_numerics_errmod, 0, NUMERICS_NO_GEOMETRY, "evaluator has no curve or surface");
QEL_MESSAGE(qelorvo_numerics_errmod, 1, NUMERICS_NO_PARAMETER, "evaluator was read before its parameters were set");
QEL_MESSAGE(qelorvo_numerics_errmod, 2, NUMERICS_BAD_SIZE, "unsupported number of unknowns or derivatives");
QEL_MESSAGE(qelorvo_numerics_errmod, 3, NUMERICS_BAD_INTERVAL, "root search needs a finite interval");

}  // namespace qel
