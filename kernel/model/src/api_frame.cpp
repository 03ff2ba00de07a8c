/*
 * Wraps the work of an API call so that it either succeeds as a whole or is rolled back and
 * reported as an outcome. A call claims the models for its thread, traces its name, opens a frame,
 * and then runs version setting, checks, journal and work inside a bulletin board. Calls nested on
 * the same thread share the claim, but each full frame has a board of its own.
 */
#include "kernel/model/api_frame.hpp"

#include <atomic>
#include <thread>

#include "kernel/base/debug.hpp"
#include "kernel/base/messages/api.hpp"
#include "kernel/base/messages/base.hpp"
#include "kernel/geometry/evaluation_memory.hpp"
#include "kernel/model/bulletin_board.hpp"

namespace qel {

namespace {

constexpr unsigned trace_calls = 10;
constexpr unsigned trace_results = 20;

// Needs no lock: frames are opened only after the claim is granted, so one thread at a time
// changes it.
int open_frames = 0;
std::atomic<std::thread::id> thread_in_operation;

// The outermost frame claims all models for its thread.
class thread_claim {
 public:
  thread_claim() : is_nested_(thread_in_operation.load() == std::this_thread::get_id()) {
    std::thread::id nobody;
    // The exchange succeeds only while no thread holds the claim. A second thread is not made to
    // wait; its call ends with API_BUSY.
    granted_ = is_nested_ || thread_in_operation.compare_exchange_strong(nobody, std::this_thread::get_id());
  }
  thread_claim(thread_claim const&) = delete;
  thread_claim& operator=(thread_claim const&) = delete;
  ~thread_claim() {
    // A nested claim leaves the mark alone, or another thread could enter while the outer call is
    // still at work.
    if (granted_ && !is_nested_) thread_in_operation.store({});
  }
  bool granted() const { return granted_; }

 private:
  bool is_nested_;
  bool granted_;
};

// Warnings and interruptions belong to the outermost call.
class frame_scope {
 public:
  frame_scope() : outermost_(open_frames++ == 0) {
    if (!outermost_) return;
    init_warnings();
    start_operation_afresh();
  }
  frame_scope(frame_scope const&) = delete;
  frame_scope& operator=(frame_scope const&) = delete;
  ~frame_scope() {
    if (outermost_) clear_interrupt();
    --open_frames;
  }
  bool outermost() const { return outermost_; }

 private:
  bool outermost_;
};

outcome trapped(api_step work) {
  try {
    return work();
  } catch (orvo_exception const& error) {
    return error.result();
  }
}

// Any other exception leaves through the board's destructor, which rolls back.
outcome in_board(api_step work) {
  bulletin_board board;
  outcome result = trapped(work);
  // An interruption turns even finished work into a failure, so the board is not kept.
  if (result.ok() && orvo_interrupted()) result = outcome(BASE_INTERRUPTED);
  if (result.ok()) board.keep();
  return result;
}

outcome traced(api_trace const& trace, api_step work) {
  // Declared before the frame and so destroyed after it: the frame count is back down before
  // another thread can enter.
  thread_claim const claim;
  if (!claim.granted()) return outcome(API_BUSY);
  if (trace.name) QEL_TRACE(api_module_header, trace_calls, "%s %s\n", trace.opening, trace.name);
  frame_scope const frame;
  outcome const result = trapped(work);
  if (!frame.outermost()) ORVOExceptionCheck(trace.name);
  if (trace.name && trace.tells_result)
    QEL_TRACE(api_module_header, trace_results, "leaving %s: %s\n", trace.name, find_err_ident(result.error_number()));
  else if (trace.name)
    QEL_TRACE(api_module_header, trace_results, "leaving %s\n", trace.name);
  return result;
}

}  // namespace

// No board, checks or journal here, so a failure in the work is reported but not rolled back by
// this frame.
outcome api_reduced_frame(char const* name, api_step work) { return traced({name}, work); }

outcome api_frame(api_trace const& trace, OrvoOptions* options, api_step checks, api_step journal, api_step work) {
  auto const body = [&] {
    ORVOExceptionCheck("API");
    orvo_version_span const version(options ? options->get_version() : nullptr);
    // Checks precede the journal, so a call they refuse is not recorded. Both run inside the
    // board, where their errors become the outcome.
    if (api_check_on()) check_outcome(checks());
    if (journal_wanted(options)) check_outcome(journal());
    return work();
  };
  return traced(trace, [&] { return in_board(body); });
}

outcome bulletin_block(api_step work) {
  outcome const result = in_board(work);
  ORVOExceptionCheck();
  return result;
}

}  // namespace qel
