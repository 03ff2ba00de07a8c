/*
 * Lets an error name the entities it concerns without holding on to them after they are gone. Each
 * information object enters itself in a shared registry for as long as it lives, and
 * forget_everywhere goes through that registry to take an entity out of all of them.
 */
#include "kernel/model/entity_error_info.hpp"

#include <algorithm>
#include <unordered_set>

namespace qel {

namespace {

struct registry {
  std::vector<entity_error_info*> living;
  // What any of them has named, and perhaps names no more. Thousands of entities are freed for each of these.
  std::unordered_set<ENTITY const*> named;
};

// Never destroyed: a static outcome may hold information to the end.
registry& known_infos() {
  static auto* const known = new registry;
  return *known;
}

}  // namespace

entity_error_info::entity_error_info(int number, qel_outcome_severity_type severity, ENTITY* first, ENTITY* second,
                                     ENTITY* third)
    : error_info(number, severity) {
  for (ENTITY* entity : {first, second, third}) add_entity(entity);
  known_infos().living.push_back(this);
}

entity_error_info::entity_error_info(entity_error_info const& source)
    : error_info(source), entities_(source.entities_) {
  // The copied names need no entry of their own: they are in the registry from the source, and it
  // is not cleared while any information lives.
  known_infos().living.push_back(this);
}

entity_error_info::~entity_error_info() {
  registry& known = known_infos();
  std::erase(known.living, this);
  if (known.living.empty()) known.named.clear();
}

void entity_error_info::add_entity(ENTITY* entity) {
  // Null and repeated entities are ignored, so indices count distinct entities only.
  if (!entity || std::ranges::find(entities_, entity) != entities_.end()) return;
  entities_.push_back(entity);
  known_infos().named.insert(entity);
}

void entity_error_info::remove_entity(ENTITY const* entity) { std::erase(entities_, entity); }

ENTITY* entity_error_info::entity(int index) const {
  return index >= 0 && index < std::ssize(entities_) ? entities_[index] : nullptr;
}

int entity_error_info::type() const {
  static int const number = assign_error_type_no();
  return number;
}

void entity_error_info::forget_everywhere(ENTITY const* entity) {
  registry& known = known_infos();
  // Most entities were never named, and for them this single lookup is the whole cost.
  if (known.named.erase(entity) == 0) return;
  for (entity_error_info* info : known.living) info->forget(entity);
}

}  // namespace qel
