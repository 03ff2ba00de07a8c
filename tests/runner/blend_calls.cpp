#include "tests/runner/blend_calls.hpp"

namespace scenarios {

started_library::started_library() {}
started_library::~started_library() {}

outcome call_blend_operation(statement const& step, ENTITY_LIST& operands, OrvoOptions* options) {
  return trap_errors([] { not_built_yet("blend statements"); });
}

}  // namespace scenarios
