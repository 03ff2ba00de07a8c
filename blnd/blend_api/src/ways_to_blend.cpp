/*
 * Holds the ordered list of ways to make blends and takes a request through it. A row couples a
 * test, which looks at the request, with a run, which makes the blends and reports how that went
 * in a `run_record`. Rows above "as asked" judge the request before the plain way has been tried,
 * while many below it ask what an earlier attempt has told. Several runs call `fix_in_any_way`
 * again for the same blends or parts of them, so the list is gone through at several depths at
 * once. Scope objects held by the outer run then keep tests of the inner request from choosing the
 * same way again.
 */
#include "blnd/blend_api/src/ways_to_blend.hpp"

#include "blnd/blend_api/src/marked_blends.hpp"
#include "blnd/blend_api/src/request_under_way.hpp"
#include "blnd/blend_api/src/ways_as_asked.hpp"
#include "blnd/blend_api/src/ways_in_groups.hpp"
#include "blnd/blend_api/src/ways_in_narrow_places.hpp"
#include "blnd/blend_api/src/ways_in_ridges.hpp"
#include "blnd/blend_api/src/ways_in_turn.hpp"
#include "blnd/blend_api/src/ways_on_changed_walls.hpp"
#include "blnd/blend_api/src/ways_past_holes.hpp"
#include "blnd/blend_api/src/ways_past_notches.hpp"
#include "blnd/blend_api/src/ways_to_ends.hpp"
#include "blnd/blend_api/src/ways_under_other_rules.hpp"

