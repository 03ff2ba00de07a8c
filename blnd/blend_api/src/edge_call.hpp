// A call that marks a list of edges and makes their blends, in whichever way serves.
#pragma once

#include <functional>

#include "kernel/base/errors.hpp"

namespace qel {

class ENTITY_LIST;
struct in_turn_notes;

// Each makes the blends of the call, or marks them.
struct edge_blend_makers {
  std::function<outcome()> mark;
  // One network after the other, as the edges are listed.
  std::function<outcome(ENTITY_LIST const& edges, in_turn_notes& notes)> in_turn;
  std::function<outcome()> at_once;
  // Null where no land between them is too narrow for both sides.
  std::function<outcome()> sides_apart;
  // By another call, for what is left of the edges.
  std::function<outcome(ENTITY_LIST const& edges)> all;
};

outcome make_rounds(ENTITY_LIST const& edges, double radius, edge_blend_makers const& makers);
outcome make_chamfers(ENTITY_LIST const& edges, double widest, edge_blend_makers const& makers);

}  // namespace qel
