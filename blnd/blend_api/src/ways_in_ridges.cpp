#include "blnd/blend_api/src/ways_in_ridges.hpp"

#include <algorithm>
#include <cmath>
#include <optional>
#include <vector>

#include "blnd/blend_api/edge_operations.hpp"
#include "blnd/blend_api/edge_utilities.hpp"
#include "blnd/blend_api/src/covered_holes.hpp"
#include "blnd/blend_api/src/crowded_patches.hpp"
#include "blnd/blend_api/src/disc_rims.hpp"
#include "blnd/blend_api/src/fixing_at_once.hpp"
#include "blnd/blend_api/src/marked_blends.hpp"
#include "blnd/blend_api/src/narrow_blends.hpp"
#include "blnd/blend_api/src/opposed_corners.hpp"
#include "blnd/blend_api/src/pad_lands.hpp"
#include "blnd/blend_api/src/request_under_way.hpp"
#include "blnd/blend_api/src/separate_blends.hpp"
#include "blnd/blend_api/src/turn_scopes.hpp"
#include "blnd/blend_api/src/ways_past_holes.hpp"
#include "blnd/blend_api/src/ways_to_blend.hpp"
#include "blnd/blend_attrib/blend_stops.hpp"
#include "blnd/blend_attrib/const_round.hpp"
#include "blnd/blend_attrib/var_blend.hpp"
#include "blnd/blend_attrib_concurrent/concurrent_blend.hpp"
#include "blnd/blend_fix/resolutions.hpp"
#include "blnd/blend_stage1_graph/touching_outlines.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "blnd/blend_util_init/blend_options.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/base/fine_resolution.hpp"
#include "kernel/base/messages/boolean.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/loop_kinds.hpp"
#include "kernel/topology/tolerant.hpp"

