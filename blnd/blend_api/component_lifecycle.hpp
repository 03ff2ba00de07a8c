// The counted start and stop of the component "blending".
#pragma once

#include "kernel/base/context.hpp"

namespace qel {

// The first call starts the kernel and makes the context. Once a kernel component has failed to start, always false.
bool initialize_blending();

// The last call undoes that. False when nothing was started.
bool terminate_blending();

// The components of the kernel that blending uses. False when one of them fails.
bool start_kernel_components();
bool stop_kernel_components();

extern qel_component_data const QELblend;

}  // namespace qel
