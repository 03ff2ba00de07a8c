// What searches through a whole body ask of its faces, kept side by side in memory.
//
// The faces of a large body lie far apart, so that walking them once costs as much as a small blend, and a request may
// make thousands of those. A summary stands in for its face until that is backed up, rolled back, freed or loses its
// box.
#pragma once

#include <vector>

#include "kernel/model/topology.hpp"

namespace qel {

class face_summaries {
 public:
  struct wish {
    QELbox const* region;  // that the face's box must meet, if it has one; null for any
    bool attribs;          // whether it must have some
  };

  // Adds those of a list of faces, in its order.
  static void select(FACE* first, wish const& wanted, std::vector<FACE*>& found);

  static void forget(ENTITY const& entity) noexcept {
    if (entity.summary_ >= 0) drop(entity);
  }

 private:
  static void drop(ENTITY const& entity) noexcept;
  static int current_summary(FACE* face, int spare);
};

}  // namespace qel
