// Messages of operations on lists of edges.
#pragma once

#include "kernel/base/errors.hpp"

namespace qel {

// Numbers the failures of operations on edge lists in the block from 11000 to 11999. The rows are
// sparse: 8, 11, 13 and 38 become 11008, 11011, 11013 and 11038.
inline constexpr kernel_message_module qelorvo_geomhusk_errmod(11);

QEL_MESSAGE(qelorvo_geomhusk_errmod, 8, GEOMHUSK_WRONG_ENTITY, "entity is of the wrong kind for this operation");
QEL_MESSAGE(qelorvo_geomhusk_errmod, 11, GEOMHUSK_NO_EDGES, "no edge was given");
QEL_MESSAGE(qelorvo_geomhusk_errmod, 13, GEOMHUSK_NOT_ON_SOLID, "edge does not belong to a solid body");
QEL_MESSAGE(qelorvo_geomhusk_errmod, 38, GEOMHUSK_NO_SWEEP, "sweeping is not available");

}  // namespace qel
