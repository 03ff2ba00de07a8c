// Ways to make marked blends (`marked_blends.hpp`): on walls that are joined, moved or extended for a while.
#pragma once

namespace qel {

class marked_blends;
struct run_record;

bool pass_slight_steps(marked_blends const& blends);
run_record run_past_slight_steps(marked_blends& blends);
// False for anything but edges, and while run_past_low_steps makes what is left, so that the
// request within does not begin again.
bool come_to_low_steps(marked_blends const& blends);
bool come_to_low_steps_first(marked_blends const& blends);
run_record run_past_low_steps(marked_blends& blends);
run_record run_past_low_steps_on_whole_edges(marked_blends& blends);
bool are_divided_by_joints(marked_blends const& blends);
// Never true together with are_divided_by_joints, which needs blends that come to a joint.
bool lie_near_joints(marked_blends const& blends);
run_record run_on_whole_walls(marked_blends& blends);
bool come_round_past_their_floor(marked_blends const& blends);
bool go_round_on_their_floor(marked_blends const& blends);
run_record run_on_longer_floors(marked_blends& blends);
// False while run_on_tangent_walls blends what is left, or that would call for tangent walls
// again.
bool need_tangent_walls(marked_blends const& blends);
bool lie_on_almost_tangent_walls(marked_blends const& blends);
run_record run_on_tangent_walls(marked_blends& blends);
// Blends that merely end near a bend count only in the outermost request.
bool come_to_bends_of_flat_walls(marked_blends const& blends);
bool lie_on_walls_all_but_flat(marked_blends const& blends);
run_record run_on_flat_walls(marked_blends& blends);

}  // namespace qel
