// An ordered set of untyped pointers.
#pragma once

#include <unordered_map>
#include <vector>

namespace qel {

// Removal leaves a tombstone and slots are never reused, so indices stay good and a list may change while it is walked.
class VOID_LIST {
 public:
  static void* tombstone();

  // The index of the entry, new or old; -1 for null, which is not stored.
  int add(void* entry);
  // The index it had, or -1.
  int remove(void const* entry);
  int lookup(void const* entry) const;
  void clear() { *this = VOID_LIST(); }

  // The number of slots, in which a removed entry leaves a tombstone, and that of live entries.
  int count() const { return static_cast<int>(slots_.size()); }
  int iteration_count() const { return static_cast<int>(index_.size()); }
  // Null past the end.
  void* operator[](int index) const { return index >= 0 && index < count() ? slots_[index] : nullptr; }

  // A cursor over the live entries; `next` gives null at the end.
  void init() const { cursor_ = 0; }
  void* next() const;

 private:
  std::vector<void*> slots_;
  std::unordered_map<void const*, int> index_;
  mutable int cursor_ = 0;
};

}  // namespace qel
