// The operations of the extended interface, as the scenario language gives them: by the way that a chain runs.
#pragma once

#include "kernel/base/errors.hpp"
#include "kernel/model/entity_list.hpp"
#include "tests/support/scenario.hpp"
#include "tests/support/shapes.hpp"

namespace qel {

namespace scenarios {

// Keeps the extended interface started. The chamfers that outlast it are taken back as well.
class extended_library {
 public:
  extended_library();
  extended_library(extended_library const&) = delete;
  extended_library& operator=(extended_library const&) = delete;
  ~extended_library();
};

inline bool is_extended(verb action) { return action >= verb::set_tvk && action <= verb::holdline_round_between; }

outcome call_extended_operation(statement const& step, ENTITY_LIST const& operands, BODY* body, OrvoOptions* options);

// Splits the faces of the last body but one where it meets the last one, which goes.
outcome imprint_shapes(statement const& step, shape_stack& shapes);

}  // namespace scenarios

}  // namespace qel
