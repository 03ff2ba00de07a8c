// Helpers for the links between entities.
#pragma once

#include <algorithm>
#include <cstddef>
#include <utility>
#include <vector>

#include "kernel/model/topology.hpp"

namespace qel {

// Whether an entry of a list or ring passes a test. The walk ends where the links stop or are seen to repeat; a ring
// that does not come back to its first entry is noticed late, after some entries have been tested again.
template <auto Step, class T, class Test>
bool any_link(T* first, Test test) {
  T* milestone = nullptr;
  std::size_t steps = 0;
  for (T* entry = first; entry;) {
    if (test(entry)) return true;
    if ((steps & (steps + 1)) == 0) milestone = entry;
    ++steps;
    entry = (entry->*Step)();
    if (entry == first || entry == milestone) break;
  }
  return false;
}

// Visits them all. False if some may have been visited again.
template <auto Step, class T, class Visit>
bool walk_links(T* first, Visit visit) {
  T* last = nullptr;
  any_link<Step>(first, [&](T* entry) {
    visit(last = entry);
    return false;
  });
  return !last || !(last->*Step)() || (last->*Step)() == first;
}

// The entries of a list or ring, once each.
template <auto Step, class T>
std::vector<T*> chain_from(T* first) {
  constexpr std::size_t usual_length = 8;
  std::vector<T*> chain;
  if (first) chain.reserve(usual_length);
  if (walk_links<Step>(first, [&](T* entry) { chain.push_back(entry); })) return chain;

  std::size_t const period = std::find(chain.rbegin(), chain.rend(), (chain.back()->*Step)()) - chain.rbegin() + 1;
  std::size_t length = period;
  while (length < chain.size() && chain[length] != chain[length - period]) ++length;
  chain.resize(length);
  return chain;
}

template <class T>
std::vector<T*> list_from(T* first) {
  return chain_from<&T::next>(first);
}

// Makes an owner, which has been backed up, use other geometry or none.
template <class Geometry>
void use_geometry(ENTITY* owner, Geometry*& field, std::type_identity_t<Geometry>* geometry) {
  if (field == geometry) return;
  if (geometry) geometry->add_owner(owner);
  if (Geometry* const old = std::exchange(field, geometry)) old->remove_owner(owner);
}

// A lost owner still shows what it had.
inline void release_geometry(ENTITY const* owner, shared_geometry* geometry) {
  if (geometry) geometry->remove_owner(owner);
}

// Geometry goes with its last use, so a deletion does not list it.
void scan_geometry(ENTITY_LIST& list, SCAN_TYPE reason, ENTITY* geometry);

// The coedges of a wire: all that next and previous lead to.
std::vector<COEDGE*> connected_coedges(COEDGE* first);

}  // namespace qel
