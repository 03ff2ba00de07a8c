// Messages of healing and tolerant topology.
#pragma once

#include "kernel/base/errors.hpp"

namespace qel {

inline constexpr kernel_message_module qelorvo_healing_errmod(13);

}  // namespace qel
