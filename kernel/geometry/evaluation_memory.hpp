// A short memory for the exact points of procedural curves and surfaces.
//
// Such points are costly, and the stages of one operation and its checks keep coming back to the same ones. The newest
// are kept, whichever curves they are of, so that the memory stays as small however many there are. Each operation
// starts with none, so that its results cannot depend on what was done before.
#pragma once

#include <bit>
#include <cstddef>
#include <cstdint>
#include <utility>
#include <vector>

namespace qel {

// Stands for a definition as it is now. A copy has the same one until either changes.
class definition_stamp {
 public:
  definition_stamp() : value_(++last_) {}
  void renew() { value_ = ++last_; }
  std::uint64_t value() const { return value_; }

 private:
  static std::uint64_t last_;
  std::uint64_t value_;
};

struct evaluation_key {
  bool operator==(evaluation_key const&) const = default;
  std::size_t hash() const {
    std::uint64_t const mixed = (std::bit_cast<std::uint64_t>(parameter) ^ (definition << 20)) + side;
    return (mixed * 0x9e3779b97f4a7c15u) >> 40;
  }

  std::uint64_t definition;
  double parameter;
  int side;
};

// Called at the start of each operation.
void start_operation_afresh();
unsigned long count_of_operations();
// That, or within one.
void forget_evaluations();
unsigned long count_of_forgettings();

// The results own no memory, as they outlive what they are of.
template <class Result, std::size_t capacity>
class evaluation_memory {
 public:
  // Null if it is not there. What this returns is good until `capacity` others have been added.
  Result* find(evaluation_key const& key) {
    if (forgettings_ != count_of_forgettings()) return nullptr;
    for (int i = first_[key.hash() % capacity]; i != none; i = places_[i].next) {
      if (places_[i].key == key) return &places_[i].result;
    }
    return nullptr;
  }

  // Replaces the result that has this key, or else the oldest.
  Result& add(evaluation_key const& key, Result&& result) {
    if (Result* const held = find(key)) return *held = std::move(result);
    if (forgettings_ != count_of_forgettings()) start_afresh();
    if (places_.size() < capacity && oldest_ == places_.size()) places_.emplace_back();
    place& taken = places_[oldest_];
    if (taken.used) unlink(static_cast<int>(oldest_));
    int& first = first_[key.hash() % capacity];
    taken.key = key;
    taken.used = true;
    taken.next = std::exchange(first, static_cast<int>(oldest_));
    oldest_ = (oldest_ + 1) % capacity;
    return taken.result = std::move(result);
  }

 private:
  static constexpr int none = -1;
  struct place {
    evaluation_key key{};
    int next = none;
    bool used = false;
    Result result;
  };

  void start_afresh() {
    places_.reserve(capacity);
    first_.assign(capacity, none);
    for (place& each : places_) each.used = false;
    oldest_ = 0;
    forgettings_ = count_of_forgettings();
  }
  void unlink(int gone) {
    int* link = &first_[places_[gone].key.hash() % capacity];
    while (*link != gone) link = &places_[*link].next;
    *link = places_[gone].next;
  }

  unsigned long forgettings_ = 0;
  std::vector<int> first_;  // Of the places whose keys have the same hash.
  std::vector<place> places_;
  std::size_t oldest_ = 0;
};

}  // namespace qel
