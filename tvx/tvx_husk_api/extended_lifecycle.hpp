// Starting and stopping the extended interface, which starts the library as well. Calls are counted.
#pragma once

#include "kernel/base/errors.hpp"

namespace qel {

// From then on the standard chamfers, too, are made between any two faces. That outlasts the stop.
outcome api_initialize_vornic_blending();

// Fails with API_FAILED when the extended interface is not started.
outcome api_terminate_vornic_blending();

}  // namespace qel
