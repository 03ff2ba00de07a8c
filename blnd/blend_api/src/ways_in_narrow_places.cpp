/*
 * Pairs questions with runs for blends that find too little room: a question looks at the marked
 * blends without changing them, and its run makes them in another way through `attempt` or
 * `run_by`. A run does not ask its question again, so the caller has to do so first. Each question
 * requires that the blends lie on a solid, and all but the one about balls require `may_reshape`
 * too. Some also read the code that an earlier try left in `tried.told`, so their answer depends
 * on how that try ended.
 */
#include "blnd/blend_api/src/ways_in_narrow_places.hpp"

#include <algorithm>

#include "blnd/blend_api/src/angular_corners.hpp"
#include "blnd/blend_api/src/chamfer_wedges.hpp"
#include "blnd/blend_api/src/crowded_sides.hpp"
#include "blnd/blend_api/src/inner_mitres.hpp"
#include "blnd/blend_api/src/marked_blends.hpp"
#include "blnd/blend_api/src/narrow_blends.hpp"
#include "blnd/blend_api/src/ridged_corners.hpp"
#include "blnd/blend_api/src/tapering_lands.hpp"
#include "blnd/blend_api/src/tight_corners.hpp"
#include "blnd/blend_api/src/tight_ridges.hpp"
#include "blnd/blend_api/src/touching_rims.hpp"
#include "blnd/blend_api/src/ways_in_ridges.hpp"
#include "blnd/blend_api/src/ways_to_blend.hpp"
#include "blnd/blend_util_error/blend_messages.hpp"
#include "blnd/blend_util_init/version_changes.hpp"

