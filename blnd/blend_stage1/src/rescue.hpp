// Attempts to save a run that has already failed.
#pragma once

#include "kernel/base/errors.hpp"
#include "kernel/base/messages/base.hpp"

namespace qel {

// An attempt that needs something the library lacks has simply failed, so that the caller hears of the first failure.
template <class Attempt>
auto try_rescue(Attempt attempt) -> decltype(attempt()) {
  try {
    return attempt();
  } catch (orvo_exception const& error) {
    if (error.error_number() != BASE_NOT_IMPLEMENTED) throw;
    return {};
  }
}

}  // namespace qel
