#include "blnd/blend_api/src/ways_past_holes.hpp"

#include <algorithm>

#include "blnd/blend_api/edge_utilities.hpp"
#include "blnd/blend_api/src/covered_holes.hpp"
#include "blnd/blend_api/src/filled_holes.hpp"
#include "blnd/blend_api/src/later_holes.hpp"
#include "blnd/blend_api/src/marked_blends.hpp"
#include "blnd/blend_api/src/notched_edges.hpp"
#include "blnd/blend_api/src/opposite_mouths.hpp"
#include "blnd/blend_api/src/tight_corners.hpp"
#include "blnd/blend_api/src/ways_to_blend.hpp"
#include "blnd/blend_attrib/blend_stops.hpp"
#include "blnd/blend_attrib/face_face_blend.hpp"
#include "blnd/blend_stage2/stage_three.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "blnd/blend_util_init/version_changes.hpp"

namespace qel {

namespace {

bool have_stops(ENTITY_LIST const& entities) {
  return std::ranges::any_of(entities, [](ENTITY const* entity) {
    ATTRIB_FFBLEND const* const blend = find<ATTRIB_FFBLEND>(entity);
    return blend && has_stop(*blend);
  });
}

bool cover_holes(marked_blends const& blends, covered_mouths extent) {
  return blends.may_reshape && blends.lie_on_solid() && covers_open_holes(blends.entities, extent);
}

run_record run_over_holes_covered(marked_blends& blends, covered_mouths extent) {
  // Other holes may have cut the edges themselves.
  auto const fix_part = [](BODY* body, ENTITY_LIST const& part) {
    fix_in_any_way(body, part, holes_stay_open_below_blends() && (edges_are_notched(part) || has_tight_corners(part)));
  };
  return blends.attempt([&] { blend_over_holes(blends.body, blends.entities, extent, fix_part); });
}

}  // namespace

covered_mouths mouths_to_fill() {
  return holes_stay_open_below_blends() ? covered_mouths::partly_but_for_slots : covered_mouths::wholly;
}

// A hole that leads on through the body is no feature of the strip that covers its mouths.
bool have_filled_holes(marked_blends const& blends) {
  return blends.flaw == blend_flaw::features_removed && cover_holes(blends, covered_mouths::wholly);
}

run_record run_over_filled_holes(marked_blends& blends) {
  tunnels_kept const others;  // those that are covered in part
  return run_over_holes_covered(blends, covered_mouths::wholly);
}

bool come_over_holes(marked_blends const& blends) { return cover_holes(blends, mouths_to_fill()); }

// Or the flat end of a blend would go on into a hole that runs askew.
bool stop_at_holes(marked_blends const& blends) {
  return holes_stay_open_below_blends() && have_stops(blends.entities) && come_over_holes(blends);
}

run_record run_over_holes(marked_blends& blends) {
  return run_free_of_charge([&] { return run_over_holes_covered(blends, mouths_to_fill()); });
}

// Mostly the blends run out on a slot that they cover in part.
bool come_over_slots(marked_blends const& blends) {
  return holes_stay_open_below_blends() && cover_holes(blends, covered_mouths::partly) &&
         cover_slots_partly(blends.entities);
}

run_record run_over_slots(marked_blends& blends) { return run_over_holes_covered(blends, covered_mouths::partly); }

// Otherwise the later blend would rest on the rim of the hole, or find no way past that.
bool part_in_holes(marked_blends const& blends) {
  return blends.may_reshape && blends.lie_on_solid() && corners_lie_in_holes(blends.entities);
}

bool meet_above_holes(marked_blends const& blends) {
  return blends.may_reshape && blends_go_over_into_each_other_above_gaps() &&
         (blends.all_are(convex_edge_class)
              ? corners_lie_above_holes(blends.entities)
              : blends.all_are(concave_edge_class) && come_over_corner_mouths(blends.entities)) &&
         blends.lie_on_solid();
}

run_record run_above_holes(marked_blends& blends) {
  if (blends.all_are(concave_edge_class)) return run_over_holes_covered(blends, covered_mouths::partly);
  return blends.attempt([&] { blend_above_holes(blends.body, blends.entities, fix_parts_in_any_way(false)); });
}

bool come_over_sunk_holes(marked_blends const& blends) {
  return blends.may_reshape && reach_sunk_holes(blends.entities) && blends.lie_on_solid();
}

bool mix_beside_holes(marked_blends const& blends) {
  return blends.may_reshape && convexities_keep_their_order() && edges_mix_blends(blends.entities) &&
         blends.lie_on_solid() && drilled_holes_are_near(blends.entities);
}

bool come_over_flush_holes(marked_blends const& blends) {
  return blends.may_reshape && touch_holes(blends.entities) && blends.lie_on_solid();
}

// A patch goes over no hole, as the blends of edges may.
bool have_patches_near_holes(marked_blends const& blends) {
  return blends.may_reshape && std::ranges::any_of(blends.entities, is_VERTEX) && blends.lie_on_solid() &&
         drilled_holes_are_near(blends.entities);
}

// A blend finds no end on the mouth of a hole.
bool stop_near_holes(marked_blends const& blends) {
  return blends.may_reshape && holes_stay_open_below_blends() && have_stops(blends.entities) && blends.lie_on_solid() &&
         drilled_holes_are_near(blends.entities);
}

run_record run_before_drilling(marked_blends& blends) { return blends.run_by(blend_before_drilling); }

// Else the boss may go with the strip, or one of the blends find no way round it.
bool go_round_under_bosses(marked_blends const& blends) {
  return blends.may_reshape && holes_stay_open_below_blends() && blends.all_are(convex_edge_class) &&
         round_corners_lie_under_bosses(blends.entities) && blends.lie_on_solid();
}

run_record run_before_building(marked_blends& blends) { return blends.run_by(blend_before_building); }

bool leave_a_hole_no_land(marked_blends const& blends) {
  return blends.may_reshape && mouths_may_be_rounded_in_turn() && come_to_round_of_other_mouth(blends.entities) &&
         blends.lie_on_solid();
}

run_record run_up_to_other_mouth(marked_blends& blends) { return blends.run_by(round_up_to_other_mouth); }

bool leave_a_hole_no_land_together(marked_blends const& blends) {
  return blends.may_reshape && mouths_may_be_rounded_in_turn() && use_up_hole_from_both_mouths(blends.entities) &&
         blends.lie_on_solid();
}

run_record run_mouths_in_turn(marked_blends& blends) {
  return blends.run_by(round_mouths_in_turn, /*parts_may_reshape=*/true);
}

}  // namespace qel
