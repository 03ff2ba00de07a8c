// Messages of curves.
#pragma once

#include "kernel/base/errors.hpp"

namespace qel {

// Numbers the failures of curves in the block from 6000 to 6999. Rows 4 and 10 to 12 are in use,
// which gives the codes 6004 and 6010 to 6012.
inline constexpr kernel_message_module qelorvo_curve_errmod(6);

QEL_MESSAGE(qelorvo_curve_errmod, 4, CURVE_FIT_FAILED, "curve cannot be fitted to the tolerance");
QEL_MESSAGE(qelorvo_curve_errmod, 10, CURVE_BAD_DATA, "curve has a zero direction or a number that is not finite");
QEL_MESSAGE(qelorvo_curve_errmod, 11, CURVE_UNDEFINED, "curve is undefined");
QEL_MESSAGE(qelorvo_curve_errmod, 12, CURVE_BAD_RANGE, "curve needs a finite range that is not empty");

}  // namespace qel