namespace qel {

// The code picks the test of the corners: BL_BLEND_TOO_BIG and BL_CHAMF_ERR lead to
// `has_tight_corners`, BL_BLEND_FACES_INTSECT to the one for leaning corners. With another code
// the answer is no before the body or the entities are looked at.
bool go_round_tight_corners(marked_blends const& blends) {
  int const code = blends.tried.told.code();
  bool const finds_no_place = code == BL_BLEND_TOO_BIG || code == BL_CHAMF_ERR;
  return blends.may_reshape && (finds_no_place || code == BL_BLEND_FACES_INTSECT) && blends.lie_on_solid() &&
         (finds_no_place ? has_tight_corners(blends.entities) : has_leaning_tight_corners(blends.entities));
}

run_record run_round_tight_corners(marked_blends& blends) {
  return blends.attempt([&] {
    // The body and the entities are read through the reference when the lambda is called, not when
    // it is made.
    chamfer_tight_corners(blends.body, blends.entities, corner_radii::less_than_the_chamfer,
                          fix_parts_in_any_way(true));
  });
}

bool outgrow_angular_corners(marked_blends const& blends) {
  // The last call takes the entities, so it goes to the overload from another header and does not
  // recurse.
  return blends.may_reshape && blends_may_outgrow_angular_corners() && blends.lie_on_solid() &&
         outgrow_angular_corners(blends.entities);
}

run_record run_round_angular_corners(marked_blends& blends) {
  return blends.run_by(blend_angular_corners, /*parts_may_reshape=*/true);
}

bool go_round_tight_corners_of_low_walls(marked_blends const& blends) {
  return blends.may_reshape && has_tight_corners_of_low_walls(blends.entities) && blends.lie_on_solid();
}

run_record run_round_tight_corners_of_low_walls(marked_blends& blends) {
  return blends.run_by(round_tight_corners_of_low_walls, /*parts_may_reshape=*/true);
}

bool outgrow_the_land_in_corners(marked_blends const& blends) {
  int const code = blends.tried.told.code();
  // Above a hole in the corner, the blends may have met and yet find no end there.
  return blends.may_reshape && (code == BL_UNFIN_SHEET || code == BL_CAP_COMPLEX || code == BL_END_TOO_CMPLX) &&
         blends.lie_on_solid() && has_corners_to_sharpen(blends.entities);
}

run_record run_with_sharp_corners(marked_blends& blends) {
  // Differs from `run_round_tight_corners` only in `corner_radii::any`, which sets no bound by the
  // chamfer on the corners taken.
  return blends.attempt(
      [&] { chamfer_tight_corners(blends.body, blends.entities, corner_radii::any, fix_parts_in_any_way(true)); });
}

bool have_inner_mitres(marked_blends const& blends) {
  return blends.may_reshape && mitres_may_run_over_several_faces() && meet_at_inner_corners(blends.entities) &&
         blends.lie_on_solid();
}

run_record run_up_to_inner_corners(marked_blends& blends) {
  return blends.run_by(blend_up_to_inner_corners, /*parts_may_reshape=*/true);
}

bool meet_above_low_corners(marked_blends const& blends) {
  // There is no call of `lie_on_solid` here because `may_cross_on_solid` makes it, besides asking
  // for a code of blends that cross and for no concurrent blends among the entities.
  return blends.may_reshape && may_cross_on_solid(blends) && meet_above_low_corners(blends.entities);
}

run_record run_above_low_corners(marked_blends& blends) {
  return blends.run_by(blend_above_low_corners, /*parts_may_reshape=*/true);
}

bool touch_at_rims(marked_blends const& blends) {
  return blends.may_reshape && rims_may_touch_sides() && pass_touching_rims(blends.entities) && blends.lie_on_solid();
}

bool crowd_rims_of_nuts(marked_blends const& blends) {
  // Asks the same as `touch_at_rims` except for the test of the entities, so a change to the
  // shared conditions belongs in both.
  return blends.may_reshape && rims_may_touch_sides() && crowd_rims(blends.entities) && blends.lie_on_solid();
}

run_record run_past_touching_rims(marked_blends& blends) {
  return blends.run_by(round_past_touching_rims, /*parts_may_reshape=*/true);
}

bool have_tight_ridges(marked_blends const& blends) {
  return blends.may_reshape && ridges_may_be_narrower_than_chamfers() && blends.lie_on_solid() &&
         has_tight_ridges(blends.entities);
}

run_record run_past_ridges(marked_blends& blends) {
  return blends.run_by(chamfer_tight_ridges, /*parts_may_reshape=*/true);
}

bool have_balls_for_sheets(marked_blends const& blends) {
  // Neither an earlier failure nor `may_reshape` counts here, so this can hold where the other
  // questions are barred.
  return blends.lie_on_solid() && are_ridges_round_balls(blends.entities);
}

run_record run_with_balls_in_corners(marked_blends& blends) {
  return blends.attempt([&] { put_balls_in_ridged_corners(blends.body, blends.entities); });
}

// Extended chamfers take long, and come to a tip only where they have found no cap.
bool come_to_tips(marked_blends const& blends) {
  // One extended chamfer among three blends is enough to bar this way while `caps_missed` is
  // unset. Once it is set, the kinds of chamfer no longer matter.
  return blends.may_reshape && chamfers_pass_the_tip_of_their_land() && come_to_tips_of_lands(blends.entities) &&
         (blends.tried.told.caps_missed || std::ranges::none_of(blends.entities, find_extended_chamfer)) &&
         blends.lie_on_solid();
}

run_record run_past_tips(marked_blends& blends) {
  return run_free_of_charge([&] { return blends.run_by(blend_past_tips_of_lands); });
}

// The ball would go on along the foot of the wall.
bool leave_a_side_no_land(marked_blends const& blends) {
  // Blends of one kind alone are turned down by `both_kinds_meet` before the side is examined.
  return blends.may_reshape && rounds_may_crowd_a_side() && blends.both_kinds_meet() &&
         crowd_a_side_at_its_wall(blends.entities) && blends.lie_on_solid();
}

run_record run_past_crowded_side(marked_blends& blends) { return blends.run_by(blend_past_crowded_side); }

// What lies under the middle of the foot may also be a face that is too short for the whole chamfer.
bool take_a_plain_wedge(marked_blends const& blends) {
  int const code = blends.tried.told.code();
  bool const has_no_place =
      code == BL_CHAMFER_NOT_IMPL || code == BL_BLEND_TOO_BIG || code == BL_CHAMFER_TOO_BIG || code == BL_CHAMF_ERR;
  // BL_UNFIN_SHEET is let in beside the four codes for want of place, for the case of the short
  // face. The shape still decides, as `is_plain_wedge` has to hold for the entities after any of
  // the five.
  return (has_no_place || code == BL_UNFIN_SHEET) && blends.may_reshape && blends.lie_on_solid() &&
         is_plain_wedge(blends.entities);
}

run_record run_as_wedge(marked_blends& blends) {
  return blends.attempt([&] { cut_wedge(blends.body, blends.entities); });
}

}  // namespace qel
