// Keeps shared definitions shared while all that use them are moved.
//
// A blend's curves and surfaces hold their supports, which may be blends that hold theirs. If each user moved its own
// copy, points that were evaluated for one would no longer serve the others, and a saved body would grow with each
// level.
#pragma once

#include "kernel/base/transf.hpp"
#include "kernel/geometry/subtype_object.hpp"

namespace qel {

// Lives for as long as one motion of many curves and surfaces takes.
class moving_together {
 public:
  moving_together();
  ~moving_together();
  moving_together(moving_together const&) = delete;
  moving_together& operator=(moving_together const&) = delete;

  // Moves a definition that is not null. Others go on as they were.
  template <class Definition>
  static void move(use_handle<Definition>& definition, QELtransf const& motion) {
    if (definition->use_count() <= 1) return definition->transform(motion);
    if (subtype_object* const known = find(definition.get(), motion)) {
      definition = static_cast<Definition*>(known);
      return;
    }
    use_handle<Definition> moved = definition->copy();
    moved->transform(motion);
    add(definition.get(), motion, moved.get());
    definition = std::move(moved);
  }

 private:
  // The copy that has been moved already, or null.
  static subtype_object* find(subtype_object const* original, QELtransf const& motion);
  static void add(subtype_object* original, QELtransf const& motion, subtype_object* moved);
};

}  // namespace qel
