/*
 * Wraps one run of a fix and remembers how it came out, keyed by a hash of the request, a hash of
 * the body and three choices kept apart as bits. A call first drops what an earlier operation
 * left, then looks for a match. A known failure is recalled with its costs played back. A way that
 * has served is handed to the fix through fix_history, and so is a failure from when coarser ways
 * were held back. Otherwise the fix runs under watch and its outcome may be stored. The list of
 * records and the budget of text last for one operation.
 */
#include "blnd/blend_fix/src/failed_fixes.hpp"

#include <algorithm>
#include <optional>
#include <string>
#include <string_view>
#include <type_traits>
#include <vector>

#include "blnd/blend_attrib/blend_attribute.hpp"
#include "blnd/blend_fix/resolutions.hpp"
#include "blnd/blend_stage1/far_corner_rests.hpp"
#include "blnd/blend_stage1/far_edge_chains.hpp"
#include "blnd/blend_stage1/ridge_caps.hpp"
#include "blnd/blend_stage1_geom/spines_from_afar.hpp"
#include "blnd/blend_stage1_geom/tight_turn_stops.hpp"
#include "blnd/blend_stage1_geom/widening_limits.hpp"
#include "blnd/blend_stage1_graph/stopped_ends.hpp"
#include "blnd/blend_stage1_graph/touching_outlines.hpp"
#include "blnd/blend_stage1_proto/chamfer_follow_ons.hpp"
#include "blnd/blend_stage1_proto/far_edge_follow_ons.hpp"
#include "blnd/blend_stage1_proto/open_end_caps.hpp"
#include "blnd/blend_stage1_proto/open_end_follow_ons.hpp"
#include "blnd/blend_stage1_proto/tight_round_caps.hpp"
#include "blnd/blend_stage1_protoend_capping/cap_region.hpp"
#include "blnd/blend_stage1_protoend_capping/caps_past_cusps.hpp"
#include "blnd/blend_util_geom/filled_round_passes.hpp"
#include "blnd/blend_util_init/blend_debug.hpp"
#include "blnd/blend_util_init/blend_options.hpp"
#include "blnd/blend_util_init/retry_allowance.hpp"
#include "blnd/blend_util_init/run_record.hpp"
#include "blnd/blend_util_init/weighed_choices.hpp"
#include "kernel/base/options.hpp"
#include "kernel/base/save_stream.hpp"
#include "kernel/base/tolerances.hpp"
#include "kernel/base/version.hpp"
#include "kernel/model/bulletin_board.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/save_restore.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

// To write down a large body takes longer than most fixes of it. So there is a limit to what an operation may spend on
// that, in characters. Small ones take next to nothing, and do not count. The others count the more, the larger they
// are.
constexpr std::size_t most_text = 1 << 26, small_text = 1 << 18;

// A record with a null served.name is a failure. One with a name is a success, and its model may
// be empty, since by then the body has changed and can no longer be written down as it was.
struct failed_fix {
  std::size_t request = 0;            // what was asked for, and how it was to be made
  std::optional<std::size_t> model;   // in which body
  unsigned choices = 0, weighed = 0;  // those of weighed_choices that held, and those that mattered
  outcome result;
  run_record findings;
  retry_allowance::cost cost{};
  int stage = 0;
  long held_back = 0;
  bool followed_on = false;
  later_way served{};  // if only those before it have failed
};

std::vector<failed_fix> failures;
std::uint64_t operation_of_failures = 0;
std::size_t text_written = 0;

class text_of_values {
 public:
  // Takes the bytes as they lie, so equal values must have equal bytes: padding in a struct would
  // spoil the match. 0.0 and -0.0 count as different here, which costs no more than a missed
  // recall.
  template <class Value>
  void add(Value const& value) {
    static_assert(std::is_trivially_copyable_v<Value>);
    text_.append(reinterpret_cast<char const*>(&value), sizeof value);
  }
  // The closing null keeps neighbours apart: "ab" and "c" give another text than "a" and "bc".
  void add(std::string_view text) { text_.append(text).push_back('\0'); }
  std::size_t hash() const { return std::hash<std::string>()(text_); }

