#include "kernel/model/entity_list.hpp"

#include <algorithm>
#include <bit>
#include <cstdint>
#include <utility>

namespace qel {

namespace {

constexpr std::size_t first_capacity = 8;
constexpr std::size_t longest_searched = 16;
constexpr int absent = -1;

std::size_t hash_of(ENTITY const* entry) {
  constexpr std::uint64_t golden_ratio = 0x9e3779b97f4a7c15u;
  return (reinterpret_cast<std::uintptr_t>(entry) * golden_ratio) >> 32;
}

// For lists that are too short for a table.
inline int find_among(std::vector<ENTITY*> const& slots, ENTITY const* entry) {
  ENTITY* const* const first = slots.data();
  for (int index = 0, limit = static_cast<int>(slots.size()); index < limit; ++index) {
    if (first[index] == entry) return index;
  }
  return absent;
}

}  // namespace

ENTITY_LIST::ENTITY_LIST() = default;
ENTITY_LIST::ENTITY_LIST(ENTITY_LIST const&) = default;
ENTITY_LIST::~ENTITY_LIST() = default;

ENTITY_LIST::ENTITY_LIST(std::initializer_list<ENTITY*> entries) {
  for (ENTITY* entry : entries) add(entry);
}

ENTITY_LIST::ENTITY_LIST(ENTITY_LIST&& source) noexcept { *this = std::move(source); }

ENTITY_LIST& ENTITY_LIST::operator=(ENTITY_LIST const& source) { return *this = ENTITY_LIST(source); }

ENTITY_LIST& ENTITY_LIST::operator=(ENTITY_LIST&& source) noexcept {
  slots_ = std::exchange(source.slots_, {});
  table_ = std::exchange(source.table_, {});
  removed_ = std::exchange(source.removed_, 0);
  cursor_ = std::exchange(source.cursor_, 0);
  return *this;
}

int ENTITY_LIST::lookup(ENTITY const* entry) const {
  if (!entry || entry == LIST_ENTRY_DELETED) return absent;
  if (table_.empty()) return find_among(slots_, entry);
  std::size_t const mask = table_.size() - 1;
  for (std::size_t place = hash_of(entry);; ++place) {
    int const index = table_[place & mask];
    if (index == absent || slots_[index] == entry) return index;
  }
}

void ENTITY_LIST::enter_in_table(int index) {
  std::size_t const mask = table_.size() - 1;
  std::size_t place = hash_of(slots_[index]);
  while (table_[place & mask] != absent) ++place;
  table_[place & mask] = index;
}

void ENTITY_LIST::rebuild_table(std::size_t entries) {
  table_ = std::vector<int>(std::bit_ceil(4 * entries), absent);
  for (int index = live_from(0); index < count(); index = live_from(index + 1)) enter_in_table(index);
}

int ENTITY_LIST::add(ENTITY* entry) {
  if (!entry || entry == LIST_ENTRY_DELETED) return absent;
  if (int const index = table_.empty() ? find_among(slots_, entry) : lookup(entry); index != absent) return index;
  // The table stays half empty at least, so that every probe ends.
  std::size_t const entries = slots_.size() + 1;
  if (entries > longest_searched && 2 * entries > table_.size()) rebuild_table(entries);
  if (slots_.empty()) slots_.reserve(first_capacity);
  slots_.push_back(entry);
  if (!table_.empty()) enter_in_table(count() - 1);
  return count() - 1;
}

void ENTITY_LIST::add(ENTITY_LIST const& entries) {
  for (ENTITY* entry : entries) add(entry);
}

int ENTITY_LIST::remove(ENTITY const* entry) { return remove(lookup(entry)); }

int ENTITY_LIST::remove(int index) {
  if (index < 0 || index >= count() || slots_[index] == LIST_ENTRY_DELETED) return absent;
  slots_[index] = LIST_ENTRY_DELETED;
  ++removed_;
  return index;
}

void ENTITY_LIST::clear() {
  slots_.clear();
  table_.clear();
  removed_ = cursor_ = 0;
}

void ENTITY_LIST::reverse() {
  std::vector<ENTITY*> entries = array();
  std::ranges::reverse(entries);
  *this = ENTITY_LIST(entries);
}

ENTITY* ENTITY_LIST::next() const {
  cursor_ = live_from(cursor_);
  return cursor_ < count() ? slots_[cursor_++] : nullptr;
}

std::size_t ENTITY_LIST::byte_count() const {
  return sizeof(*this) + slots_.capacity() * sizeof(ENTITY*) + table_.capacity() * sizeof(int);
}

}  // namespace qel
