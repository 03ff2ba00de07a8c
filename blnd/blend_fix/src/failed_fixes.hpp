// The fixes that have failed in the operation that is under way.
//
// What fails is tried in other ways, and different ways often come to the same fix of the same body. It would fail in
// the same manner each time. So it is recalled, and what it has cost counts as spent again, so that nothing depends on
// this but the time.
#pragma once

#include <functional>

#include "kernel/base/errors.hpp"

namespace qel {

class ENTITY_LIST;

// A fix that fails must have left the body as it was. It says in `exhausted` whether it gave up for its costs alone. If
// it has failed in all ways but the coarser resolutions, which were held back then, it gets that failure and only has
// to try these.
using fix_to_remember = std::function<outcome(outcome const* failed, bool& exhausted)>;
outcome run_unless_it_has_failed(ENTITY_LIST const& ents, bool pre_process, int& stage, fix_to_remember const& fix);

}  // namespace qel