 private:
  std::string text_;
};

// These stay out of the request's hash, so that a record still matches when they differ in a bit
// that did not matter to its outcome. For the same reason request_of passes over remote_ints.
unsigned choices_in_force() {
  unsigned choices = 0;
  if (exact_fixes::any()) choices |= weighed_choices::exactness;
  if (remote_ints.on()) choices |= weighed_choices::remote_features;
  if (widening_limits::relaxation::any()) choices |= weighed_choices::limits_to_widening;
  return choices;
}

// All that a fix goes by, but for the body and those choices.
std::size_t request_of(ENTITY_LIST const& ents, bool pre_process) {
  text_of_values text;
  for (bool const choice :
       {pre_process, retry_allowance::single_try::any(), far_corner_rests::forbidden(), far_edge_chains::forbidden(),
        ridge_caps::forbidden(), far_edge_follow_ons::forbidden(), tight_round_caps::forbidden(),
        filled_round_passes::forbidden(), open_end_follow_ons::forbidden(), open_end_caps::forbidden(),
        chamfer_follow_ons::forbidden(), spines_from_afar::forbidden(), tight_turn_stops::forbidden(),
        used_up_stops_kept::any(), cap_region::confinement::any(), caps_past_cusps::any(),
        feet_end_where_touched::any()}) {
    text.add(choice);
  }
  for (double const tolerance : {QELresabs, QELresfit, QELresnor, QELresmch}) text.add(tolerance);
  text.add(GET_ALGORITHMIC_VERSION());
  for (option_header const* option : all_options()) {
    if (option == &remote_ints) continue;
    text.add(option->count());
    text.add(option->value());
    // The view picks the overload for text. A bare character pointer would go to the template,
    // which would add the address.
    text.add(std::string_view(option->string()));
  }
  for (ENTITY const* entity : ents) {
    EDGE const* const edge = entity_cast<EDGE>(entity);
    VERTEX const* const vertex = entity_cast<VERTEX>(entity);
    QELposition const place = edge && edge->geometry() ? edge_mid_pos(edge)
                              : vertex                 ? vertex->position()
                                                       : QELposition();
    // Entities go in by place, not by address, so that the same request on a copy of the body
    // gives the same hash. The flag tells a vertex from an edge whose middle lies at the same
    // point.
    text.add(vertex != nullptr);
    for (double const coordinate : {place.x(), place.y(), place.z()}) text.add(coordinate);
  }
  return text.hash();
}

// Marks are told from older and younger faces.
std::optional<std::size_t> model_of(ENTITY_LIST const& ents) {
  ENTITY const* const first = ents.first();
  BODY const* const body = get_owning_body(first);
  if (!body || text_written >= most_text) return std::nullopt;
  digests_for_shared_objects const unshared;
  std::string text = save_to_string(body);
  // A text of 1 << 20 characters is four times small_text, so it counts as 1 << 22, and sixteen of
  // them use up most_text. The budget is tested before writing, so the last text may overshoot it.
  if (text.size() > small_text) text_written += text.size() * (text.size() / small_text);
  std::vector<FACE*> const faces = faces_of(body);
  for (ENTITY const* entity : ents) {
    ATTRIB_BLEND const* const mark = find<ATTRIB_BLEND>(entity);
    if (!mark) continue;
    // The fix driver compares serial numbers of faces with those of marks, so their order belongs
    // to the model. With faces numbered 5, 9 and 20, a mark numbered 12 adds "2".
    text += std::to_string(
        std::ranges::count_if(faces, [&](FACE const* face) { return face->serial_number() < mark->serial_number(); }));
    text.push_back(' ');
  }
  return std::hash<std::string>()(text);
}

void forget_earlier_operations() {
  std::uint64_t const operation = operation_under_way();
  if (operation == operation_of_failures) return;
  operation_of_failures = operation;
  failures.clear();
  text_written = 0;
}

