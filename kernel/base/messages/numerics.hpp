// Messages of the numerical frameworks.
#pragma once

#include "kernel/base/errors.hpp"

inline constexpr kernel_message_module qelorvo_numerics_errmod(5);
