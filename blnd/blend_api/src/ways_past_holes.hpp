// Ways to make marked blends (`marked_blends.hpp`): past holes and bosses, which are taken away for a while.
#pragma once

namespace qel {

class marked_blends;
enum class covered_mouths;
struct run_record;

// Which holes below the blends are filled for a while, if need be.
covered_mouths mouths_to_fill();

bool have_filled_holes(marked_blends const& blends);
run_record run_over_filled_holes(marked_blends& blends);
bool come_over_holes(marked_blends const& blends);
bool stop_at_holes(marked_blends const& blends);
run_record run_over_holes(marked_blends& blends);
bool come_over_slots(marked_blends const& blends);
run_record run_over_slots(marked_blends& blends);
bool part_in_holes(marked_blends const& blends);
bool meet_above_holes(marked_blends const& blends);
run_record run_above_holes(marked_blends& blends);
bool come_over_sunk_holes(marked_blends const& blends);
bool mix_beside_holes(marked_blends const& blends);
bool come_over_flush_holes(marked_blends const& blends);
bool have_patches_near_holes(marked_blends const& blends);
bool stop_near_holes(marked_blends const& blends);
run_record run_before_drilling(marked_blends& blends);
bool go_round_under_bosses(marked_blends const& blends);
run_record run_before_building(marked_blends& blends);
bool leave_a_hole_no_land(marked_blends const& blends);
run_record run_up_to_other_mouth(marked_blends& blends);
bool leave_a_hole_no_land_together(marked_blends const& blends);
run_record run_mouths_in_turn(marked_blends& blends);

}  // namespace qel
