/*
 * Counts requests that run within each other, and sets up the state they share only for the
 * outermost.
 */
#include "blnd/blend_api/src/request_under_way.hpp"

#include "blnd/blend_util_init/request_start.hpp"
#include "kernel/model/collection.hpp"

namespace qel {

request_under_way::request_under_way() {
  if (depth_++ > 0) return;
  corners_change.reset();
  first_serial_of_request = scoped_entity<LOP_PROTECTED_LIST>(new LOP_PROTECTED_LIST)->serial_number();
}

}  // namespace qel
