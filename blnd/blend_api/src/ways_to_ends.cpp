/*
 * Decides where blends can end when the faces beyond their edges do not settle it, and makes them
 * with such ends. The tests read the request, and some also what an earlier attempt has told; the
 * runs either hand a blending function to `run_by` or open an attempt that changes the stops and
 * calls `fix_in_any_way` again. That inner request meets the same tests, so `squared_ends` is held
 * around runs that set stops, and tests that would set, drop or roll past stops say no while it
 * lives. Other runs keep from coming back to themselves by passing `may_reshape` as false.
 */
#include "blnd/blend_api/src/ways_to_ends.hpp"

#include "blnd/blend_api/src/cusped_fillets.hpp"
#include "blnd/blend_api/src/fading_edges.hpp"
#include "blnd/blend_api/src/fillets_in_the_way.hpp"
#include "blnd/blend_api/src/joined_parts.hpp"
#include "blnd/blend_api/src/marked_blends.hpp"
#include "blnd/blend_api/src/near_end_walls.hpp"
#include "blnd/blend_api/src/passed_walls.hpp"
#include "blnd/blend_api/src/recessed_corners.hpp"
#include "blnd/blend_api/src/request_under_way.hpp"
#include "blnd/blend_api/src/slanting_ends.hpp"
#include "blnd/blend_api/src/sloping_borders.hpp"
#include "blnd/blend_api/src/sloping_rims.hpp"
#include "blnd/blend_api/src/square_ends.hpp"
#include "blnd/blend_api/src/turn_scopes.hpp"
#include "blnd/blend_api/src/walled_ends.hpp"
#include "blnd/blend_api/src/ways_in_turn.hpp"
#include "blnd/blend_api/src/ways_to_blend.hpp"
#include "blnd/blend_stage1_proto/open_end_follow_ons.hpp"
#include "blnd/blend_stage4/result_checks.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/base/counted_scope.hpp"

