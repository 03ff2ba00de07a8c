// Adds up the memory held by objects, counting shared ones once.
#pragma once

#include <cstddef>
#include <unordered_set>

namespace qel {

class SizeAccumulator {
 public:
  // True the first time it is asked about a shared object, and always for one with a single user.
  bool can_process(void const* object, int use_count) {
    return object && (use_count <= 1 || seen_.insert(object).second);
  }

  SizeAccumulator& operator+=(std::size_t bytes) {
    total_ += bytes;
    return *this;
  }
  std::size_t total() const { return total_; }

 private:
  std::unordered_set<void const*> seen_;
  std::size_t total_ = 0;
};

}  // namespace qel
