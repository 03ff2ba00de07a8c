// What the first blends leave of edges where convex and concave ones meet (`mix_groups.hpp`).
//
// They may use up an edge that is to be blended after them, or one of their own. Then its corner may still be there,
// and would stay sharp.
#pragma once

#include <vector>

#include "kernel/base/vector.hpp"
#include "kernel/model/entity_list.hpp"

namespace qel {

class EDGE;

class awaited_edges {
 public:
  // While both groups are marked and neither is made.
  explicit awaited_edges(ENTITY const* body);
  awaited_edges(awaited_edges const&) = delete;
  awaited_edges& operator=(awaited_edges const&) = delete;
  ~awaited_edges();

  // Once the mix group is made, with the edges of its faces. These raise if a corner would stay sharp: one of its own,
  // or one of the base group.
  void reject_first_corners_left(ENTITY_LIST const& new_edges) const;
  void reject_later_corners_left(ENTITY_LIST const& new_edges) const;

  void keep_stops_in_place() const;
  // Full rounds on both sides of a plate leave nothing of the upright edge in a corner of its outline. The two edges
  // that end the rounds there meet in its middle, and go over into each other, so that the fillet goes round the
  // plate's side. Those of wider rounds meet at their ridge, and so do the fillets along them.
  void hand_on_to_full_rounds(ENTITY_LIST const& new_edges) const;
  // The first blends may leave nothing of the last edge of a chain, such as that between a hole and the rim. The corner
  // is still there, along the end of one of them, and gets the round of that edge.
  void hand_on_from_ends_of_chains(ENTITY_LIST const& new_edges) const;

 private:
  struct awaited_edge;
  struct edge_middle {
    EDGE const* edge;
    QELposition position;
    QELunit_vector direction;
  };

  static std::vector<awaited_edge> edges_in(ENTITY_LIST const& group);
  bool has_ended_a_chain(awaited_edge const& awaited) const;
  static bool is_corner_left(awaited_edge const& awaited, ENTITY_LIST const& new_edges);
  void reject_used_up_edges(ENTITY_LIST const& new_edges) const;
  void reject_dropped_blends(ENTITY_LIST const& new_edges) const;

  std::vector<awaited_edge> first_, later_;
  std::vector<edge_middle> middles_;  // of the base group
  double reach_ = 0.0;                // of the first blends, from their edges
};

}  // namespace qel
