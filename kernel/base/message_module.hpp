// Error codes and their texts. A module is a block of codes, one for each row; no code is 0.
#pragma once

namespace qel {

struct message_list {
  char const* ident;
  char const* text;
};

// A component's table of messages, ended by a row of nulls. Its codes depend on its name and first identifier only, so
// are the same in every run. Modules may share a name.
class message_module {
 public:
  static constexpr int max_rows = 1000;

  message_module(char const* name, message_list const* rows);
  message_module(message_module const&) = delete;
  message_module& operator=(message_module const&) = delete;
  ~message_module();

  char const* name() const { return name_; }
  int message_code(int row) const { return first_code_ + row; }
  int row_count() const { return row_count_; }
  bool owns(int code) const { return code >= first_code_ && code < first_code_ + row_count_; }

 private:
  char const* name_;
  int first_code_ = 0;
  int row_count_ = 0;
};

// One of the kernel's own modules, whose codes are constants. Its rows are declared one by one with QEL_MESSAGE.
class kernel_message_module {
 public:
  static constexpr int max_modules = 100;

  constexpr explicit kernel_message_module(int number) : first_code_(number * message_module::max_rows) {}
  constexpr int message_code(int row) const { return first_code_ + row; }
  constexpr bool owns(int code) const { return code >= first_code_ && code < first_code_ + message_module::max_rows; }

 private:
  int first_code_;
};

bool register_message(int code, message_list message);

// Declares the constant IDENT and gives it its text.
#define QEL_MESSAGE(module, row, IDENT, text)            \
  inline constexpr int IDENT = module.message_code(row); \
  inline bool const IDENT##_registered = register_message(IDENT, {#IDENT, text})

// These answer for any number, 0 and unknown codes included.
char const* find_err_ident(int code);
char const* find_err_mess(int code);

}  // namespace qel
