// Messages of B-splines.
#pragma once

#include "kernel/base/errors.hpp"

inline constexpr kernel_message_module qelorvo_spline_errmod(4);
