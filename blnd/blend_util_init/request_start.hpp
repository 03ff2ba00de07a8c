// Tells what the request under way has made of the body from what was there before.
#pragma once

#include <cstdint>

namespace qel {

class ENTITY;

// Every entity that was there when the outermost request began has a lower serial number.
inline std::uint64_t first_serial_of_request = 0;

// Whether another blend of this request has made the face or edge. On a copy of the body there is no telling.
bool is_of_this_request(ENTITY const* made);

}  // namespace qel
