#include "kernel/geometry/moving_together.hpp"

#include <unordered_map>

namespace qel {

namespace {

// The original is held, so that nobody changes it and no other takes its place.
struct moved_definition {
  use_handle<subtype_object> original, moved;
  QELtransf motion;
};

int running = 0;
std::unordered_map<subtype_object const*, moved_definition> definitions;

}  // namespace

moving_together::moving_together() { ++running; }

moving_together::~moving_together() {
  if (--running == 0) definitions.clear();
}

subtype_object* moving_together::find(subtype_object const* original, QELtransf const& motion) {
  auto const known = definitions.find(original);
  return known != definitions.end() && known->second.motion == motion ? known->second.moved.get() : nullptr;
}

void moving_together::add(subtype_object* original, QELtransf const& motion, subtype_object* moved) {
  if (running > 0) definitions.insert_or_assign(original, moved_definition{original, moved, motion});
}

}  // namespace qel
