// Messages of topological operations and constructors.
#pragma once

#include "kernel/base/errors.hpp"

inline constexpr kernel_message_module qelorvo_topology_errmod(10);
