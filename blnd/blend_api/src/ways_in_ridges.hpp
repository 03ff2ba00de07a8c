// Ways to make marked blends (`marked_blends.hpp`): each as if the others were not there, mostly on copies of the body,
// so that they meet in ridges.
#pragma once

namespace qel {

class BODY;
class ENTITY_LIST;
class marked_blends;
struct run_record;

// Whether they have failed as blends do that run into each other.
bool may_cross_on_solid(marked_blends const& blends);

bool lie_round_a_pad(marked_blends const& blends);
run_record run_side_by_side(marked_blends& blends);
bool are_wide_disc_rims(marked_blends const& blends);
run_record run_as_rings(marked_blends& blends);
bool meet_in_mitres(marked_blends const& blends);
bool may_meet_in_ridges(marked_blends const& blends);
run_record run_mitres_apart(marked_blends& blends);
bool are_crowded_patches(marked_blends const& blends);
bool may_be_crowded(marked_blends const& blends);
run_record run_crowded_patches_apart(marked_blends& blends);
// As `fix_at_once`, or if a patch has no room, with such patches apart.
void fix_with_crowded_patches_apart(BODY* body, ENTITY_LIST const& entities);
bool have_put_off_crowded_patches(marked_blends const& blends);
run_record run_anew_with_crowded_patches_apart(marked_blends& blends);
bool lie_on_touching_outlines(marked_blends const& blends);
run_record run_touching_outlines_apart(marked_blends& blends);
bool cross_in_lone_corner(marked_blends const& blends);
run_record run_from_lone_corner(marked_blends& blends);
bool may_be_parted_from_feet(marked_blends const& blends);
run_record run_apart_from_feet(marked_blends& blends);
bool go_round_from_foot_to_foot(marked_blends const& blends);
run_record run_foot_by_foot(marked_blends& blends);
bool cross_at_their_ends(marked_blends const& blends);
run_record run_up_to_crossings(marked_blends& blends);
bool miss_themselves(marked_blends const& blends);
run_record run_up_to_own_corner(marked_blends& blends);
bool part_at_notches(marked_blends const& blends);
run_record run_up_to_notches_between(marked_blends& blends);
bool have_no_common_curve(marked_blends const& blends);
run_record run_sequences_apart(marked_blends& blends);
bool go_round_a_wall(marked_blends const& blends);
run_record run_opposed_corners_apart(marked_blends& blends);
bool go_round_holes(marked_blends const& blends);
run_record run_networks_apart(marked_blends& blends);

}  // namespace qel
