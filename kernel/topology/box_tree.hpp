// A fixed set of boxes, arranged so that those near a given box are found in logarithmic time. To arrange them takes as
// long as many searches through all of them, so that is put off until a few have been made.
#pragma once

#include <array>
#include <span>
#include <vector>

#include "kernel/base/box.hpp"

namespace qel {

class box_tree {
 public:
  box_tree() = default;
  explicit box_tree(std::span<QELbox const> boxes);

  // The indices, in ascending order, of the boxes that come within `margin` of the given one. Empty boxes meet nothing.
  std::vector<int> overlapping(QELbox const& box, double margin = 0.0) const;

 private:
  struct extent {
    std::array<double, 3> low, high;
    bool meets(extent const& other) const;
  };
  struct item {
    extent box;
    int index;
  };
  // Covers items [first, last). Its children, if any, follow it; `skip` is the node after them.
  struct node {
    extent box;
    int first, last, skip;
  };

  static extent extent_of(QELbox const& box, double margin);
  void build(int first, int last) const;

  mutable std::vector<item> items_;
  mutable std::vector<node> nodes_;
  mutable int searches_ = 0;
};

}  // namespace qel