namespace qel {

namespace {

// While it lives, stops have been put at the ends of edges. To take them off again would only lead back to what has
// failed without them, and so on for ever.
class squared_ends : public counted_scope<squared_ends> {};

// Serves both rows for fillets, which differ only in `sizes`. The demand for `may_reshape` also
// ends the recursion, as `run_up_to_fillets` makes its parts with that set to false. Blends whose
// rims come late are left out.
bool reach_fillets(marked_blends const& blends, fillet_sizes sizes) {
  return blends.may_reshape && edges_are_blended_in_one_piece() && blends.lie_on_solid() &&
         end_at_fillets(blends.entities, sizes) && !come_after_their_fillets(blends);
}

// The common ground of the tests for blends together and apart. It is false inside any run that
// holds `squared_ends`, so ends are not squared twice.
bool find_no_end(marked_blends const& blends) {
  return !squared_ends::any() && blends_may_stop_before_other_faces() && may_end_square(blends.entities);
}

// The scope has to enclose the whole attempt, because the inner request asks for it. The stops are
// set inside the attempt, so that an error raised there counts as a failure of this way and does
// not end the request.
run_record run_with_stops(marked_blends& blends, void (*set_stops)(ENTITY_LIST const&)) {
  squared_ends const stopped;
  return blends.attempt([&] {
    set_stops(blends.entities);
    fix_in_any_way(blends.body, blends.entities, blends.may_reshape);
  });
}

// That request has looked at what was made. The ends of the fillets are gone.
run_record run_with_older_fillets(marked_blends& blends,
                                  void (*blend_with_fillets)(BODY*, ENTITY_LIST const&, fix_all const&)) {
  // Passes `may_reshape` as true whatever the request says. That agrees with it, as each test that
  // leads here has asked for `may_reshape` already.
  auto const blend_all = [&](BODY* body, ENTITY_LIST const& all) {
    asked_blends::replacement const again(blends.asked);
    fix_in_any_way(body, all, true);
  };
  retry_allowance::inheritance const rest(blends.tried.allowance);
  return run_free_of_charge(
      [&] { return record_run([&] { blend_with_fillets(blends.body, blends.entities, blend_all); }); });
}

}  // namespace

bool may_run_over_a_wall(marked_blends const& blends) { return blends.may_run_over_a_wall(); }

// The early form of `may_run_over_a_wall`, with the same run. It holds only for a blend too big
// for its faces, so that smaller ones are first made as asked.
bool would_run_over_a_wall(marked_blends const& blends) {
  return springs_end_at_thin_walls() && blends.may_run_over_a_wall() && is_too_big_for_its_faces(blends.entities);
}

run_record run_up_to_walls(marked_blends& blends) { return blends.run_by(blend_up_to_walls); }

bool would_fill_past_a_wall(marked_blends const& blends) {
  return springs_end_at_thin_walls() && blends.may_reshape && blends.lie_on_solid() &&
         fills_past_low_walls(blends.entities);
}

run_record run_fill_up_to_walls(marked_blends& blends) { return blends.run_by(fill_up_to_walls); }

// Needs the error code of an earlier attempt, so it can only hold below "as asked" in the list.
// Edges of any other convexity rule it out, even a single one among many.
bool end_beside_lower_arms(marked_blends const& blends) {
  return may_retry() && blends.may_reshape && blends.tried.told.code() == BL_CAP_COMPLEX && blends.lie_on_solid() &&
         blends.all_are(convex_edge_class) && !tops_of_arms_at_ends(blends.entities).empty() &&
         ends_below_arms::may_be_made();
}

run_record run_below_arm_tops(marked_blends& blends) {
  return blends.run_by(blend_below_arm_tops, /*parts_may_reshape=*/true);
}

bool come_after_their_fillets(marked_blends const& blends) {
  return blends.may_reshape && rims_come_late(blends.entities, fillet_places::anywhere);
}

// Stands above "as asked", while `reach_any_fillets` comes near the end of the list. Fillets at
// least as large as the ball are thus left until the plain way has failed.
bool reach_smaller_fillets(marked_blends const& blends) {
  return reach_fillets(blends, fillet_sizes::smaller_than_the_ball);
}

bool reach_any_fillets(marked_blends const& blends) { return reach_fillets(blends, fillet_sizes::any); }

// Holds `squared_ends` although it sets no stops itself, so that the parts do not look for square
// or fading ends of their own.
run_record run_up_to_fillets(marked_blends& blends) {
  squared_ends const stopped;
  // The answer is dropped, as the call is made for its effect alone. `have_rolled_on_past_fillets`
  // asks the same after the attempt, and is to hear of follow-ons from this run.
  open_end_follow_ons::any_made();
  return blends.attempt([&] { blend_up_to_fillets(blends.body, blends.entities, fix_parts_in_any_way(false)); });
}

// Only makes sense after `run_up_to_fillets` has had its turn, so its row must stay below that
// one.
bool have_rolled_on_past_fillets(marked_blends const& blends) {
  return blends.may_reshape && open_end_follow_ons::any_made() && reach_any_fillets(blends);
}

// Repeats the same run, with `none` alive throughout so that no open end is followed on this time.
run_record run_up_to_fillets_only(marked_blends& blends) {
  open_end_follow_ons const none;
  return run_up_to_fillets(blends);
}

bool leave_nothing_at_cusps(marked_blends const& blends) {
  return blends.may_reshape && use_up_cusps_of_fillets(blends.entities) && blends.lie_on_solid();
}

// Takes the cases that `leave_nothing_at_cusps` does not, so at most one of the two holds. A blend
// that meets a cusp and uses it up is dealt with before "as asked"; one that leaves some of it
// waits until other ways have failed.
bool come_to_cusps_of_fillets(marked_blends const& blends) {
  return blends.may_reshape && meet_in_cusps_of_fillets(blends.entities) && !use_up_cusps_of_fillets(blends.entities) &&
         blends.lie_on_solid();
}

// The inner call is to the overload for an entity list, not to this function.
bool outgrow_mitres_of_fillets(marked_blends const& blends) {
  return blends.may_reshape && !outgrown_fillets_kept::any() && outgrow_mitres_of_fillets(blends.entities) &&
         blends.lie_on_solid();
}

run_record run_with_cusped_fillets(marked_blends& blends) {
  return run_with_older_fillets(blends, blend_with_cusped_fillets);
}

run_record run_with_outgrown_fillets(marked_blends& blends) {
  run_record const made = run_with_older_fillets(blends, blend_with_outgrown_fillets);
  // This mark is kept in the request, not in a local scope, so it outlasts the run and still holds
  // for the ways that come after.
  if (!made.result.ok()) blends.outgrown_fillets_stay.emplace();
  return made;
}

// These ask for nothing where no cut can be made.
bool stop_at_edge_ends(marked_blends const& blends) {
  return !squared_ends::any() && have_stops_at_edge_ends(blends.entities);
}

// Holds no `squared_ends`, so the inner request may yet find square or fading ends by itself. It
// does not come back here because the stops are gone by then.
run_record run_without_stops_at_edge_ends(marked_blends& blends) {
  return blends.attempt([&] {
    drop_stops_at_edge_ends(blends.entities);
    fix_in_any_way(blends.body, blends.entities, blends.may_reshape);
  });
}

bool come_to_borders_at_slant(marked_blends const& blends) {
  return blends.may_reshape && !squared_ends::any() && blends_may_stop_before_other_faces() && blends.lie_on_solid() &&
         comes_to_sloping_borders(blends.entities);
}

// A special case of `come_to_borders_at_slant`, and listed just above it, so rolling on is tried
// before stopping at the border.
bool may_roll_on_at_slant(marked_blends const& blends) {
  return come_to_borders_at_slant(blends) && may_roll_on_past_borders(blends.entities);
}

run_record run_past_borders(marked_blends& blends) { return blends.run_by(blend_past_borders); }

run_record run_up_to_borders(marked_blends& blends) { return blends.run_by(blend_up_to_borders); }

// Where one of several blends that meet has no cap, it would have none alone, either, and that takes long.
bool find_no_end_together(marked_blends const& blends) {
  return blends.tried.told.caps_missed && are_several(blends) && are_all_in_touch(blends.entities) &&
         find_no_end(blends);
}

// One ball rolls on there by itself, but not where it meets other blends.
bool may_fade_out(marked_blends const& blends) {
  return !squared_ends::any() && blends_may_stop_before_other_faces() && run_on_until_they_fade_out(blends.entities);
}

// A ball that rolls on past where the edge fades out might take away what lies beyond, such as an older fillet.
bool may_fade_out_before_features(marked_blends const& blends) {
  return blends.flaw == blend_flaw::features_removed && may_fade_out(blends);
}

bool may_fade_out_together(marked_blends const& blends) { return find_no_end_together(blends) && may_fade_out(blends); }

// Where it fails, the square ends below are to have their turn.
run_record run_until_they_fade_out(marked_blends& blends) {
  return run_free_of_charge([&] { return blends.run_by(blend_until_they_fade_out); });
}

// Splits the cases of `find_no_end` so that exactly one of the two tests holds for each. Three
// blends in touch that have missed their caps are taken together; if they do not touch, or no cap
// was missed, they are taken here.
bool find_no_end_apart(marked_blends const& blends) { return !find_no_end_together(blends) && find_no_end(blends); }

bool find_one_end_apart(marked_blends const& blends) {
  return find_no_end_apart(blends) && may_end_square_on_one_side(blends.entities);
}

run_record run_to_one_square_end(marked_blends& blends) {
  return run_with_stops(blends, end_square_between_opposite_blends);
}

bool may_fade_out_at_one_end(marked_blends const& blends) {
  return find_no_end_apart(blends) && may_fade_out(blends) && come_between_opposite_blends_twice(blends.entities);
}

// Tries the stop at one end and, only if that fails, at the other, whose record is then returned
// whatever it says. One `squared_ends` covers both attempts. Without it, the inner requests would
// find `may_fade_out` true again and go round in circles.
run_record run_until_they_fade_out_at_one_end(marked_blends& blends) {
  squared_ends const stopped;
  auto const run = [&](bool at_second) {
    return blends.attempt([&] {
      end_square_at_one(blends.entities, at_second);
      blend_until_they_fade_out(blends.body, blends.entities, fix_parts_in_any_way(blends.may_reshape));
    });
  };
  return run_free_of_charge([&] {
    run_record const made = run(/*at_second=*/false);
    return made.result.ok() ? made : run(/*at_second=*/true);
  });
}

run_record run_to_square_ends(marked_blends& blends) { return run_with_stops(blends, end_square); }

// Asks whether the blends lie on a solid last, after the switch and the search for rims.
bool find_no_end_at_rims(marked_blends const& blends) {
  return blends.may_reshape && slopes_cut_blends_off() && end_at_sloping_rims(blends.entities) && blends.lie_on_solid();
}

run_record run_up_to_sloping_rims(marked_blends& blends) {
  return blends.run_by(blend_up_to_sloping_rims, /*parts_may_reshape=*/true);
}

bool come_to_no_wall(marked_blends const& blends) {
  return blends.may_reshape && blends_may_stop_before_other_faces() && blends.lie_on_solid() &&
         pass_next_walls(blends.entities);
}

run_record run_past_next_walls(marked_blends& blends) { return blends.run_by(blend_past_next_walls); }

bool end_before_next_face(marked_blends const& blends) {
  return blends.may_reshape && rounds_may_end_beyond_their_wall() && blends.lie_on_solid() &&
         come_to_near_end_walls(blends.entities);
}

run_record run_past_near_end_walls(marked_blends& blends) { return blends.run_by(blend_past_near_end_walls); }

bool come_to_ends_of_floors(marked_blends const& blends) {
  return blends.may_reshape && blends_may_stop_before_other_faces() && blends.lie_on_solid() &&
         come_to_ends_at_slant(blends.entities);
}

run_record run_past_ends_of_floors(marked_blends& blends) { return blends.run_by(blend_past_ends_of_floors); }

// As a last way, that would serve wide blends only, and the volume would jump from the size on that needs it.
bool come_to_slight_bends_first(marked_blends const& blends) {
  return !squared_ends::any() && blends_may_stop_before_other_faces() && come_to_slight_bends(blends.entities);
}

run_record run_up_to_slight_bends(marked_blends& blends) { return run_with_stops(blends, end_at_slight_bends); }

// Needs no look at `squared_ends`, since the request inside `run_up_to_dents` is no longer the
// outermost.
bool come_to_dents(marked_blends const& blends) {
  // A part of a request would not know that the next edges are to be blended, too.
  return request_under_way::is_outermost() && blends_may_stop_before_other_faces() && come_to_dents(blends.entities);
}

run_record run_up_to_dents(marked_blends& blends) { return run_with_stops(blends, end_at_dents); }

}  // namespace qel
