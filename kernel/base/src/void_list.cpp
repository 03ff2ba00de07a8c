/*
 * Pairs a vector of slots, which fixes order and index, with a map from each live entry to its
 * slot.
 */
#include "kernel/base/void_list.hpp"

namespace qel {

void* VOID_LIST::tombstone() {
  static char marker;
  return &marker;
}

int VOID_LIST::add(void* entry) {
  if (!entry || entry == tombstone()) return -1;
  // `emplace` leaves a known entry's index alone. An entry added again after removal gets a new
  // slot at the end.
  auto const [place, is_new] = index_.emplace(entry, count());
  if (is_new) slots_.push_back(entry);
  return place->second;
}

int VOID_LIST::remove(void const* entry) {
  int const index = lookup(entry);
  if (index >= 0) {
    slots_[index] = tombstone();
    index_.erase(entry);
  }
  return index;
}

int VOID_LIST::lookup(void const* entry) const {
  auto const found = index_.find(entry);
  return found == index_.end() ? -1 : found->second;
}

void* VOID_LIST::next() const {
  while (cursor_ < count()) {
    void* entry = slots_[cursor_++];
    if (entry != tombstone()) return entry;
  }
  return nullptr;
}

}  // namespace qel
