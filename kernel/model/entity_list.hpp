// An ordered set of entities: insertion order, no duplicates, constant-time look-up.
//
// A slot is never reused. Removing leaves a tombstone, so indices are stable, count() includes tombstones, and an entry
// removed and added again gets a higher index. A list may grow and shrink while it is walked, by index or by range-for;
// range-for skips tombstones. Lists never touch what they hold and are not rolled back.
#pragma once

#include <cstddef>
#include <initializer_list>
#include <iterator>
#include <memory>
#include <vector>

namespace qel {

class ENTITY;

// The tombstone. It is a real entity, lost and of no type, so type tests and attribute searches may be handed it.
extern ENTITY* const LIST_ENTRY_DELETED;

class ENTITY_LIST {
 public:
  class iterator {
   public:
    using iterator_category = std::input_iterator_tag;
    using value_type = ENTITY*;
    using difference_type = std::ptrdiff_t;
    using pointer = void;
    using reference = ENTITY*;

    iterator() = default;
    explicit iterator(ENTITY_LIST const* list) : list_(list), index_(list->live_from(0)) {}
    ENTITY* operator*() const { return (*list_)[index_]; }
    iterator& operator++() {
      index_ = list_->live_from(index_ + 1);
      return *this;
    }
    void operator++(int) { ++*this; }
    bool operator==(iterator const& other) const {
      return done() || other.done() ? done() == other.done() : index_ == other.index_;
    }

   private:
    bool done() const { return !list_ || index_ >= list_->count(); }
    ENTITY_LIST const* list_ = nullptr;
    int index_ = 0;
  };

  ENTITY_LIST() = default;
  ENTITY_LIST(std::initializer_list<ENTITY*> entries);
  template <class U>
  explicit ENTITY_LIST(std::vector<U*> const& entries) : ENTITY_LIST() {
    add(entries);
  }
  ENTITY_LIST(ENTITY_LIST const&);
  ENTITY_LIST(ENTITY_LIST&&) noexcept;
  ENTITY_LIST& operator=(ENTITY_LIST const&);
  ENTITY_LIST& operator=(ENTITY_LIST&&) noexcept;
  ~ENTITY_LIST();

  // The entry's index, old or new. Null and the tombstone are ignored and give -1.
  int add(ENTITY* entry);
  void add(ENTITY_LIST const& entries);
  template <class U>
  void add(std::vector<U*> const& entries) {
    for (U* entry : entries) add(entry);
  }
  // The index that the entry had, or -1.
  int remove(ENTITY const* entry);
  int remove(int index);
  // Undoes the removal of the entry that had an index.
  void put_back(int index, ENTITY* entry) noexcept;
  void clear();
  // Drops the tombstones too.
  void reverse();

  // -1 when absent.
  int lookup(ENTITY const* entry) const;
  bool contains(ENTITY const* entry) const { return lookup(entry) >= 0; }
  int count() const { return count_; }
  int iteration_count() const { return count() - removed_; }
  bool empty() const { return iteration_count() == 0; }
  // The tombstone for a removed entry; null outside the list.
  ENTITY* operator[](int index) const { return index >= 0 && index < count() ? slots_[index] : nullptr; }
  // The first live entry, or null.
  ENTITY* first() const { return (*this)[live_from(0)]; }

  // The list's own cursor over the live entries; next() gives null at the end.
  void init() const { cursor_ = 0; }
  ENTITY* next() const;

  iterator begin() const { return iterator(this); }
  iterator end() const { return {}; }

  // A snapshot of the live entries, which the caller knows to be of class U: `for (EDGE* edge : list.array<EDGE>())`.
  template <class U = ENTITY>
  std::vector<U*> array() const {
    std::vector<U*> entries;
    entries.reserve(iteration_count());
    for (ENTITY* entry : *this) entries.push_back(static_cast<U*>(entry));
    return entries;
  }

  std::size_t byte_count() const;

 private:
  int live_from(int index) const {
    while (removed_ > 0 && index < count() && slots_[index] == LIST_ENTRY_DELETED) ++index;
    return index;
  }
  int append(ENTITY* entry);
  int append_with_more_room(ENTITY* entry);
  void make_room(int capacity);
  int find_in_table(ENTITY const* entry) const;
  void enter_in_table(int index);
  void rebuild_table(int entries);
  void take(ENTITY_LIST& source) noexcept;

  static constexpr int room_inside = 8;
  ENTITY** slots_ = inside_;
  int count_ = 0;
  int capacity_ = room_inside;
  ENTITY* inside_[room_inside];  // Most lists need no more.
  std::unique_ptr<ENTITY*[]> outside_;
  std::vector<int> table_;  // indices by open addressing; empty while the list is short enough to search
  int removed_ = 0;
  mutable int cursor_ = 0;
};

}  // namespace qel
