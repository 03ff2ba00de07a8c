// The faces, or the intermediate sheets, that a capping search has made active, in order, with a cursor on one of them.
#pragma once

#include <algorithm>
#include <vector>

namespace qel {

class ENTITY;

class cap_active_state_list {
 public:
  explicit cap_active_state_list(ENTITY* first = nullptr, bool forward = true) : forward_(forward) {
    if (first) entries_.push_back(first);
  }

  // Appends, even a null. The first entry of all always becomes current.
  void push_state(ENTITY* entity, bool make_current) {
    if (make_current) current_ = entries_.size();
    entries_.push_back(entity);
  }
  // Moves the cursor one place in the list's direction; false at the end.
  bool shift_state() {
    if (forward_ ? current_ + 1 >= entries_.size() : current_ == 0) return false;
    current_ = forward_ ? current_ + 1 : current_ - 1;
    return true;
  }
  // Goes back to the first entry.
  void reset(bool forward) {
    current_ = 0;
    forward_ = forward;
  }

  bool lookup(ENTITY const* entity) const { return std::ranges::find(entries_, entity) != entries_.end(); }
  // Null when the list is empty.
  ENTITY* current() const { return entries_.empty() ? nullptr : entries_[current_]; }
  std::vector<ENTITY*> const& entries() const { return entries_; }
  bool forward() const { return forward_; }
  void set_forward(bool forward) { forward_ = forward; }

 private:
  std::vector<ENTITY*> entries_;
  std::size_t current_ = 0;
  bool forward_;
};

}  // namespace qel
