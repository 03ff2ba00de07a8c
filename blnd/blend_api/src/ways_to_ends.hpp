// Ways to make marked blends (`marked_blends.hpp`): with other ends, where the faces beyond an edge give them none.
// They stop square or at a wall, run on until they fade out, or come up to older blends.
#pragma once

namespace qel {

// Offers tests and runs that the list in `ways_to_blend.cpp` puts together in rows. A test takes
// the request as const and only says whether its way is worth trying; a run may change the request
// and returns how it went. A run relies on its test having held, and does not ask again. Some runs
// serve several tests, so a change to one can reach rows far apart in the list.
class marked_blends;
struct run_record;

bool may_run_over_a_wall(marked_blends const& blends);
bool would_run_over_a_wall(marked_blends const& blends);
run_record run_up_to_walls(marked_blends& blends);
bool would_fill_past_a_wall(marked_blends const& blends);
run_record run_fill_up_to_walls(marked_blends& blends);
bool end_beside_lower_arms(marked_blends const& blends);
run_record run_below_arm_tops(marked_blends& blends);
// Has no run of its own: it is there to keep blends from the two ways up to fillets.
bool come_after_their_fillets(marked_blends const& blends);
bool reach_smaller_fillets(marked_blends const& blends);
bool reach_any_fillets(marked_blends const& blends);
run_record run_up_to_fillets(marked_blends& blends);
// True only after `run_up_to_fillets` has been tried, as it asks what that run did.
bool have_rolled_on_past_fillets(marked_blends const& blends);
run_record run_up_to_fillets_only(marked_blends& blends);
bool leave_nothing_at_cusps(marked_blends const& blends);
bool come_to_cusps_of_fillets(marked_blends const& blends);
run_record run_with_cusped_fillets(marked_blends& blends);
bool outgrow_mitres_of_fillets(marked_blends const& blends);
run_record run_with_outgrown_fillets(marked_blends& blends);
bool stop_at_edge_ends(marked_blends const& blends);
run_record run_without_stops_at_edge_ends(marked_blends& blends);
bool come_to_borders_at_slant(marked_blends const& blends);
bool may_roll_on_at_slant(marked_blends const& blends);
run_record run_past_borders(marked_blends& blends);
run_record run_up_to_borders(marked_blends& blends);
bool find_no_end_together(marked_blends const& blends);
bool may_fade_out(marked_blends const& blends);
bool may_fade_out_before_features(marked_blends const& blends);
bool may_fade_out_together(marked_blends const& blends);
// Shared by four rows, from blends that removed features to those that merely find no end.
run_record run_until_they_fade_out(marked_blends& blends);
// Never true together with `find_no_end_together`, whose blends are squared as a group.
bool find_no_end_apart(marked_blends const& blends);
bool find_one_end_apart(marked_blends const& blends);
run_record run_to_one_square_end(marked_blends& blends);
bool may_fade_out_at_one_end(marked_blends const& blends);
run_record run_until_they_fade_out_at_one_end(marked_blends& blends);
run_record run_to_square_ends(marked_blends& blends);
bool find_no_end_at_rims(marked_blends const& blends);
run_record run_up_to_sloping_rims(marked_blends& blends);
bool come_to_no_wall(marked_blends const& blends);
run_record run_past_next_walls(marked_blends& blends);
bool end_before_next_face(marked_blends const& blends);
run_record run_past_near_end_walls(marked_blends& blends);
bool come_to_ends_of_floors(marked_blends const& blends);
run_record run_past_ends_of_floors(marked_blends& blends);
bool come_to_slight_bends_first(marked_blends const& blends);
run_record run_up_to_slight_bends(marked_blends& blends);
bool come_to_dents(marked_blends const& blends);
run_record run_up_to_dents(marked_blends& blends);

}  // namespace qel
