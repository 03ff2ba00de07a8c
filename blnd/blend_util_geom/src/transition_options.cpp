/*
 * Joins linked lists of blend options and searches them, with null as the answer when no entry
 * fits.
 */
#include "blnd/blend_util_geom/transition_options.hpp"

namespace qel {

bl_ent_list* bl_ent_list::add(bl_ent_list* list, bl_ent_list* other) {
  // Stepping along the links instead of the nodes lets an empty list take other as its head.
  bl_ent_list** link = &list;
  while (*link) link = &(*link)->next;
  *link = other;
  return list;
}

bl_ent_list* bl_ent_list::cap_option(bl_ent_list* list) {
  while (list && !list->is_cap()) list = list->next;
  return list;
}

bl_ent_list* bl_ent_list::rollon_option(bl_ent_list* list, bool (*accept)(ENTITY const*)) {
  while (list && (list->is_cap() || (accept && !accept(list->entity)))) list = list->next;
  return list;
}

bl_ent_list* find_cap_option(std::span<bl_ent_list* const> options) {
  for (bl_ent_list* option : options) {
    // A null entry ends the search with null, even if a cap follows it.
    if (!option || option->is_cap()) return option;
  }
  return nullptr;
}

}  // namespace qel