outcome recall(failed_fix const& known, int& stage) {
  QEL_TRACE(blending_module_header, 10, "\na fix that has failed before: %s", known.result.message());
  weighed_choices::note(known.weighed);
  retry_allowance::spend(known.cost);
  exact_fixes::hold_back_again(known.held_back);
  if (known.followed_on) open_end_follow_ons::note_one();
  note_findings_of(known.findings);
  stage = known.stage;
  return known.result;
}

}  // namespace

outcome run_unless_it_has_failed(ENTITY_LIST const& ents, bool pre_process, int& stage, fix_to_remember const& fix) {
  forget_earlier_operations();
  failed_fix latest;
  std::optional<failed_fix> held_back, served;
  latest.choices = choices_in_force();
  latest.request = request_of(ents, pre_process);
  if (!failures.empty()) {
    // Writing down the body is put off until the request has been seen before. So a first success
    // is stored without a model, a second one with it, and the third call can begin with the way
    // that served.
    if (std::ranges::count(failures, latest.request, &failed_fix::request) > 0) latest.model = model_of(ents);
    if (latest.model) {
      auto const known = std::ranges::find_if(failures, [&](failed_fix const& each) {
        return each.request == latest.request && each.model == latest.model &&
               ((each.choices ^ latest.choices) & each.weighed) == 0;
      });
      if (known != failures.end() && !known->served.name) return recall(*known, stage);
      if (known != failures.end()) served = *known;
      auto const exact = std::ranges::find_if(failures, [&](failed_fix const& each) {
        // Finds a failure from when exactness held, where exactness is the one choice that
        // mattered and has changed. The exact ways would fail again, so the coarser ones are what
        // is left.
        return !served && each.request == latest.request && each.model == latest.model && !each.served.name &&
               (each.choices & weighed_choices::exactness) != 0 &&
               ((each.choices ^ latest.choices) & each.weighed) == weighed_choices::exactness;
      });
      if (exact != failures.end()) held_back = *exact;
    }
  }

  retry_allowance::cost const before = retry_allowance::spent_so_far();
  long const held_back_before = exact_fixes::held_back();
  bool const followed_on_before = open_end_follow_ons::any_made();
  fix_history history;
  weighed_choices::watch const weighed;
  latest.findings = record_findings([&] {
    // The copy in held_back, not the entry in the list, is what history points to, so it stays
    // valid however the list grows during the fix. The cost is spent here because the ways it paid
    // for are skipped.
    if (held_back) {
      weighed_choices::note(held_back->weighed);
      retry_allowance::spend(held_back->cost);
      note_findings_of(held_back->findings);
      history.failed = &held_back->result;
    }
    // No cost is spent here: fix_as_before does that, once it has seen that the allowance covers
    // it.
    if (served) {
      weighed_choices::note(served->weighed);
      note_findings_of(served->findings);
      if (served->followed_on) open_end_follow_ons::note_one();
      history.served = served->served;
    }
    latest.result = fix(history);
  });
  // Read before the fix and noted again after it, so that the record tells of this fix while the
  // caller still finds what was noted earlier.
  latest.followed_on = open_end_follow_ons::any_made() || (held_back && held_back->followed_on);
  if (followed_on_before || latest.followed_on) open_end_follow_ons::note_one();
  latest.weighed = weighed.found();
  latest.cost = retry_allowance::spent_so_far() - before;
  if (latest.result.ok()) {
    // Which body it was is only worked out where the same is asked for a second time.
    latest.served = history.served;
    if (latest.served.name && !served && !held_back && latest.cost.refusals == 0) failures.push_back(latest);
    return latest.result;
  }
  retry_allowance::count_failed_fix();
  // Taken again so that the cost of the counted failure is played back with the rest.
  latest.cost = retry_allowance::spent_so_far() - before;
  // A fix that gave up for its costs might get further with a larger allowance, so that is not
  // remembered as a failure.
  if (history.exhausted || open_board_count() == 0) return latest.result;

  if (!latest.model) latest.model = model_of(ents);
  if (!latest.model) return latest.result;
  latest.held_back = exact_fixes::held_back() - held_back_before;
  latest.stage = stage;
  failures.push_back(latest);
  return latest.result;
}

}  // namespace qel
