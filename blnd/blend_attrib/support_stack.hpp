// Containers of the supports that blends rest on.
#pragma once

#include <list>
#include <memory>

#include "kernel/base/interval.hpp"

namespace qel {

class support_entity;

// One node of the stack that a face-face blend keeps: the supports made for one of its sheet faces.
class support_entity_stack {
 public:
  explicit support_entity_stack(std::unique_ptr<support_entity> supports);
  ~support_entity_stack();

  // The head of the chain, which is the left support; the right one follows it.
  support_entity* supports() const { return supports_.get(); }
  // The node pushed before this one.
  support_entity_stack* next() const { return next_.get(); }

  // The one support of the chain that is too narrow for the blend, and where.
  bool narrow_support() const { return narrow_ != nullptr; }
  support_entity* narrow() const { return narrow_; }
  QELinterval const& narrow_range() const { return narrow_range_; }
  void set_narrow_support(support_entity* support, QELinterval const& range);

 private:
  friend class ATTRIB_FFBLEND;

  std::unique_ptr<support_entity> supports_;
  std::unique_ptr<support_entity_stack> next_;
  support_entity* narrow_ = nullptr;
  QELinterval narrow_range_;
};

// Supports gathered from several chains, which still own them. It may grow at either end while it is walked.
using support_entity_dlist = std::list<support_entity*>;

}  // namespace qel
