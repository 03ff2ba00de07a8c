// Diagnostic output. Every printer accepts a null file and then prints nothing.
#pragma once

#include <cstdio>
#include <string_view>

namespace qel {

// Standard error unless the application changes it; null silences the library.
extern FILE* debug_file_ptr;

// A named level of diagnostic detail, 0 until raised. The environment variable QEL_DEBUG sets levels at load time:
// QEL_DEBUG=blending=30,api=20.
class module_debug {
 public:
  explicit module_debug(char const* name);
  module_debug(module_debug const&) = delete;
  module_debug& operator=(module_debug const&) = delete;
  ~module_debug();

  char const* name() const { return name_; }
  unsigned level() const { return level_; }
  void set_level(unsigned level) { level_ = level; }
  bool at_least(unsigned level) const { return level_ >= level; }

 private:
  char const* name_;
  unsigned level_;
};

// Sets every module of that name; false when there is none.
bool set_debug_level(std::string_view name, unsigned level);

extern module_debug api_module_header;

[[gnu::format(printf, 2, 3)]] int orvo_fprintf(FILE* file, char const* format, ...);
// Prints to `debug_file_ptr`.
[[gnu::format(printf, 1, 2)]] int orvo_printf(char const* format, ...);
int orvo_getchar();

// Prints when the module's level is at least `level`; otherwise the arguments are not evaluated.
#define QEL_TRACE(module, level, ...)                                        \
  do {                                                                       \
    if ((module).at_least(level)) orvo_fprintf(debug_file_ptr, __VA_ARGS__); \
  } while (false)

void debug_pointer(void const* pointer, FILE* file = debug_file_ptr);
void debug_real(double value, FILE* file = debug_file_ptr);
void debug_newline(FILE* file = debug_file_ptr);
// Starts a line with a title, padded so that values line up.
void debug_title(char const* title, FILE* file = debug_file_ptr);
// The indent of a line that continues a titled one.
char const* debug_leader();

// A title, a value and a new line.
void debug_string(char const* title, char const* value, FILE* file = debug_file_ptr);
void debug_int(char const* title, int value, FILE* file = debug_file_ptr);
void debug_real(char const* title, double value, FILE* file = debug_file_ptr);
// For a pointer to something printed elsewhere, and to something that the printed object owns.
void debug_old_pointer(char const* title, void const* pointer, FILE* file = debug_file_ptr);
void debug_new_pointer(char const* title, void const* pointer, FILE* file = debug_file_ptr);

// A stretch of processor time.
class time_val {
 public:
  explicit time_val(double seconds = 0.0) : seconds_(seconds) {}
  double seconds() const { return seconds_; }
  time_val operator-(time_val const& earlier) const { return time_val(seconds_ - earlier.seconds_); }
  void debug(FILE* file = debug_file_ptr) const;

 private:
  double seconds_;
};

time_val abs_time();
// Prints the time since the previous call.
void debug_time(char const* title, FILE* file = debug_file_ptr);

}  // namespace qel
