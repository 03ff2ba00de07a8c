// What is tried again after a failure, and in which order.
//
// Blends can be made in several ways, and each way may call on something that has several ways of its own: a call, the
// request in one body, and a fix. Each of these has a table with a row for each way, which docs/internals/methods.md
// shows too. A way is tried where it applies and all above it have failed. A failed run leaves no trace in the model.
#pragma once

#include <cstddef>
#include <functional>

#include "blnd/blend_util_init/blend_debug.hpp"
#include "blnd/blend_util_init/retry_allowance.hpp"
#include "blnd/blend_util_init/run_record.hpp"

namespace qel {

// `Request` is what is to be made. It has a `title` for the trace, and a member `tried` for the conditions to look at.
// The functions of its ways are its members, or take it if they are too many for one class.
template <class Request, class Condition = bool (Request::*)() const, class Run = run_record (Request::*)()>
struct way {
  char const* name;
  Condition applies;
  Run run;
  bool tells_error = false;    // If all ways fail, the caller gets the error of the last such one.
  bool ignores_costs = false;  // It is tried even if the allowance is used up. So is one that applies always.
};
constexpr std::nullptr_t always = nullptr;
constexpr bool tells_its_error = true, keeps_the_error = false, at_any_cost = true;

struct failed_runs {
  retry_allowance const allowance;
  run_record told{};  // The one whose error the caller would get now.
  run_record latest{};
};

// Runs a way that costs nothing if it fails: those below it are to get as far as without it.
template <class Run>
run_record run_free_of_charge(Run run) {
  retry_allowance::cost const before = retry_allowance::spent_so_far();
  run_record const made = run();
  if (!made.result.ok()) retry_allowance::give_back_since(before);
  return made;
}

// A request that is made a second time may know how a way has failed before.
template <class Way, class Request>
run_record run_way(Way const& each, Request& request) {
  if constexpr (requires { request.run_or_recall(each); }) {
    return request.run_or_recall(each);
  } else {
    return std::invoke(each.run, request);
  }
}

template <class Ways, class Request>
outcome try_ways(Ways const& ways, Request& request) {
  failed_runs& tried = request.tried;
  for (auto const& each : ways) {
    bool const affordable = !each.applies || each.ignores_costs || tried.allowance.left();
    if (!affordable || (each.applies && !std::invoke(each.applies, request))) continue;
    QEL_TRACE(blending_module_header, 10, "\n%s, %s", Request::title, each.name);
    run_record const made = run_way(each, request);
    if ((made.result.ok() && !made.is_provisional) || made.is_final) return made.result;
    if (!made.result.ok())
      QEL_TRACE(blending_module_header, 10, "\n%s, %s, failed: %s", Request::title, each.name, made.result.message());
    if (each.tells_error) tried.told = made;
    tried.latest = made;
  }
  return tried.told.result;
}

}  // namespace qel
