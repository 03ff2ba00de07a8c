// Raising and reporting failures.
//
// `sys_error` throws an `orvo_exception`; the API frame turns it into an `outcome`. Codes come from message modules and
// are positive; 0 is success. The kernel's own codes are in kernel/base/messages/.
#pragma once

#include <exception>
#include <vector>

#include "kernel/base/message_module.hpp"
#include "kernel/base/use_count.hpp"

namespace qel {

enum qel_outcome_severity_type { QEL_OUTCOME_FATAL = 0, QEL_OUTCOME_ERROR = 1, QEL_OUTCOME_PROBLEM = 2 };

// What more is known of a failure than its code. Subclasses add entities, positions and the like.
class error_info : public use_counted {
 public:
  explicit error_info(int number = 0, qel_outcome_severity_type severity = QEL_OUTCOME_FATAL)
      : number_(number), severity_(severity) {}

  int error_number() const { return number_; }
  void set_error_number(int number) { number_ = number; }
  qel_outcome_severity_type severity() const { return severity_; }
  // Tells subclasses apart; each takes its number from `assign_error_type_no`.
  virtual int type() const { return 0; }

 private:
  int number_;
  qel_outcome_severity_type severity_;
};

int assign_error_type_no();

class outcome {
 public:
  outcome(int code = 0, error_info* info = nullptr) : code_(code), info_(info) {}

  bool ok() const { return code_ == 0; }
  int error_number() const { return code_; }
  error_info* get_error_info() const { return info_.get(); }
  char const* message() const { return find_err_mess(code_); }

 private:
  int code_;
  use_handle<error_info> info_;
};

class orvo_exception : public std::exception {
 public:
  explicit orvo_exception(int code, error_info* info = nullptr) : result_(code, info) {}

  int error_number() const { return result_.error_number(); }
  error_info* get_error_info() const { return result_.get_error_info(); }
  outcome const& result() const { return result_; }
  char const* what() const noexcept override { return result_.message(); }

 private:
  outcome result_;
};

// The information may be new or shared; it lives as long as something refers to it. Code 0 is raised as an
// interruption.
[[noreturn]] void sys_error(int code, error_info* info = nullptr);

// Raises a failed outcome again.
inline void check_outcome(outcome const& result) {
  if (!result.ok()) sys_error(result.error_number(), result.get_error_info());
}

// Warnings gather, up to a limit, until they are cleared: the outermost API frame does so as it opens.
void sys_warning(int code);
std::vector<int> const& get_warnings();
void init_warnings();

// An application may ask for the running operation to stop, also from a signal handler or another thread. The request
// stays pending, and every poll raises BASE_INTERRUPTED, until the outermost API frame clears it as it closes.
void interrupt_orvo();
bool orvo_interrupted();
void clear_interrupt();
void ORVOExceptionCheck(char const* where = nullptr);

// Runs the work and gives back its failure in place of raising it. Nothing is rolled back, and an interruption is never
// swallowed.
template <class Work>
outcome trap_errors(Work&& work) {
  try {
    work();
  } catch (orvo_exception const& error) {
    ORVOExceptionCheck();
    return error.result();
  }
  return outcome();
}

}  // namespace qel