namespace qel {

namespace {

bool may_be_ridges(marked_blends const& blends) {
  return mitres_may_be_ridges() && blends.lie_on_solid() &&
         std::ranges::none_of(blends.entities, find<ATTRIB_CONC_BLEND>);
}

// The radius of plain rounds on edges alone, if they are all equal, in the lengths of the placed body.
std::optional<double> common_radius(marked_blends const& blends) {
  std::optional<double> radius;
  for (ENTITY const* entity : blends.entities) {
    auto const* const round = is_EDGE(entity) ? find<ATTRIB_CONST_ROUND>(entity) : nullptr;
    if (!round || has_stop(*round)) return std::nullopt;
    double const own = round->radius() * get_owner_transf(entity).scaling();
    if (radius && std::fabs(own - *radius) > QELresabs) return std::nullopt;
    radius = own;
  }
  return radius;
}

bool cover_holes_kept_open(marked_blends const& blends) {
  return holes_stay_open_below_blends() && come_over_holes(blends);
}

}  // namespace

bool may_cross_on_solid(marked_blends const& blends) {
  int const code = blends.tried.told.code();
  bool const cross = code == BL_BLEND_FACES_INTSECT || code == BL_MITRE_AWRY || code == BOOL_INCONSISTENT_RELATIONS;
  return cross && may_be_ridges(blends);
}

bool lie_round_a_pad(marked_blends const& blends) {
  std::optional<double> const radius = blends.may_reshape ? common_radius(blends) : std::nullopt;
  return radius && lie_round_unlike_lands(blends.entities, *radius) && blends.lie_on_solid();
}

run_record run_side_by_side(marked_blends& blends) {
  return blends.attempt([&] {
    double const radius = *common_radius(blends);
    std::vector<EDGE*> order = blends.entities.array<EDGE>();
    std::ranges::stable_partition(order,
                                  [](EDGE const* edge) { return blend_edge_convexity(edge) == convex_edge_class; });
    for (EDGE* edge : order) lose_attribs<ATTRIB_BLEND>(edge);
    round_sides_apart(ENTITY_LIST(order), radius,
                      [&](ENTITY_LIST const& pair) { check_outcome(blend_edges(pair, radius)); });
  });
}

bool are_wide_disc_rims(marked_blends const& blends) {
  return blends.may_reshape && mitres_may_be_ridges() &&
         std::ranges::none_of(blends.entities, find<ATTRIB_CONC_BLEND>) &&
         come_clear_of_discs(blends.entities, /*holes_are_kept=*/true) && blends.lie_on_solid() &&
         (come_clear_of_discs(blends.entities, /*holes_are_kept=*/false) || cover_holes_kept_open(blends));
}

run_record run_as_rings(marked_blends& blends) {
  // The rings also cross the neck between the discs, far from the edges.
  retry_allowance::inheritance const rest(blends.tried.allowance);
  return record_run([&] {
    cover_holes_kept_open(blends) ? blend_over_holes(blends.body, blends.entities, mouths_to_fill(), blend_disc_rims)
                                  : blend_disc_rims(blends.body, blends.entities);
  });
}

// They leave each other no place, though they are parts of one network.
bool meet_in_mitres(marked_blends const& blends) {
  return may_be_ridges(blends) && meet_in_plain_mitres(blends.entities);
}

// Those that a patch joins stay together, and are parted from the rest only where two blends cross, or have no land
// left between them.
bool may_meet_in_ridges(marked_blends const& blends) {
  if (meet_in_mitres(blends)) return true;
  ENTITY_LIST joined = blends.entities;
  if (blend_mix_convexity.on()) joined.add(whole_corners(blends.entities));
  return may_cross_on_solid(blends) && meet_in_plain_mitres(joined, /*or_in_patches=*/true);
}

// What the others take away as well may keep one from coming out as asked by itself. All together still have to.
run_record run_mitres_apart(marked_blends& blends) {
  auto const fix_part = [&](BODY* body, ENTITY_LIST const& part) {
    if (!ridges_need_no_whole_blends()) return fix_in_any_way(body, part, blends.may_reshape);
    run_record const made = record_run([&] { fix_in_any_way(body, part, blends.may_reshape); });
    if (!made.result.ok() && !record_run([&] { fix_at_once(body, part); }).result.ok()) check_outcome(made.result);
  };
  return blends.attempt([&] {
    ENTITY_LIST joined = blends.entities;
    if (blend_mix_convexity.on()) mark_blend_vertices(blends.entities, joined);
    blend_stretches_apart(blends.body, joined, fix_part);
  });
}

namespace {

// Two patches have no room on an edge between them, or other blends on a face.
bool are_crowded(marked_blends const& blends) {
  if (!may_retry() || !patches_may_be_made_apart() || crowded_patches_parted::any() || !may_be_ridges(blends) ||
      have_failed_apart(blends.entities))
    return false;
  ENTITY_LIST joined = blends.entities;
  if (blend_mix_convexity.on()) joined.add(whole_corners(blends.entities));
  return have_crowded_patches(joined) && crowded_patches_apart::may_be_made();
}

}  // namespace

bool are_crowded_patches(marked_blends const& blends) {
  return blends.tried.told.code() == BL_BAD_VBL_BNDRY && are_crowded(blends);
}

bool may_be_crowded(marked_blends const& blends) {
  return blends.tried.told.code() != BL_BAD_VBL_BNDRY && are_crowded(blends);
}

run_record run_crowded_patches_apart(marked_blends& blends) {
  crowded_patches_parted const parted;
  auto const run = [&](corner_order order) {
    return blends.attempt([&] {
      ENTITY_LIST joined = blends.entities;
      if (blend_mix_convexity.on()) mark_blend_vertices(blends.entities, joined);
      blend_crowded_patches_apart(blends.body, joined, order);
    });
  };
  run_record made = run(corner_order::first_first);
  if (!made.result.ok()) made = run(corner_order::last_first);
  if (!made.result.ok()) note_failure_apart(blends.entities);
  return made;
}

void fix_with_crowded_patches_apart(BODY* body, ENTITY_LIST const& entities) {
  outcome const at_once = bulletin_block([&] { fix_at_once(body, entities); });
  if (at_once.ok()) return;
  marked_blends blends(body, entities, /*may_reshape=*/false, nullptr);
  blends.tried.told.result = at_once;
  if (!are_crowded_patches(blends) || !run_crowded_patches_apart(blends).result.ok()) check_outcome(at_once);
}

// What can be made in any other way keeps its shape.
bool have_put_off_crowded_patches(marked_blends const& blends) {
  return request_under_way::is_outermost() && !crowded_patches_come_last::any() && !crowded_patches_apart::any() &&
         crowded_patches_apart::times_put_off() > blends.crowded_patches_put_off_before &&
         has_each_room_alone(blends.entities);
}

run_record run_anew_with_crowded_patches_apart(marked_blends& blends) {
  crowded_patches_apart const apart;
  return blends.attempt([&] { fix_in_any_way(blends.body, blends.entities, blends.may_reshape); });
}

// They set out in one direction there, so that nothing fits between them.
bool lie_on_touching_outlines(marked_blends const& blends) {
  return may_be_ridges(blends) && have_outlines_that_touch(blends.entities);
}

run_record run_touching_outlines_apart(marked_blends& blends) {
  return blends.attempt(
      [&] { blend_touching_outlines_apart(blends.body, blends.entities, fix_parts_in_any_way(blends.may_reshape)); });
}

bool cross_in_lone_corner(marked_blends const& blends) {
  return blends.tried.told.code() == BL_MITRE_AWRY && may_cross_on_solid(blends) && have_lone_corner(blends.entities);
}

run_record run_from_lone_corner(marked_blends& blends) { return blends.run_by(blend_round_from_lone_corner); }

// A patch that joins blends of both kinds is made in the body itself.
bool may_be_parted_from_feet(marked_blends const& blends) {
  return blends.may_reshape && may_cross_on_solid(blends) && !joined_to_feet(blends.entities).empty();
}

run_record run_apart_from_feet(marked_blends& blends) { return blends.run_by(blend_apart_from_feet); }

// The fillets leave the convex blends between them no face to rest on, or the other way round.
bool go_round_from_foot_to_foot(marked_blends const& blends) {
  return blends.may_reshape && may_be_ridges(blends) && go_round_from_foot_to_foot(blends.entities);
}

run_record run_foot_by_foot(marked_blends& blends) { return blends.run_by(blend_foot_by_foot); }

// As those of one stretch do whose two ends come to the same short edge.
bool cross_at_their_ends(marked_blends const& blends) {
  bool const cross =
      blends.tried.told.code() == BOOL_INCONSISTENT_RELATIONS || request_under_way::corners_change.value_or(false);
  // A radius that varies is measured by the whole length of its blend.
  return cross && may_be_ridges(blends) && std::ranges::none_of(blends.entities, find<ATTRIB_VAR_BLEND>) &&
         can_be_parted_where_they_cross(blends.entities);
}

run_record run_up_to_crossings(marked_blends& blends) {
  return blends.attempt(
      [&] { blend_up_to_crossings(blends.body, blends.entities, fix_parts_in_any_way(blends.may_reshape)); });
}

// Where a smooth edge begins at that corner, two blends meet there only if one is made after the other.
bool miss_themselves(marked_blends const& blends) {
  return blends.tried.told.code() == BL_MITRE_AWRY && may_cross_on_solid(blends) && common_radius(blends) &&
         come_back_to_their_corner(blends.entities);
}

run_record run_up_to_own_corner(marked_blends& blends) {
  return blends.attempt(
      [&] { blend_up_to_own_corner(blends.body, blends.entities, fix_parts_in_any_way(blends.may_reshape)); });
}

bool part_at_notches(marked_blends const& blends) {
  int const code = blends.tried.told.code();
  return (code == BL_MITRE_AWRY || code == BL_UNFIN_SHEET) && may_be_ridges(blends) && meet_at_notches(blends.entities);
}

run_record run_up_to_notches_between(marked_blends& blends) {
  return blends.attempt([&] {
    open_necks_between(blends.body, blends.entities, [&] {
      blend_sequences_apart(blends.body, blends.entities, fix_parts_in_any_way(blends.may_reshape));
    });
  });
}

// Where narrower ones go over into each other, these would leave a gap there.
bool have_no_common_curve(marked_blends const& blends) {
  return may_be_ridges(blends) && have_no_common_curve(blends.entities) &&
         !edges_with_narrow_blends(blends.entities, [&] { fix_at_once(blends.body, blends.entities); });
}

run_record run_sequences_apart(marked_blends& blends) {
  return blends.attempt(
      [&] { blend_sequences_apart(blends.body, blends.entities, fix_parts_in_any_way(blends.may_reshape)); });
}

// No order serves all four. Otherwise the blends would be refused, or the rim's would go round the first upright.
bool go_round_a_wall(marked_blends const& blends) {
  return blends.may_reshape && rims_may_join_opposed_corners() && have_opposed_corners(blends.entities) &&
         blends.lie_on_solid();
}

run_record run_opposed_corners_apart(marked_blends& blends) {
  run_record const made = blends.run_by(blend_opposed_corners_apart);
  if (made.result.ok() || !near_misses_are_told_apart() || !may_resolve_finer() || is_tolerant(blends.body))
    return made;
  // Where the fillet has only just passed the far edge of a face, it ends within the resolution of that in one copy,
  // and clear of it in the other.
  run_record const made_finely = run_at_resolution(
      fine_resolution, {blends.body}, [&] { check_outcome(blends.run_by(blend_opposed_corners_apart).result); });
  return made_finely.result.ok() ? made_finely : made;
}

// A hole whose rim is to be blended, too, is in the way of the other blends, and they leave no room for its own.
bool go_round_holes(marked_blends const& blends) {
  auto const is_rim = [](ENTITY const* entity) {
    return is_EDGE(entity) &&
           std::ranges::any_of(coedges_of(entity), [](COEDGE const* side) { return is_hole_loop(side->loop()); });
  };
  return blends.may_reshape && may_be_ridges(blends) && std::ranges::any_of(blends.entities, is_rim) &&
         are_plain_networks(blends.entities);
}

run_record run_networks_apart(marked_blends& blends) {
  return blends.run_by(blend_networks_apart, /*parts_may_reshape=*/true);
}

}  // namespace qel
