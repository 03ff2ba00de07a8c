/*
 * Compares serial numbers to tell whether an entity is newer than the start of the request while
 * its body is older. Without an owning body the answer is false.
 */
#include "blnd/blend_util_init/request_start.hpp"

#include "kernel/model/queries.hpp"
#include "kernel/model/topology.hpp"

namespace qel {

bool is_of_this_request(ENTITY const* made) {
  BODY const* const body = get_owning_body(made);
  return body && body->serial_number() < first_serial_of_request && made->serial_number() > first_serial_of_request;
}

}  // namespace qel
