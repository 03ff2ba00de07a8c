#include "kernel/model/entity_error_info.hpp"

#include <algorithm>

namespace qel {

namespace {

// Never destroyed: a static outcome may hold one of these to the end.
std::vector<entity_error_info*>* living = nullptr;

void enrol(entity_error_info* info) {
  if (!living) living = new std::vector<entity_error_info*>;
  living->push_back(info);
}

}  // namespace

entity_error_info::entity_error_info(int number, qel_outcome_severity_type severity, ENTITY* first, ENTITY* second,
                                     ENTITY* third)
    : error_info(number, severity) {
  for (ENTITY* entity : {first, second, third}) add_entity(entity);
  enrol(this);
}

entity_error_info::entity_error_info(entity_error_info const& source)
    : error_info(source), entities_(source.entities_) {
  enrol(this);
}

entity_error_info::~entity_error_info() { std::erase(*living, this); }

void entity_error_info::add_entity(ENTITY* entity) {
  if (entity && std::ranges::find(entities_, entity) == entities_.end()) entities_.push_back(entity);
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
  if (!living) return;
  for (entity_error_info* info : *living) info->forget(entity);
}

}  // namespace qel
