// Messages of topological operations and constructors.
#pragma once

#include "kernel/base/errors.hpp"

inline constexpr kernel_message_module qelorvo_topology_errmod(10);

KERNEL_MESSAGE(qelorvo_topology_errmod, 0, TOPO_BAD_SIZE, "shape has no size, or an impossible one");
KERNEL_MESSAGE(qelorvo_topology_errmod, 1, TOPO_BAD_PROFILE, "profile is degenerate, clockwise or across the axis");
KERNEL_MESSAGE(qelorvo_topology_errmod, 2, TOPO_FLAT_HULL, "points do not enclose a volume");
KERNEL_MESSAGE(qelorvo_topology_errmod, 3, TOPO_UNBOUNDED_FACE, "face is not bounded");
KERNEL_MESSAGE(qelorvo_topology_errmod, 4, TOPO_NO_SURFACE, "face has no surface");
KERNEL_MESSAGE(qelorvo_topology_errmod, 5, TOPO_BAD_EULER_INPUT, "topology does not allow this Euler operation");
KERNEL_MESSAGE(qelorvo_topology_errmod, 6, TOPO_UNBOUNDED_CURVE, "edge needs a bounded curve");
KERNEL_MESSAGE(qelorvo_topology_errmod, 7, TOPO_MISSING_APEX, "face reaches its apex without a loop there");
