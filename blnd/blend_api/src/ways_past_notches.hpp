// Ways to make marked blends (`marked_blends.hpp`): past notches, recesses and other features that have cut into their
// edges, walls or corners. These are filled for a while, or the blends are made around them.
#pragma once

namespace qel {

class marked_blends;
struct run_record;

bool meet_recesses(marked_blends const& blends);
bool are_parted_by_holes(marked_blends const& blends);
bool come_to_both_sides_of_slots(marked_blends const& blends);
run_record run_past_recesses(marked_blends& blends);
bool outgrow_a_corner(marked_blends const& blends);
run_record run_past_whole_ends(marked_blends& blends);
bool may_rest_on_notched_edge(marked_blends const& blends);
bool may_fill_up_to_notched_edge(marked_blends const& blends);
run_record run_past_notches(marked_blends& blends);
bool pass_corner_features(marked_blends const& blends);
run_record run_past_corner_features(marked_blends& blends);
bool come_to_corner_features(marked_blends const& blends);
run_record run_over_corner_features(marked_blends& blends);
bool end_at_notched_walls(marked_blends const& blends);
bool were_parted_below_a_notch(marked_blends const& blends);
run_record run_below_notched_ends(marked_blends& blends);
bool meet_at_notched_corners(marked_blends const& blends);
run_record run_below_notched_corners(marked_blends& blends);
bool may_meet_below_notches(marked_blends const& blends);
run_record run_below_all_notches(marked_blends& blends);
bool go_past_notches_of_edges(marked_blends const& blends);
bool pass_thin_lugs(marked_blends const& blends);
bool come_over_low_holes(marked_blends const& blends);
bool pass_behind_discs(marked_blends const& blends);
run_record run_past_notches_of_edges(marked_blends& blends);

}  // namespace qel
