// Tells what the request under way has made of the body from what was there before.
#pragma once

#include <cstdint>

namespace qel {

// Every entity that was there when the outermost request began has a lower serial number.
inline std::uint64_t first_serial_of_request = 0;

}  // namespace qel
