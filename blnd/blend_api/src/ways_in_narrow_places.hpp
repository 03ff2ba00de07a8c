// Ways to make marked blends (`marked_blends.hpp`): where a corner, a ridge or a land is narrower than they are.
#pragma once

namespace qel {

// Offers the questions and runs for a caller that tries one way after another: ask with the `bool`
// function, and call the run that follows it only on a yes. Questions take the blends as const,
// while runs may change them and report how they fared in a `run_record`.
class marked_blends;
// Declared only, which is enough for these signatures. Whoever calls a run needs the full type,
// since it is returned by value.
struct run_record;

bool go_round_tight_corners(marked_blends const& blends);
run_record run_round_tight_corners(marked_blends& blends);
bool outgrow_angular_corners(marked_blends const& blends);
run_record run_round_angular_corners(marked_blends& blends);
bool go_round_tight_corners_of_low_walls(marked_blends const& blends);
run_record run_round_tight_corners_of_low_walls(marked_blends& blends);
bool outgrow_the_land_in_corners(marked_blends const& blends);
run_record run_with_sharp_corners(marked_blends& blends);
bool have_inner_mitres(marked_blends const& blends);
run_record run_up_to_inner_corners(marked_blends& blends);
bool meet_above_low_corners(marked_blends const& blends);
run_record run_above_low_corners(marked_blends& blends);
bool touch_at_rims(marked_blends const& blends);
// Shares the next run with the question above.
bool crowd_rims_of_nuts(marked_blends const& blends);
run_record run_past_touching_rims(marked_blends& blends);
bool have_tight_ridges(marked_blends const& blends);
run_record run_past_ridges(marked_blends& blends);
bool have_balls_for_sheets(marked_blends const& blends);
run_record run_with_balls_in_corners(marked_blends& blends);
bool come_to_tips(marked_blends const& blends);
run_record run_past_tips(marked_blends& blends);
bool leave_a_side_no_land(marked_blends const& blends);
run_record run_past_crowded_side(marked_blends& blends);
bool take_a_plain_wedge(marked_blends const& blends);
run_record run_as_wedge(marked_blends& blends);

}  // namespace qel
