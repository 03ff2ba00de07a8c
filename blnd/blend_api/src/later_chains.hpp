// The smooth chains of the blends that are made after those of the other convexity (`mix_groups.hpp`).
//
// The first blends cut into the edges of the later ones, or take their ends away. So these are carried on over the
// faces that have come there, as one ball would roll.
#pragma once

#include <array>
#include <vector>

#include "blnd/blend_api/src/awaited_entity.hpp"
#include "kernel/base/vector.hpp"
#include "kernel/model/entity_list.hpp"

namespace qel {

class EDGE;

class later_chains {
 public:
  // While both groups are marked and neither is made. They meet at the `corners`. Rounds may have been parted though
  // they belong to one network.
  later_chains(ENTITY const* body, ENTITY_LIST const& first, ENTITY_LIST const& corners, bool rounds_are_parted);

  // Carries the base group on over edges of new faces, and marks all of it as still to be made. Raises if a blend would
  // run on along an edge that the usual order keeps it from.
  void carry_on_over(ENTITY_LIST const& new_edges) const;

 private:
  struct unlisted_edge {
    awaited_entity pieces;
    std::array<QELposition, 2> ends;
  };

  void carry_rounds_on(ENTITY_LIST const& new_edges, ENTITY_LIST& base) const;
  void carry_round_on(EDGE* edge, ENTITY_LIST const& new_edges, ENTITY_LIST& base) const;
  ENTITY_LIST chain_for_round(EDGE* edge, ENTITY_LIST const& new_edges) const;
  void drop_older_tails(ENTITY_LIST& chain) const;
  void drop_what_lies_beyond(ENTITY_LIST const& new_edges, ENTITY_LIST& chain) const;
  bool begins_at_used_up_edge(EDGE const* edge) const;
  void drop_impossible_chamfers(ENTITY_LIST const& asked, ENTITY_LIST& base) const;
  bool comes_to_old_end(EDGE const* edge) const;

  ENTITY const* body_;
  bool rounds_are_parted_;
  std::vector<QELposition> old_ends_;  // of the base group's edges, in the order of x
  ENTITY_LIST older_curves_;           // of all edges
  std::vector<unlisted_edge> unlisted_;
};

// Lets the requests under way know which of the blends have been carried on.
void note_unlisted_blends(ENTITY_LIST blends, ENTITY_LIST const& asked);

}  // namespace qel
