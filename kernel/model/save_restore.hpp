// Saving entities as text (.orx), with all that they lead to, and restoring them.
//
//   orx <version> <records> <top-level entities>
//   <number> <identifiers, most derived first, joined by '-'> <fields, base class first> #
//   ...
//   end
//
// A pointer is '$' and the number of a record, or $-1. The same model always gives the same text. Saving changes
// nothing; a restore that fails leaves nothing behind. The version written is get_save_version_number().
#pragma once

#include <cstdio>
#include <string>
#include <string_view>

#include "kernel/base/errors.hpp"
#include "kernel/model/entity_list.hpp"

namespace qel {

class BODY;
class OrvoOptions;

// These raise.
std::string save_to_string(ENTITY_LIST const& entities);
std::string save_to_string(ENTITY const* entity);
ENTITY_LIST restore_from_string(std::string_view text);
// The text must hold one body.
BODY* restore_body_from_string(std::string_view text);

// Restoring appends to the list.
outcome api_save_entity_list(FILE* file, ENTITY_LIST const& entities, OrvoOptions* options = nullptr);
outcome api_restore_entity_list(FILE* file, ENTITY_LIST& entities, OrvoOptions* options = nullptr);
// A file that is there already is replaced when the new one is complete, so a full disk leaves it as it was.
outcome api_save_entity_list_file(char const* path, ENTITY_LIST const& entities, OrvoOptions* options = nullptr);
outcome api_restore_entity_list_file(char const* path, ENTITY_LIST& entities, OrvoOptions* options = nullptr);

// Prints the entity and all that it leads to.
void debug_entity(ENTITY const* entity, FILE* file);

}  // namespace qel
