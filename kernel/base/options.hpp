// Named run-time options.
//
// An option is a static object that registers itself. A '#' in its name marks the shortest abbreviation that finds it;
// without one only the full name does. Read an option at each use. Reading it as the wrong type gives off, 0 or "".
#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace qel {

enum option_type { logical_option, int_option, double_option, string_option };

class option_header {
 public:
  option_header(char const* name, bool value);
  option_header(char const* name, int value);
  option_header(char const* name, double value);
  option_header(char const* name, char const* value);
  option_header(option_header const&) = delete;
  option_header& operator=(option_header const&) = delete;
  ~option_header();

  // The name without a '#' before it.
  std::string const& name() const { return name_; }
  bool matches(std::string_view abbreviation) const;
  option_type type() const { return type_; }

  bool on() const { return count() != 0; }
  int count() const { return value_.whole; }
  double value() const { return value_.real; }
  char const* string() const { return value_.text.c_str(); }
  bool is_default() const;

  // An integer serves a logical or a double option too. Any other mismatch raises BASE_OPTION_TYPE.
  void set(int value);
  void set(double value);
  void set(char const* value);
  void reset();

  void push(int value);
  void push(double value);
  void push(char const* value);
  // Does nothing when nothing is pushed.
  void pop();

 private:
  // Only the member that suits the type is ever set. Nearly every source reads this header, so it is kept plain.
  struct stored_value {
    int whole = 0;
    double real = 0.0;
    std::string text;
  };

  option_header(std::string_view name, option_type type, stored_value value);
  template <class Value>
  void push_and_set(Value value);

  std::string name_;
  std::size_t shortest_;
  option_type type_;
  stored_value value_;
  stored_value default_;
  std::vector<stored_value> pushed_;
};

// A full name wins over an abbreviation. Null when there is no such option.
option_header* find_option(std::string_view name);

// In order of name.
std::vector<option_header*> all_options();

// Gives an option a value for the length of a scope; does nothing when `wanted` is false.
class [[nodiscard]] option_scope {
 public:
  template <class Value>
  option_scope(option_header& option, Value value, bool wanted = true) : option_(wanted ? &option : nullptr) {
    if (option_) option_->push(value);
  }
  option_scope(option_scope const&) = delete;
  option_scope& operator=(option_scope const&) = delete;
  ~option_scope();

 private:
  option_header* option_;
};

}  // namespace qel
