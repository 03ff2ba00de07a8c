// Patterns: copies of a seed that a body holds implicitly. This kernel makes none, so BODY::contains_pattern() is false
// and no entity has a holder; these are the interfaces that operations use to ask.
#pragma once

#include <span>

#include "kernel/base/errors.hpp"
#include "kernel/base/void_list.hpp"
#include "kernel/model/entity_list.hpp"

class BODY;

class pattern {
 public:
  virtual ~pattern() = default;
  virtual void add() = 0;
  virtual void remove() = 0;
};

// The entities that one pattern has been applied to.
class pattern_holder {
 public:
  virtual ~pattern_holder() = default;
  virtual void add() = 0;
  virtual void remove() = 0;
  virtual ENTITY_LIST const& get_list() const = 0;
  // -1 when the entities do not repeat with the pattern.
  virtual int compare_list(ENTITY_LIST const& entities) const = 0;
  virtual int compare_lists(std::span<ENTITY_LIST const> lists) const = 0;
};

// Applies the patterns to their seeds again. Fails unless there are none.
outcome process_pat_holder_attribs_on_body(BODY* body, VOID_LIST const& patterns, std::span<ENTITY_LIST const> seeds);
