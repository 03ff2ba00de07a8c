// Ways to make marked blends (`marked_blends.hpp`): some after the others, in the body itself.
#pragma once

namespace qel {

class marked_blends;
struct run_record;

bool are_several(marked_blends const& blends);
run_record run_in_turn(marked_blends& blends);
bool has_network_failed_apart(marked_blends const& blends);
run_record run_failed_network(marked_blends& blends);
bool are_far_apart(marked_blends const& blends);
run_record run_by_themselves(marked_blends& blends);
bool have_feet_below_slopes(marked_blends const& blends);
run_record run_foot_below_slope_first(marked_blends& blends);
bool have_missed_mitres(marked_blends const& blends);
run_record run_sequences_in_turn(marked_blends& blends);

}  // namespace qel
