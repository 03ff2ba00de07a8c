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

// Edges are tried in the opposite order even if a mitre came out wrong.
inline bool missed_mitres_are_tried_in_another_order() {
  return version_between({11, 0, 0}, {11, 0, 6}) || version_between({12, 0, 0}, {12, 0, 2});
}

// The blends of a network are made in the order in which a walk along it meets them. Before, as they lie in the body.
inline bool blends_are_made_along_their_network() { return version_at_least(16, 0, 0); }

// Where equal rounds leave a vertex along one tangent, they are made one after the other, the sharpest edge first.
inline bool sequences_are_divided_at_branches() { return version_at_least(14, 0, 0); }

// Walls that are divided into several faces, or that a recess has cut short, may be whole while a blend is made.
inline bool walls_may_be_made_whole() { return version_at_least(16, 0, 0); }

// Chamfers near tolerant edges are made at the caller's resolution. Before, at one coarser than the edges' tolerances.
inline bool chamfers_keep_the_resolution() { return version_at_least(16, 0, 0); }

// Where a blend between entities cannot replace one that failed, the error is that of the first, and not of the second.
// The retry is at the caller's resolution.
inline bool failed_retries_report_the_first_failure() { return version_at_least(11, 0, 0); }

// When a fix is tried again at a coarser resolution, that stays below the radius of a tiny round.
inline bool retry_is_finer_than_a_tiny_round() { return version_at_least(10, 0, 4); }

// Annotations also tell which faces come from chamfered vertices and from corners of mixed convexity.
inline bool corners_are_annotated() { return version_at_least(11, 0, 0); }

// When the face that replaced an edge is merged into another, the annotation goes on to that one.
inline bool annotations_follow_merged_faces() { return version_at_least(8, 0, 0); }

// ---- Vertices

// A vertex at which more than three edges meet may have convex and concave blends, too.
inline bool corners_may_mix_any_number_of_blends() { return version_at_least(14, 0, 0); }

// An edge between two parts of one surface does not count among those that meet at a vertex.
inline bool corners_pass_over_edges_that_part_nothing() { return version_at_least(16, 0, 0); }

// Of the triangles that could chamfer a vertex, one that is larger only by rounding does not replace the first.
inline bool first_of_equal_chamfer_corners_is_taken() { return version_at_least(14, 0, 0); }

// A setback may be longer than its edge, if a smooth vertex merely divides the edge there.
inline bool setbacks_may_use_the_rest_of_a_divided_edge() { return version_at_least(16, 0, 0); }

// ---- Convex and concave edges that meet

// Networks of one convexity are made whole, one after the other. Before, single edges were put off.
inline bool mixed_convexity_is_settled_by_network() { return version_at_least(14, 0, 0); }

// Where as many convex as concave edges meet, their tangents decide which are made first. Before, the convex ones were.
inline bool tangents_decide_between_equal_convexities() { return version_at_least(16, 0, 0); }

// Blends that meet an edge which is put off, beyond its other vertex, are put off as well.
inline bool edges_put_off_bring_their_blends_along() { return version_at_least(10, 0, 0); }

// An edge that is put off brings its whole network along. Before, only the blends at its other vertex.
inline bool edges_put_off_bring_their_whole_network_along() { return version_at_least(11, 0, 0); }

// At each corner of mixed convexity, only one edge is put off.
inline bool one_edge_is_put_off_at_each_corner() { return version_at_least(11, 0, 0); }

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

// With `bl_tol_hot` 1, a sequence runs on through tolerant edges that are nearly tangent.
inline bool smoothness_may_be_looser_between_tolerant_edges() { return version_at_least(11, 0, 0); }

// A smooth sequence stops at a vertex where any face has an apex. Before, only where a support has one.
inline bool sequences_stop_at_the_apex_of_any_face() { return version_at_least(14, 0, 0); }

// ---- Sizes and supports

// Sizes are given in space, and kept in the scale of the body, whose transform they follow.
inline bool sizes_follow_the_bodys_transform() { return version_at_least(11, 0, 0); }

// Where two faces disagree on which side is outside, each sees an edge's convexity as its own side has it.
inline bool opposed_faces_have_their_own_convexity() { return version_at_least(11, 0, 0); }

// A round between two cones with one axis fits, even if a cone is narrower than the ball.
inline bool rounds_between_coaxial_cones_need_no_reordering() { return version_at_least(11, 0, 0); }

// An edge has only the springs of its own blend. Before, it took another's if it had none.
inline bool springs_are_found_by_the_edge_they_serve() { return version_at_least(15, 0, 0); }

// A contact on an edge has the parameters of its foot on the face. Before, those that the edge's parameter curve gives.
inline bool contacts_have_the_parameters_of_their_foot() { return version_at_least(15, 0, 0); }

// Blends may be marched together, slice by slice, if `blend_concurrent` asks for it.
inline bool blends_may_be_concurrent() { return version_at_least(14, 0, 0); }

// ---- Constant rounds

// A round is first tried by closed forms, which serve planes and cones.
inline bool simple_rounds_have_closed_forms() { return version_at_least(11, 0, 0); }

