// The order in which a call makes networks that lie beside each other, such as the rim and the floor of a pocket.
//
// Where two have no room for each other, the second one ends at the first. So that equal features come out alike, each
// pair of networks is made in the order of the first pair like it.
#pragma once

#include <map>
#include <set>
#include <unordered_map>
#include <utility>
#include <vector>

#include "blnd/blend_util_geom/smoothness.hpp"
#include "kernel/model/entity_list.hpp"

namespace qel {

class EDGE;
class FACE;

class alike_networks {
 public:
  explicit alike_networks(std::vector<ENTITY_LIST> const& networks);

  bool knows(ENTITY const* edge) const { return network_of_.contains(edge); }
  // Where to begin instead of at this edge: in the network that has to come before its own, or there.
  ENTITY* begin_before(ENTITY* start);
  // From now on, these blends are made.
  void begin(ENTITY_LIST const& blended);

 private:
  // Networks of one shape are alike.
  struct shape {
    edge_convexity_class convexity;
    std::vector<double> lengths;
    bool operator==(shape const& other) const;
  };
  struct network {
    std::vector<EDGE*> edges;
    std::vector<FACE const*> faces;
    int shape = 0;
    bool is_begun = false;
  };

  int shape_of(std::vector<EDGE*> const& edges);
  EDGE* marked_edge_of(int network) const;
  // Calls `visit` with each other shape that is still to be made beside the network, and an edge to begin with.
  template <class Visit>
  void visit_others_beside(int network, Visit visit);

  std::vector<network> networks_;
  std::vector<shape> shapes_;
  std::unordered_map<ENTITY const*, int> network_of_;
  std::unordered_map<FACE const*, std::map<int, std::vector<int>>> beside_;  // By shape, the first one last.
  std::set<std::pair<int, int>> orders_;  // Shapes of which the first came before the second.
};

}  // namespace qel
