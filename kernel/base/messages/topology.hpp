// Messages of topological operations and constructors.
#pragma once

#include "kernel/base/errors.hpp"

namespace qel {

// Numbers the failures of shape constructors and topological operations in the block from 10000 to
// 10999. Rows 0 to 7 are in use. Each constant and its registered text come from the same row, so
// a text can be reworded without touching the code, but moving a message to another row gives it a
// new number.
inline constexpr kernel_message_module qelorvo_topology_errmod(10);

QEL_MESSAGE(qelorvo_topology_errmod, 0, TOPO_BAD_SIZE, "shape has no size, or an impossible one");
QEL_MESSAGE(qelorvo_topology_errmod, 1, TOPO_BAD_PROFILE, "profile is degenerate, clockwise or across the axis");
QEL_MESSAGE(qelorvo_topology_errmod, 2, TOPO_FLAT_HULL, "points do not enclose a volume");
QEL_MESSAGE(qelorvo_topology_errmod, 3, TOPO_UNBOUNDED_FACE, "face is not bounded");
QEL_MESSAGE(qelorvo_topology_errmod, 4, TOPO_NO_SURFACE, "face has no surface");
QEL_MESSAGE(qelorvo_topology_errmod, 5, TOPO_BAD_EULER_INPUT, "topology does not allow this Euler operation");
QEL_MESSAGE(qelorvo_topology_errmod, 6, TOPO_UNBOUNDED_CURVE, "edge needs a bounded curve");
QEL_MESSAGE(qelorvo_topology_errmod, 7, TOPO_MISSING_APEX, "face reaches its apex without a loop there");

}  // namespace qel