// A round between a plane and a blend of variable radius may be a sphere.
inline bool rounds_between_planes_and_variable_rounds_are_balls() { return version_at_least(13, 0, 0); }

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

// ---- Surfaces beyond their ends

// A surface is not extended at an end whose section the spine missed. Before, it was if the sequence has a corner
// there.
inline bool extension_leaves_missed_sections_alone() { return version_at_least(13, 0, 0); }

// A surface that was extended across a crease of a support is cut back to what was needed.
inline bool extension_stops_at_creases() {
  return version_between({12, 0, 9}, {13, 0, 0}) || version_at_least(13, 0, 3);
}

// An earlier blend beneath a spine is not extended where its sequence goes on. Before, only its smooth neighbours
// stopped it.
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

// ---- Rolled corners

// A corner with a chamfer gets an n-sided patch, and never a ball that rolls round one blend.
inline bool chamfered_corners_are_not_rolled() { return version_at_least(11, 0, 0); }

// A ball may roll round a corner beside a blend that has no faces of its own.
inline bool corners_may_roll_beside_missing_faces() { return version_at_least(14, 0, 0); }

// A rolled corner is refused unless its springs run from corner to corner of the patch.
inline bool rolled_corners_must_fill_their_boundary() { return version_at_least(14, 0, 0); }

// ---- Curves on surfaces

// A curve across a face allows for the parameters of the surface being of different scales.
inline bool curves_on_surfaces_allow_for_scale() { return version_at_least(15, 0, 2); }

// The image of an ellipse on a plane is a circle if its axes differ by less than the resolution. Before, by their
// ratio.
inline bool flat_images_are_circles_by_length() {
  return version_between({14, 0, 7}, {15, 0, 0}) || version_at_least(15, 0, 2);
}

// ---- Chamfers

// A chamfer's spring lies at its range to within the resolution. Before, to within a twentieth of the range.
inline bool chamfer_ranges_are_exact() { return version_at_least(12, 0, 0); }

// A chamfer of changing section may be a ruled surface.
inline bool chamfers_may_be_ruled() { return version_at_least(13, 0, 0); }

// A variable blend with a flat section counts as a chamfer, and has an exact surface where there is one.
inline bool flat_variable_blends_are_chamfers() { return version_at_least(14, 0, 0); }

// ---- Blends between entities

// A blend between entities meets a support that is an edge at an angle. Before, smoothly.
inline bool entity_blends_are_angled_at_edges() { return version_at_least(14, 0, 0); }

// A blend between entities meets an edge at an angle even if the faces beside that edge meet smoothly.
inline bool entity_blends_are_angled_at_smooth_edges() { return version_at_least(15, 0, 0); }

// A closed edge with a kink is refused as a support.
inline bool kinked_rings_support_no_ball() { return version_at_least(14, 0, 3); }

// Where an edge bends too tightly for the ball, the error says so.
inline bool tight_edges_are_told_from_other_failures() { return version_at_least(16, 0, 0); }

// A blend between entities that takes over from an edge's is not extended where it meets its neighbours.
inline bool entity_blends_stop_at_their_neighbours() { return version_at_least(13, 0, 0); }

// A blend between entities is not extended if its springs end at the edge of a sheet.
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

// The supports of a variable blend between entities are extended before it is marched.
inline bool supports_are_extended_before_the_march() { return version_at_least(16, 0, 0); }

// A march between entities homes in on the last place where the ball touches both. Before, it stopped at the slice
// before.
inline bool marches_home_in_on_their_end() { return version_at_least(11, 0, 0); }

// A variable blend that lies on no edge reaches as far as its faces do. Before, over the whole defining curve.
inline bool entity_blends_have_a_range_of_their_own() { return version_at_least(13, 0, 0); }

// A variable blend that lies on no edge is an envelope of balls if its neighbour is. Before, always.
inline bool entity_blends_follow_their_neighbours_envelope() { return version_at_least(13, 0, 0); }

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

// When runs fail and a chain is made in one, the law turns round with a chain that runs against its first edge.
inline bool reversed_chains_turn_their_law_round() { return version_at_least(11, 0, 0); }

// Runs of a changing radius are made in one try.
inline bool runs_are_fixed_without_retries() { return version_at_least(8, 0, 0); }

// A run whose ends roll on tells its blends so.
inline bool runs_may_roll_on() { return version_at_least(10, 0, 0); }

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

// Along several edges, a radius that is given at the two ends becomes a function of the new defining curve.
inline bool sequences_have_functions_between_two_radii() { return version_at_least(11, 0, 0); }

// A second radius, too, moves to a new defining curve.
inline bool second_radii_move_to_new_curves() { return version_at_least(14, 0, 0); }

// When an edge is divided, the radius goes on running over all its parts.
inline bool radius_runs_on_over_a_divided_edge() { return version_at_least(13, 0, 0); }

// When an edge of variable radius takes in one of constant radius, its law takes that in, too.
inline bool rounds_carry_over_to_merged_edges() { return version_at_least(10, 0, 0); }

// ---- Variable radii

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

}  // namespace qel
