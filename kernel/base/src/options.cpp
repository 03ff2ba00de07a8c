/*
 * Holds named options, each with a type, a current value, a default and a stack of earlier values.
 * Options enter the registry when constructed, where find_option looks them up by name or
 * abbreviation. A push saves the old value before the new one takes its place, and pop or the end
 * of an option_scope brings it back.
 */
#include "kernel/base/options.hpp"

#include <algorithm>
#include <utility>

#include "kernel/base/messages/base.hpp"
#include "kernel/base/src/registry.hpp"

namespace qel {

// A '#' in the name marks the shortest abbreviation: "tim#ing" is stored as "timing" with
// shortest_ 3, so "tim" matches and "ti" does not. Without a mark only the full name matches.
option_header::option_header(std::string_view name, option_type type, stored_value value)
    : name_(name),
      shortest_(std::min(name.find('#'), name.size())),
      type_(type),
      value_(value),
      default_(std::move(value)) {
  std::erase(name_, '#');
  registry<option_header>().push_back(this);
}

option_header::option_header(char const* name, bool value) : option_header(name, logical_option, {value, 0.0, {}}) {}
option_header::option_header(char const* name, int value) : option_header(name, int_option, {value, 0.0, {}}) {}
option_header::option_header(char const* name, double value) : option_header(name, double_option, {0, value, {}}) {}
option_header::option_header(char const* name, char const* value)
    : option_header(name, string_option, {0, 0.0, value ? value : ""}) {}

option_header::~option_header() { std::erase(registry<option_header>(), this); }

bool option_header::matches(std::string_view abbreviation) const {
  return abbreviation.size() >= shortest_ && name_.starts_with(abbreviation);
}

bool option_header::is_default() const {
  // The type need not be looked at, since set leaves the fields of other types equal to the
  // default.
  return value_.whole == default_.whole && value_.real == default_.real && value_.text == default_.text;
}

void option_header::reset() { value_ = default_; }

void option_header::set(int value) {
  switch (type_) {
    case logical_option: value_.whole = value != 0; break;
    case int_option: value_.whole = value; break;
    // A whole number is welcome in a real option, but the overload for double refuses an integer
    // option, where a fraction would be lost.
    case double_option: value_.real = value; break;
    case string_option: sys_error(BASE_OPTION_TYPE);
  }
}

void option_header::set(double value) {
  if (type_ != double_option) sys_error(BASE_OPTION_TYPE);
  value_.real = value;
}

void option_header::set(char const* value) {
  if (type_ != string_option || !value) sys_error(BASE_OPTION_TYPE);
  value_.text = value;
}

template <class Value>
void option_header::push_and_set(Value value) {
  stored_value previous = value_;
  set(value);
  // Saved only after set has succeeded: if it throws on a wrong type, the stack is unchanged and
  // no pop is owed.
  pushed_.push_back(std::move(previous));
}

void option_header::push(int value) { push_and_set(value); }
void option_header::push(double value) { push_and_set(value); }
void option_header::push(char const* value) { push_and_set(value); }

void option_header::pop() {
  if (pushed_.empty()) return;
  value_ = std::move(pushed_.back());
  pushed_.pop_back();
}

option_scope::~option_scope() {
  if (option_) option_->pop();
}

option_header* find_option(std::string_view name) {
  option_header* abbreviated = nullptr;
  for (option_header* option : registry<option_header>()) {
    if (option->name() == name) return option;
    // A full name wins at once. Among abbreviations the first by alphabet wins, whatever the order
    // of registration: with "ab#d" and "ab#c", "ab" finds "abc".
    if (option->matches(name) && (!abbreviated || option->name() < abbreviated->name())) abbreviated = option;
  }
  return abbreviated;
}

std::vector<option_header*> all_options() {
  // Sorts a copy, so the registry keeps its own order.
  std::vector<option_header*> options = registry<option_header>();
  std::ranges::stable_sort(options, {}, &option_header::name);
  return options;
}

}  // namespace qel
