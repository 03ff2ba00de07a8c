// Messages of curves.
#pragma once

#include "kernel/base/errors.hpp"

inline constexpr kernel_message_module qelorvo_curve_errmod(6);

KERNEL_MESSAGE(qelorvo_curve_errmod, 4, CURVE_FIT_FAILED, "curve cannot be fitted to the tolerance");
