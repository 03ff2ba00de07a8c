// Messages of surfaces.
#pragma once

#include "kernel/base/errors.hpp"

inline constexpr kernel_message_module qelorvo_splsur_errmod(7);
KERNEL_MESSAGE(qelorvo_splsur_errmod, 20, SURFACE_BAD_DATA,
               "surface has a zero direction or a number that is not finite");
KERNEL_MESSAGE(qelorvo_splsur_errmod, 21, SURFACE_UNDEFINED, "surface is undefined");
KERNEL_MESSAGE(qelorvo_splsur_errmod, 22, SURFACE_BAD_RANGE, "surface needs a finite range that is not empty");
KERNEL_MESSAGE(qelorvo_splsur_errmod, 23, SURFACE_NO_APEX, "a cylinder has no apex");
