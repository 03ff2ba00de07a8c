// The blend statements as calls of the exported operations.
#pragma once

#include "blnd/blend_util_init/blend_enums.hpp"
#include "kernel/base/errors.hpp"
#include "kernel/model/entity_list.hpp"
#include "tests/support/scenario.hpp"

namespace qel {

namespace scenarios {

// Keeps the library started for as long as it lives.
class started_library {
 public:
  started_library();
  started_library(started_library const&) = delete;
  started_library& operator=(started_library const&) = delete;
  ~started_library();
};

bl_convexity convexity_named(std::string const& name);

// `operands` are the edges, the vertex, the body and the given entities, or for a fix everything that was set.
// Re-blending takes the body.
outcome call_blend_operation(statement const& step, ENTITY_LIST& operands, OrvoOptions* options, BODY* body = nullptr);

}  // namespace scenarios

}  // namespace qel
