/*
 * Offers the counted start and stop of the blending component as API calls and turns a false
 * result into API_FAILED, which includes a termination with no initialisation left to match.
 */
#include "tvx/tvx_husk_api/extended_lifecycle.hpp"

#include "kernel/base/messages/api.hpp"
#include "kernel/model/api_frame.hpp"
#include "tvx/tvx_husk_api/component_lifecycle.hpp"

namespace qel {

outcome api_initialize_vornic_blending() {
  return api_reduced_frame("api_initialize_vornic_blending",
                           [] { return outcome(initialize_vornic_blending() ? 0 : API_FAILED); });
}

outcome api_terminate_vornic_blending() {
  return api_reduced_frame("api_terminate_vornic_blending",
                           [] { return outcome(terminate_vornic_blending() ? 0 : API_FAILED); });
}

}  // namespace qel
