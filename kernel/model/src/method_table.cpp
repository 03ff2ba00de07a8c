/*
 * Keeps functions in a map keyed by class number, method name and argument type, and runs the one
 * registered for an entity's own class or else for its nearest ancestor that has one.
 */
#include "kernel/model/method_table.hpp"

#include <map>
#include <tuple>

#include "kernel/model/entity.hpp"

namespace qel {

namespace {

using method_key = std::tuple<int, std::string, std::string>;

std::map<method_key, method_function>& methods() {
  static std::map<method_key, method_function> table;
  return table;
}

method_key key_of(entity_type const& type, METHOD_ID const& id) { return {type.number, id.name(), id.argument_type()}; }

}  // namespace

void add_entity_method(entity_type const& type, METHOD_ID const& id, method_function function) {
  methods()[key_of(type, id)] = function;
}

int ENTITY::call_method(METHOD_ID const& id, METHOD_ARGS const& arguments) {
  if (id.argument_type() != arguments.id()) return 0;
  for (entity_type const* ancestor = &type(); ancestor; ancestor = ancestor->parent) {
    auto const found = methods().find(key_of(*ancestor, id));
    // A null function registered for a class does not end the search; its parent is tried next.
    if (found != methods().end() && found->second) return found->second(this, arguments);
  }
  return 0;
}

}  // namespace qel
