// Names for the values of an enumeration, as printed and saved.
#pragma once

#include <optional>
#include <string_view>

namespace qel {

struct enum_entry {
  int value;
  char const* name;
};

inline constexpr enum_entry enum_table_end{-9999, nullptr};

// Refers to a static array closed by `enum_table_end`.
class enum_table {
 public:
  constexpr explicit enum_table(enum_entry const* entries) : entries_(entries) {}

  // Null for a value that is not in the table.
  constexpr char const* string(int value) const {
    enum_entry const* entry = entries_;
    while (entry->name && entry->value != value) ++entry;
    return entry->name;
  }

  constexpr std::optional<int> value(std::string_view name) const {
    for (enum_entry const* entry = entries_; entry->name; ++entry) {
      if (name == entry->name) return entry->value;
    }
    return std::nullopt;
  }

 private:
  enum_entry const* entries_;
};

}  // namespace qel
