#include "blnd/blend_api/src/ways_in_turn.hpp"

#include <algorithm>
#include <cmath>
#include <optional>
#include <vector>

#include "blnd/blend_api/edge_utilities.hpp"
#include "blnd/blend_api/src/awaited_entity.hpp"
#include "blnd/blend_api/src/crossing_pairs.hpp"
#include "blnd/blend_api/src/fixing_at_once.hpp"
#include "blnd/blend_api/src/fixing_in_turn.hpp"
#include "blnd/blend_api/src/joined_parts.hpp"
#include "blnd/blend_api/src/marked_blends.hpp"
#include "blnd/blend_api/src/notched_walls.hpp"
#include "blnd/blend_api/src/parts_in_turn.hpp"
#include "blnd/blend_api/src/turn_scopes.hpp"
#include "blnd/blend_api/src/ways_in_ridges.hpp"
#include "blnd/blend_api/src/ways_to_blend.hpp"
#include "blnd/blend_api/src/ways_to_ends.hpp"
#include "blnd/blend_attrib/var_blend.hpp"
#include "blnd/blend_stage4/result_checks.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/model/api_frame.hpp"

namespace qel {

namespace {

// A radius that varies along a chain is measured by all of it, of which the first blend would take away an edge.
bool would_lose_their_law(marked_blends const& blends) {
  return stop_at_edge_ends(blends) && std::ranges::any_of(blends.entities, [](ENTITY const* entity) {
           ATTRIB_VAR_BLEND const* const blend = find<ATTRIB_VAR_BLEND>(entity);
           return blend && blend->edge_seq_start() != blend->edge_seq_end();
         });
}

}  // namespace

bool are_several(marked_blends const& blends) {
  return blends.entities.iteration_count() > 1 && !would_lose_their_law(blends);
}

run_record run_in_turn(marked_blends& blends) {
  std::optional<sequences_stay_together> together;
  if (meet_in_mitres(blends)) together.emplace();
  run_record made;
  made.result =
      fix_by_networks({blends.body, blends.entities, blends.tried.told, blends.tried.allowance,
                       crowded_patches_apart::any() ? fix_all(fix_with_crowded_patches_apart) : fix_all(fix_at_once),
                       fix_parts_in_any_way(blends.may_reshape), [&](api_step fix) { return blends.attempt(fix); },
                       blends.failure_apart_is_final ? &blends.failed_apart : nullptr});
  // This says more than how the blends got into each other's way. But those that meet may still have room apart.
  made.is_final = made.code() == BL_BLEND_TOO_BIG && !meet_in_mitres(blends) && !may_be_crowded(blends);
  return made;
}

// What fails by itself, in any of these ways, would keep all the others from being made.
bool has_network_failed_apart(marked_blends const& blends) { return !blends.failed_apart.empty(); }

run_record run_failed_network(marked_blends& blends) {
  retry_allowance::cost const before = retry_allowance::spent_so_far();
  std::vector<int> const warnings = get_warnings();
  bool can_be_made = false;
  run_record made = blends.attempt([&] {
    fix_in_any_way(blends.body, blends.failed_apart, blends.may_reshape);
    can_be_made = true;
    bl_sys_error(BL_UNFIN_SHEET);  // to undo them
  });
  if (can_be_made) {
    retry_allowance::spend(before - retry_allowance::spent_so_far());
    init_warnings();
    std::ranges::for_each(warnings, sys_warning);
    // Then it may be made after some of the others, too.
    blends.failure_apart_is_final = false;
    return run_in_turn(blends);
  }
  made.result = blends.tried.told.result;
  made.is_final = true;
  return made;
}

// What one needs may harm the others. But how far a round reaches that is wider than the end of what it goes round is
// not known.
bool are_far_apart(marked_blends const& blends) {
  auto const ends_somewhere = [](ENTITY const* entity) {
    EDGE const* const edge = entity_cast<EDGE>(entity);
    return !edge || std::isfinite(reach_of_blend(edge));
  };
  return blends_apart_have_ways_of_their_own() && !are_all_in_touch(blends.entities) &&
         !has_crossing_parts(blends.entities) && std::ranges::all_of(blends.entities, ends_somewhere);
}

// What cannot be made by itself, in any way, is not made with the others either.
run_record run_by_themselves(marked_blends& blends) {
  run_record made = blends.attempt([&] {
    check_outcome(fix_apart(blends.entities, blends.tried.allowance, [&](ENTITY_LIST const& part) {
                    fix_in_any_way(blends.body, part, blends.may_reshape);
                  }).result);
  });
  made.is_final = !made.result.ok();
  return made;
}

// The fillet of such a foot takes the place of the slope's lower end. Its neighbours run into it there.
bool have_feet_below_slopes(marked_blends const& blends) {
  return blends.may_reshape && blends.entities.iteration_count() > 1 && blends_rest_beside_notches() &&
         meet_in_pairs(blends.entities) && blends.all_are(concave_edge_class) &&
         find_foot_below_slope(blends.entities) && blends.lie_on_solid();
}

run_record run_foot_below_slope_first(marked_blends& blends) {
  return blends.attempt([&] {
    EDGE* const foot = find_foot_below_slope(blends.entities);
    std::vector<awaited_entity> others;
    for (ENTITY* entity : blends.entities) {
      if (entity != foot) others.emplace_back(entity);
    }
    fix_in_any_way(blends.body, {foot}, blends.may_reshape);
    ENTITY_LIST left;
    for (awaited_entity const& each : others) {
      if (each.is_used_up()) bl_sys_error(BL_UNFIN_SHEET);
      left.add(each.pieces());
    }
    fix_in_any_way(blends.body, left, blends.may_reshape);
  });
}

// A sequence that has rolled on to another face may have no ridge with the next. And where equal ones cross on a
// face, one may find no end by itself, as copies ask of it, but one at those that came before it.
bool have_missed_mitres(marked_blends const& blends) {
  bool const cross = blends.tried.told.code() == BL_BLEND_FACES_INTSECT && crossing_sequences_may_end_each_other() &&
                     have_one_size(blends.entities) && meet_in_pairs(blends.entities);
  return meet_in_mitres(blends) && !edges_mix_blends(blends.entities) &&
         (cross || can_be_divided_at_mitres(blends.entities, blends.tried.told));
}

run_record run_sequences_in_turn(marked_blends& blends) {
  return blends.attempt([&] {
    check_outcome(fix_sequences_in_turn(blends.entities, blends.tried.allowance, [&](ENTITY_LIST const& sequence) {
                    fix_at_once(blends.body, sequence);
                  }).result);
  });
}

}  // namespace qel
