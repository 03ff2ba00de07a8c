// Starting and stopping the library. Calls are counted: the first start and the last stop do the work.
#pragma once

#include "kernel/base/errors.hpp"

namespace qel {

// Needed before any blend is fixed. Fails with API_FAILED when a kernel component does not start.
outcome api_initialize_blending();

// Fails with API_FAILED when the library is not started.
outcome api_terminate_blending();

}  // namespace qel
