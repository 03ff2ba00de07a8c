// What is left of entities that an application may still point to.
//
// When an operation closes, what it has lost is freed. If the memory of an edge that a blend has used up went to the
// next entity at once, a caller who then tried that edge would name whatever lies there now. So a mere mark of the loss
// stays at the address until many more entities have gone; is_lost() answers true for it.
#pragma once

#include "kernel/model/entity.hpp"

namespace qel {

class lost_entities {
 public:
  // Whether callers are handed such entities, and may give them back.
  static bool are_remembered(ENTITY const& entity);
  // Ends the entity as `delete` does, but for its memory. Allocates nothing.
  static void bury(ENTITY* entity);
};

}  // namespace qel