namespace qel {

namespace {

// The order is part of the logic, because a narrower test must stand above a wider one that would
// also hold. `find_one_end_apart`, for example, asks for all that `find_no_end_apart` does and for
// one thing more; were "to square ends" moved above "to one square end", both ends would be cut
// square where one is enough. A run may stand in several rows under different tests:
// `run_up_to_walls` comes early where the ball is too big for its faces, and late for the rest.
// The fourth and fifth fields are given only where a row departs from the defaults for errors and
// cost.
constexpr way_to_blend ways_to_blend[] = {
    {"side by side", lie_round_a_pad, run_side_by_side},
    {"past low steps first", come_to_low_steps_first, run_past_low_steps},
    {"past slight steps first", pass_slight_steps, run_past_slight_steps},
    {"on flat walls first", come_to_bends_of_flat_walls, run_on_flat_walls},
    {"on whole walls first", are_divided_by_joints, run_on_whole_walls},
    {"past notches first", may_fill_up_to_notched_edge, run_past_notches},
    {"feet below slopes first", have_feet_below_slopes, run_foot_below_slope_first},
    {"past lugs first", pass_thin_lugs, run_past_notches_of_edges},
    {"past low holes first", come_over_low_holes, run_past_notches_of_edges},
    {"up to the wall first", would_run_over_a_wall, run_up_to_walls},
    {"up to the pier first", would_fill_past_a_wall, run_fill_up_to_walls},
    {"up to fillets first", reach_smaller_fillets, run_up_to_fillets},
    {"as rings", are_wide_disc_rims, run_as_rings},
    {"past discs first", pass_behind_discs, run_past_notches_of_edges},
    {"up to slight bends first", come_to_slight_bends_first, run_up_to_slight_bends},
    {"past holes in corners first", part_in_holes, run_before_drilling},
    {"above holes in corners first", meet_above_holes, run_above_holes},
    {"past bosses on corners first", go_round_under_bosses, run_before_building},
    {"past countersunk holes first", come_over_sunk_holes, run_before_drilling},
    {"over holes at stops first", stop_at_holes, run_over_holes},
    {"past slots first", come_to_both_sides_of_slots, run_past_recesses},
    {"past crowded sides first", leave_a_side_no_land, run_past_crowded_side},
    {"round a wall apart first", go_round_a_wall, run_opposed_corners_apart},
    {"on longer floors first", come_round_past_their_floor, run_on_longer_floors},
    {"past features on corners first", pass_corner_features, run_past_corner_features},
    {"below notched corners first", meet_at_notched_corners, run_below_notched_corners},
    {"round tight corners of low walls first", go_round_tight_corners_of_low_walls,
     run_round_tight_corners_of_low_walls},
    {"past touching rims first", touch_at_rims, run_past_touching_rims},
    {"mouth by mouth first", leave_a_hole_no_land_together, run_mouths_in_turn},
    {"up to the round of the other mouth first", leave_a_hole_no_land, run_up_to_other_mouth},
    {"with older fillets that end in cusps first", leave_nothing_at_cusps, run_with_cusped_fillets},
    {"as asked", always, run_as_asked, tells_its_error},
    {"past close rims", crowd_rims_of_nuts, run_past_touching_rims},
    {"past low steps", come_to_low_steps, run_past_low_steps_on_whole_edges},
    {"each by itself", are_far_apart, run_by_themselves},
    {"round tight corners of tangent walls", need_tangent_walls, run_on_tangent_walls},
    {"over holes that were filled", have_filled_holes, run_over_filled_holes},
    {"until they fade out, not past features", may_fade_out_before_features, run_until_they_fade_out},
    {"until they fade out, not in a notch", have_stopped_short, run_until_they_fade_out},
    {"in a notch", have_stopped_short, run_once_more, keeps_the_error, at_any_cost},
    {"with features removed", have_removed_features, run_again, keeps_the_error, at_any_cost},
    {"with balls in ridged corners", have_balls_for_sheets, run_with_balls_in_corners},
    {"with chamfers in tight ridges", have_tight_ridges, run_past_ridges},
    {"below notched ends of walls, in one piece", were_parted_below_a_notch, run_below_notched_ends},
    {"past holes, in one piece", are_parted_by_holes, run_past_recesses},
    {"straight on, in one piece", were_parted_by_an_edge, run_straight_on_in_one_piece},
    {"in one piece", were_made_in_parts, run_with_near_caps},
    {"in parts", were_made_in_parts, run_once_more, keeps_the_error, at_any_cost},
    {"on whole walls", lie_near_joints, run_on_whole_walls},
    {"up to sloping rims", find_no_end_at_rims, run_up_to_sloping_rims},
    {"with caps from close by", were_cut_short, run_with_near_caps},
    {"straight on, not along an edge", have_followed_an_edge, run_straight_on},
    {"with wider blends below", have_hit_limits, run_without_limits},
    {"with caps on the edges beside them", have_caps_beside_edges, run_with_caps_on_edges},
    {"past holes in corners", mix_beside_holes, run_before_drilling},
    {"past flush holes", come_over_flush_holes, run_before_drilling},
    {"past holes at stops", stop_near_holes, run_before_drilling},
    {"the other convexity first", may_change_places, run_other_convexity_first},
    {"with edges used up", are_partly_without_place, run_with_edges_used_up},
    {"past the tips of lands", come_to_tips, run_past_tips},
    {"up to inner corners", have_inner_mitres, run_up_to_inner_corners},
    {"above low corners", meet_above_low_corners, run_above_low_corners},
    {"past near walls at the ends", end_before_next_face, run_past_near_end_walls},
    {"round tight corners", go_round_tight_corners, run_round_tight_corners},
    {"all until they fade out", may_fade_out_together, run_until_they_fade_out},
    {"all to square ends", find_no_end_together, run_to_square_ends},
    {"with older faces apart", have_joined_older_faces, run_with_faces_apart},
    {"one after the other", are_several, run_in_turn},
    {"with older fillets that end in cusps", come_to_cusps_of_fillets, run_with_cusped_fillets, keeps_the_error,
     at_any_cost},
    {"with older fillets whose mitres are too tight", outgrow_mitres_of_fillets, run_with_outgrown_fillets,
     keeps_the_error, at_any_cost},
    {"the network that has failed", has_network_failed_apart, run_failed_network},
    {"past narrow lands first", have_narrow_lands, run_past_narrow_lands_first},
    {"odd edges first", have_odd_edges, run_odd_edges_first},
    {"corner by corner", have_odd_corners, run_corner_by_corner},
    {"corner by corner, as they lie", may_begin_with_other_corners, run_corners_as_they_lie},
    {"along steps first", have_steps_without_land, run_along_steps_first},
    {"with flat patches", have_bulging_patches, run_with_flat_patches},
    {"up to where they cross", cross_at_their_ends, run_up_to_crossings},
    {"with features away from the edge", contradict_the_body, run_with_remote_features, keeps_the_error, at_any_cost},
    {"into the bottom of a hole", cut_into_a_hole, run_into_holes},
    {"past recesses", meet_recesses, run_past_recesses},
    {"past whole ends", outgrow_a_corner, run_past_whole_ends},
    {"up to the wall at the end", may_run_over_a_wall, run_up_to_walls},
    {"past notches", may_rest_on_notched_edge, run_past_notches},
    {"over holes", come_over_holes, run_over_holes},
    {"past features on corners", come_to_corner_features, run_over_corner_features},
    {"below notched ends of walls", end_at_notched_walls, run_below_notched_ends},
    {"below notched corners", may_meet_below_notches, run_below_all_notches},
    {"with patches before holes", have_patches_near_holes, run_before_drilling},
    {"past notches in the edges", go_past_notches_of_edges, run_past_notches_of_edges},
    {"apart where outlines touch", lie_on_touching_outlines, run_touching_outlines_apart},
    {"with their mitres as ridges", may_meet_in_ridges, run_mitres_apart},
    {"round to their own corner", miss_themselves, run_up_to_own_corner},
    {"from one corner round to it", cross_in_lone_corner, run_from_lone_corner},
    {"apart from those at feet", may_be_parted_from_feet, run_apart_from_feet},
    {"up to the notches between them", part_at_notches, run_up_to_notches_between},
    {"apart in line", have_no_common_curve, run_sequences_apart},
    {"sequence by sequence", have_missed_mitres, run_sequences_in_turn},
    {"with mitres in round corners", outgrow_the_land_in_corners, run_with_sharp_corners},
    {"on longer floors", go_round_on_their_floor, run_on_longer_floors},
    {"past holes, in ridges", go_round_holes, run_networks_apart},
    {"without stops at the ends of edges", stop_at_edge_ends, run_without_stops_at_edge_ends},
    {"as a wedge", take_a_plain_wedge, run_as_wedge},
    {"on past where older blends begin", may_roll_on_at_slant, run_past_borders},
    {"up to where older blends begin", come_to_borders_at_slant, run_up_to_borders},
    {"until they fade out", may_fade_out, run_until_they_fade_out},
    {"to one square end", find_one_end_apart, run_to_one_square_end},
    {"until they fade out at one end", may_fade_out_at_one_end, run_until_they_fade_out_at_one_end},
    {"to square ends", find_no_end_apart, run_to_square_ends},
    {"past the next wall", come_to_no_wall, run_past_next_walls},
    {"past the ends of floors", come_to_ends_of_floors, run_past_ends_of_floors},
    {"up to fillets", reach_any_fillets, run_up_to_fillets},
    {"up to the ends of fillets", have_rolled_on_past_fillets, run_up_to_fillets_only},
    {"over slots", come_over_slots, run_over_slots},
    {"round angular corners", outgrow_angular_corners, run_round_angular_corners},
    {"on tangent walls", lie_on_almost_tangent_walls, run_on_tangent_walls},
    {"with slight bends as edges", lie_on_bent_walls, run_with_bends_as_edges},
    {"on flat walls", lie_on_walls_all_but_flat, run_on_flat_walls},
    {"up to dents", come_to_dents, run_up_to_dents},
    {"below the tops of arms", end_beside_lower_arms, run_below_arm_tops},
    {"uprights first", have_short_uprights, run_uprights_first},
    {"with corners of another shape", would_change_corners, run_with_changed_corners, keeps_the_error, at_any_cost},
    {"at a coarser resolution", may_all_but_coincide, run_coarsely},
    {"with any starts and caps", have_found_no_cap, run_with_any_starts_and_caps},
};

}  // namespace

// Builds the request, lets `try_ways` go through the list, and leaves it to `check_outcome` to
// raise if no way has served. It has to bear being entered again while it runs, as ways such as
// `run_with_stops` call it from inside an attempt. Whatever must differ in such an inner request
// is passed as `may_reshape` or held in a scope object by the caller. With `may_reshape` false,
// for instance, the tests for walls to fill, fillets, cusps and sloping borders all say no, which
// keeps the inner request to simpler ways.
void fix_in_any_way(BODY* body, ENTITY_LIST const& entities, bool may_reshape,
                    std::vector<failed_way> const* known_failures) {
  // Must be there before any way is tried and last until the outcome is checked, since
  // `request_under_way::is_outermost()` is asked in between. If a way calls `fix_in_any_way` for a
  // part, a second level lies on top of the first, and tests such as `come_to_dents` and
  // `would_change_corners` then refuse. Without the level, an inner request would take itself for
  // the whole one, and could choose a way that is meant for the outermost request alone. As it is
  // declared first, it is also destroyed last, after `request`.
  request_under_way const level;
  marked_blends request(body, entities, may_reshape, known_failures);
  check_outcome(try_ways(ways_to_blend, request));
}

}  // namespace qel
