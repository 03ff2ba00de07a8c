// What changed, and since which version. A call for an older version asks for the body that it got then, so each change
// is a question that the code asks where the old way and today's part. Gates that belong to one change share its name.
//
// `./dev changes` writes the table of docs/internals/methods.md from this file: a section is a subject, and a comment
// stands as it is in the row of the function below it.
#pragma once

#include "kernel/base/version.hpp"

namespace qel {

// ---- Requests

// A call makes only the blends that it lists. Before, it also made those that an earlier call had set nearby.
inline bool only_listed_blends_are_made() { return version_at_least(15, 0, 0); }

// Networks of chamfers are made in order of urgency, those with vertex blends first. Before, as they were listed.
inline bool chamfers_start_with_the_most_urgent_network() { return version_at_least(13, 0, 0); }

// When edges cannot be blended in the order in which they are listed, they are tried in the opposite order.
inline bool failed_blends_are_tried_in_another_order() { return version_at_least(11, 0, 0); }

// Only edges of several networks are tried in the opposite order.
inline bool only_several_networks_have_another_order() { return version_at_least(15, 0, 0); }

// Where a blend fails that lies apart from all others of the call, no other order is tried. Before, it was.
inline bool blends_that_fail_apart_are_not_put_off() { return version_at_least(17, 0, 0); }

// Edges are tried in the opposite order even if a mitre came out wrong.
inline bool missed_mitres_are_tried_in_another_order() {
  return version_between({11, 0, 0}, {11, 0, 6}) || version_between({12, 0, 0}, {12, 0, 2});
}

// What fails is tried again at a finer resolution, and a fix at a coarser one only after all else. Before, fixes were
// made at a coarser one as soon as they had failed.
inline bool near_misses_are_told_apart() { return version_at_least(17, 0, 0); }

// The blends of a network are made in the order in which a walk along it meets them. Before, as they lie in the body.
inline bool blends_are_made_along_their_network() { return version_at_least(16, 0, 0); }

// Networks that lie far from all others share one fix. Before, each had its own.
inline bool distant_networks_share_a_fix() { return version_at_least(17, 0, 0); }

// Where networks are made in turn, one that takes away what its own blends cannot reach counts as failed. Before, it
// was enough that another network might reach it.
inline bool networks_stay_within_reach() { return version_at_least(17, 0, 0); }

// Where an edge runs on between two other faces, or bends but slightly, and its blend cannot, that ends square with it.
// So does the blend of a round rim that would never come to the next wall, but beyond the end of the rim.
inline bool blends_may_stop_before_other_faces() { return version_at_least(17, 0, 0); }

// Where the walls beside a blend are all but tangent, they are made tangent while it is made, if it fails otherwise or
// is wider than the radius of one. Before, each joint was a corner.
inline bool walls_may_be_made_tangent() { return version_at_least(17, 0, 0); }

// Where the faces of a flat wall bend by next to nothing against each other, they are laid in one plane while it is
// blended. Before, a blend could turn off along such a bend, and there was no patch at a corner where one ends.
inline bool walls_may_be_laid_flat() { return version_at_least(17, 0, 0); }

// Where an arc between two walls is tighter than the blend is wide, the blends on both sides of it meet in a mitre also
// if it is not tangent to the walls. Before, they were refused, or the arc had none.
inline bool blends_may_outgrow_angular_corners() { return version_at_least(17, 0, 0); }

// A spring that leaves its face at a vertex goes on into the face to which it heads. Before, always into one next to
// it.
inline bool springs_head_into_faces_at_vertices() { return version_at_least(17, 0, 0); }

// Where a curve passes a vertex along an edge, it meets the boundary only there. Before, it could be found to meet
// the edge beside that as well.
inline bool curves_meet_a_vertex_once() { return version_at_least(17, 0, 0); }

// A spring that has run along an edge of its face up to a vertex may go on within that face. Before, it was taken to
// leave that there.
inline bool springs_go_on_in_their_face_at_vertices() { return version_at_least(17, 0, 0); }

// Where the caps at both ends of a chain would run into each other, as beside an older and smaller fillet between them,
// its ball rolls on from one end to the other. Before, such blends were refused.
inline bool balls_may_roll_from_end_to_end() { return version_at_least(17, 0, 0); }

// A chamfer goes on up to the wall where the land beside its last arc has run out into a point. Before, it was refused.
inline bool chamfers_pass_the_tip_of_their_land() { return version_at_least(17, 0, 0); }

// A ball that rests on two edges may roll on from one to a face even where the other has ended. Before, it was capped.
inline bool balls_roll_on_past_the_end_of_an_edge() { return version_at_least(17, 0, 0); }

// A ball that gets stuck on its edges is given up only if it has not rolled on to a face before that. Before, always.
inline bool balls_may_get_stuck_after_they_have_rolled_on() { return version_at_least(17, 0, 0); }

// Of the balls that meet at corners, some may have come to rest on other edges while the others still touch a face.
// Before, all of them had to fail for that.
inline bool balls_may_outgrow_the_faces_beside_some_edges() { return version_at_least(17, 0, 0); }

// What a ball rests on in place of a face is looked for close to the ends of the edge only if it is not found
// elsewhere.
inline bool sections_close_to_an_end_come_last() { return version_at_least(17, 0, 0); }

// A round that comes to the wall at its end before it comes to the face beyond an older round is made as if that wall
// lay farther out. Before, it was refused.
inline bool rounds_may_end_beyond_their_wall() { return version_at_least(17, 0, 0); }

// Two convex blends that meet at an inner corner are made by themselves if they fail together, and what either leaves
// is united. Before, they were refused, or one ended where the other began.
inline bool mitres_may_run_over_several_faces() { return version_at_least(17, 0, 0); }

// Where the rounds of a rim and of a foot leave nothing of a gusset's side at its wall, they are made as if the wall
// lay farther back. Before, the ball went on along the foot of the wall.
inline bool rounds_may_crowd_a_side() { return version_at_least(17, 0, 0); }

// A mouth of a hole may be rounded up to an older round of the other one, also beside a bend of the wall. Before, that
// was refused, or the round was cut off at the bend.
inline bool mouths_may_be_rounded_in_turn() { return version_at_least(17, 0, 0); }

// Concave blends that end at several slopes beyond the border of their floor are made as if that went on, and then cut
// off. Before, they were refused, or went on along the next edge.
inline bool slopes_cut_blends_off() { return version_at_least(17, 0, 0); }

// Blends that reach past the mitres in which they meet are made apart, and meet in ridges. Before, they were refused.
inline bool mitres_may_be_ridges() { return version_at_least(17, 0, 0); }

// Where an edge has no room for the patches at both its ends, as through a plate that is thinner than two of its rounds
// are wide, the corners are made apart, and their blends meet in ridges. Before, they were refused.
inline bool patches_may_be_made_apart() { return version_at_least(17, 0, 0); }

// Where the rounds of a rim and the fillets of a pad's foot have no room beside each other, and the land between them
// is not equally wide on all sides, each side is made as if it went on straight. Before, the corners had steps or were
// refused.
inline bool sides_of_a_land_may_be_made_apart() { return version_at_least(17, 0, 0); }

// A patch between blends of different kinds is made flat where one that bulges would cut into the faces beside it.
// Before, such blends were refused.
inline bool patches_may_be_flat() { return version_at_least(17, 0, 0); }

// Of blends that do not come near each other, each is made in whatever way it needs. Before, all of a fix were made in
// one way, so that some could be cut short only since others had to be.
inline bool blends_apart_have_ways_of_their_own() { return version_at_least(17, 0, 0); }

// Equal blends that cross on a face, and find no end without each other, are made one after the other. Before, they
// were refused.
inline bool crossing_sequences_may_end_each_other() { return version_at_least(17, 0, 0); }

// Blends that are to meet in ridges need not be whole by themselves, but only together. Before, they were refused.
inline bool ridges_need_no_whole_blends() { return version_at_least(17, 0, 0); }

// The blends of equal features, such as the rims and floors of pockets, are made in the same order on each. Before, in
// the order of the list on the first, and as they lie in the body on the others.
inline bool equal_features_are_blended_alike() { return version_at_least(17, 0, 0); }

// After the first network of blends, the others follow as they lie in the body before that is made. Before, as they lay
// in it afterwards, which could depend on their size.
inline bool networks_keep_their_order_in_the_body() { return version_at_least(17, 0, 0); }

// A network of blends that has got stuck on what others had left of its edges, though it is listed before them, may be
// made first. Before, only other orders were tried.
inline bool stuck_networks_may_come_first() { return version_at_least(17, 0, 0); }

// Where the wall between a rim and a foot is lower than the ball, as above an arm on a hub, the rim may be rounded
// first, whatever the list says. Before, such blends were refused.
inline bool rims_may_come_before_low_feet() { return version_at_least(17, 0, 0); }

// The check of a blend takes only a face that lies beyond a border for one that leads back from there. Before, also one
// that another blend had left on the near side.
inline bool faces_lead_back_from_their_near_border() { return version_at_least(17, 0, 0); }

// A network of blends may not take a piece out of a later one. Before, sharp edges could be left there.
inline bool later_networks_stay_whole() { return version_at_least(17, 0, 0); }

// A round that comes to older blends of the other convexity, as that of an upright edge does to the fillets of a foot,
// goes on over them also where it meets others at its far end. Before, it ended square there.
inline bool rounds_roll_on_over_feet_beside_others() { return version_at_least(17, 0, 0); }

// Where a round meets two of the other convexity and no sheet of all fits the body, these go on round it. Before, they
// were refused.
inline bool corners_may_be_made_in_turn() { return version_at_least(17, 0, 0); }

// A blend that has come through a wall from outside, to a hollow behind that, is refused however wide it is. Before, it
// was made if it left so little of the wall that its face had no window.
inline bool walls_stay_closed() { return version_at_least(17, 0, 0); }

// A hole through the body stays open also where a concave blend would cover all its mouths. Before, it could be filled.
inline bool holes_stay_open_below_blends() { return version_at_least(17, 0, 0); }

// A hole that comes under a concave round which is held to a line goes on through that. Before, the round was refused.
inline bool blends_are_held_over_holes() { return version_at_least(17, 0, 0); }

// Where a notch, a pin or a hole has taken away the corner of a wall in which two fillets or chamfers would meet, they
// go on round it. Before, they were refused, or one of them ran on.
inline bool blends_go_round_corner_features() { return version_at_least(17, 0, 0); }

// Where a notch has taken away the upright edge in which a wall ends, above the end of its foot, the blend of the foot
// ends as if that was still there. Before, it was refused, or cut off all along.
inline bool blends_end_below_notches() { return version_at_least(17, 0, 0); }

// The short edge of a step that is far lower than the blends are wide is left to its neighbours. Before, its own blend
// and theirs could leave a deep groove beside the step, or find no mitre.
inline bool blends_pass_slight_steps() { return version_at_least(17, 0, 0); }

// Where two walls are off by a step that is far lower than the blends are wide, they are one wall to these. Before, a
// blend could end at the step, leave a scrap beside it, or be refused.
inline bool blends_pass_low_steps() { return version_at_least(17, 0, 0); }

// How far a blend reaches round a closed edge, such as the foot of an arm on a shaft, is asked at its quarters, too.
// Before, only at opposite places, which may be alike.
inline bool reach_is_asked_at_quarters() { return version_at_least(17, 0, 0); }

// Blends that miss a mitre since the ball of one is too big for a face beside it, or since several edges lie between
// them, are made one after the other, as are rounds that miss it at both ends of one. Before, they were refused.
inline bool mitres_beside_narrow_faces_may_be_made_in_turn() { return version_at_least(17, 0, 0); }

// A convex blend that is wider than the lug between two equal ones takes what is behind that, too, and a concave one
// that is higher than the hole between two goes on over that. Before, each could end there, and leave a ridge or a gap.
inline bool blends_pass_behind_thin_lugs() { return version_at_least(17, 0, 0); }

// Where one of two equal rounds uses up the land between them, and the edge of the other, they meet in a ridge. Before,
// the other one could come first, and leave the less of the land the wider it was.
inline bool lands_used_up_end_in_ridges() { return version_at_least(17, 0, 0); }

// Where some networks leave each other no place and meet in a ridge, so do others that would cross. Before, one
// could rest on what another had left of a face, as their order had it.
inline bool all_that_cross_meet_in_ridges() { return version_at_least(17, 0, 0); }

// A chamfer of the extended interface goes on over a smooth edge that it comes to beside the end of its own, as a round
// does. Before, the next face cut it off, with a small step.
inline bool chamfers_go_on_beside_their_edge() { return version_at_least(17, 0, 0); }

// A chamfer of the extended interface goes right round a closed edge also if it has come to the next face where the
// edge begins. Before, it could be refused.
inline bool chamfers_begin_on_their_own_faces() { return version_at_least(17, 0, 0); }

// Where the rim of an arm's round end runs into a disc, and its blend passes that inside, it takes what lies between
// the two all along. Before, it could end square at the notches beside the disc.
inline bool blends_pass_behind_discs() { return version_at_least(17, 0, 0); }

// A fillet that comes round an upright round, below the ridge between that and the round of the wall's rim, may leave
// its floor before it touches the upright round. Before, it was refused, or its ball rested on the end of the floor.
inline bool fillets_pass_the_end_of_their_floor() { return version_at_least(17, 0, 0); }

// Where a fillet comes after one upright round of its wall and before the other, the round of the rim between those is
// made apart. Before, the blends were refused, or the rim's went round the first upright.
inline bool rims_may_join_opposed_corners() { return version_at_least(17, 0, 0); }

// A chamfer along the foot of a wall may not rest on the one along its top. Before, it could.
inline bool chamfers_need_their_own_wall() { return version_at_least(17, 0, 0); }

// Chamfers of a smooth chain meet also where a boss across their joint has cut off one side of both. Before, they were
// refused, or one ran on under the boss.
inline bool chamfers_join_where_one_side_is_cut_off() { return version_at_least(17, 0, 0); }

// Where all faces are tangent at a vertex, or a wall touches the blended one, blends run out. Before, they met there.
inline bool blends_may_run_out_together() { return version_at_least(17, 0, 0); }

// Where outlines of one face touch, as those of a hole and a chamfer, each has its own blends. Before, these met
// there.
inline bool outlines_may_touch() { return version_at_least(17, 0, 0); }

// Where the edge of an earlier round only touches a blended edge, that is blended in one piece. Before, in two halves.
inline bool edges_that_touch_a_blended_one_are_parted() { return version_at_least(17, 0, 0); }

// A fillet that is higher than its wall rests on the top edge of that beside a notch, too. Before, on the notch's
// bottom.
inline bool blends_rest_beside_notches() { return version_at_least(17, 0, 0); }

// Where a cap would leave a part of an edge to a blend of its own, another cap is sought first.
inline bool edges_are_blended_in_one_piece() { return version_at_least(17, 0, 0); }

// Where a hole, a notch or a boss has taken away the edge at which one blend goes over into the next, or meets it, they
// meet there all the same. Before, the first ran on along its own face, or along the rim of the hole.
inline bool blends_go_over_into_each_other_above_gaps() { return version_at_least(17, 0, 0); }

// Where equal rounds leave a vertex along one tangent, they are made one after the other, the sharpest edge first.
inline bool sequences_are_divided_at_branches() { return version_at_least(14, 0, 0); }

// Walls that are divided into several faces, or that a recess has cut short, may be whole while a blend is made.
inline bool walls_may_be_made_whole() { return version_at_least(16, 0, 0); }

// A recess may lead up to a wall that ends in an older round or chamfer. Before, it was only known where the wall ends
// sharp, and blends that ended at another one were refused.
inline bool recesses_may_lead_to_cut_corners() { return version_at_least(17, 0, 0); }

// Where a wall is whole while its blends are made, these are made in all the ways that serve a wall that was never
// divided. Before, only in some.
inline bool blends_on_whole_walls_are_those_of_plain_ones() { return version_at_least(17, 0, 0); }

// Chamfers near tolerant edges are made at the caller's resolution. Before, at one coarser than the edges' tolerances.
inline bool chamfers_keep_the_resolution() { return version_at_least(16, 0, 0); }

// Where networks of chamfers fail in turn and are made all at once, those that the extended interface serves are still
// measured from the faces. Before, from the edge.
inline bool chamfers_keep_their_measure() { return version_at_least(17, 0, 0); }

// Where a blend between two entities cannot replace one that failed, the error is that of the first, and not of the
// second. The retry is at the caller's resolution.
inline bool failed_retries_report_the_first_failure() { return version_at_least(11, 0, 0); }

// When a fix is tried again at a coarser resolution, that stays below the radius of a tiny round.
inline bool retry_is_finer_than_a_tiny_round() { return version_at_least(10, 0, 4); }

// Annotations also tell which faces come from chamfered vertices and from corners of mixed convexity.
inline bool corners_are_annotated() { return version_at_least(11, 0, 0); }

// When the face that replaced an edge is merged into another, the annotation goes on to that one.
inline bool annotations_follow_merged_faces() { return version_at_least(8, 0, 0); }

// Where the chamfer at the end of a nut touches its sides, the rounds of the rim and of the sides' edges meet in
// ridges. Before, there was a patch, which had room only between wide ones.
inline bool rims_may_touch_sides() { return version_at_least(17, 0, 0); }

// ---- Vertices

// Convex and concave blends that meet are told apart at any vertex. Before, only where three edges meet.
inline bool convexities_may_mix_at_any_vertex() { return version_at_least(14, 0, 0); }

// An edge between two parts of one surface does not count among those that meet at a vertex.
inline bool corners_pass_over_edges_that_part_nothing() { return version_at_least(16, 0, 0); }

// Of the triangles that could chamfer a vertex, one that is larger only by rounding does not replace the first.
inline bool first_of_equal_chamfer_corners_is_taken() { return version_at_least(14, 0, 0); }

// Automatic setbacks go by the size that each blend has at the vertex. Before, by the size at the start of its edge,
// which may be its other end.
inline bool automatic_setbacks_go_by_sizes_at_the_vertex() { return version_at_least(17, 0, 0); }

// A setback may be longer than its edge, if a smooth vertex merely divides the edge there.
inline bool setbacks_may_use_the_rest_of_a_divided_edge() { return version_at_least(16, 0, 0); }

// ---- Convex and concave edges that meet

// Where convex and concave edges meet, whole networks of one convexity are made after each other. Before, each edge was
// judged alone.
inline bool mixed_convexity_is_settled_by_network() { return version_at_least(14, 0, 0); }

// Where as many convex as concave edges meet, their tangents decide which are made first. Before, the convex ones were.
inline bool tangents_decide_between_equal_convexities() { return version_at_least(16, 0, 0); }

// Which of convex and concave blends go first is not decided by a convex edge in which a blended foot only goes on.
// Before, it counted as one that crosses them.
inline bool edges_that_go_on_from_a_foot_do_not_count() { return version_at_least(17, 0, 0); }

// Where convex and concave chamfers meet, they are made in the order that leaves more room on their edges, whatever
// their size. Before, the other edges at the vertex decided.
inline bool chamfers_go_in_the_roomier_order() { return version_at_least(17, 0, 0); }
// Where chamfers of one size, of both convexities, no longer fit together at a corner, they are made one after the
// other only if that leaves the corner its shape. Before, it changed from there on.
inline bool chamfers_keep_their_corners() { return version_at_least(17, 0, 0); }

// A chamfer goes on round the end of an earlier one only from where that has cut its edge short. Before, also from the
// far end of the edge, if the earlier one just came to that.
inline bool chamfers_go_on_from_cuts() { return version_at_least(17, 0, 0); }

// Where convex and concave blends of one size meet and are too large to be made in their order, they are refused.
// Before, the opposite order was tried, which makes another body.
inline bool convexities_keep_their_order() { return version_at_least(17, 0, 0); }

// Where the first blends have led a chain on to an older edge that nobody listed, the next blend ends before that.
// Before, it ran on.
inline bool chains_end_before_older_unlisted_edges() { return version_at_least(17, 0, 0); }

// Where caps have left out a part of an edge, and still do so when they come from close by, they are sought right
// beside the blend. Before, that was refused.
inline bool caps_are_sought_right_beside_blends() { return version_at_least(17, 0, 0); }

// Where the first of convex and concave blends use up an edge at the end of a chain, the rest of that ends as it does
// beside a narrower one. Before, they were refused, or made in the opposite order.
inline bool chains_may_lose_their_end() { return version_at_least(17, 0, 0); }

// Where a rim is listed before a foot that its round reaches, and cannot be made in that order, it is refused. Before,
// the fillet was made first, and the round ended in steps beside that.
inline bool rims_keep_their_place() { return version_at_least(17, 0, 0); }

// Where one of two blends that meet has drawn the edge of the other out past the end of a wall, the other goes on to
// the new corner. Before, it was refused, or made first, with steps.
inline bool blends_follow_edges_drawn_out() { return version_at_least(17, 0, 0); }

// Where convex and concave edges meet, networks of one convexity that would cross on a face between them are made one
// after the other. Before, in one sheet.
inline bool crossing_networks_are_made_in_turn() { return version_at_least(17, 0, 0); }

// A round goes on from its edge along another one that an earlier blend has left there only where its ball has room to
// roll beside that. Before, also along an equal blend of its own convexity, from where it filled up the next gap.
inline bool rounds_go_on_only_where_balls_have_room() { return version_at_least(17, 0, 0); }

// An edge that is made before those of the other convexity brings along the blends that it meets in a vertex blend at
// its far end.
inline bool edges_made_first_bring_their_blends_along() { return version_at_least(10, 0, 0); }

// An edge that is made before those of the other convexity brings its whole network along. Before, only the blends at
// its far end.
inline bool edges_made_first_bring_their_network_along() { return version_at_least(11, 0, 0); }

// At each corner of mixed convexity, only one edge is made before the others.
inline bool one_edge_is_made_first_at_each_corner() { return version_at_least(11, 0, 0); }

// ---- Sequences and networks

// The network of an edge may be asked for without the blends of the other convexity.
inline bool networks_may_keep_to_one_convexity() { return version_at_least(11, 0, 0); }

// A network goes on through a vertex where more than two blends meet, even if no vertex blend was set there.
inline bool networks_go_on_past_unset_corners() { return version_at_least(16, 0, 0); }

// Edges that follow each other between the same two faces share one blend, with its ends where the first and the last
// have theirs.
inline bool one_blend_serves_edges_between_the_same_faces() { return version_at_least(15, 0, 0); }

// Where a sequence folds back on itself, it has a cusp and no corner.
inline bool edges_that_fold_back_have_no_corner() {
  return version_between({11, 0, 7}, {12, 0, 0}) || version_at_least(12, 0, 3);
}

// A sequence runs on smoothly through a tolerant vertex if its edges are nearly tangent. Before, between tolerant
// edges, and only on request.
inline bool smoothness_is_looser_at_tolerant_vertices() { return version_at_least(15, 0, 0); }

// With `bl_tolerant_hot` 1, a sequence runs on through tolerant edges that are nearly tangent.
inline bool smoothness_may_be_looser_between_tolerant_edges() { return version_at_least(11, 0, 0); }

// The fillet of a foot goes on past a convex edge that only touches that, or fades out there. Before, there was a
// mitre, or the fillet ended.
inline bool feet_go_on_past_edges_that_touch_them() { return version_at_least(17, 0, 0); }

// A smooth sequence stops at a vertex where any face has an apex. Before, only where a support has one.
inline bool sequences_stop_at_the_apex_of_any_face() { return version_at_least(14, 0, 0); }

// Stage one makes the blends sequence by sequence. Before, it did only where `blnd_process_graphs` is on, and otherwise
// took them from one list.
inline bool blends_are_made_by_sequence() { return version_at_least(15, 0, 0); }

// A sequence of several edges may encircle a support, and so may one that starts on the support's seam. The support is
// split then. Before, only a single edge was looked at.
inline bool sequences_of_several_edges_may_encircle_a_support() { return version_at_least(15, 0, 0); }

// Where a support that a sequence encircles is split, the blends of the sequence find their faces again.
inline bool encircling_blends_find_their_faces_again() { return version_at_least(13, 0, 0); }

// Where the support of a blend that runs along its seam is split, the blend finds its faces again.
inline bool blends_along_a_seam_find_their_faces_again() { return version_at_least(10, 0, 4); }

// The two parts of a split sequence meet at a node of a kind of its own. Before, they met at a mitre.
inline bool split_sequences_meet_at_a_node_of_their_own() { return version_at_least(14, 0, 0); }

// A variable radius is split in the direction of its defining curve, whichever way the edge at the split runs.
inline bool split_radii_follow_their_defining_curve() { return version_at_least(14, 0, 0); }

// A vertex at which both edges are smooth marks a change of convexity, and is not merged away.
inline bool vertices_stay_where_convexity_changes() { return version_at_least(14, 0, 0); }

// Two edges that make up one whole ellipse are merged by their common curve. Before, the faces beside them were
// intersected again.
inline bool halves_of_an_ellipse_merge_as_they_are() {
  return version_between({11, 0, 8}, {12, 0, 0}) || version_at_least(12, 0, 3);
}

// ---- Blends that cover their neighbours

// A variable blend needs no face of its own where the vertex blend at its end covers it.
inline bool vertex_blends_may_swallow_variable_blends() { return version_at_least(12, 0, 0); }

// A blend that is suspended because another one covers its edge is marked with that one.
inline bool passed_blends_name_the_one_that_covers_them() { return version_at_least(12, 0, 0); }

// An edge is covered by the next blend but one only if the sequence goes on at that end.
inline bool covered_edges_have_a_neighbour() { return version_at_least(13, 0, 0); }

// The sheet counts as ending on its own edge only if one of the springs there lies along the sequence.
inline bool sheet_must_end_beside_its_edge() { return version_at_least(15, 0, 0); }

// A bi-blend that is carried on from vertex to vertex must be one at each of them, and between equal blends. Before,
// only the first vertex was tested.
inline bool bi_blends_are_tested_at_each_vertex() { return version_at_least(15, 0, 0); }

// Beside a finished blend, a vertex is a bi-blend only while it is marked as one.
inline bool bi_blends_beside_finished_blends_are_marked() { return version_at_least(15, 0, 0); }

// Two blends in line make a simple bi-blend also where both springs cross on to new faces.
inline bool bi_blends_may_cross_on_both_sides() { return version_at_least(15, 0, 0); }

// Each spring of a simple bi-blend must lead to the next blend's support on its own side. Before, one had to cross an
// edge on the way, whichever side it was, and the other had to stay in its face.
inline bool bi_blends_tell_left_from_right() { return version_at_least(14, 0, 0); }

// Where a spherical blend waits for its neighbours, the bi-blends at its ends wait with it.
inline bool bi_blends_wait_with_a_degenerate_sphere() { return version_at_least(15, 0, 0); }

// A spherical blend that only turns about a point waits for its neighbours. Before, one on a concave edge could go
// first.
inline bool degenerate_spheres_always_wait() { return version_at_least(13, 0, 7); }

// A sequence of variable blends that waits for another blend takes the vertex blends inside it along.
inline bool deferred_sequences_take_their_vertex_blends_along() { return version_at_least(11, 0, 4); }

// ---- Sizes and supports

// Sizes are given in space, and kept in the scale of the body, whose transform they follow.
inline bool sizes_follow_the_bodys_transform() { return version_at_least(11, 0, 0); }

// Where two faces disagree on which side is outside, each sees an edge's convexity as its own side has it.
inline bool opposed_faces_have_their_own_convexity() { return version_at_least(11, 0, 0); }

// A round between two cones with one axis fits, even if a cone is narrower than the ball.
inline bool rounds_between_coaxial_cones_need_no_reordering() { return version_at_least(11, 0, 0); }

// A spring refers to the edge whose blend it belongs to, and is found by it. Before, an edge without springs took those
// of another.
inline bool springs_are_found_by_the_edge_they_serve() { return version_at_least(15, 0, 0); }

// A contact on an edge has the parameters of its foot on the face. Before, those that the edge's parameter curve gives.
inline bool contacts_have_the_parameters_of_their_foot() { return version_at_least(15, 0, 0); }

// Blends may be marched together, slice by slice, if `blend_concurrent` asks for it.
inline bool blends_may_be_concurrent() { return version_at_least(14, 0, 0); }

// ---- Constant rounds

// A round is first tried by closed forms, which serve planes and cones.
inline bool simple_rounds_have_closed_forms() { return version_at_least(11, 0, 0); }

// A round between a plane and a blend of variable radius may be a sphere.
inline bool planes_and_variable_rounds_may_hold_a_ball() { return version_at_least(13, 0, 0); }

// The springs of an exact round are its spine, projected onto the supports. Before, they were laid out by themselves.
inline bool springs_of_exact_rounds_are_projected() { return version_at_least(13, 0, 6); }

// A round between planes that are nearly tangent is made at a resolution that tells it from its edge.
inline bool flat_rounds_tighten_the_resolution() { return version_at_least(14, 0, 0); }

// A cone stands square on a plane if the cosine says so to within the resolution.
inline bool nearly_square_cones_have_exact_rounds() { return version_at_least(13, 0, 4); }

// A round where a cone stands on a plane turns about the cone's axis. Before, about that of the edge.
inline bool rounds_turn_about_their_cone() {
  return version_between({11, 0, 8}, {12, 0, 0}) || version_at_least(12, 0, 4);
}

// Two cones have one axis only if their centres lie on it to within the resolution. Before, the angle alone decided.
inline bool cones_are_in_line_by_distance() { return version_at_least(12, 0, 6); }

// A round of radius zero is made anew for each request. Before, that of the first was kept.
inline bool zero_rounds_are_made_at_each_request() { return version_at_least(14, 0, 0); }

// A spring that is known beforehand is used only if the opposite one is known, too.
inline bool known_springs_serve_in_pairs() { return version_at_least(14, 0, 0); }

// A spring that is known beforehand is cut to the range of the blend's surface.
inline bool known_springs_are_cut_to_the_surface() { return version_at_least(14, 0, 0); }

// A spring goes right round where the blend's surface does.
inline bool springs_may_go_right_round() { return version_at_least(14, 0, 5); }

// A round may fill a support so exactly that its offset is a single point.
inline bool offsets_may_shrink_to_a_point() { return version_at_least(14, 0, 0); }

// On a free-form support, the contact is first sought where the section at an end has it.
inline bool contacts_are_guessed_from_end_sections() { return version_at_least(15, 0, 0); }

// Where the ball only turns in place, its springs lie in the plane of the section at its start.
inline bool balls_in_place_have_the_section_of_their_end() { return version_at_least(15, 0, 2); }

// Where the spine of a round goes right round and no ball fits where it begins, the round may still be made from beside
// its edge. Before, it was refused, or made in parts that did not meet.
inline bool spines_may_start_beside_their_edge() { return version_at_least(17, 0, 0); }

// A ball whose path bends more tightly than its radius, as on the mouth of a hole beside a rounded corner, leaves a
// crease there. Before, the round was refused, or cut off at the corner.
inline bool balls_may_turn_in_creases() { return version_at_least(17, 0, 0); }

// ---- Chamfers

// A chamfer's spring lies at its range to within the resolution. Before, to within a twentieth of the range.
inline bool chamfer_ranges_are_exact() { return version_at_least(12, 0, 0); }

// A chamfer of changing section may be a ruled surface.
inline bool chamfers_may_be_ruled() { return version_at_least(13, 0, 0); }

// Where a wall leans, the chamfer of a rounded corner turns evenly from the straight ones beside it. Before, its spring
// began with a sharp bend, which no round could follow.
inline bool chamfers_turn_evenly_into_corners() { return version_at_least(17, 0, 0); }

// A variable blend with a flat section counts as a chamfer, and has an exact surface where there is one.
inline bool flat_variable_blends_are_chamfers() { return version_at_least(14, 0, 0); }

// Along a straight edge, a chamfer is made also where the lines square to its faces meet beyond the axis of a cylinder.
// Before, it was refused.
inline bool chamfers_may_pass_the_axis_beside_them() { return version_at_least(17, 0, 0); }

// A chamfer that is wider than the mitred round of the far edge, on which narrower ones end, is refused unless it
// passes that all along its edge. Before, it was made if it did so at both ends, and was measured otherwise than those.
inline bool wide_chamfers_pass_the_whole_round() { return version_at_least(17, 0, 0); }

// A chamfer that is wider than its wall and the round at the next corner together is cut off the body as far as the
// wall would go on. Before, it was measured on the next wall, unless that was square to a side of the chamfer, and took
// it away.
inline bool chamfers_keep_to_their_side_of_rounded_corners() { return version_at_least(17, 0, 0); }

// Where older rounds of one radius meet in a ridge, that may be chamfered as wide as these, or wider. Before, it was
// refused.
inline bool ridges_may_be_narrower_than_chamfers() { return version_at_least(17, 0, 0); }

// The rounded corner of a drafted part may be chamfered as wide as its radius, or wider. Before, only upright ones, and
// those that lean evenly all round.
inline bool leaning_corners_may_be_tight() { return version_at_least(17, 0, 0); }

// ---- Curves on surfaces

// A curve across a face allows for the parameters of the surface being of different scales.
inline bool curves_on_surfaces_allow_for_scale() { return version_at_least(15, 0, 2); }

// On a plane beside a vertex blend, the arc between ends that are alike goes over evenly into an ellipse's between
// others. Before, those were joined by a parabola, so that the patch jumped where two sizes came to be equal.
inline bool unlike_ends_are_joined_by_ellipses() { return version_at_least(17, 0, 0); }

// The image of an ellipse on a plane is a circle if its axes differ by less than the resolution. Before, by their
// ratio.
inline bool circles_are_told_by_the_length_of_their_axes() {
  return version_between({14, 0, 7}, {15, 0, 0}) || version_at_least(15, 0, 2);
}

// Lines count as parallel if they part by less than the resolution within their ranges, as on bores whose axes were
// written with a few digits. Before, only their directions counted.
inline bool lines_are_parallel_within_their_ranges() { return version_at_least(17, 0, 0); }

// ---- Surfaces beyond their ends

// A surface is not extended at an end whose section the spine missed. Before, it was if the sequence has a corner
// there.
inline bool extension_leaves_missed_sections_alone() { return version_at_least(13, 0, 0); }

// A surface that was extended across a crease of a support is cut back to where it ended.
inline bool extension_stops_at_creases() {
  return version_between({12, 0, 9}, {13, 0, 0}) || version_at_least(13, 0, 3);
}

// An earlier blend on which a spine lies is not extended where the sequence goes on. Before, only where its side runs
// on smoothly.
inline bool earlier_blends_stop_where_sequences_go_on() { return version_at_least(14, 0, 0); }

// ---- Where spines end

// A spine may end on the boundary of a support, even if its edge meets the next one in a corner.
inline bool spines_may_end_where_sequences_have_corners() { return version_at_least(13, 0, 0); }

// The end of a spine is first sought under the ball that fits between the tangent planes at the vertex.
inline bool intercepts_are_guessed_from_tangent_planes() { return version_at_least(14, 0, 0); }

// A spine has no end where it is pinched beside the apex of a support.
inline bool spines_may_pass_an_apex() { return version_at_least(14, 0, 0); }

// The search for the end of a spine scales its equations, so that small faces are no worse than large ones.
inline bool intercept_search_scales_its_equations() { return version_at_least(14, 0, 0); }

// The search for the end of a spine goes on after a tiny step.
inline bool intercept_search_allows_small_steps() { return version_at_least(14, 0, 0); }

// ---- Defining curves

// Whether a chain runs with an edge is told where its curve crosses the plane across the edge's middle. Before, next to
// the middle.
inline bool chain_is_found_where_it_crosses_the_edge() { return version_at_least(10, 0, 4); }

// The curve along a closed chain of edges closes as smoothly as the chain does.
inline bool chain_curves_close_with_their_edges() { return version_at_least(13, 0, 0); }

// Edges that do not join a chain are an error. Before, they were left out.
inline bool edges_off_the_chain_are_noticed() { return version_at_least(13, 0, 0); }

// The curve along edges that meet in tolerant vertices is fitted through samples.
inline bool chains_with_tolerant_vertices_are_fitted() {
  return version_between({11, 0, 9}, {12, 0, 0}) || version_at_least(12, 0, 4);
}

// The curve along a chain is made up of those of the edges. Before, it was always fitted.
inline bool chains_may_be_composite_curves() { return version_at_least(14, 0, 0); }

// An arc serves as the defining curve for radii up to 0.99 of its own, given in any way. Before, to 0.8, and only for
// functions.
inline bool more_arcs_serve_as_defining_curves() { return version_at_least(13, 0, 7); }

// The radius is also level where a run begins after a blend of another kind. Before, only where it ends.
inline bool runs_begin_level_after_other_blends() { return version_at_least(15, 0, 0); }

// An edge that winds has more samples of its spine, so that it turns little between them.
inline bool winding_edges_are_sampled_by_their_turns() { return version_at_least(11, 0, 0); }

// An edge that is blended alone has more samples of its spine where it turns much.
inline bool single_edges_are_sampled_by_their_turns() { return version_at_least(14, 0, 0); }

// A last step of half the usual length between samples is kept.
inline bool half_a_step_is_a_sample() { return version_at_least(14, 0, 1); }

// A spine leaves out samples at which it would turn sharply to one side and back.
inline bool zigzags_are_left_out_of_spines() { return version_at_least(10, 0, 0); }

// A spine leaves out samples at which the ball touches neither face.
inline bool samples_off_both_faces_are_left_out() { return version_at_least(10, 0, 0); }

// Beside a cone, the ball may not be found on the other side of the apex.
inline bool spines_lie_on_one_nappe_of_a_cone() { return version_at_least(13, 0, 0); }

// The spine of a blend with an elliptical section follows the ellipse. Before, a ball.
inline bool spines_allow_for_elliptical_sections() { return version_at_least(14, 0, 0); }

// Supports are parallel at a sample if the ball could not tell. Before, the angle alone decided.
inline bool parallel_supports_are_told_by_the_balls_size() { return version_at_least(14, 0, 0); }

// Where a sample lies on the seam of a support, the seam gives the spine its direction.
inline bool spines_are_led_along_seams() { return version_at_least(13, 0, 0); }

// Where a closed sequence begins, the edge that runs into a support there gives the spine its direction. Before, only a
// seam did.
inline bool spines_are_led_where_sequences_close() { return version_at_least(14, 0, 3); }

// A place lies on the seam of a periodic surface whichever turn its parameter is on.
inline bool seams_are_found_on_any_turn() { return version_at_least(14, 0, 0); }

// When a sequence gets a new defining curve, radii keep their place along the edges. Before, the ends were laid on its
// ends.
inline bool radii_keep_their_place_on_new_curves() { return version_at_least(11, 0, 0); }

// When a radius function goes over to a new defining curve, it still has the radii that were given between its ends.
// Before, it passed them by where the new curve runs unevenly beside the edges.
inline bool radius_functions_keep_their_samples() { return version_at_least(17, 0, 0); }

// Along several edges, a radius that is given at the two ends becomes a function of the new defining curve.
inline bool sequences_have_functions_between_two_radii() { return version_at_least(11, 0, 0); }

// A second radius, too, moves to a new defining curve, and is split with its sequence.
inline bool second_radii_move_to_new_curves() { return version_at_least(14, 0, 0); }

// The sizes of a chamfer and the axes of an ellipse, too, keep their place along the edges of a chain, whichever of
// these is the first. Before, they could be laid over a part of it, or more than it.
inline bool laws_are_spread_over_new_curves() { return version_at_least(17, 0, 0); }

// Two different radii along a closed chain are those at its corner, if it has one, whichever edge is listed first.
// Before, they were those of the first edge.
inline bool closed_chains_begin_at_corners() { return version_at_least(17, 0, 0); }

// A size that follows a law is refused where a gap parts one of the edges from the rest of their chain. Before, it ran
// on beyond the size at the end.
inline bool laws_need_a_whole_chain() { return version_at_least(17, 0, 0); }

// When an edge is divided, the radius goes on running over all its parts.
inline bool radius_runs_on_over_a_divided_edge() { return version_at_least(13, 0, 0); }

// Where an edge of variable radius and one of constant radius are merged, the first remains, and its law takes the
// other in.
inline bool variable_radii_take_in_merged_edges() { return version_at_least(10, 0, 0); }

// ---- Radii at positions

// Radii along a reversed edge are laid out in the direction of the edge. Before, in that of its curve.
inline bool radii_run_with_the_edge() { return version_at_least(11, 0, 0); }

// Vertices that merely divide an edge are removed before radii are laid out along it.
inline bool chains_are_merged_first() { return version_at_least(11, 0, 0); }

// A vertex that merely divides an edge is removed even if a radius is given there, provided that no others remain.
inline bool vertices_with_a_radius_may_be_merged() { return version_at_least(13, 0, 0); }

// Radii at vertices are laid out by the parameter of the chain's curve. Before, by length.
inline bool radii_are_laid_out_on_the_chains_curve() { return version_at_least(12, 0, 0); }

// Radii between the given ones are no larger than the supports have room for.
inline bool radii_keep_to_what_their_supports_hold() { return version_at_least(12, 0, 0); }

// Radii are reduced at the ends of a curved edge only if it has no room for the larger one. Before, always.
inline bool radii_yield_only_on_tight_edges() { return version_at_least(13, 0, 0); }

// The radius of a closed edge follows one law. Before, it was divided into runs.
inline bool single_rings_have_one_law() { return version_at_least(12, 0, 1); }

// When runs fail and a chain is made in one, the chain's curve and its law are turned round if they run against the
// first edge.
inline bool reversed_chains_turn_their_law_round() { return version_at_least(11, 0, 0); }

// A run has the radii that were given, whichever way its edges run. Before, they could change ends.
inline bool runs_follow_their_first_edge() { return version_at_least(17, 0, 0); }

// Runs of a changing radius are made in one try.
inline bool runs_are_fixed_without_retries() { return version_at_least(8, 0, 0); }

// If that fails, they are tried in the ways that other blends have. Before, the whole chain got another law at once.
inline bool runs_may_be_fixed_in_any_way() { return version_at_least(17, 0, 0); }

// A round of variable radius may roll on, as one of constant radius may. It is no envelope of balls then.
inline bool variable_rounds_may_roll_on() { return version_at_least(10, 0, 0); }

// Vertices between those with a given radius get one in proportion.
inline bool radii_are_set_between_given_vertices() { return version_at_least(8, 0, 0); }

// The law of one arc bends only where slopes are given, or where other edges follow. Before, always.
inline bool single_arcs_may_have_a_plain_law() {
  return version_between({12, 0, 10}, {13, 0, 0}) || version_at_least(13, 0, 4);
}

// A law for an arc is given up if its bend would lie beyond the arc.
inline bool arc_laws_must_stay_on_their_arc() { return version_at_least(13, 0, 0); }

// Round a closed chain, a radius may be given at the vertex where its curve begins and ends.
inline bool closed_chains_may_begin_at_a_given_radius() {
  return version_between({11, 0, 7}, {12, 0, 0}) || version_at_least(12, 0, 3);
}

// An edge of a closed chain may lie across the seam of the chain's curve.
inline bool positions_may_lie_across_the_seam() { return version_at_least(14, 0, 3); }

// The law of a closed chain is closed itself, so that it is smooth at the seam.
inline bool radius_laws_close_with_their_chain() { return version_at_least(15, 0, 0); }

// Two edges run on smoothly only if no third edge there is sharp.
inline bool chains_are_smooth_only_away_from_other_edges() { return version_at_least(14, 0, 0); }

// Radii that are given at one place count once.
inline bool coinciding_radii_are_merged() { return version_at_least(8, 0, 5); }

// A position next to an end of the curve counts as the end.
inline bool positions_snap_to_the_ends() { return version_at_least(11, 0, 0); }

// A position counts as the end of the curve if it lies within the resolution of it. Before, within a hundred times
// that.
inline bool positions_snap_within_the_resolution() { return version_at_least(14, 0, 0); }

// On a closed curve, a position has its parameter on the turn on which the edge lies.
inline bool positions_lie_on_the_turn_of_their_edge() { return version_at_least(14, 0, 2); }

// Two positions at the seam of a closed curve get one of its ends each.
inline bool seams_may_have_two_radii() { return version_at_least(13, 0, 0); }

// ---- Variable radii

// Where the radius hardly changes on one side of a sample, for how it changes on the other, it is level there. Before,
// where the product of the two changes was small, which went by the unit of length.
inline bool flat_sides_of_radii_are_told_by_their_neighbours() { return version_at_least(17, 0, 0); }

// Stops that part a smooth chain change no radius. Before, one that is given at two ends could take on the slope of the
// blend beyond a stop, and one edge could get the radii of all.
inline bool stopped_rounds_keep_their_law() { return version_at_least(17, 0, 0); }

// All blends of a sequence are envelopes of their balls, or none. Before, each was judged alone.
inline bool envelopes_are_chosen_by_sequence() { return version_at_least(8, 0, 0); }

// Between planes, a round whose radius changes evenly is a cone.
inline bool variable_rounds_between_planes_are_cones() { return version_at_least(10, 0, 0); }

// A radius that is negative only by rounding is allowed.
inline bool tiny_negative_radii_count_as_zero() { return version_at_least(14, 0, 0); }

// A slice that cannot be part of the surface is dropped, if the rest does without it.
inline bool bad_slices_are_dropped() { return version_between({12, 0, 0}, {12, 0, 6}); }

// A march steps back from a slice that cannot be made, or whose radius is negative.
inline bool march_steps_back_from_bad_slices() { return version_at_least(10, 0, 0); }

// A round ends in a point where its supports become tangent.
inline bool variable_rounds_may_end_in_a_point() { return version_at_least(15, 0, 0); }

// The point in which a round ends is sought on the side of the ball, and given to the end at which the surface has it.
inline bool pointy_ends_follow_convexity_and_sense() { return version_at_least(15, 0, 6); }

// A setback is as long as was asked, measured along the edge. Before, only where the parameter of the edge runs evenly,
// and not on an ellipse.
inline bool setbacks_are_measured_along_the_edge() { return version_at_least(17, 0, 0); }

// Setbacks that leave nothing of a blend are an error only if it lies on an edge.
inline bool only_edges_limit_setbacks() { return version_at_least(14, 0, 0); }

// A round along the spring of another blend ends where that blend does.
inline bool variable_rounds_stop_beside_other_blends() { return version_at_least(13, 0, 0); }

// A round whose radius is a function is refused if its surface fits too loosely.
inline bool loose_functional_rounds_are_refused() {
  return version_between({10, 0, 6}, {11, 0, 0}) || version_at_least(11, 0, 3);
}

// Any variable round is refused if its surface fits too loosely.
inline bool loose_rounds_are_refused() { return version_between({11, 0, 8}, {12, 0, 0}) || version_at_least(12, 0, 3); }

// A round that is held to a holdline may fit loosely.
inline bool held_rounds_may_fit_loosely() { return version_at_least(15, 0, 0); }

// The parameter of an end section is sought near its place on the spine. Before, only for blends that lie on no edge.
inline bool sections_are_found_by_their_spine() { return version_at_least(14, 0, 0); }

// The slice at an end is solved for so that it meets the contact of its section.
inline bool sections_are_met_exactly() { return version_at_least(14, 0, 0); }

// A slice where a spring leaves its support cannot be an end if it lies beyond the other end.
inline bool end_slices_keep_to_their_half() {
  return version_between({12, 0, 7}, {13, 0, 0}) || version_at_least(13, 0, 2);
}

// End slices of a closed blend lie within a turn of the first slice.
inline bool end_slices_lie_near_the_first() { return version_between({13, 0, 0}, {14, 0, 0}); }

// The slices at the two ends of a closed blend lie within one turn, all those of an end together.
inline bool ends_lie_on_one_turn() { return version_at_least(14, 0, 0); }

// A blend may end at a vertex where its supports are tangent.
inline bool ends_may_lie_where_supports_touch() { return version_at_least(14, 0, 0); }

// A slice at a tolerant edge lies a few tolerances beyond it.
inline bool slices_clear_tolerant_edges() { return version_at_least(13, 0, 2); }

// A blend is not extended beyond an end where its radius is zero.
inline bool zero_radii_are_not_extended() { return version_at_least(11, 0, 5); }

// A blend is extended only as far as its radius remains positive.
inline bool extension_stops_before_negative_radii() { return version_at_least(11, 0, 0); }

// A radius whose slope is zero but for rounding is not falling, and leaves an envelope its full extension.
inline bool level_radii_are_not_falling() { return version_at_least(14, 0, 0); }

// A closed blend is extended to at most half way round.
inline bool extension_stops_half_way_round() { return version_at_least(13, 0, 0); }

// Where the range of a surface is bounded on one side, the blend ends with it.
inline bool legal_range_may_end_a_blend() { return version_at_least(13, 0, 0); }

// After the defining curve was extended, end slices are sought on it again.
inline bool slices_are_found_again_on_extended_curves() { return version_at_least(10, 0, 0); }

// On an extended defining curve, a section with a contact on an edge is sought where the spring crosses that edge.
inline bool extended_contacts_stay_on_their_edge() { return version_at_least(14, 0, 0); }

// ---- Holdlines

// Where nothing stops a march along a holdline, it goes on to two slices off the faces. Before, it took one there, at
// the end of the range.
inline bool march_goes_on_off_the_faces() { return version_at_least(14, 0, 0); }

// A march along a holdline adds slices where a contact crosses a discontinuity of its support.
inline bool march_adds_slices_at_discontinuities() { return version_at_least(14, 0, 0); }

// A blend that is held to a holdline reaches as far as the faces go on along it. Before, as far as its edge.
inline bool held_blends_end_with_their_holdline() { return version_at_least(14, 0, 0); }

// Where a closed edge of a face runs along the holdline, the blend goes right round.
inline bool held_blends_may_go_right_round() { return version_at_least(14, 0, 0); }

// All edges are given their holdlines before any is blended. Before, each sequence was blended first.
inline bool held_edges_are_blended_together() { return version_at_least(14, 0, 0); }

// A single periodic edge is not extended to a smooth chain.
inline bool held_rings_stay_alone() { return version_at_least(14, 0, 0); }

// Where edges that make up a holdline fork, it goes on along the last that is found. Before, along the first.
inline bool forked_holdlines_take_the_last_edge() { return version_at_least(14, 0, 0); }

// Blends with a holdline are prepared as one sequence only if they share their defining curve.
inline bool holdlines_need_one_defining_curve() { return version_at_least(14, 0, 0); }

// Where a blend has a holdline, no variable blend is made as an envelope.
inline bool holdlines_rule_out_envelopes() { return version_at_least(14, 0, 0); }

// A blend between two entities counts as one with a holdline, if it has one. Before, only one along an edge did.
inline bool holdlines_between_entities_count() { return version_at_least(14, 0, 0); }

// A point of a holdline on a closed edge is taken within the stretch that the edge covers.
inline bool holdlines_stay_within_closed_edges() { return version_at_least(14, 0, 0); }

// An edge along a holdline is recorded for both faces beside it.
inline bool holdlines_are_recorded_on_both_faces() { return version_at_least(14, 0, 0); }

// ---- Contacts of the springs

// Whether a spring runs on smoothly from face to face is told by the normals of their surfaces. Before, only with proto
// faces.
inline bool transitions_compare_surfaces() { return version_at_least(15, 0, 0); }

// A spring runs on smoothly over an edge that is marked as tangent even if the faces are only nearly so.
inline bool tangent_edges_are_crossed_leniently() { return version_at_least(15, 0, 0); }

// A contact on a tolerant coedge is as tolerant as its edge.
inline bool contacts_on_tolerant_coedges_are_tolerant() { return version_at_least(12, 0, 0); }

// A spring that runs against the boundary of its face is capped at the edge that it runs along. Before, at the next
// edge of the face beyond.
inline bool springs_against_the_boundary_end_on_it() { return version_at_least(16, 0, 0); }

// A contact with its spring outside the face before and after is recorded as outside. Before, as inside.
inline bool contacts_may_lie_outside_their_face() { return version_at_least(14, 0, 0); }

// A blend that stands in for an edge's may turn about a vertex only if the faces there are nearly tangent.
inline bool springs_turn_at_vertices_only_where_smooth() { return version_at_least(16, 0, 0); }

// A blend between two entities that ends in a mitre is split where its ball leaves an edge for the face beside it.
inline bool mitred_blends_are_split_where_their_support_changes() { return version_at_least(15, 0, 0); }

// Where a spring crosses the wing is sought in the box of the spring. Before, in the box of the face.
inline bool wings_are_searched_along_the_spring() { return version_at_least(14, 0, 0); }

// Where closed edges touch, their springs cross only if they do so on the edges. Before, anywhere on the curves.
inline bool springs_cross_on_the_edges_themselves() { return version_at_least(10, 0, 0); }

// That may be on either of the two. Before, only on the one that comes first round the face.
inline bool springs_may_cross_beside_either_edge() { return version_at_least(17, 0, 0); }

// Round an opening, they may cross beyond the ends of both, as beside a slot in a sphere. Before, only by about a
// twentieth of an arc's radius.
inline bool springs_may_cross_beyond_both_edges_of_a_corner() { return version_at_least(17, 0, 0); }

// The section of a chamfer that goes round an arc is sought at its place. Before, the angle on the arc was taken for
// the length along the chain.
inline bool sections_on_arcs_go_by_place() { return version_at_least(17, 0, 0); }

// How the end of a finished blend lies on the body is read from its contacts, where these are still there.
inline bool ends_are_read_from_their_contacts() { return version_at_least(14, 0, 0); }

// With proto faces, the face at an end of a finished blend is the one that reaches that end.
inline bool sheet_faces_are_found_at_the_end_in_question() { return version_at_least(13, 0, 0); }

// The end section of a blend is cut from any analytic surface in the same way, square to its spine. Before, only from
// cones, and square to their axis.
inline bool analytic_surfaces_are_cut_alike() { return version_at_least(14, 0, 0); }

// ---- Boundaries of the proto face

// The edge along a spring is split at a contact with the boundary of the support, unless the spring runs along the
// boundary on both sides of it.
inline bool springs_split_where_they_meet_or_leave_the_boundary() { return version_at_least(16, 0, 0); }

// The edge along a spring that follows a closed edge of the body is split at that edge's vertex.
inline bool springs_along_a_closed_edge_split_at_its_vertex() { return version_at_least(14, 0, 0); }

// A vertex of the proto face has the tolerance of the body where the spring touches it.
inline bool sheet_vertices_are_as_tolerant_as_contacts() { return version_at_least(10, 4, 0); }

// The vertex of a closed spring refers to the contact at its end, if the one at its start changes nothing.
inline bool rings_are_named_for_the_contact_that_closes_them() { return version_at_least(13, 0, 0); }

// A vertex of the proto face refers to each support once.
inline bool vertices_refer_to_each_support_once() { return version_at_least(13, 0, 0); }

// Closed springs of one blend among several are opened, and the longest stretch outside both supports left out.
inline bool closed_springs_open_beside_a_neighbour() { return version_at_least(14, 0, 0); }

// Where the blended edge ends on the blend surface, both springs are made to end there.
inline bool springs_meet_at_pointed_ends() { return version_at_least(13, 0, 0); }

// With tolerant blending, an end that is almost a point becomes one.
inline bool pointed_ends_may_be_tolerant() { return version_at_least(13, 0, 0); }

// Where closed springs go much further round than the edge, they are cut to its length.
inline bool springs_stop_with_an_open_edge() { return version_at_least(11, 0, 0); }

// A blend whose two end sections are known is made just so long. Before, it was made longer and cut there.
inline bool proto_faces_are_made_to_length() { return version_at_least(14, 0, 0); }

// An end that stops against two faces is prepared for its caps while the proto face is cut. Since, the search for caps
// does without.
inline bool ends_at_two_faces_are_prepared() { return version_between({11, 0, 0}, {14, 0, 0}); }

// The search along a blend for end caps stops where one of the springs has no further contact.
inline bool end_caps_need_both_contacts() { return version_at_least(12, 0, 5); }

// Where a spring leaves its face, it is not taken to come back beyond the edges that are being blended, or across them.
inline bool springs_do_not_return_across_their_own_edge() { return version_at_least(17, 0, 0); }

// Side caps that run to a point are cut back.
inline bool pointed_side_caps_are_trimmed() { return version_at_least(11, 0, 0); }

// One face that goes all the way round may stand for all equal blends of a closed sequence.
inline bool one_face_may_serve_a_whole_ring() { return version_at_least(14, 0, 0); }

// A blend face may be cut where another face of the sheet is stitched to it at the corner.
inline bool blend_faces_may_be_cut_beside_finished_ones() { return version_at_least(15, 0, 0); }

// Where a face ends already at the section at which it is to be cut, it is cut all the same if the caller insists.
inline bool existing_sections_may_be_cut_anew() { return version_at_least(11, 0, 0); }

// A round that is smaller than the tolerance of its corners is refused.
inline bool rounds_within_their_tolerance_are_refused() { return version_at_least(14, 0, 2); }

// ---- Sections where blends meet

// Two sections coincide only if their coedges can be stitched, and within the tolerances of their contacts.
inline bool coincident_sections_can_be_stitched() { return version_at_least(15, 0, 0); }

// There is a gap between two blends unless their end sections coincide. Before, unless their reference points did, or
// the contacts of chamfers.
inline bool gaps_are_judged_by_whole_sections() { return version_at_least(15, 0, 0); }

// A gap between two sections that differ is filled even if the blend there rests on the same faces.
inline bool gaps_may_be_filled_between_the_same_faces() { return version_at_least(14, 0, 0); }

// Where tolerant blending is allowed, blends that are nearly tangent are joined by a tolerant edge at the first try.
// Before, only when the fix was tried again.
inline bool near_tangent_blends_join_with_tolerance() { return version_at_least(13, 0, 0); }

// Two blends are nearly tangent if the faces at a contact of their joint are so. Before, if the spring could only roll
// on over a smooth edge there.
inline bool near_tangency_shows_at_each_contact() { return version_at_least(15, 0, 0); }

// Of two nearly tangent blends that differ in width, one has a variable radius, and the difference is small. Before,
// the width did not count.
inline bool near_tangent_blends_may_differ_in_width() { return version_at_least(15, 0, 0); }

// Two sections differ if they do at either contact. Before, the second contact was not compared.
inline bool both_ends_of_a_joint_are_compared() { return version_at_least(14, 0, 0); }

// Where two springs end on one edge of the body and overlap, a tolerant joint takes the point of the blend that joins.
inline bool joints_slide_along_the_edge_of_the_body() { return version_at_least(14, 0, 0); }

// The edge by which a blend is stitched to its neighbour is marked as smooth if the two faces are tangent.
inline bool joints_record_whether_they_are_smooth() { return version_at_least(14, 0, 0); }

// When two vertices of the sheet become one, all edges round the vertex that goes are moved. Before, only two of them.
inline bool all_edges_move_with_a_joined_vertex() { return version_at_least(12, 0, 6); }

// A cross edge that ends at a pole of its surface runs straight up to it, with the parameter of its far end.
inline bool singular_ends_take_the_far_parameter() { return version_at_least(13, 0, 5); }

// The edge by which two faces of the sheet are joined is trimmed to its ends, and its parameter curves refer to its own
// curve.
inline bool joined_edges_are_trimmed() { return version_at_least(15, 0, 0); }

// Two edges run together only if they do so in the middle. Before, two arcs of one closed curve could be taken for each
// other.
inline bool halves_of_a_closed_curve_are_told_apart() { return version_at_least(10, 0, 0); }

// A tolerant vertex of the sheet meets others within its tolerance.
inline bool sheet_vertices_match_within_their_tolerance() { return version_at_least(13, 0, 0); }

// When a face of the sheet is turned over, the convexity of its edges is worked out again.
inline bool turned_faces_forget_the_convexity_of_their_edges() {
  return version_between({12, 0, 8}, {13, 0, 0}) || version_at_least(13, 0, 2);
}

// A blend round a closed edge is too large if its spring no longer encloses that edge in the support, or encloses
// another one as well and the blend crosses itself. Before, if the edge lay outside the box of the spring.
inline bool too_large_rings_show_by_their_springs() {
  return version_between({12, 0, 10}, {13, 0, 0}) || version_at_least(13, 0, 5);
}

// ---- Rolling on

// Whether a spring may roll on to the next face depends on how the blend ends there. Before, it always might.
inline bool roll_on_depends_on_the_end() { return version_at_least(15, 0, 0); }

// Where only one of two contacts lies on the body, it may roll on to the next face, except for chamfers and at mitres.
inline bool single_contacts_may_roll_on() { return version_at_least(14, 0, 0); }

// Where only one of two contacts lies on the body, it may roll on for chamfers and at mitres too, but not in a sequence
// that is mitred with itself.
inline bool single_contacts_may_roll_on_at_mitres() { return version_at_least(15, 0, 0); }

// With `bl_consistent_cap`, a pair of which one contact is off its support is told by where the springs run, and is
// rather capped than rolled on.
inline bool missing_contacts_are_told_by_the_springs() { return version_at_least(16, 0, 0); }

// Where both springs run into one face of the blend's own radius, the smooth edge that one of them crosses may be
// convex or concave. Before, it had to be as the blend is.
inline bool smooth_edge_to_an_equal_round_may_be_of_either_kind() { return version_at_least(15, 0, 0); }

// A spring that would rather cap rolls along edges only while the other one rests on a face.
inline bool springs_roll_along_edges_only_beside_a_face() { return version_at_least(11, 0, 0); }

// An older round that is no larger than the ball, and lies beside no edge of the chain, cuts the blend off where that
// crosses its border. Before, the ball could be led on to it, and then went on along the far edge of that.
inline bool balls_pass_older_rounds_that_are_as_tight() { return version_at_least(17, 0, 0); }

// A blend ends where its ball comes to fill an older round that is just as tight. Before, it went on along that in a
// sliver, or was refused.
inline bool blends_end_where_they_fill_a_round() { return version_at_least(17, 0, 0); }

// Where a fillet goes on round a corner and has no room before the next wall, its ball rests on the foot of that.
// Before, the wall cut it off.
inline bool fillets_round_corners_rest_on_near_walls() { return version_at_least(17, 0, 0); }

// A ball that rests on the foot of a wall rolls on to the floor also beyond the end of that foot, where it still
// touches the other face. Before, it kept to the line of the foot.
inline bool balls_leave_an_edge_beyond_its_end() { return version_at_least(17, 0, 0); }

// Where full rounds, or wider ones, use up an edge that is to be filled, the fillet goes on along the ends of the
// rounds. Before, the blends were refused, or the fillet ended there.
inline bool full_rounds_leave_fillets_their_edges() { return version_at_least(17, 0, 0); }

// A convex blend whose ball rests on the far edge of a land ends at a flat wall that it comes to, and a fillet at a
// rounded lip that overhangs its wall. Before, the ball turned along the foot of these.
inline bool balls_on_far_edges_stop_at_walls() { return version_at_least(17, 0, 0); }

// A ball that touches a face right at the far edge of that rests on the edge. Before, on the face.
inline bool balls_rest_on_edges_that_they_touch() { return version_at_least(17, 0, 0); }

// A ball that is past the far corner of a triangular face is refused. Before, it rested on one of the two sides there.
inline bool tips_of_faces_carry_no_ball() { return version_at_least(17, 0, 0); }

// The ball of a fillet that has no room in a pocket does not rest on the top edges of that. Before, it filled the
// pocket.
inline bool fillets_keep_below_the_tops_of_pockets() { return version_at_least(17, 0, 0); }

// A spring that is off its face where the other one next changes may roll on to close the end, even if the other one
// does not.
inline bool springs_may_roll_on_alone() { return version_at_least(14, 0, 0); }

// Where the other spring rolls on to a face, a spring that would cap the end follows only if the blend is asked to roll
// on. Before, it always did.
inline bool following_on_to_a_face_must_be_asked_for() { return version_at_least(14, 0, 0); }

// Where the other spring rolls on to a face, a spring that would cap the end does not follow if the sequence ends in a
// mitre there.
inline bool springs_do_not_follow_into_a_mitre() { return version_at_least(15, 0, 0); }

// At an open end, one spring may roll on to the next face while the other stays on its own.
inline bool open_ends_may_roll_on_to_a_face() { return version_at_least(11, 0, 3); }

// It rolls on to a face that goes on beside the edge as its own does. It does not roll on to one that bends away from
// its own and from the edge, as an earlier round does, but is cut off by it.
inline bool open_ends_keep_to_their_edge() { return version_at_least(17, 0, 0); }

// Where an edge goes on as one that is not to be blended, past the corner of a face beside it, the blend ends at the
// floor on which that one lies. Before, it ran on over the corner.
inline bool blends_end_at_the_floor_of_the_next_edge() { return version_at_least(17, 0, 0); }

// Where both springs would cap, but the sequence goes on, both roll along edges if they can.
inline bool closed_ends_may_roll_along_edges() { return version_at_least(14, 0, 0); }

// At a mitre, a spring may roll on if only smooth edges lie between the sequence and the place where it crosses.
inline bool springs_may_run_smoothly_past_a_mitre() { return version_at_least(15, 0, 0); }

// Where the sequence goes on, a cap keeps its place among the options. Before, it came last.
inline bool caps_keep_their_rank_where_the_sequence_goes_on() { return version_at_least(14, 0, 0); }

// A ball rolls on between faces that are tangent, if both have room for it, as from the wall of a tank to its dome.
// Before, the second one could cut it off.
inline bool balls_roll_on_to_tangent_faces() { return version_at_least(17, 0, 0); }

// A fillet that has gone on over its floor, far past the end of its wall, is refused, so that another way makes it.
inline bool fillets_end_with_their_wall() { return version_at_least(17, 0, 0); }

// A blend that rolls on beside a mitre is mitred itself. Before, it was taken to go on.
inline bool rolled_on_blends_end_in_the_mitre() { return version_at_least(14, 0, 0); }

// A blend that rolls on to the next edge of its sequence ends as that edge's blend does. Before, it was taken to go on.
inline bool rolled_on_blends_end_as_the_next_edge_does() { return version_at_least(15, 0, 0); }

// A blend may roll on over a face towards a mitre. Before, only over an edge, or once a blend on the way there was
// made.
inline bool faces_may_lead_into_a_mitre() { return version_at_least(15, 0, 0); }

// Rolling on over an edge would repeat the other blend of a mitre if it led to both of its supports. Before, if it led
// to one.
inline bool the_other_blend_is_known_by_both_supports() { return version_at_least(14, 0, 0); }

// A blend goes on over an edge if a ball can roll there, and the next blend does not shrink to nothing. Before, if the
// next blend had been made and the edge was sharp.
inline bool rolling_over_an_edge_must_be_possible() { return version_at_least(13, 0, 0); }

// Blends that may roll on are compared by their radii, and variable ones by their largest. Before, these had none to
// compare.
inline bool variable_blends_are_compared_by_their_largest_radius() { return version_at_least(14, 0, 0); }

// An edge of the support holds the ends of a spring only if the blend is asked to roll on there.
inline bool edges_stop_a_spring_only_where_it_rolls_on() { return version_at_least(14, 0, 0); }

// A round of a ring of edges that is wider than its wall is high, and so rests on the edges at its foot, is capped
// where it leaves the face beside it, as a smaller one is. Before, its ball rolled on along the far edge of that face.
inline bool balls_round_a_ring_may_be_capped() { return version_at_least(17, 0, 0); }

// ---- Springs that miss the next face

// Where the next face lies beyond both wings, a spring ends on the continuation of its own one.
inline bool springs_may_end_on_a_continued_wing() { return version_at_least(14, 0, 0); }

// The edge that continues a blended one may be any smooth continuation. Before, only the next of its sequence.
inline bool edges_continue_beyond_their_sequence() { return version_at_least(14, 0, 0); }

// A spring may meet the next face on the part of its surface that had been cut off.
inline bool springs_may_meet_faces_beyond_their_range() { return version_at_least(15, 0, 0); }

// Where the next face is a wall that is thinner than the blend is wide, or the round of its edge, both springs end on
// its surface. Before, one ran on behind it, and the blend with it.
inline bool springs_end_at_thin_walls() { return version_at_least(17, 0, 0); }

// The place where a spring meets the next face is sought within the tolerance of the wing.
inline bool tolerant_wings_loosen_the_search() { return version_at_least(12, 0, 2); }

// The next face is extended by five times the size of the blend for a spring to meet it. Before, by twice.
inline bool faces_are_extended_further() { return version_at_least(15, 0, 0); }

// A face that is continued by sweeping its wing is made as large as it has to be. Before, it was extended by a margin
// as well.
inline bool continued_faces_need_no_margin() { return version_at_least(13, 0, 0); }

// A contact where the spring leaves or enters its face already is not made an end on a continued wing.
inline bool changes_of_support_stay_where_they_are() { return version_at_least(15, 0, 0); }

// ---- Open ends

// An open end is capped only if a cap can start somewhere along it, which may be on an edge that continues it.
inline bool open_ends_must_have_a_way_to_be_capped() { return version_at_least(14, 0, 0); }

// The ends of a cap may lie on supports of any kind. Before, both had to lie on faces.
inline bool caps_may_end_on_any_support() { return version_at_least(14, 0, 0); }

// Where both ends of a cap are about as far from the blended edge, the faces at its vertex decide from which one the
// search starts.
inline bool corners_decide_between_equal_starts() { return version_at_least(15, 0, 0); }

// Where an open end goes on along another edge, the search for caps starts from the end that lies on its own edge.
inline bool caps_start_from_their_own_edge() { return version_at_least(15, 0, 0); }

// An end is capped without a search also where the springs meet no edge, or one of them runs away.
inline bool more_ends_are_capped_directly() { return version_at_least(11, 0, 0); }

// Where the largest cap is wanted, an end with a spring that runs away is left to the search.
inline bool runaway_springs_are_left_to_the_largest_cap() { return version_at_least(16, 0, 0); }

// An end whose spring runs away towards another blended edge is left to the search.
inline bool runaway_springs_may_not_hit_a_blend() { return version_at_least(16, 0, 0); }

// An end whose spring runs away is left to the search if both supports are double-sided.
inline bool double_sided_supports_rule_out_runaway_caps() {
  return version_between({11, 0, 7}, {12, 0, 0}) || version_at_least(12, 0, 2);
}

// The curves of a cap at a spring that runs away are sought as far as the vertex of the blended edge.
inline bool direct_caps_reach_to_the_vertex() { return version_at_least(14, 0, 0); }

// The edge of a direct cap that continues a tolerant edge, or ends at a tolerant vertex, is measured, and made tolerant
// if it has to be.
inline bool direct_caps_are_measured() { return version_between({12, 0, 0}, {13, 0, 0}); }

// The edge of a direct cap takes the tolerance of the edge that it continues.
inline bool direct_caps_are_as_tolerant_as_their_neighbour() { return version_at_least(13, 0, 0); }

// Where a face had to be continued to stop the blend, the search caps the end with its surface. Before, it was capped
// directly.
inline bool continued_faces_are_left_to_the_search() { return version_at_least(15, 0, 0); }

// The edge of a cap that continues a tolerant one is sought in a larger box.
inline bool tolerant_caps_are_sought_in_a_larger_box() { return version_at_least(15, 0, 0); }

// No spring is ended on a continued wing where the largest cap is wanted, or where the blend stops at an angle.
inline bool wings_give_way_to_caps() { return version_at_least(16, 0, 0); }

// The surface of a blend that meets its supports at an angle may be widened beyond its springs to meet a cap.
inline bool chamfers_may_be_widened_for_a_cap() { return version_at_least(14, 0, 0); }

// Where the free edges beside an open end lie in one plane, it is closed in that plane.
inline bool gaps_are_closed_in_their_plane() { return version_at_least(11, 0, 0); }

// An opening along a spring is closed on the blend's surface, even if the free edges beside it lie in one plane.
inline bool only_gaps_across_the_blend_are_closed_in_a_plane() { return version_at_least(15, 0, 0); }

// The edge that closes an open end has vertices as tolerant as those that it joins.
inline bool closed_gaps_keep_tolerant_vertices() { return version_at_least(14, 0, 0); }

// A blend that finds no end may run out past a smooth edge of its wall, whether the face beyond bends away or not.
// Before, only where the bend was slight for the resolution at which it was tried.
inline bool blends_may_run_out_at_smooth_edges() { return version_at_least(17, 0, 0); }

// ---- The search for caps

// Where no way to make the blends has found a cap, any that can be found farther away is taken, also one that leads
// back to the side of the blend where it set out, and a ball may set out from another place along its edge.
inline bool any_cap_may_be_taken_at_last() { return version_at_least(17, 0, 0); }

// A cap closes the faces of one blend sequence, and is bounded by their edges. Before, by those of the whole sheet.
inline bool caps_close_one_sequence() { return version_at_least(15, 0, 0); }

// A cap is joined to those coedges of the open loop that border the blend. Before, to all between the farthest of them
// and the open end.
inline bool caps_join_only_edges_of_the_blend() { return version_at_least(15, 0, 0); }

// Where a cap crosses the blend sheet at two corners in one point, one of which lies on a continued wing, the other
// counts.
inline bool real_corners_outdo_continued_wings() { return version_at_least(15, 0, 0); }

// A cap may go all the way round a blend on a closed spline surface, as it may where the spring is closed.
inline bool caps_may_wrap_round_closed_splines() { return version_at_least(15, 0, 0); }

// Of the ways to cap a blend between two entities, those the wrong way round are refused. Before, the first one was
// taken.
inline bool caps_between_entities_are_scored() { return version_at_least(13, 0, 5); }

// A cap may turn on to the face beyond a smooth edge, unless the loop that it follows borders that face already.
// Before, never.
inline bool caps_may_turn_over_smooth_edges() { return version_at_least(16, 0, 0); }

// A cap that reaches a smooth edge goes on over it, and one that has followed the blend returns to the faces before.
inline bool caps_go_on_over_smooth_edges() { return version_at_least(11, 0, 0); }

// A cap that has met the caps around it does not go on over a smooth edge.
inline bool caps_stop_where_they_join_others() { return version_at_least(14, 0, 0); }

// A cap ends at a face whose boundary has closed round the body before. Before, it could run past that face.
inline bool closed_boundaries_stop_caps() { return version_at_least(17, 0, 0); }

// If the boundary of a face that might cap a blend runs into itself, another face is tried. Before, the blend was
// refused.
inline bool caps_pass_over_faces_with_bad_loops() { return version_at_least(17, 0, 0); }

// Where the tip of a boss divides an edge, its near side cuts off the blend of one half. Before, a small blend ran on
// past the tip, and was refused.
inline bool caps_end_at_tips() { return version_at_least(17, 0, 0); }

// Where a wide upright round has ended square above a narrower foot, the edges of the ledge between them are blended up
// to its tips: there the wall above the foot ends them. Before, they were refused.
inline bool ledges_are_blended_up_to_their_tips() { return version_at_least(17, 0, 0); }

// The face that cuts a blend off does so past a corner of its own that just reaches the blend. Before, the cap turned
// there.
inline bool caps_pass_corners_that_reach_them() { return version_at_least(17, 0, 0); }

// A cap leads from one support to the other before it comes to the far end of the blend. Before, a face beside a notch
// could cut the blend off all along.
inline bool caps_keep_to_their_end() { return version_at_least(17, 0, 0); }

// A cap that sets out from a place where two blends touch follows the boundary that its edge leads along. Before, it
// was given up there, and another cap was taken.
inline bool caps_set_out_between_blends() { return version_at_least(17, 0, 0); }

// A cap that ends on another cap is told in the same way at both ends of a blend. Before, it was refused at one of
// them.
inline bool caps_meet_alike_at_both_ends() { return version_at_least(17, 0, 0); }

// Where a cap turns from one face to the next, that corner may lie on the next blend, if the cap comes back from there.
// Before, another cap was taken, which could leave a part of the edge sharp.
inline bool caps_may_pass_the_next_blend() { return version_at_least(17, 0, 0); }

// Where the cap at the end of a blend runs on over the next one of its chain, it waits for that. Before, the blend was
// refused, or another ball took the place of both.
inline bool caps_may_wait_for_the_next_blend() { return version_at_least(17, 0, 0); }

// A cap that goes on over a smooth edge may come to a face of the blend to which the ball has rolled on. Before, it was
// led to the first one.
inline bool smooth_caps_reach_all_blend_faces() { return version_at_least(17, 0, 0); }

// A face between two smooth edges may come to its end before a cap that goes on over both gets to the blend. Before,
// the edges were carried on past each other, and the cap found no way back.
inline bool faces_of_smooth_caps_may_close() { return version_at_least(17, 0, 0); }

// A cap may come to the blend in a corner where the faces beside its edge are tangent, or lead through one. Before, it
// was taken to turn the wrong way there.
inline bool caps_may_end_where_faces_become_tangent() { return version_at_least(17, 0, 0); }

// When faces are searched a second time, a cap has to start from what the first search built.
inline bool second_searches_start_from_the_first() { return version_at_least(15, 0, 0); }

// While a cap stays on faces of the blank whose surfaces are open, their curves are sought near these faces.
inline bool caps_on_open_surfaces_keep_near_their_faces() { return version_at_least(10, 0, 5); }

// On an ellipse, a cap's curve starts at the foot of the point that the search has reached.
inline bool caps_start_at_the_foot_on_an_ellipse() { return version_at_least(15, 0, 0); }

// A smooth edge that a cap follows is continued exactly if it is the spring of an earlier blend.
inline bool caps_along_springs_may_follow_them() { return version_at_least(14, 0, 0); }

// The curves in which a cap meets a rolling-ball surface are also sought from the corners of the surfaces.
inline bool curves_on_rolled_surfaces_start_at_corners() { return version_at_least(12, 0, 2); }

// Two places on a closed curve are one if they are no further apart than the resolution. Before, if their parameters
// were.
inline bool crossings_on_closed_curves_match_by_distance() { return version_at_least(15, 0, 0); }

// A new edge of a cap must start where the coedge before it ends, or the cap fails.
inline bool caps_join_only_coedges_that_meet() { return version_at_least(16, 0, 3); }

// Each edge and vertex of a cap has its own tolerance. Before, the search ran with a coarser resolution, and its edges
// were made tolerant afterwards.
inline bool caps_keep_local_tolerances() { return version_at_least(12, 0, 0); }

// The continuation of a smooth edge is marked as smooth.
inline bool extended_smooth_edges_stay_smooth() { return version_at_least(15, 0, 0); }

// A face that is deleted from a cap leaves its neighbours their edges, where these have closed without it.
inline bool faces_leave_closed_rings_alone() { return version_at_least(14, 0, 0); }

// An edge of a cap that has shrunk to a point is removed.
inline bool point_edges_are_taken_out_of_caps() { return version_at_least(10, 0, 4); }

// ---- Mitres

// A mitre tells when only capping can close the end. Before, that was tried after every failure of a mitre.
inline bool mitres_say_when_only_capping_will_do() { return version_at_least(15, 0, 0); }

// Where a spring has left its support before a mitre, that stretch is capped once the mitre is made. Before, the end
// was cut square first, or the mitre failed.
inline bool mitres_delay_side_caps() { return version_at_least(15, 0, 0); }

// A mitre does not end on a stretch of a spring that runs far from its edge.
inline bool remote_stretches_hold_no_mitre() { return version_at_least(14, 0, 0); }

// A mitred end is cut square at the end of the run of like springs in which the matching contact lies. Before, next to
// that contact.
inline bool square_cuts_pass_all_like_springs() { return version_at_least(14, 0, 0); }

// In a closed blend that is mitred at both ends, the parts that lie far from the edge are found also where a section is
// missing.
inline bool rings_mitred_with_themselves_find_their_far_parts() { return version_at_least(15, 0, 0); }

// A blend whose spring closes on itself, as one on the rim of a hub, is cut at both ends if one of them is mitred.
// Before, only there, so that it went all round and missed the mitre.
inline bool rings_mitred_at_one_end_are_opened() { return version_at_least(17, 0, 0); }

// Whether two mitred blends share a support is read from the supports of their faces. Before, from the order of the
// edges round the vertex.
inline bool shared_supports_are_told_by_the_sheet() { return version_at_least(15, 0, 0); }

// Whether mitred blends are tangent to a support is asked of each of them, and for each side. Before, of one of them,
// and for both sides together.
inline bool tangency_is_told_blend_by_blend() { return version_at_least(14, 0, 0); }

// A blend can be mitred although its spring is stitched to another face of the sheet.
inline bool mitred_springs_may_have_mates() { return version_at_least(14, 0, 0); }

// A mitre between a convex and a concave edge is tried if one of them is smooth. Before, it was refused.
inline bool mixed_mitres_may_have_a_smooth_side() { return version_at_least(11, 0, 0); }

// Springs that end along edges can be mitred only under the same conditions as others.
inline bool springs_along_edges_must_lead_to_each_other() { return version_at_least(14, 0, 0); }

// Springs on different faces can be mitred if either of them leads to the face of the other. Before, only the first was
// asked.
inline bool either_spring_may_lead_to_the_other() { return version_at_least(14, 0, 0); }

// Springs on different faces can be mitred if each leads to the face of the other, or if both end on edges that are
// sharp the other way.
inline bool springs_may_be_parted_by_sharp_edges() { return version_at_least(15, 0, 0); }

// A side of a blend that is no spring can be mitred, with the support in its place.
inline bool sides_without_a_spring_may_be_mitred() { return version_at_least(15, 0, 0); }

// Where the springs of tangent blends do not cross on the shared face, the mitre's curve finds its own end.
inline bool tangent_springs_may_never_cross() { return version_at_least(15, 0, 0); }

// Blends that meet in the corner of a face, but rest on earlier blends beside that, meet in a plain mitre. Before, the
// blended edge was taken for one between them, of another convexity than that on the other side, and there was no
// mitre.
inline bool mitres_beside_earlier_blends_are_plain() { return version_at_least(17, 0, 0); }

// The springs of a mitre cross in the box of their edge, widened by the resolution.
inline bool boxes_round_edges_have_a_margin() { return version_at_least(15, 0, 0); }

// The end of a chamfer may be closed by the cap of its other end. Before, only that of a constant round.
inline bool chamfers_end_at_the_cap_of_their_other_end() { return version_at_least(17, 0, 0); }

// Springs meet in a mitre though something that stands on the support, beyond it, divides one of them more than once.
inline bool mitres_pass_what_divides_a_spring() { return version_at_least(17, 0, 0); }

// Springs that are endless lines are crossed in a box around the body.
inline bool endless_springs_cross_near_the_body() { return version_at_least(14, 0, 0); }

// At a mitre, a spring that ends at a vertex, or along an edge, is on the lateral edge too. Before, only one that
// crosses the edge.
inline bool springs_may_end_at_a_vertex_of_the_lateral_edge() { return version_at_least(15, 0, 0); }

// The lateral edge of a mitre is the one on which both springs end. Before, always the one next to the blended edge.
inline bool lateral_edges_are_where_both_springs_end() { return version_at_least(13, 0, 0); }

// The lateral edge of a mitre may be in two pieces, with one spring on each.
inline bool lateral_edges_may_be_in_two_pieces() { return version_at_least(12, 0, 0); }

// A mitre that ends between tolerant corners takes their tolerance.
inline bool mitres_are_as_tolerant_as_their_corners() { return version_at_least(15, 0, 0); }

// At a tolerant lateral edge, the nearer spring is continued to meet the further blend.
inline bool springs_run_on_past_tolerant_edges() { return version_at_least(13, 0, 2); }

// The cap beside a mitre follows the lateral edge if it would run within tolerance of it.
inline bool side_caps_may_lie_on_the_lateral_edge() { return version_at_least(13, 0, 0); }

// The cap beside a mitre follows the lateral edge only if that has its direction, too. Before, a short cap could lie
// slightly askew, and a ball that was to roll on along it later was stopped there.
inline bool side_caps_keep_their_own_direction() { return version_at_least(17, 0, 0); }

// Where a spring meets the further blend at a small angle, the curve of the cap decides where it ends on that spring.
inline bool blurred_crossings_are_sought_along_the_spring() { return version_at_least(11, 0, 0); }

// The curve of the cap beside a mitre ends where it meets the nearer spring. Before, it was drawn between two known
// points.
inline bool side_caps_end_on_the_spring() { return version_at_least(13, 0, 0); }

// A mitre is made within the tolerance of the lateral edge. Before, within a multiple of the vertex's.
inline bool mitres_are_as_tolerant_as_their_lateral_edge() { return version_at_least(12, 0, 2); }

// The corners of the mitred blends are moved once the curve between them is found. Before, each as soon as its place
// was known.
inline bool mitre_corners_wait_for_the_cross_curve() { return version_at_least(16, 0, 3); }

// A spring is taken to reach as far as the tolerance of the vertex at its end.
inline bool spring_ends_are_as_tolerant_as_their_vertex() { return version_at_least(13, 0, 2); }

// The crossing of two cylinders' axes is worked out in the two coordinates that tell it best, and must lie on both.
// Before, in the first two that would do.
inline bool axes_cross_where_they_are_best_told() {
  return version_between({12, 0, 7}, {13, 0, 0}) || version_at_least(13, 0, 2);
}

// The curve of a mitre sets out in the direction of the cap beside it, where there is one. Before, in that of the
// lateral edge.
inline bool mitre_curves_set_out_along_the_side_cap() { return version_at_least(15, 0, 0); }

// Which way the curve between tangent blends runs is told by their convexity. Before, by the directions at its ends.
inline bool tangent_mitres_run_by_convexity() { return version_at_least(15, 0, 0); }

// A curve that misses the springs is no mitre. Before, it was traced again to the place where the springs cross.
inline bool mitre_curves_are_traced_once() { return version_at_least(15, 0, 0); }

// A mitre fails if the cap beside it does not reach the corner of the blend.
inline bool side_caps_must_reach_the_corner() { return version_at_least(12, 0, 6); }

// The cap beside a mitre is recorded on the coedge at which the blend would have been capped. Before, on that next to
// the blended edge.
inline bool side_caps_are_recorded_where_the_blend_would_be_capped() { return version_at_least(13, 0, 0); }

// The curve halfway between two circles is left out if it would have one direction at both ends, as no conic does.
inline bool medial_curves_must_turn() { return version_at_least(12, 0, 5); }

// A mitre's corner lies beyond the end of its spring if it does so by more than the resolution. Before, the parameters
// were compared.
inline bool corners_pass_their_spring_by_distance() { return version_at_least(15, 0, 0); }

// A mitre's corner may move on beyond the end of its spring, which is then removed. Before, it stayed there, or the
// mitre failed.
inline bool corners_may_move_past_a_whole_spring() { return version_at_least(14, 0, 0); }

// A mitre's corner may go all the way round a closed spring, which then becomes a ring, or vanishes.
inline bool corners_may_close_a_ring() { return version_at_least(15, 0, 0); }

// Where a mitre's corner moves past the seam of a closed spring, its contact is taken one turn on.
inline bool contacts_move_on_by_a_turn() { return version_at_least(15, 0, 0); }

// A corner that a mitre moves is recorded with the support that it now lies on.
inline bool moved_corners_are_recorded_afresh() { return version_at_least(14, 0, 0); }

// A sliver that a mitre leaves between the blends is replaced by a tolerant edge.
inline bool mitres_replace_slivers() { return version_at_least(15, 0, 0); }

// The tolerance of a corner that a mitre has moved is worked out again.
inline bool moved_corners_are_measured_again() { return version_at_least(13, 0, 0); }

// Before a mitre moves a corner on a spring that is nearly a full circle, the spring is halved. One of more than half a
// circle may not vanish.
inline bool mitres_halve_long_arcs() { return version_between({10, 0, 0}, {15, 0, 0}); }

// A cap beside a mitre that is no longer than its tolerance is replaced by a tolerant vertex.
inline bool tiny_side_caps_become_vertices() { return version_at_least(14, 0, 0); }

// A tolerant mitre may join blends of different sizes if their contacts lie close enough. Before, only equal rounds.
inline bool tolerant_mitres_may_join_unequal_blends() { return version_at_least(13, 0, 0); }

// ---- Mitres by capping

// To be mitred by capping, both blends are capped. Before, one alone if it reached much less far than the other.
inline bool both_blends_are_capped_for_a_mitre() { return version_at_least(15, 0, 0); }

// A mitre by capping goes on with a blend that could not be capped. Before, it failed.
inline bool uncapped_blends_may_still_be_mitred() { return version_at_least(15, 0, 0); }

// Blends are not mitred by capping if a face has an open end at a tolerant vertex.
inline bool bare_tolerant_corners_rule_out_capping() { return version_between({11, 0, 6}, {12, 0, 0}); }

// The curve in which two capped blends meet is found from where their boundaries cross. Before, the faces were
// intersected as bodies.
inline bool capped_blends_meet_between_their_boundaries() { return version_at_least(12, 0, 3); }

// Two edges of capped blends may cross more than once.
inline bool boundaries_may_cross_twice() { return version_at_least(15, 0, 0); }

// The part of a capped blend that a mitre cuts off may reach over several springs.
inline bool faces_may_be_parted_behind_several_springs() { return version_at_least(15, 0, 0); }

// ---- Vertex blends

// Where the blends at both ends of an edge leave no room for a face along it, they are stitched to each other.
inline bool patches_meet_where_the_edge_needs_no_face() { return version_at_least(14, 0, 0); }

// At the second try, a bi-blend may take the section beyond a variable blend that is not made yet.
inline bool bi_blends_may_look_past_an_unmade_blend() { return version_at_least(12, 0, 0); }

// Whether two sections of a vertex blend lie on each other is told by the angle between them in space. Before, by that
// angle as seen along the normal of one of the two blends, which took sections for folded that were well apart.
inline bool corners_of_patches_are_measured_in_space() { return version_at_least(17, 0, 0); }

// Where a corner of a support reaches into a vertex blend, it gets a small face of its own.
inline bool small_corners_get_faces_of_their_own() {
  return version_between({11, 0, 8}, {12, 0, 0}) || version_at_least(12, 0, 3);
}

// A vertex blend between three or more constant rounds is taken to be smooth along all its edges.
inline bool patches_may_be_smooth_all_round() { return version_at_least(10, 0, 0); }

// Where a closed edge starts and ends at a vertex, sections may meet in flat or very sharp corners. Before, one of its
// two ends was moved, and no patch was found.
inline bool closed_edges_keep_their_corners() { return version_at_least(17, 0, 0); }

// The patch at one end of a short edge may reach past the other end. Before, its section was then moved back to the
// vertex, and the patch became a larger one that bulges.
inline bool patches_may_use_up_short_edges() { return version_at_least(17, 0, 0); }

// A ridge that runs out at an end, as what a wide upright round leaves of the mitre of a rim, may be shorter than the
// patch at its other end. The blends that it meets there use it up. Before, they were refused.
inline bool ridges_may_be_used_up() { return version_at_least(17, 0, 0); }

// A setback that depends on an edge's length is measured on the stretch of the curve that the edge covers, also where
// it runs against the curve.
inline bool setbacks_follow_the_sense_of_the_edge() { return version_at_least(13, 0, 7); }

// A blend that rolls on and finds its supports the other way round exchanges the sizes of its sides too.
inline bool radii_change_sides_with_the_supports() { return version_at_least(14, 0, 0); }

// A section that has been joined to another face is no mate, and one that is a point comes second.
inline bool joined_ends_are_no_mates() { return version_at_least(15, 0, 0); }

// A variable blend that rolls on and has one mate is fitted to the section beyond its other end.
inline bool variable_blends_are_fitted_to_the_blend_beyond() { return version_at_least(13, 0, 0); }

// A blend rolls on if either mate lies on other faces than its own. Before, the first mate decided.
inline bool either_mate_may_ask_to_roll_on() { return version_at_least(14, 0, 0); }

// A mate that is nearly tangent to the section that it replaces is taken without a test.
inline bool near_tangent_mates_are_taken_untested() { return version_at_least(15, 0, 0); }

// ---- Rolled corners

// A corner with a chamfer gets an n-sided patch, and never a ball that rolls round one blend.
inline bool chamfered_corners_are_not_rolled() { return version_at_least(11, 0, 0); }

// A rolled corner is refused unless its springs run from corner to corner of the patch.
inline bool rolled_corners_must_fill_their_boundary() { return version_at_least(14, 0, 0); }

// ---- Blends that meet narrower ones

// A spring of the narrower blend that is in several pieces is measured over all of them. Before, only the first
// counted.
inline bool springs_are_measured_over_all_their_pieces() { return version_at_least(15, 0, 0); }

// The section at which a blend meets a narrower one is as tolerant as the blended edge.
inline bool sections_are_as_tolerant_as_the_edge() {
  return version_between({11, 0, 9}, {12, 0, 0}) || version_at_least(12, 0, 4);
}

// ---- Blends between two entities

// A blend between two entities meets a support that is an edge at an angle. Before, smoothly.
inline bool entity_blends_are_angled_at_edges() { return version_at_least(14, 0, 0); }

// A blend between two entities meets an edge at an angle even if the faces beside that edge meet smoothly.
inline bool entity_blends_are_angled_at_smooth_edges() { return version_at_least(15, 0, 0); }

// A closed edge with a kink is refused as a support.
inline bool kinked_rings_support_no_ball() { return version_at_least(14, 0, 3); }

// A blend between two entities that takes over from an edge's is not extended where it meets its neighbours.
inline bool entity_blends_stop_at_their_neighbours() { return version_at_least(13, 0, 0); }

// A blend between two entities is not extended if its springs end at the edge of a sheet.
inline bool entity_blends_stop_at_open_edges() { return version_at_least(12, 0, 0); }

// Blend surfaces may get curves that approximate their springs, which makes them faster.
inline bool surfaces_may_have_approximating_curves() { return version_at_least(12, 0, 0); }

// Of the balls that touch a cone and a circle, the one nearest to the start is taken, once the start is turned into
// their section. Before, it was compared where it is.
inline bool balls_on_cones_are_chosen_in_their_section() { return version_at_least(13, 0, 0); }

// Of the balls that touch a plane and a torus, the one nearest to the start is taken, once the start is turned into
// their section. Before, it was compared where it is, and a ball beyond the axis was an error.
inline bool balls_on_tori_are_chosen_in_their_section() { return version_at_least(14, 0, 0); }

// A blend between two cones with one axis is exact.
inline bool cones_in_line_have_exact_entity_blends() { return version_at_least(11, 0, 0); }

// The curve of an edge that supports a variable blend goes on to three times its length. Before, it ended with the
// edge.
inline bool support_edges_are_widened() { return version_at_least(13, 0, 0); }

// The supports of a variable blend between two entities are extended before it is marched.
inline bool supports_are_extended_before_the_march() { return version_at_least(16, 0, 0); }

// A march between two entities homes in on the last place where the ball touches both. Before, it stopped at the slice
// before.
inline bool marches_home_in_on_their_end() { return version_at_least(11, 0, 0); }

// The path of a ball whose radius varies goes on past the end of the edge on which it rests, also where the ball has
// become small enough there to touch the face beside that. Before, it stopped at the end, and found no cap.
inline bool balls_pass_the_end_of_their_edge() { return version_at_least(17, 0, 0); }

// A variable blend that lies on no edge reaches as far as its faces do. Before, over the whole defining curve.
inline bool entity_blends_have_a_range_of_their_own() { return version_at_least(13, 0, 0); }

// A variable blend that lies on no edge is an envelope of balls if its neighbour is. Before, always.
inline bool entity_blends_follow_their_neighbours_envelope() { return version_at_least(13, 0, 0); }

// The annotation of a blend between two entities that stands in for an edge's names that edge. Before, the supports.
inline bool annotations_name_the_blended_edge() { return version_at_least(8, 0, 0); }

// The surfaces of the supports are extended as far as the springs run.
inline bool supports_reach_as_far_as_the_springs() {
  return version_between({12, 1, 0}, {13, 0, 0}) || version_at_least(13, 0, 5);
}

// Where the march along an edge stops at its end, the contact there crosses the edge.
inline bool stopped_marches_cross_the_edge() { return version_at_least(11, 0, 0); }

// The contacts of a variable blend between two faces are matched across it before its face is made.
inline bool variable_blends_match_their_contacts() { return version_at_least(11, 0, 0); }

// An edge between the two supports is not looked at for contacts at all. Before, its ends were.
inline bool shared_edges_are_left_out() { return version_at_least(15, 0, 4); }

// With `bl_new_mate`, all coedges that overlap an open one are found before any is joined to it. Before, each was
// joined as it was found.
inline bool mates_are_matched_by_their_overlap() { return version_at_least(15, 0, 0); }

// A coedge lies along another if its middle does too, and it is not closed. Before, if its ends did.
inline bool mates_run_together_in_the_middle() { return version_at_least(12, 0, 7); }

// Where the ball leaves a support over a smooth edge, the next blend rests on the face beyond, unless the neighbouring
// edge has that blend already.
inline bool follow_on_blends_cross_smooth_edges() { return version_at_least(13, 0, 0); }

// The next blend, if it rests on two faces, ends as the next edge's blend does. Before, as the blend that it follows.
inline bool follow_on_blends_end_as_their_edge_does() { return version_at_least(14, 0, 0); }

// The next blend, if it rests on an edge, may be the last of an open chain, though the one that it follows was not.
inline bool follow_on_blends_on_edges_may_end_the_chain() { return version_at_least(17, 0, 0); }

// The direction of the next blend is told by the support at which its first section starts. Before, by its first
// support.
inline bool follow_on_blends_run_with_their_first_spring() { return version_at_least(14, 0, 0); }

// The next blend with a holdline on a closed curve starts at that end of the curve from which it goes on.
inline bool follow_on_blends_start_at_the_right_side_of_the_seam() { return version_at_least(14, 0, 0); }

// The next blend with a variable radius makes its own surface. Before, it kept that of the blend that it follows.
inline bool follow_on_blends_make_their_own_surface() { return version_at_least(11, 0, 0); }

// ---- Supports that are too narrow

// A blend whose support is too narrow for it is given up at once, for a blend between two entities to take its place.
inline bool narrow_supports_end_the_attempt() { return version_at_least(10, 0, 0); }

// Whether a support is too narrow is read from the contacts of the proto face, and recorded with the supports.
inline bool narrow_supports_show_in_the_proto_face() { return version_at_least(13, 0, 0); }

// A support is taken to be too narrow where the blend face collapses.
inline bool narrow_supports_show_by_a_collapsed_face() { return version_between({10, 0, 0}, {13, 0, 0}); }

// A blend face that collapses at an open end is no failure the first time, since a neighbour may yet close that end.
inline bool collapsed_open_faces_get_a_second_try() { return version_at_least(10, 0, 3); }

// Sequences of variable radius, too, may give way to a blend between two entities where a support is too narrow.
inline bool variable_blends_may_be_replaced() { return version_at_least(15, 0, 0); }

// A contact on the boundary of a face touches that face, whether or not the spring goes on inside.
inline bool boundary_contacts_touch_their_face() { return version_at_least(14, 0, 0); }

// Where a face ends beside the edge only at the two edges that lead away from there, these cut off the round as long as
// its ball touches the face past the end of the edge. Before, the ball rested on one of them. A larger ball than that
// is refused, but for one beside a triangle.
inline bool rounds_pass_the_ends_of_slanting_faces() { return version_at_least(17, 0, 0); }

// Where older fillets have narrowed a land all round, a round that is wider than what is left, and meets the next one
// in a mitre, rests on the fillet. Before, it could rest on the corner of the land past the mitre.
inline bool lands_past_mitres_carry_no_round() { return version_at_least(17, 0, 0); }

// A blend that touches one support in a single point may roll on from there.
inline bool blends_may_roll_on_from_a_point() { return version_at_least(14, 0, 0); }

// A round counts as made where its ball has passed the whole of a taper and rests on the wall beyond. Before, that was
// taken for a failure, and the edges were tried in another order.
inline bool rounds_may_pass_a_taper() { return version_at_least(17, 0, 0); }

// ---- Retries with blends between two entities

// A blend between two entities is tried also where an end could not be capped or mitred.
inline bool retries_follow_failed_ends() { return version_at_least(11, 0, 0); }

// Where no spine is found because an edge bends too tightly for the ball, the error says so, and a blend between two
// entities is tried.
inline bool retries_follow_a_spine_lost_on_an_edge() { return version_at_least(16, 0, 0); }

// A sheet can be tried again although some of its blends stand in for those of edges already.
inline bool retries_pass_over_converted_blends() { return version_at_least(14, 0, 0); }

// With approximating curves, an elliptical end that lies in a face of the blank is no open end, which would ask for a
// retry.
inline bool ends_in_a_face_of_the_blank_are_closed() { return version_at_least(15, 0, 0); }

// A sheet of a single conical face is searched for open ends like any other. Otherwise it counts as finished.
inline bool lone_cones_may_be_unfinished() {
  return version_between({8, 0, 1}, {11, 0, 0}) || version_at_least(17, 0, 0);
}

// Any chain of blends may be tried again. Before and since, only smooth edges with constant rounds.
inline bool retries_take_any_blends() { return version_between({11, 0, 0}, {11, 0, 4}); }

// The retry rolls on over the edges at which the failed sheet has open ends.
inline bool retries_roll_on_at_open_ends() { return version_at_least(12, 0, 0); }

// The retry does not roll on over an edge that the next blend of the sequence, which has failed too, would not rest on.
inline bool next_blend_may_object_to_rolling_on() { return version_at_least(12, 0, 2); }

// Where there is no better start, the retry starts between any two faces, for narrow supports too. Before, between the
// supports of the edge, and not where one was narrow.
inline bool retries_may_start_between_any_faces() { return version_at_least(14, 0, 0); }

// Where one ball of constant radius stands in for all blends of a chain, it goes on past the joints of that. Before, a
// wall beside a joint could cut it off.
inline bool balls_know_where_their_chain_goes_on() { return version_at_least(17, 0, 0); }

// The path of a ball on an edge is followed beside that only, if it cannot be followed as far as the faces reach.
// Before, there was no blend, or its ball rested on something else.
inline bool balls_on_edges_stay_beside_them() { return version_at_least(17, 0, 0); }

// The retry does not start on a smooth edge.
inline bool retries_start_clear_of_smooth_edges() { return version_at_least(14, 0, 0); }

// A blend at the end of its sequence that was named for conversion is no start for the retry if there is another.
inline bool retries_prefer_to_start_inside_the_sequence() { return version_at_least(15, 0, 0); }

// The search for a start ends with a narrow support only if the ball rests on an edge there. Before, with the first
// narrow support.
inline bool retries_look_on_for_an_edge_to_start_on() { return version_at_least(14, 0, 0); }

// Where a variable blend is converted into one between two entities, its parameters are those of its defining curve.
// Before, they were taken to be the edge's.
inline bool converted_blends_are_measured_on_their_defining_curve() { return version_at_least(13, 0, 0); }

// A blend that is converted maps parameters of its edge to those of its springs. Before, the shift went the other way.
inline bool edge_parameters_are_shifted_to_the_spring() { return version_at_least(12, 0, 0); }

// Where one contact lies on the boundary of its face, the ball is first tried on the edge beyond which the other lies.
// Before, on the nearer edge.
inline bool balls_first_rest_where_they_overshoot() { return version_at_least(14, 0, 0); }

// A ball that is past one face, and would touch the other right at its far edge, may rest on that face. Before, it
// could come to rest on both edges.
inline bool faces_carry_balls_up_to_their_far_edge() { return version_at_least(17, 0, 0); }

// Where a wall stands on a face, a ball that is sought past the end of its foot is not put on an edge at which the
// blend ends. Nor is any ball put on two edges at one end, where the faces have far edges. Before, it could be, and
// most often found no end, or took the body below.
inline bool balls_rest_on_no_edge_at_their_end() { return version_at_least(17, 0, 0); }

// A ball that rests on a far edge does not go on along one that only leads back. Before, it could.
inline bool balls_never_turn_back_on_an_edge() { return version_at_least(17, 0, 0); }

// A ball between two planes may stay there where a cylinder that runs square to both lies beyond the edge.
inline bool balls_may_straddle_a_cylinder() { return version_at_least(11, 0, 0); }

// Where the section of a ball leaves a face is judged by that face's own coedges, and by distance where it leaves twice
// over one edge.
inline bool sections_leave_a_face_as_it_sees_them() { return version_at_least(14, 0, 0); }

// Of two balls that touch both an edge and a face, the one farther from the section is taken. Before, the nearest to
// the last step.
inline bool farther_of_two_balls_is_taken() { return version_at_least(8, 0, 0); }

// A run of rounds with variable radii among them is converted into one blend between two entities. Before, each round
// was converted by itself.
inline bool variable_runs_become_one_blend() { return version_at_least(11, 0, 0); }

// A radius that is given by a function over several edges is not made part of a longer converted blend.
inline bool radius_laws_over_several_edges_stay_alone() { return version_at_least(12, 0, 6); }

// One ball that stands in for all rounds of a closed chain begins where it touches a face, if there is such a place.
// Before, at the first edge, so that the result depended on where the outline began.
inline bool closed_chains_begin_on_a_face() { return version_at_least(17, 0, 0); }

// ---- What the Boolean is told

// A vertex of the sheet refers to all edges of the body that meet there. Before, not to those that the spring runs
// along.
inline bool crossed_edges_are_recorded_even_along_a_spring() { return version_at_least(16, 0, 0); }

// If the springs of a blend keep to its own edge, the vertices of its face refer to their side of that edge.
inline bool vertices_refer_to_their_side_of_the_edge() { return version_at_least(14, 0, 0); }

// Where a spring runs along the boundary of its support, the Boolean is told so from the contacts. Before, from the
// ends of the spring, and for holdlines from a search of their own.
inline bool runs_along_a_boundary_are_recorded_from_contacts() { return version_at_least(16, 0, 0); }

// The place on an edge opposite the middle of a spring is read from the spring's contacts. Before, it was the middle of
// the edge.
inline bool edges_opposite_a_spring_are_told_by_contacts() { return version_at_least(16, 0, 0); }

// An edge of the body ends within the tolerance of its vertices.
inline bool edges_of_the_body_end_within_tolerance() { return version_at_least(16, 0, 0); }

// The curve of a spring on its support runs with the coedge of the sheet.
inline bool spring_pcurves_run_with_the_coedge() { return version_at_least(15, 0, 0); }

// A point at the end of a closed edge's stretch is not put a whole turn on by rounding.
inline bool closed_edges_have_a_little_play() { return version_at_least(14, 0, 0); }

// A point on a tolerant coedge has the parameter of its edge. Before, that of the coedge's own curve.
inline bool tolerant_coedges_go_by_the_edge() { return version_at_least(15, 0, 0); }

// A crossing of an edge and a face that blending works out itself is as tolerant as the edge.
inline bool records_are_as_tolerant_as_their_edge() {
  return version_between({12, 1, 0}, {13, 0, 0}) || version_at_least(13, 0, 5);
}

// Which part of a split coedge comes first is told by the order in the loop. Before, by where it starts.
inline bool split_coedges_follow_their_loop() { return version_at_least(13, 0, 2); }

// When two edges of the sheet are merged, the one that stays takes over the contacts of the other.
inline bool merged_edges_keep_their_contacts() { return version_at_least(10, 0, 4); }

// ---- After the Boolean

// A round that is left over is only made where the others have left it the faces beside its edge. Before, it might take
// all of the land between them.
inline bool remaining_rounds_need_their_faces() { return version_at_least(17, 0, 0); }

// A new edge that runs along one of the body counts as smooth only if its faces are tangent. Before, it was enough that
// it ran within a face on one side.
inline bool edges_along_the_body_are_measured() { return version_at_least(15, 0, 0); }

// The free edge of a vertex blend is taken to be smooth.
inline bool patches_are_smooth_to_their_supports() { return version_at_least(13, 0, 5); }

// Whether a new edge is smooth is told by the continuity of the blend beside it. Before, by the kind of its curve.
inline bool smoothness_is_told_by_the_blend() { return version_at_least(14, 0, 0); }

// A spring that ran within one face leaves a smooth edge, which is not measured.
inline bool springs_within_a_face_are_smooth() { return version_at_least(14, 0, 0); }

// New edges that continue each other are merged as `auto_merge` says. Before, always.
inline bool merging_may_be_turned_off() { return version_at_least(11, 0, 0); }

// A ring that a blend cuts or touches keeps no vertex of its own beside those. Before, its old one divided what is
// left.
inline bool cut_rings_lose_their_own_vertex() { return version_at_least(17, 0, 0); }

// An edge that is still to be blended is not merged into one that is not.
inline bool edges_still_to_be_blended_stay() { return version_at_least(11, 0, 0); }

}  // namespace qel
