/*
 * Saves definitions under the name of their kind and restores them through a table from names to
 * functions, which registration objects fill. A null definition and a reference to one already
 * read have words of their own in place of a name.
 */
#include "kernel/geometry/subtype_object.hpp"

#include <functional>
#include <map>
#include <string>

#include "kernel/base/save_stream.hpp"

namespace qel {

namespace {

std::map<std::string, subtype_registration::restorer, std::less<>>& restorers() {
  // Registrations are static objects in other source files, with no fixed order of construction,
  // so the table is made on first use.
  static std::map<std::string, subtype_registration::restorer, std::less<>> all;
  return all;
}

}  // namespace

subtype_registration::subtype_registration(char const* type_name, restorer restore) {
  restorers()[type_name] = restore;
}

void save_subtype(subtype_object const* definition) {
  if (!definition) return write_word("null_subtype");
  write_shared(definition, [&] {
    write_word(definition->type_name());
    definition->save_data();
  });
}

use_handle<subtype_object> restore_subtype() {
  restore_nesting const nesting;
  std::string_view const kind = read_word();
  if (kind == "null_subtype") return nullptr;
  if (kind == shared_reference_word) return dynamic_cast<subtype_object*>(read_shared_reference());
  auto const found = restorers().find(kind);
  if (found == restorers().end()) restore_failed("unknown kind of curve or surface definition");
  use_handle<subtype_object> restored = found->second();
  note_shared_read(restored.get());
  return restored;
}

}  // namespace qel
