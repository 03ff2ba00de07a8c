// The frame round every exported operation, and the block for a trial inside one.
//
//   outcome api_round(EDGE* edge, double radius, OrvoOptions* options) {
//     return api_frame(
//         "api_round", options,
//         [&] { check_edge(edge); check_non_neg_length(radius, "radius"); },  // when API checking is on
//         [&] { J_api_round(edge, radius, options); },                        // when the options ask for a journal
//         [&] { round(edge, radius); });
//   }
//
//   outcome trial = bulletin_block([&] { risky(body); });  // undone if it failed; the operation goes on
//
// The work fails by raising, or by returning a failed outcome; either way the model is rolled back. An exception that
// is not the kernel's also rolls back, and then goes on to the caller. Frames and blocks nest.
// An interruption is raised through nested frames, and is the outcome of the outermost.
//
// One thread at a time may work on models. While one is in a frame, the calls of others fail with API_BUSY and touch
// nothing. Functions without a frame, such as make_block, do not ask.
#pragma once

#include <type_traits>

#include "kernel/base/errors.hpp"
#include "kernel/model/api_checks.hpp"
#include "kernel/model/api_options.hpp"

namespace qel {

// A borrowed callable that gives nothing or an outcome. It must not outlive the call that it is passed to.
class api_step {
 public:
  api_step() = default;
  template <class Step>
  requires std::is_invocable_v<Step const&> api_step(Step const& step) : step_(&step), call_(&call<Step>) {}

  outcome operator()() const { return call_ ? call_(step_) : outcome(); }

 private:
  template <class Step>
  static outcome call(void const* step) {
    using result = std::invoke_result_t<Step const&>;
    static_assert(std::is_void_v<result> || std::is_same_v<result, outcome>, "a step gives nothing or an outcome");
    if constexpr (std::is_void_v<result>) {
      (*static_cast<Step const*>(step))();
      return {};
    } else {
      return (*static_cast<Step const*>(step))();
    }
  }

  void const* step_ = nullptr;
  outcome (*call_)(void const*) = nullptr;
};

// How a frame reports itself at the debug levels of the module "api". Without a name it is silent.
struct api_trace {
  char const* name = nullptr;
  char const* opening = "calling";
  bool tells_result = true;
};

// `{}` stands for a step that an operation lacks.
outcome api_frame(api_trace const& trace, OrvoOptions* options, api_step checks, api_step journal, api_step work);
inline outcome api_frame(char const* name, OrvoOptions* options, api_step checks, api_step journal, api_step work) {
  return api_frame(api_trace{name}, options, checks, journal, work);
}
inline outcome api_frame(char const* name, OrvoOptions* options, api_step checks, api_step work) {
  return api_frame(name, options, checks, {}, work);
}
inline outcome api_frame(char const* name, OrvoOptions* options, api_step work) {
  return api_frame(name, options, {}, {}, work);
}

// For start-up and shut-down: no board, version, checks or journal.
outcome api_reduced_frame(char const* name, api_step work);

// An interruption is never swallowed: it is raised again once the block is undone.
[[nodiscard]] outcome bulletin_block(api_step work);

}  // namespace qel
