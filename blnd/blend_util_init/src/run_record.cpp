/*
 * Nested runs each keep their record in a local variable, and current points to that of the
 * innermost. A recording object puts a record in place for the length of a step, and on its way
 * out, also after an exception, hands the findings on to the record around it.
 */
#include "blnd/blend_util_init/run_record.hpp"

namespace qel {

namespace {

run_record* current = nullptr;

class recording {
 public:
  explicit recording(run_record& record) : record_(record) { current = &record; }
  ~recording() {
    // Restored first, since note_in_record writes to current: otherwise the findings would only go
    // back into the record that they came from.
    current = outer_;
    note_findings_of(record_);
  }
  recording(recording const&) = delete;
  recording& operator=(recording const&) = delete;

 private:
  run_record const& record_;
  // Initialised before the constructor's body overwrites current, so it still holds the record of
  // the run outside, or null.
  run_record* const outer_ = current;
};

}  // namespace

run_record record_run(api_step step) {
  run_record made;
  recording const noted(made);
  made.result = bulletin_block(step);
  return made;
}

run_record record_findings(std::function<void()> const& step) {
  run_record made;
  recording const noted(made);
  step();
  return made;
}

void note_findings_of(run_record const& run) {
  // What is not listed, such as is_final or cut_short, stays with the run that noted it.
  for (auto const finding :
       {&run_record::limits_hit, &run_record::caps_beside_edges, &run_record::mitres_missed,
        &run_record::faces_outgrown, &run_record::tips_passed, &run_record::caps_missed, &run_record::starts_missed,
        &run_record::cusps_missed, &run_record::edges_used_up, &run_record::made_in_parts, &run_record::edge_followed,
        &run_record::rims_came_late, &run_record::faces_joined, &run_record::stopped_short}) {
    if (run.*finding) note_in_record(finding);
  }
}

void note_in_record(bool run_record::*finding) {
  if (current) current->*finding = true;
}

}  // namespace qel
