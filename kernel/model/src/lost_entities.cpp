/*
 * Replaces a buried entity by a small mark in the same memory and frees that memory once newer
 * losses push it out. The marks form a queue through their own next pointers: bury() appends at
 * the latest end, forget_oldest() takes from the other.
 */
#include "kernel/model/src/lost_entities.hpp"

#include <algorithm>

#include "kernel/model/attrib.hpp"
#include "kernel/model/bulletin_board.hpp"
#include "kernel/model/topology.hpp"

namespace qel {

namespace {

constexpr int most_marks = 50'000;  // as the user's guide says

// Lies in the entity's own memory.
struct loss_mark {
  ENTITY entity;
  loss_mark* next;  // lost later
  std::size_t size;
};
static_assert(sizeof(loss_mark) <= std::min({sizeof(VERTEX), sizeof(BODY), sizeof(ATTRIB), sizeof(CURVE)}));

constinit loss_mark *oldest = nullptr, *latest = nullptr;
constinit int mark_count = 0;
constinit bool remembers = true;

void forget_oldest() {
  loss_mark* const gone = oldest;
  oldest = gone->next;
  if (!oldest) latest = nullptr;
  --mark_count;
  ENTITY::operator delete(gone, gone->size);
}

}  // namespace

void remember_lost_entities(bool remember) {
  remembers = remember;
  while (!remember && oldest) forget_oldest();
}

bool lost_entities::are_remembered(ENTITY const& entity) {
  if (!remembers) return false;
  return is_EDGE(&entity) || is_FACE(&entity) || is_VERTEX(&entity) || is_COEDGE(&entity) || is_BODY(&entity) ||
         is_CURVE(&entity) || is_a<ATTRIB>(&entity);
}

void lost_entities::bury(ENTITY* entity) {
  // Read before the destructor runs and kept in the mark, since operator delete must be given the
  // size of the entity, not of the mark.
  std::size_t const size = entity->size();
  void* const memory = entity;
  entity->~ENTITY();
  auto* const mark = ::new (memory) loss_mark{entity_access::lost_mark(), nullptr, size};
  (latest ? latest->next : oldest) = mark;
  latest = mark;
  // With 50,000 marks held, one more burial makes 50,001 and frees the oldest.
  if (++mark_count > most_marks) forget_oldest();
}

}  // namespace qel
