/*
 * Judges whether a failed request is worth repeating at a finer position tolerance, carries out
 * that repeat as a recorded run, and counts the fixes held back while only closed forms are
 * allowed.
 */
#include "blnd/blend_fix/resolutions.hpp"

#include <algorithm>

#include "blnd/blend_stage4/result_checks.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "blnd/blend_util_init/weighed_choices.hpp"
#include "kernel/model/entity_list.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/tolerant.hpp"

namespace qel {

bool finer_resolution_may_help(failed_runs const& tried, ENTITY_LIST const& bodies) {
  return near_misses_are_told_apart() && may_resolve_finer() && tried.allowance.only_closed_forms() &&
         tried.told.code() != TVX_RADIUS_SMALL && std::ranges::none_of(bodies, is_tolerant);
}

run_record run_at_resolution(double finer, ENTITY_LIST const& bodies, api_step step) {
  retry_allowance::single_try once;
  run_record const made = record_run([&] {
    {
      // The inner block ends the finer tolerance before the bodies are checked, so that check does
      // not run under it.
      tolerance_scope const fine(QELresabs, finer);
      check_outcome(bulletin_block(step));
    }
    for (BODY const* body : bodies.array<BODY>()) reject_faulty_changes(body);
  });
  if (made.result.ok()) once.keep();
  return made;
}

bool exact_fixes::hold_back(failed_runs const& tried) {
  // The choice is weighed only if the allowance is limited to closed forms.
  if (!tried.allowance.only_closed_forms() || !weighed_choices::weigh(weighed_choices::exactness, any())) return false;
  ++held_back_;
  return true;
}

}  // namespace qel
