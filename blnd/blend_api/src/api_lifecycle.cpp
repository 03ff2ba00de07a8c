/*
 * Wraps the start and end of the blending component in reduced API frames, turning their true or
 * false into an outcome of 0 or API_FAILED.
 */
#include "blnd/blend_api/api_lifecycle.hpp"

#include "blnd/blend_api/component_lifecycle.hpp"
#include "kernel/base/messages/api.hpp"
#include "kernel/model/api_frame.hpp"

namespace qel {

outcome api_initialize_blending() {
  return api_reduced_frame("api_initialize_blending", [] { return outcome(initialize_blending() ? 0 : API_FAILED); });
}

outcome api_terminate_blending() {
  return api_reduced_frame("api_terminate_blending", [] { return outcome(terminate_blending() ? 0 : API_FAILED); });
}

}  // namespace qel
