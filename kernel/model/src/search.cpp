#include "kernel/model/search.hpp"

#include "kernel/model/ranges.hpp"
#include "kernel/model/src/links.hpp"

EDGE* first_edge_where(ENTITY const* holder, edge_test const& test) {
  EDGE* found = nullptr;
  auto const passes = [&](COEDGE const* coedge) {
    if (coedge->edge() && test(coedge->edge())) found = coedge->edge();
    return found != nullptr;
  };
  auto const in_loop = [&](LOOP const* loop) {
    bool closed = false;
    auto const in_ring = [&](COEDGE const* coedge) {
      closed = coedge->next() == loop->start();
      return passes(coedge);
    };
    return any_link<&COEDGE::next>(loop->start(), in_ring) ||
           (!closed && std::ranges::any_of(coedges_of(loop), passes));
  };
  auto const in_face = [&](FACE const* face) { return any_link<&LOOP::next>(face->loop(), in_loop); };
  for (SHELL const* shell : shells_of(holder)) {
    if (any_link<&FACE::next>(shell->face(), in_face)) return found;
  }
  for (WIRE const* wire : wires_of(holder)) {
    if (std::ranges::any_of(coedges_of(wire), passes)) break;
  }
  return found;
}

ENTITY_LIST edges_where(ENTITY const* holder, edge_test const& test) {
  ENTITY_LIST found;
  first_edge_where(holder, [&](EDGE const* edge) {
    if (test(edge)) found.add(const_cast<EDGE*>(edge));
    return false;
  });
  return found;
}
