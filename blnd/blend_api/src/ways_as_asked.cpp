#include "blnd/blend_api/src/ways_as_asked.hpp"

#include <algorithm>

#include "blnd/blend_api/src/marked_blends.hpp"
#include "blnd/blend_api/src/ways_to_ends.hpp"
#include "blnd/blend_api/src/ways_under_other_rules.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "blnd/blend_util_init/version_changes.hpp"

namespace qel {

namespace {

bool has_smooth_edge(marked_blends const& blends) {
  return std::ranges::any_of(blends.entities, [](ENTITY* entity) {
    return is_EDGE(entity) && bl_edge_mid_smooth(static_cast<EDGE*>(entity));
  });
}

}  // namespace

run_record run_as_asked(marked_blends& blends) {
  bool const may_fill_holes =
      blends.may_reshape && holes_stay_open_below_blends() && blends.all_are(concave_edge_class);
  bool const could_fade_out = may_fade_out(blends);
  run_record made;
  auto const find_flaw = [&] {
    if (made.made_in_parts && edges_are_blended_in_one_piece() && blends.tried.allowance.left())
      return blend_flaw::in_parts;
    if (may_fill_holes && std::ranges::count(get_warnings(), BL_FEATURE_REMOVED) > 0)
      return blend_flaw::features_removed;
    return made.stopped_short && could_fade_out ? blend_flaw::stopped_short : blend_flaw::none;
  };
  retry_allowance::cost const before = retry_allowance::spent_so_far();
  run_record const kept = record_run([&] {
    made = blends.run_at_once();
    check_outcome(made.result);
    blends.flaw = find_flaw();
    if (blends.flaw != blend_flaw::none) bl_sys_error(BL_UNFIN_SHEET);
  });
  if (blends.flaw != blend_flaw::none) made.result = kept.result;
  if (blends.flaw == blend_flaw::stopped_short) return made;
  // Nothing ends in a vertex that was marked, or the faces are tangent along an edge. The other ways might merely pass
  // over that.
  made.is_final = made.code() == BL_EMPTY_SHEET || (made.code() == BL_SMOOTH_EDGE && has_smooth_edge(blends));
  // The same is to be done once more, and may cost as much.
  if (made.caps_beside_edges && !made.result.ok()) retry_allowance::give_back_since(before);
  made.is_final = made.is_final || (!made.result.ok() && come_after_their_fillets(blends));
  if (!made.result.ok() && may_fill_holes && blends.flaw != blend_flaw::features_removed)
    blends.tunnels_stay.emplace();  // in the ways below
  return made;
}

bool were_made_in_parts(marked_blends const& blends) { return blends.flaw == blend_flaw::in_parts; }

bool have_removed_features(marked_blends const& blends) { return blends.flaw == blend_flaw::features_removed; }

run_record run_again(marked_blends& blends) {
  blends.tunnels_stay.emplace();  // in the ways below, too
  return blends.run_at_once();
}

bool have_stopped_short(marked_blends const& blends) { return blends.flaw == blend_flaw::stopped_short; }

// This has come out once. With less left for its own retries, it might not again.
run_record run_once_more(marked_blends& blends) {
  retry_allowance::give_back_since(blends.spent_before);
  return blends.run_at_once();
}

// A ball that had followed another edge may have turned away from its own there. The blend of the part that is left
// would meet its own in a crease.
bool were_parted_by_an_edge(marked_blends const& blends) {
  return blends.flaw == blend_flaw::in_parts && blends.tried.told.edge_followed && balls_round_a_ring_may_be_capped();
}

run_record run_straight_on_in_one_piece(marked_blends& blends) {
  return blends.attempt([&] {
    run_record const made = run_straight_on(blends);
    check_outcome(made.result);
    if (made.made_in_parts) bl_sys_error(BL_UNFIN_SHEET);
  });
}

}  // namespace qel
