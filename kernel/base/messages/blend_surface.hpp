// Messages of blend surfaces.
#pragma once

#include "kernel/base/errors.hpp"

namespace qel {

// Numbers the failures of variable-radius blends, blend surfaces and vertex blends in one block,
// 9000 to 9999. The constants are fixed at compile time, while their texts are registered at
// static initialisation for look-up by code.
inline constexpr kernel_message_module qelorvo_vrbln_errmod(9);

QEL_MESSAGE(qelorvo_vrbln_errmod, 0, VRBLN_NO_SURFACE, "no variable-radius blend surface");
QEL_MESSAGE(qelorvo_vrbln_errmod, 1, VRBLN_NOT_CALIBRATED, "variable radius could not be calibrated");
QEL_MESSAGE(qelorvo_vrbln_errmod, 2, VRBLN_MARCH_FAILED, "variable-radius blend could not be marched");
QEL_MESSAGE(qelorvo_vrbln_errmod, 3, VRBLN_NO_GEOMETRY, "no variable-radius blend geometry could be made");
QEL_MESSAGE(qelorvo_vrbln_errmod, 4, VRBLN_NO_DEFINING_CURVE, "variable-radius blend has no defining curve");
QEL_MESSAGE(qelorvo_vrbln_errmod, 5, VRBLN_NO_RANGE, "variable-radius blend has no parameter range");
QEL_MESSAGE(qelorvo_vrbln_errmod, 6, VRBLN_NOTHING_TO_WALK, "variable-radius blend has not been marched");
QEL_MESSAGE(qelorvo_vrbln_errmod, 7, VRBLN_BAD_SLICE, "bad variable-radius slice");
QEL_MESSAGE(qelorvo_vrbln_errmod, 8, VRBLN_SEQUENCE_END_NOT_EDGE,
            "end of a variable-radius blend sequence is not an edge");
// Row 9 is not used, so this code is 9010 although it follows 9008.
QEL_MESSAGE(qelorvo_vrbln_errmod, 10, VRBLN_BAD_RADIUS, "variable radius is zero or negative");
// The prefix changes from here on but the module does not: owns() of module 9 is true for the
// VRBLN, BLEND_SURFACE and VERTEX_PATCH codes alike, so it cannot tell them apart.
QEL_MESSAGE(qelorvo_vrbln_errmod, 11, BLEND_SURFACE_UNDEFINED, "blend surface is missing or has no range");
QEL_MESSAGE(qelorvo_vrbln_errmod, 12, BLEND_SURFACE_BAD_RADIUS, "blend surface has no radius");
QEL_MESSAGE(qelorvo_vrbln_errmod, 13, VERTEX_PATCH_BAD_SIDE, "vertex blend surface has no such side");
QEL_MESSAGE(qelorvo_vrbln_errmod, 14, VERTEX_PATCH_NOT_MADE, "vertex blend surface cannot be made from its sides");
QEL_MESSAGE(qelorvo_vrbln_errmod, 15, VRBLN_HOLDLINE_OFF_FACES, "holdline lies on neither face of its blend");

}  // namespace qel
