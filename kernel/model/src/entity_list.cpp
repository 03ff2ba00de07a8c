/*
 * Holds distinct entities in the order in which they were added, each at an index that later
 * additions and removals do not change. The slots lie inside the object while they are few and in
 * a separate array after that, and long lists gain a hash table that maps an entity to its index.
 * Removal only puts LIST_ENTRY_DELETED in the slot, so indices and probe chains stay valid.
 */
#include "kernel/model/entity_list.hpp"

#include <algorithm>
#include <bit>
#include <cstdint>
#include <utility>

namespace qel {

namespace {

constexpr int longest_searched = 16;
constexpr int absent = -1;

std::size_t hash_of(ENTITY const* entry) {
  constexpr std::uint64_t golden_ratio = 0x9e3779b97f4a7c15u;
  // Aligned addresses have equal low bits. The multiplication spreads the others upwards, and the
  // shift keeps the well-mixed upper half.
  return (reinterpret_cast<std::uintptr_t>(entry) * golden_ratio) >> 32;
}

// For lists that are too short for a table.
inline int find_among(ENTITY* const* slots, int count, ENTITY const* entry) {
  for (int index = 0; index < count; ++index) {
    if (slots[index] == entry) return index;
  }
  return absent;
}

}  // namespace

ENTITY_LIST::~ENTITY_LIST() = default;

ENTITY_LIST::ENTITY_LIST(std::initializer_list<ENTITY*> entries) {
  for (ENTITY* entry : entries) add(entry);
}

ENTITY_LIST::ENTITY_LIST(ENTITY_LIST const& source)
    : table_(source.table_), removed_(source.removed_), cursor_(source.cursor_) {
  if (source.count_ > room_inside) make_room(source.capacity_);
  // Removed slots are copied too, since the copied table refers to entries by index.
  std::copy_n(source.slots_, source.count_, slots_);
  count_ = source.count_;
}

ENTITY_LIST::ENTITY_LIST(ENTITY_LIST&& source) noexcept { take(source); }

// The copy is made first and then moved in, so that running out of memory leaves this list
// unchanged.
ENTITY_LIST& ENTITY_LIST::operator=(ENTITY_LIST const& source) { return *this = ENTITY_LIST(source); }

ENTITY_LIST& ENTITY_LIST::operator=(ENTITY_LIST&& source) noexcept {
  if (this != &source) take(source);
  return *this;
}

void ENTITY_LIST::take(ENTITY_LIST& source) noexcept {
  outside_ = std::move(source.outside_);
  // slots_ may point into the object itself, so it is set afresh for both lists and never just
  // copied. The source ends up empty and usable.
  slots_ = outside_ ? outside_.get() : inside_;
  if (!outside_) std::copy_n(source.inside_, source.count_, inside_);
  capacity_ = std::exchange(source.capacity_, room_inside);
  count_ = std::exchange(source.count_, 0);
  source.slots_ = source.inside_;
  table_ = std::exchange(source.table_, {});
  removed_ = std::exchange(source.removed_, 0);
  cursor_ = std::exchange(source.cursor_, 0);
}

void ENTITY_LIST::make_room(int capacity) {
  auto roomier = std::make_unique_for_overwrite<ENTITY*[]>(capacity);
  std::copy_n(slots_, count_, roomier.get());
  outside_ = std::move(roomier);
  slots_ = outside_.get();
  capacity_ = capacity;
}

int ENTITY_LIST::lookup(ENTITY const* entry) const {
  // The marker must not be searched for, or it would match any removed slot.
  if (!entry || entry == LIST_ENTRY_DELETED) return absent;
  return table_.empty() ? find_among(slots_, count_, entry) : find_in_table(entry);
}

int ENTITY_LIST::find_in_table(ENTITY const* entry) const {
  std::size_t const mask = table_.size() - 1;
  for (std::size_t place = hash_of(entry);; ++place) {
    int const index = table_[place & mask];
    // A removed entry keeps its place in the table. Its slot holds the marker and matches nothing,
    // so the probe goes on past it to entries that were placed behind it. Only absent ends the
    // search.
    if (index == absent || slots_[index] == entry) return index;
  }
}

void ENTITY_LIST::enter_in_table(int index) {
  std::size_t const mask = table_.size() - 1;
  std::size_t place = hash_of(slots_[index]);
  while (table_[place & mask] != absent) ++place;
  table_[place & mask] = index;
}

void ENTITY_LIST::rebuild_table(int entries) {
  // A power of two, so that a mask can wrap the probes. Removed slots are not entered again.
  table_ = std::vector<int>(std::bit_ceil(2 * static_cast<std::size_t>(entries)), absent);
  for (int index = live_from(0); index < count_; index = live_from(index + 1)) enter_in_table(index);
}

int ENTITY_LIST::add(ENTITY* entry) {
  if (!entry || entry == LIST_ENTRY_DELETED) return absent;
  int const index = table_.empty() ? find_among(slots_, count_, entry) : find_in_table(entry);
  return index == absent ? append(entry) : index;
}

int ENTITY_LIST::append(ENTITY* entry) {
  if (count_ == capacity_ || !table_.empty()) return append_with_more_room(entry);
  slots_[count_] = entry;
  return count_++;
}

[[gnu::noinline]] int ENTITY_LIST::append_with_more_room(ENTITY* entry) {
  if (count_ == capacity_) make_room(2 * capacity_);
  // The table stays half empty at least, so that every probe ends.
  int const entries = count_ + 1;
  // count_ includes removed slots, whose places may still be taken. Once a table is due, 17
  // entries get 64 places, and the 33rd entry leads to 128.
  if (entries > longest_searched && 2 * static_cast<std::size_t>(entries) > table_.size()) rebuild_table(entries);
  slots_[count_] = entry;
  if (!table_.empty()) enter_in_table(count_);
  return count_++;
}

void ENTITY_LIST::add(ENTITY_LIST const& entries) {
  for (ENTITY* entry : entries) add(entry);
}

int ENTITY_LIST::remove(ENTITY const* entry) { return remove(lookup(entry)); }

int ENTITY_LIST::remove(int index) {
  if (index < 0 || index >= count_ || slots_[index] == LIST_ENTRY_DELETED) return absent;
  // The slot is not used again by add: the same entity added later goes to the end under a new
  // index.
  slots_[index] = LIST_ENTRY_DELETED;
  ++removed_;
  return index;
}

void ENTITY_LIST::put_back(int index, ENTITY* entry) noexcept {
  if (index < 0 || index >= count_ || slots_[index] != LIST_ENTRY_DELETED) return;
  slots_[index] = entry;
  --removed_;
  // The table may still hold this index from before the removal, in which case the restored slot
  // is found at once. After a rebuild in between it is missing and has to be entered.
  if (!table_.empty() && find_in_table(entry) == absent) enter_in_table(index);
}

void ENTITY_LIST::clear() { *this = ENTITY_LIST(); }

void ENTITY_LIST::reverse() {
  std::vector<ENTITY*> entries = array();
  std::ranges::reverse(entries);
  *this = ENTITY_LIST(entries);
}

ENTITY* ENTITY_LIST::next() const {
  // Steps over removed slots. The cursor belongs to the list, so two walks with next() at the same
  // time would disturb each other.
  cursor_ = live_from(cursor_);
  return cursor_ < count_ ? slots_[cursor_++] : nullptr;
}

std::size_t ENTITY_LIST::byte_count() const {
  return sizeof(*this) + (outside_ ? capacity_ * sizeof(ENTITY*) : 0) + table_.capacity() * sizeof(int);
}

}  // namespace qel
