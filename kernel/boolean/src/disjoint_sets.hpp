// Classes of indices that are joined pair by pair. The lowest index of a class stands for it.
#pragma once

#include <algorithm>
#include <numeric>
#include <vector>

namespace qel {

class disjoint_sets {
 public:
  explicit disjoint_sets(std::size_t count) : parent_(count) { std::iota(parent_.begin(), parent_.end(), 0); }

  int root(int index) {
    while (parent_[index] != index) {
      parent_[index] = parent_[parent_[index]];
      index = parent_[index];
    }
    return index;
  }

  void join(int first, int second) {
    first = root(first);
    second = root(second);
    parent_[std::max(first, second)] = std::min(first, second);
  }

  // In the order of their lowest members, each ascending.
  std::vector<std::vector<int>> classes() {
    std::vector<std::vector<int>> found;
    std::vector<std::size_t> place(parent_.size()), size(parent_.size());
    for (int index = 0; index < std::ssize(parent_); ++index) ++size[root(index)];
    for (int index = 0; index < std::ssize(parent_); ++index) {
      if (root(index) == index) {
        place[index] = found.size();
        found.emplace_back().reserve(std::max(size[index], least_room));
      }
      found[place[root(index)]].push_back(index);
    }
    return found;
  }

 private:
  static constexpr std::size_t least_room = 2;  // Memory for less is not used again.
  std::vector<int> parent_;
};

}  // namespace qel
