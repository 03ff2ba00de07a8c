#include "blnd/blend_util_init/request_start.hpp"

#include "kernel/model/queries.hpp"
#include "kernel/model/topology.hpp"

namespace qel {

bool is_of_this_request(FACE const* face) {
  BODY const* const body = get_owning_body(face);
  return body && body->serial_number() < first_serial_of_request && face->serial_number() > first_serial_of_request;
}

}  // namespace qel
