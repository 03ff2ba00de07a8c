/*
 * Keeps networks of edges that look alike in the same order relative to their neighbours. The
 * constructor sorts the networks into shapes and notes which lie beside each face. `begin`
 * records, for a network that starts, that its shape goes before the other shapes still waiting
 * beside its faces. `begin_before` then follows these recorded orders from a proposed start to the
 * network that should precede it.
 */
#include "blnd/blend_api/src/alike_networks.hpp"

#include <algorithm>
#include <cmath>

#include "blnd/blend_attrib/face_face_blend.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

// Near enough, and the same for a copy and for a mirror image.
double length_by_chords(EDGE const* edge) {
  if (!edge->geometry()) return 0.0;
  // The middle point keeps a closed edge from measuring 0. A half circle of radius 1 gives about
  // 2.83, not 3.14, which is enough to compare by.
  QELposition const middle = edge_mid_pos(edge);
  return distance(edge->start_pos(), middle) + distance(middle, edge->end_pos());
}

}  // namespace

bool alike_networks::shape::operator==(shape const& other) const {
  return convexity == other.convexity &&
         std::ranges::equal(lengths, other.lengths, [](double a, double b) { return std::fabs(a - b) < QELresfit; });
}

alike_networks::alike_networks(std::vector<ENTITY_LIST> const& networks) : networks_(networks.size()) {
  // Counting down puts the lowest index at the back of each waiting list, where
  // `visit_others_beside` looks first.
  for (int i = static_cast<int>(networks.size()) - 1; i >= 0; --i) {
    network& own = networks_[i];
    for (ENTITY* entity : networks[i]) {
      auto* const edge = entity_cast<EDGE>(entity);
      if (!edge) continue;
      own.edges.push_back(edge);
      network_of_.emplace(edge, i);
      for (FACE const* face : faces_of(edge)) {
        if (std::ranges::find(own.faces, face) == own.faces.end()) own.faces.push_back(face);
      }
    }
    own.shape = shape_of(own.edges);
    for (FACE const* face : own.faces) beside_[face][own.shape].push_back(i);
  }
}

int alike_networks::shape_of(std::vector<EDGE*> const& edges) {
  shape own{.convexity = edges.empty() ? other_edge_class : blend_edge_convexity(edges.front()), .lengths = {}};
  for (EDGE const* edge : edges) {
    own.lengths.push_back(length_by_chords(edge));
    if (blend_edge_convexity(edge) != own.convexity) own.convexity = other_edge_class;
  }
  // Sorted, so that the order in which a network lists its edges does not matter.
  std::ranges::sort(own.lengths);
  auto const known = std::ranges::find(shapes_, own);
  // Taken before `push_back`, which may invalidate `known`; for a new shape it is the index that
  // shape is about to get.
  int const index = static_cast<int>(known - shapes_.begin());
  if (known == shapes_.end()) shapes_.push_back(std::move(own));
  return index;
}

EDGE* alike_networks::marked_edge_of(int network) const {
  if (networks_[network].is_begun) return nullptr;
  auto const marked = std::ranges::find_if(
      networks_[network].edges, [](EDGE const* edge) { return !edge->is_lost() && find_ffblend_attrib(edge); });
  return marked == networks_[network].edges.end() ? nullptr : *marked;
}

template <class Visit>
void alike_networks::visit_others_beside(int network, Visit visit) {
  for (FACE const* face : networks_[network].faces) {
    for (auto& [shape, waiting] : beside_.at(face)) {
      if (shape == networks_[network].shape) continue;
      // Networks that have begun or have no marked edge left are dropped for good, so each list
      // shrinks from the back.
      EDGE* start = nullptr;
      while (!waiting.empty() && !(start = marked_edge_of(waiting.back()))) waiting.pop_back();
      if (start) visit(shape, start);
    }
  }
}

ENTITY* alike_networks::begin_before(ENTITY* start) {
  std::set<int> passed;
  for (;;) {
    auto const own = network_of_.find(start);
    // Only directly opposite orders are kept out, so 1 before 2, 2 before 3 and 3 before 1 can all
    // be recorded. Stopping at a network already passed ends such a circle.
    if (own == network_of_.end() || !passed.insert(own->second).second) return start;
    ENTITY* earlier = nullptr;
    visit_others_beside(own->second, [&](int shape, EDGE* edge) {
      if (!earlier && orders_.contains({shape, networks_[own->second].shape})) earlier = edge;
    });
    if (!earlier) return start;
    start = earlier;
  }
}

void alike_networks::begin(ENTITY_LIST const& blended) {
  for (ENTITY const* entity : blended) {
    auto const own = network_of_.find(entity);
    if (own == network_of_.end() || networks_[own->second].is_begun) continue;
    networks_[own->second].is_begun = true;
    int const first = networks_[own->second].shape;
    visit_others_beside(own->second, [&](int later, EDGE*) {
      // The order recorded first stands; the opposite one is not added later.
      if (!orders_.contains({later, first})) orders_.emplace(first, later);
    });
  }
}

}  // namespace qel
