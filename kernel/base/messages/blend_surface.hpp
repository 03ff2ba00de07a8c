// Messages of blend surfaces.
#pragma once

#include "kernel/base/errors.hpp"

namespace qel {

inline constexpr kernel_message_module qelorvo_vrbln_errmod(9);

QEL_MESSAGE(qelorvo_vrbln_errmod, 2, VRBLN_MARCH_FAILED, "variable-radius blend could not be marched");
QEL_MESSAGE(qelorvo_vrbln_errmod, 3, VRBLN_NO_GEOMETRY, "no variable-radius blend geometry could be made");
QEL_MESSAGE(qelorvo_vrbln_errmod, 7, VRBLN_BAD_SLICE, "bad variable-radius slice");
QEL_MESSAGE(qelorvo_vrbln_errmod, 11, BLEND_SURFACE_UNDEFINED, "blend surface is missing or has no range");
QEL_MESSAGE(qelorvo_vrbln_errmod, 12, BLEND_SURFACE_BAD_RADIUS, "blend surface has no radius");
QEL_MESSAGE(qelorvo_vrbln_errmod, 13, VERTEX_PATCH_BAD_SIDE, "vertex blend surface has no such side");
QEL_MESSAGE(qelorvo_vrbln_errmod, 14, VERTEX_PATCH_NOT_MADE, "vertex blend surface cannot be made from its sides");

}  // namespace qel
