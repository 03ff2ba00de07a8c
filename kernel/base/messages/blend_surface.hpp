// Messages of blend surfaces.
#pragma once

#include "kernel/base/errors.hpp"

inline constexpr kernel_message_module qelorvo_vrbln_errmod(9);

KERNEL_MESSAGE(qelorvo_vrbln_errmod, 2, VRBLN_MARCH_FAILED, "variable-radius blend could not be marched");
KERNEL_MESSAGE(qelorvo_vrbln_errmod, 3, VRBLN_NO_GEOMETRY, "no variable-radius blend geometry could be made");
KERNEL_MESSAGE(qelorvo_vrbln_errmod, 7, VRBLN_BAD_SLICE, "bad variable-radius slice");
