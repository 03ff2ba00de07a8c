// Messages of entities, roll-back, save and restore.
#pragma once

#include "kernel/base/errors.hpp"

inline constexpr kernel_message_module qelorvo_model_errmod(3);
