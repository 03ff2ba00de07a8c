// Messages of surfaces.
#pragma once

#include "kernel/base/errors.hpp"

inline constexpr kernel_message_module qelorvo_splsur_errmod(7);
