// The ways in which a blend may go on past a contact: stop and be capped, or roll on to another entity.
//
// Ownership: the contact owns its options, as long as it lives; every other pointer to one, `next` included, only
// refers to it. The order of a list matters, since each search takes the first that suits.
#pragma once

#include <span>

#include "blnd/blend_util_geom/parameter_info.hpp"

namespace qel {

class ENTITY;

enum bl_option_kind { bl_option_non_univex = -1, bl_option_rollon = 0, bl_option_univex = 1 };

class bl_ent_list {
 public:
  ENTITY* entity = nullptr;
  bl_par_info par;
  bl_option_kind kind = bl_option_rollon;
  bool preferred = false;  // The user's instruction asks for it.
  bl_ent_list* next = nullptr;

  bool is_cap() const { return kind != bl_option_rollon; }

  // Links `other` behind `list` and answers the head. Any of the lists here may be empty.
  static bl_ent_list* add(bl_ent_list* list, bl_ent_list* other);
  static bl_ent_list* cap_option(bl_ent_list* list);
  static bl_ent_list* rollon_option(bl_ent_list* list, bool (*accept)(ENTITY const*) = nullptr);
};

// Looks at the options themselves, up to the first null one, and not along their links.
bl_ent_list* find_cap_option(std::span<bl_ent_list* const> options);

}  // namespace qel
