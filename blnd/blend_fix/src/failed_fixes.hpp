// The fixes that have failed in the operation that is under way.
//
// What fails is tried in other ways, and different ways often come to the same fix of the same body. It would fail in
// the same manner each time. So it is recalled, and what it has cost counts as spent again, so that nothing depends on
// this but the time. Where a later way has served, those before it are left out when the same fix is asked for again.
#pragma once

#include <functional>

#include "blnd/blend_util_init/retry_allowance.hpp"
#include "kernel/base/errors.hpp"

namespace qel {

class ENTITY_LIST;

// The way that has served a fix after others had failed.
struct later_way {
  char const* name = nullptr;  // null if there is none, or if it cannot be taken first
  retry_allowance::cost cost_before{};
  long held_back_before = 0;  // see exact_fixes
};

struct fix_history {
  // If the fix has failed in all ways but the coarser resolutions, which were held back then, this is that failure, and
  // only these are to be tried.
  outcome const* failed = nullptr;
  // The one to begin with. The fix leaves here what has served now.
  later_way served{};
  // Left by the fix if it gave up for its costs alone.
  bool exhausted = false;
};

// A fix that fails must have left the body as it was.
using fix_to_remember = std::function<outcome(fix_history&)>;
outcome run_unless_it_has_failed(ENTITY_LIST const& ents, bool pre_process, int& stage, fix_to_remember const& fix);

}  // namespace qel
