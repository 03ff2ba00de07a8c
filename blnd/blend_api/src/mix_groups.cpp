/*
 * Keeps the state of a blend in two groups as named attributes on the edges, which the functions
 * here put on, find and clear by name. Marks from an earlier run would be taken for current ones,
 * so the owners are cleared before new marks are put on.
 */
#include "blnd/blend_api/src/mix_groups.hpp"

#include <algorithm>
#include <string_view>

#include "kernel/model/named_attrib.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/topology.hpp"

namespace qel {

bool has_mark(ENTITY const* entity, std::string_view name) { return find_named_attrib(entity, name) != nullptr; }

ENTITY_LIST marked_edges(ENTITY const* owner, std::string_view name) {
  ENTITY_LIST found;
  for (EDGE* edge : edges_of(owner)) {
    if (has_mark(edge, name)) found.add(edge);
  }
  return found;
}

bool add_group_mark(ENTITY* entity, std::string_view name) {
  if (!is_a<EDGE>(entity)) return true;
  // The mark for what is to be made goes with either group. For names other than the mix group's,
  // it is the mix mark that stands in the way.
  if (name != to_be_made && has_mark(entity, name == mix_group ? base_group : mix_group)) return false;
  add_generic_named_attribute(entity, name);
  return true;
}

bool add_group_mark(ENTITY_LIST const& entities, std::string_view name) {
  for (ENTITY* entity : entities) {
    // After a refusal, the edges before it in the list keep their new marks.
    if (!add_group_mark(entity, name)) return false;
  }
  return true;
}

void remove_group_marks(ENTITY_LIST const& owners) {
  for (ENTITY* owner : owners) {
    for (EDGE* edge : edges_of(owner)) {
      for (std::string_view name :
           {mix_group, base_group, to_be_made, was_convex, was_concave, to_stay_sharp, carried_over})
        remove_generic_named_attribute(edge, name);
    }
  }
}

bool have_common(ENTITY_LIST const& a, ENTITY_LIST const& b) {
  return std::ranges::any_of(a, [&](ENTITY const* each) { return b.contains(each); });
}

}  // namespace qel
