// What searches through a whole body ask of its faces, kept side by side in memory.
//
// The faces of a large body lie far apart, so that walking them once costs as much as a small blend, and a request may
// make thousands of those. A summary stands in for its face until that is backed up, rolled back, freed or loses its
// box or an attribute. Faces that stay as they are get summed up in blocks, which a search passes over whole.
#pragma once

#include <cstdint>
#include <vector>

#include "kernel/model/topology.hpp"

namespace qel {

class face_summaries {
 public:
  struct wish {
    QELbox const* region;      // that the face's box must meet, if it has one; null for any
    bool attribs;              // whether it must have some
    std::uint64_t search = 0;  // that must not have passed it over; 0 for any
  };

  // Adds those of a list of faces, in its order.
  static void select(FACE* first, wish const& wanted, std::vector<FACE*>& found);
  // The same for a list of lumps, which pays where they are many. False, with nothing added, if it runs into itself.
  static bool select(LUMP* first, wish const& wanted, std::vector<FACE*>& found);

  // The stored boxes of a list of faces, together. Those that have none are added to `unbounded`.
  static QELbox bound(FACE* first, std::vector<FACE*>& unbounded);

  // The first of a list that a search has not passed over since it last changed, or null.
  static FACE* first_not_passed(FACE* first, std::uint64_t search);
  static void pass(FACE* face, std::uint64_t search);

  static void forget(ENTITY const& entity) noexcept {
    if (entity.summary_ >= 0) drop(entity);
  }

 private:
  static void drop(ENTITY const& entity) noexcept;
  template <class Entity>
  static int current_summary(Entity* entity, int spare);
  template <class Entity>
  static int next_summary(int from);
  template <class Entity>
  static int summary_below(int from);
  static void sum_up_small_lump(int lump, std::uint64_t search);
  template <class Visit>
  static bool walk(int first, wish const& wanted, Visit const& visit);
};

}  // namespace qel
