// What the innermost open board has made or changed, to be found by its place.
#pragma once

#include <algorithm>
#include <vector>

#include "kernel/topology/box_tree.hpp"

namespace qel {

class EDGE;
class ENTITY;
class FACE;
class QELposition;

// Whether the board has made it.
bool is_new(ENTITY const* entity);

// The faces that the innermost open board has made or changed.
class changed_faces {
 public:
  changed_faces();

  template <class Test>
  bool any_near(QELposition const& point, double margin, Test const& test) const {
    QELbox const region(point, point);
    if (faces_.size() > many)
      return std::ranges::any_of(tree_.overlapping(region, margin), [&](int index) { return test(faces_[index]); });
    for (std::size_t i = 0; i < faces_.size(); ++i) {
      if (boxes_[i].overlaps(region, margin) && test(faces_[i])) return true;
    }
    return false;
  }

 private:
  static constexpr std::size_t many = 16;

  std::vector<FACE const*> faces_;
  std::vector<QELbox> boxes_;
  box_tree tree_;
};

// The same of edges.
class changed_edges {
 public:
  changed_edges();
  std::vector<EDGE*> near(QELbox const& region) const;

 private:
  std::vector<EDGE*> edges_;
  box_tree tree_;
};

}  // namespace qel
