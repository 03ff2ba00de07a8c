/*
 * Finds which of a list of boxes overlap a given box widened by a margin. The first few searches
 * scan all the items, and a later one builds a tree over them. Its nodes lie in one array, a
 * parent before its children, and each knows where its subtree ends, so a search only walks
 * forward and needs no stack. Building reorders the items, so they carry their place in the
 * original list.
 */
#include "kernel/topology/box_tree.hpp"

#include <algorithm>

namespace qel {

namespace {
constexpr int leaf_size = 12;
constexpr int searches_before_nodes = 8;
}  // namespace

bool box_tree::extent::meets(extent const& other) const {
  return low[0] <= other.high[0] && other.low[0] <= high[0] && low[1] <= other.high[1] && other.low[1] <= high[1] &&
         low[2] <= other.high[2] && other.low[2] <= high[2];
}

box_tree::extent box_tree::extent_of(QELbox const& box, double margin) {
  extent result;
  for (int axis = 0; axis < 3; ++axis) {
    result.low[axis] = box.range(axis).start_pt() - margin;
    result.high[axis] = box.range(axis).end_pt() + margin;
  }
  return result;
}

box_tree::box_tree(std::span<QELbox const> boxes) {
  items_.reserve(boxes.size());
  for (int i = 0; i < std::ssize(boxes); ++i) {
    // An empty box is left out, yet the others keep their place in boxes, which is what a search
    // returns.
    if (!boxes[i].empty()) items_.push_back({extent_of(boxes[i], 0.0), i});
  }
}

void box_tree::build(int first, int last) const {
  extent all = items_[first].box;
  std::array<QELinterval, 3> centres;
  for (int i = first; i < last; ++i) {
    extent const& box = items_[i].box;
    for (int axis = 0; axis < 3; ++axis) {
      all.low[axis] = std::min(all.low[axis], box.low[axis]);
      all.high[axis] = std::max(all.high[axis], box.high[axis]);
      centres[axis] |= 0.5 * (box.low[axis] + box.high[axis]);
    }
  }
  std::size_t const self = nodes_.size();
  nodes_.push_back({all, first, last, 0});

  if (last - first > leaf_size) {
    auto const axis = std::ranges::max_element(centres, {}, &QELinterval::length) - centres.begin();
    int const middle = (first + last) / 2;
    // Splits at the median of twice the centre, so 13 items become 6 and 7 and a split never
    // leaves fewer than 6.
    std::ranges::nth_element(items_.begin() + first, items_.begin() + middle, items_.begin() + last, {},
                             [axis](item const& each) { return each.box.low[axis] + each.box.high[axis]; });
    build(first, middle);
    build(middle, last);
  }
  nodes_[self].skip = static_cast<int>(nodes_.size());
}

std::vector<int> box_tree::overlapping(QELbox const& box, double margin) const {
  std::vector<int> found;
  if (box.empty() || items_.empty()) return found;
  extent const wanted = extent_of(box, margin);
  auto const add_from = [&](int first, int last) {
    for (int i = first; i < last; ++i) {
      if (!items_[i].box.meets(wanted)) continue;
      if (found.empty()) found.reserve(2 * leaf_size);
      found.push_back(items_[i].index);
    }
  };
  int const count = static_cast<int>(items_.size());
  if (nodes_.empty()) {
    if (searches_++ < searches_before_nodes) {
      add_from(0, count);
      return found;
    }
    nodes_.reserve(4 * items_.size() / leaf_size + 1);
    build(0, count);
  }
  for (int at = 0; at < std::ssize(nodes_);) {
    node const& here = nodes_[at];
    if (!here.box.meets(wanted)) {
      at = here.skip;
      continue;
    }
    // A node whose subtree ends right after it has no children, so its items are tested one by
    // one.
    if (here.skip == ++at) add_from(here.first, here.last);
  }
  // Undoes the order that build gave the items. The plain scan above needs no sorting, as the
  // items are then still in their first order.
  std::ranges::sort(found);
  return found;
}

}  // namespace qel
