// The intersection graph while it is being found: plain records, made into a wire body at the end.
#pragma once

#include <array>
#include <map>
#include <memory>
#include <unordered_map>
#include <vector>

#include "kernel/geometry/curve.hpp"
#include "kernel/model/topology.hpp"

namespace qel {

enum body_side { blank_side = 0, tool_side = 1 };
constexpr body_side opposite(body_side side) { return side == blank_side ? tool_side : blank_side; }

// The VERTEX, EDGE or FACE of each body on which something lies.
using entity_pair = std::array<ENTITY*, 2>;

inline entity_pair pair_from(body_side side, ENTITY* own, ENTITY* other) {
  return side == blank_side ? entity_pair{own, other} : entity_pair{other, own};
}

struct graph_node {
  QELposition position;
  double reach;
  entity_pair on;
};

struct graph_arc {
  std::array<int, 2> nodes;
  entity_pair on;
  // The arc has either the curve of an edge, or a new one.
  CURVE* shared_curve = nullptr;
  std::shared_ptr<curve const> new_curve;
  relative_sense sense = FORWARD;
  QELinterval range;  // as for an edge
  // A point somewhere along the arc, with the direction there.
  QELposition sample;
  QELunit_vector direction;
  // A second free edge of the tool that runs along it.
  EDGE* tool_twin = nullptr;

  void reverse();
};

class graph_sketch {
 public:
  // The node at a point, new unless there is one within reach. Either way it is known on both entities from now on.
  int add_node(QELposition const& position, double reach, entity_pair const& on);
  graph_node const& node(int index) const { return nodes_[index]; }
  // The entities of both bodies that meet at a node, with all that they bound.
  std::vector<ENTITY const*> const& entities_at(int index) const { return noted_[index]; }
  // The nodes on an edge or a face, with those on its boundary.
  std::vector<int> const& nodes_on(ENTITY const* entity) const;

  void add_arc(graph_arc arc);
  std::vector<graph_arc*> arcs_between(int first, int second);
  std::vector<graph_arc> const& arcs() const { return arcs_; }

  // Whether a node lies on two parts of one body that only touch there. The graph knows of just one of them.
  bool meets_self_contact() const { return meets_self_contact_; }

  // The graph as a body. It lacks the nodes at which no arc ends.
  BODY* make_body();

 private:
  int find_same_crossing(QELposition const& position, double reach, entity_pair const& on);
  void note(int node, ENTITY const* entity);
  bool move_to_common_edge(int node, body_side side, ENTITY const* run_over);

  std::vector<graph_node> nodes_;
  std::multimap<double, int> nodes_by_height_;
  double largest_reach_ = 0.0;
  std::unordered_map<ENTITY const*, std::vector<int>> nodes_on_;
  std::vector<std::vector<ENTITY const*>> noted_;  // by node
  bool meets_self_contact_ = false;

  std::vector<graph_arc> arcs_;
  std::multimap<std::pair<int, int>, int> arcs_by_ends_;
};

}  // namespace qel
