// Messages of healing and tolerant topology.
#pragma once

#include "kernel/base/errors.hpp"

inline constexpr kernel_message_module qelorvo_healing_errmod(13);
