/*
 * Holds a stack of support entities, each level owning its supports and the level below, with a
 * narrower support and its range noted beside them.
 */
#include "blnd/blend_attrib/support_stack.hpp"

#include "blnd/blend_util_geom/support_entity.hpp"

namespace qel {

support_entity_stack::support_entity_stack(std::unique_ptr<support_entity> supports) : supports_(std::move(supports)) {}

// From the top down, and without recursion.
support_entity_stack::~support_entity_stack() {
  // Each step takes over the level after next before the next one dies, so a deep stack does not
  // nest destructor calls.
  supports_.reset();
  while (next_) next_ = std::move(next_->next_);
}

void support_entity_stack::set_narrow_support(support_entity* support, QELinterval const& range) {
  narrow_ = support;
  narrow_range_ = range;
}

}  // namespace qel
