// Helpers for the links between entities.
#pragma once

#include <algorithm>
#include <bit>
#include <cstddef>
#include <utility>
#include <vector>

#include "kernel/model/topology.hpp"

// Visits a list or ring until it stops or is seen to repeat. A ring that does not come back to its first entry is
// noticed late, after some entries have been visited again; the answer is then false.
template <class T, class Step, class Visit>
bool walk_links(T* first, Step step, Visit visit) {
  T* milestone = nullptr;
  std::size_t steps = 0;
  for (T* entry = first; entry;) {
    visit(entry);
    if (std::has_single_bit(++steps)) milestone = entry;
    entry = (entry->*step)();
    if (entry == first) break;
    if (entry == milestone) return false;
  }
  return true;
}

// The entries of a list or ring, once each.
template <class T, class Step>
std::vector<T*> chain_from(T* first, Step step) {
  constexpr std::size_t usual_length = 8;
  std::vector<T*> chain;
  if (first) chain.reserve(usual_length);
  if (walk_links(first, step, [&](T* entry) { chain.push_back(entry); })) return chain;

  std::size_t const period = std::find(chain.rbegin(), chain.rend(), (chain.back()->*step)()) - chain.rbegin() + 1;
  std::size_t length = period;
  while (length < chain.size() && chain[length] != chain[length - period]) ++length;
  chain.resize(length);
  return chain;
}

template <class T>
std::vector<T*> list_from(T* first) {
  return chain_from(first, &T::next);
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
