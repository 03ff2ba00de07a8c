/*
 * Throws errors as exceptions, collects warnings, and carries a request to stop from
 * interrupt_orvo to the next ORVOExceptionCheck, which throws.
 */
#include "kernel/base/errors.hpp"

#include <atomic>
#include <string>

#include "kernel/base/debug.hpp"
#include "kernel/base/messages/base.hpp"

namespace qel {

namespace {

constexpr std::size_t max_warnings = 100;

module_debug error_debug("error");
std::atomic<bool> interrupt_pending = false;
std::vector<int> warnings;

}  // namespace

int assign_error_type_no() {
  static int last = 0;
  return ++last;
}

void sys_error(int code, error_info* info) {
  // Code 0 means success, so it cannot be thrown as it is.
  if (code == 0) code = BASE_INTERRUPTED;
  if (info && info->error_number() == 0) info->set_error_number(code);
  QEL_TRACE(error_debug, 10, "error %s: %s\n", find_err_ident(code), find_err_mess(code));
  throw orvo_exception(code, info);
}

void sys_warning(int code) {
  QEL_TRACE(error_debug, 10, "warning %s: %s\n", find_err_ident(code), find_err_mess(code));
  // Once the list is full, warnings are still traced but no longer kept, until init_warnings
  // empties it.
  if (warnings.size() < max_warnings) warnings.push_back(code);
}

std::vector<int> const& get_warnings() { return warnings; }

void init_warnings() { warnings.clear(); }

void interrupt_orvo() { interrupt_pending = true; }

bool orvo_interrupted() { return interrupt_pending; }

void clear_interrupt() { interrupt_pending = false; }

void ORVOExceptionCheck(char const* where) {
  // Throwing does not clear the request, so later checks throw too until clear_interrupt is
  // called.
  if (!interrupt_pending) return;
  if (where) QEL_TRACE(error_debug, 10, "interrupted in %s\n", where);
  sys_error(BASE_INTERRUPTED);
}

}  // namespace qel
