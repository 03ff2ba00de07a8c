// Debug output that mixes text with records:
//
//   QEL_TRACE_ITEMS(blend1_module_header, 40, "\nedge ", edge, " at ", position, " smooth ", is_smooth);
//
// Text is printed as it stands, a bool as "T" or "F", an integer as by %d, a real as by %g and a pointer by
// `debug_pointer`. Anything else is asked for its own `debug`, or, if it is a function of the file, is called.
#pragma once

#include <cstdio>
#include <type_traits>

#include "kernel/base/debug.hpp"

namespace qel {

template <class Item>
void debug_item(FILE* file, Item const& item) {
  if constexpr (std::is_convertible_v<Item const&, char const*>) {
    orvo_fprintf(file, "%s", static_cast<char const*>(item));
  } else if constexpr (std::is_same_v<Item, bool>) {
    orvo_fprintf(file, "%s", item ? "T" : "F");
  } else if constexpr (std::is_integral_v<Item> || std::is_enum_v<Item>) {
    orvo_fprintf(file, "%d", static_cast<int>(item));
  } else if constexpr (std::is_floating_point_v<Item>) {
    orvo_fprintf(file, "%g", item);
  } else if constexpr (std::is_pointer_v<Item>) {
    debug_pointer(item, file);
  } else if constexpr (std::is_convertible_v<Item const&, void const*>) {
    debug_pointer(static_cast<void const*>(item), file);
  } else if constexpr (std::is_invocable_v<Item const&, FILE*>) {
    item(file);
  } else if constexpr (requires { item.debug(file); }) {
    item.debug(file);
  } else {
    item.debug("\t", file);
  }
}

template <class... Items>
void debug_items(FILE* file, Items const&... items) {
  (debug_item(file, items), ...);
}

// Prints when the module's level is at least `level`; otherwise the items are not evaluated.
#define QEL_TRACE_ITEMS(module, level, ...)                                 \
  do {                                                                      \
    if ((module).at_least(level)) debug_items(debug_file_ptr, __VA_ARGS__); \
  } while (false)

// An item for what a pointer points to, or for "null".
template <class Pointer>
auto or_null(Pointer const& pointer) {
  return [&pointer](FILE* file) { pointer ? debug_item(file, *pointer) : debug_item(file, "null"); };
}

}  // namespace qel
