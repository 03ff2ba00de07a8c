#include "blnd/blend_api/src/ways_past_notches.hpp"

#include <algorithm>

#include "blnd/blend_api/edge_utilities.hpp"
#include "blnd/blend_api/src/corner_features.hpp"
#include "blnd/blend_api/src/covered_holes.hpp"
#include "blnd/blend_api/src/disc_rims.hpp"
#include "blnd/blend_api/src/filled_corner_features.hpp"
#include "blnd/blend_api/src/marked_blends.hpp"
#include "blnd/blend_api/src/notched_corners.hpp"
#include "blnd/blend_api/src/notched_edges.hpp"
#include "blnd/blend_api/src/notched_ends.hpp"
#include "blnd/blend_api/src/notched_walls.hpp"
#include "blnd/blend_api/src/recessed_corners.hpp"
#include "blnd/blend_api/src/ways_to_blend.hpp"
#include "blnd/blend_attrib/const_chamfer.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/base/counted_scope.hpp"

namespace qel {

namespace {

// While one of these lives, edges that still look notched stay so: the notch between them cannot be filled.
class notched_edges_made_whole : public counted_scope<notched_edges_made_whole> {};

// While one of these lives, nothing is left to be taken away at the corners.
class corners_made_whole : public counted_scope<corners_made_whole> {};

// A chamfer that a ball has passed is no recess, though narrower than the ball.
bool meet_recesses_of(marked_blends const& blends, recess_widths widths) {
  return !blends.tried.told.tips_passed && blends.may_reshape && blends.lie_on_solid() &&
         !edges_mix_blends(blends.entities) && !(convexities_keep_their_order() && blends.both_kinds_meet()) &&
         recesses_are_met(blends.entities, widths);
}

run_record run_past_recesses_of(marked_blends& blends, recess_widths widths) {
  return blends.attempt(
      [&] { blend_past_recesses(blends.body, blends.entities, widths, fix_parts_in_any_way(false)); });
}

// Otherwise the blends of both feet would find no common end, or each another one.
bool lie_round_corner_features(marked_blends const& blends, bool passed) {
  return blends.may_reshape && !corners_made_whole::any() && blends_go_round_corner_features() &&
         blends.all_are(concave_edge_class) && !corner_features_at(blends.entities, passed).empty() &&
         blends.lie_on_solid();
}

run_record run_round_corner_features(marked_blends& blends, bool passed) {
  corners_made_whole const whole;
  return blends.attempt(
      [&] { blend_round_corner_features(blends.body, blends.entities, passed, fix_parts_in_any_way(true)); });
}

bool meet_below_notches_in(marked_blends const& blends, notched_walls walls) {
  return blends.may_reshape && blends_end_below_notches() && blends.all_are(concave_edge_class) &&
         meet_below_notches(blends.entities, walls) && blends.lie_on_solid();
}

run_record run_below_notches_in(marked_blends& blends, notched_walls walls) {
  return blends.attempt(
      [&] { blend_below_notched_corners(blends.body, blends.entities, walls, fix_parts_in_any_way(true)); });
}

}  // namespace

bool meet_recesses(marked_blends const& blends) { return meet_recesses_of(blends, recess_widths::less_than_the_blend); }

// Or the ball of the part beside a hole might roll on down the rim of that.
bool are_parted_by_holes(marked_blends const& blends) {
  return blends.flaw == blend_flaw::in_parts && holes_stay_open_below_blends() && meet_recesses(blends);
}

bool come_to_both_sides_of_slots(marked_blends const& blends) {
  return blends.may_reshape && reach_beyond_slots(blends.entities) && meet_recesses(blends);
}

run_record run_past_recesses(marked_blends& blends) {
  return run_past_recesses_of(blends, recess_widths::less_than_the_blend);
}

// Unlike a chamfer, a ball may rest on the far edge of a face that is too narrow for it, unless it comes to a corner.
bool outgrow_a_corner(marked_blends const& blends) {
  auto const is_other = [](ENTITY const* entity) { return is_EDGE(entity) && !find<ATTRIB_CONST_CHAMFER>(entity); };
  return (blends.tried.told.code() == BL_BAD_VBL_BNDRY || std::ranges::none_of(blends.entities, is_other)) &&
         meet_recesses_of(blends, recess_widths::any);
}

run_record run_past_whole_ends(marked_blends& blends) { return run_past_recesses_of(blends, recess_widths::any); }

bool may_rest_on_notched_edge(marked_blends const& blends) {
  return blends.may_reshape && blends.lie_on_solid() && rests_on_notched_edge(blends.entities);
}

// Otherwise the ball would rest on the bottom of the notch, all along.
bool may_fill_up_to_notched_edge(marked_blends const& blends) {
  return blends.may_reshape && blends.lie_on_solid() && blends_rest_beside_notches() &&
         (fills_up_to_notched_edge(blends.entities) || fills_up_to_sloping_edge(blends.entities));
}

run_record run_past_notches(marked_blends& blends) { return blends.run_by(blend_past_notches); }

bool pass_corner_features(marked_blends const& blends) { return lie_round_corner_features(blends, /*passed=*/true); }

run_record run_past_corner_features(marked_blends& blends) {
  return run_round_corner_features(blends, /*passed=*/true);
}

bool come_to_corner_features(marked_blends const& blends) {
  return lie_round_corner_features(blends, /*passed=*/false);
}

run_record run_over_corner_features(marked_blends& blends) {
  return run_round_corner_features(blends, /*passed=*/false);
}

bool end_at_notched_walls(marked_blends const& blends) {
  return blends.may_reshape && blends_end_below_notches() && blends.all_are(concave_edge_class) &&
         end_below_notches(blends.entities) && blends.lie_on_solid();
}

// Or the side of the notch, carried on, would lead the blend out past the end of the wall.
bool were_parted_below_a_notch(marked_blends const& blends) {
  return blends.flaw == blend_flaw::in_parts && end_at_notched_walls(blends);
}

run_record run_below_notched_ends(marked_blends& blends) { return blends.run_by(blend_below_notched_ends); }

bool meet_at_notched_corners(marked_blends const& blends) {
  return meet_below_notches_in(blends, notched_walls::higher_beside_the_notch);
}

run_record run_below_notched_corners(marked_blends& blends) {
  return run_below_notches_in(blends, notched_walls::higher_beside_the_notch);
}

bool may_meet_below_notches(marked_blends const& blends) { return meet_below_notches_in(blends, notched_walls::any); }

run_record run_below_all_notches(marked_blends& blends) { return run_below_notches_in(blends, notched_walls::any); }

bool go_past_notches_of_edges(marked_blends const& blends) {
  return blends.may_reshape && !notched_edges_made_whole::any() && blends.lie_on_solid() &&
         edges_are_notched(blends.entities);
}

bool pass_thin_lugs(marked_blends const& blends) {
  return blends_pass_behind_thin_lugs() && end_at_thin_lugs(blends.entities) && go_past_notches_of_edges(blends);
}

bool come_over_low_holes(marked_blends const& blends) {
  return blends_pass_behind_thin_lugs() && pass_over_low_holes(blends.entities) && go_past_notches_of_edges(blends);
}

bool pass_behind_discs(marked_blends const& blends) {
  return blends_pass_behind_discs() && pass_inside_next_disc(blends.entities) && go_past_notches_of_edges(blends);
}

run_record run_past_notches_of_edges(marked_blends& blends) {
  // Where the edges are whole again, holes beside them may still be covered, or corners be gone.
  auto const fix_part = [](BODY* body, ENTITY_LIST const& part) {
    notched_edges_made_whole const once;
    fix_in_any_way(body, part,
                   (holes_stay_open_below_blends() && covers_open_holes(part, covered_mouths::partly)) ||
                       (blends_go_round_corner_features() && !corner_features_at(part, /*passed=*/false).empty()));
  };
  return blends.attempt([&] { blend_notched_edges(blends.body, blends.entities, fix_part); });
}

}  // namespace qel
