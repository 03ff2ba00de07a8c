/*
 * Writes titled debug values to a C stream and keeps the modules whose trace levels are set by
 * name. A module takes its first level from the QEL_DEBUG environment variable when it is
 * constructed, and set_debug_level changes it later through the registry. What prints a value goes
 * through orvo_fprintf, which drops the output when the file is null.
 */
#include "kernel/base/debug.hpp"

#include <charconv>
#include <cstdarg>
#include <cstdlib>
#include <ctime>
#include <string>

#include "kernel/base/src/registry.hpp"

namespace qel {

FILE* debug_file_ptr = stderr;

namespace {

constexpr int title_width = 16;

unsigned level_from_environment(char const* name) {
  char const* setting = std::getenv("QEL_DEBUG");
  if (!setting) return 0;
  // The comma put in front lets one search find whole names only: in "api=2,error=10" the key
  // ",error=" is found and gives 10, while "myerror=10" does not match it.
  std::string const entries = std::string(",") + setting;
  std::string const key = std::string(",") + name + "=";
  std::size_t const at = entries.find(key);
  unsigned level = 0;
  // Reading stops at the next comma, and text that is not a number leaves the level at 0.
  if (at != std::string::npos)
    std::from_chars(entries.data() + at + key.size(), entries.data() + entries.size(), level);
  return level;
}

}  // namespace

module_debug api_module_header("api");

module_debug::module_debug(char const* name) : name_(name), level_(level_from_environment(name)) {
  registry<module_debug>().push_back(this);
}

module_debug::~module_debug() { std::erase(registry<module_debug>(), this); }

bool set_debug_level(std::string_view name, unsigned level) {
  bool found = false;
  // The loop does not stop at the first match, since modules may share a name and each of them
  // gets the level.
  for (module_debug* candidate : registry<module_debug>()) {
    if (name != candidate->name()) continue;
    candidate->set_level(level);
    found = true;
  }
  return found;
}

int orvo_fprintf(FILE* file, char const* format, ...) {
  if (!file) return 0;
  va_list arguments;
  va_start(arguments, format);
  int const written = std::vfprintf(file, format, arguments);
  va_end(arguments);
  return written;
}

int orvo_printf(char const* format, ...) {
  if (!debug_file_ptr) return 0;
  va_list arguments;
  va_start(arguments, format);
  int const written = std::vfprintf(debug_file_ptr, format, arguments);
  va_end(arguments);
  return written;
}

int orvo_getchar() { return std::getchar(); }

void debug_pointer(void const* pointer, FILE* file) {
  if (pointer) {
    orvo_fprintf(file, "%p", pointer);
  } else {
    orvo_fprintf(file, "NULL");
  }
}

void debug_real(double value, FILE* file) { orvo_fprintf(file, "%.10g", value); }

void debug_newline(FILE* file) { orvo_fprintf(file, "\n"); }

void debug_title(char const* title, FILE* file) { orvo_fprintf(file, "\t%-*s: ", title_width, title ? title : ""); }

// A tab and 18 blanks, as wide as a title of up to 16 characters with its colon and blank, so that
// further lines stand under the first value.
char const* debug_leader() {
  static std::string const leader = "\t" + std::string(title_width + 2, ' ');
  return leader.c_str();
}

void debug_string(char const* title, char const* value, FILE* file) {
  debug_title(title, file);
  orvo_fprintf(file, "%s\n", value ? value : "NULL");
}

void debug_int(char const* title, int value, FILE* file) {
  debug_title(title, file);
  orvo_fprintf(file, "%d\n", value);
}

void debug_real(char const* title, double value, FILE* file) {
  debug_title(title, file);
  debug_real(value, file);
  debug_newline(file);
}

void debug_old_pointer(char const* title, void const* pointer, FILE* file) {
  debug_title(title, file);
  debug_pointer(pointer, file);
  debug_newline(file);
}

void debug_new_pointer(char const* title, void const* pointer, FILE* file) { debug_old_pointer(title, pointer, file); }

void time_val::debug(FILE* file) const { orvo_fprintf(file, "%.3f", seconds_); }

time_val abs_time() { return time_val(static_cast<double>(std::clock()) / CLOCKS_PER_SEC); }

void debug_time(char const* title, FILE* file) {
  // All callers share this one time, so each call prints the processor time used since the last
  // call, whatever its title was.
  static time_val previous;
  time_val const now = abs_time();
  debug_real(title, (now - previous).seconds(), file);
  previous = now;
}

}  // namespace qel
