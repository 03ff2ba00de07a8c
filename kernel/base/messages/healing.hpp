// Messages of healing and tolerant topology.
#pragma once

#include "kernel/base/errors.hpp"

namespace qel {

// Numbers the failures to mend an edge, a vertex or a face as 13000, 13001 and 13002, one code for
// each kind of topology.
inline constexpr kernel_message_module qelorvo_healing_errmod(13);

QEL_MESSAGE(qelorvo_healing_errmod, 0, HEAL_EDGE_NOT_MENDED, "edge cannot be made to fit its faces");
QEL_MESSAGE(qelorvo_healing_errmod, 1, HEAL_VERTEX_NOT_MENDED, "vertex cannot be made to fit what meets there");
QEL_MESSAGE(qelorvo_healing_errmod, 2, HEAL_FACE_NOT_MENDED, "face is not valid with its new geometry");

}  // namespace qel
