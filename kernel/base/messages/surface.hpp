// Messages of surfaces.
#pragma once

#include "kernel/base/errors.hpp"

namespace qel {

// Numbers the failures of surfaces in the block from 7000 to 7999. Rows start at 20, so the codes
// in use are 7020 to 7024.
inline constexpr kernel_message_module qelorvo_splsur_errmod(7);
QEL_MESSAGE(qelorvo_splsur_errmod, 20, SURFACE_BAD_DATA, "surface has a zero direction or a number that is not finite");
QEL_MESSAGE(qelorvo_splsur_errmod, 21, SURFACE_UNDEFINED, "surface is undefined");
QEL_MESSAGE(qelorvo_splsur_errmod, 22, SURFACE_BAD_RANGE, "surface needs a finite range that is not empty");
QEL_MESSAGE(qelorvo_splsur_errmod, 23, SURFACE_NO_APEX, "a cylinder has no apex");
// Covers curves too, so owns() of this module is true for 7024 even when a curve was at fault.
QEL_MESSAGE(qelorvo_splsur_errmod, 24, GEOMETRY_WRONG_KIND, "curve or surface is of another kind than expected");

}  // namespace qel
