// Ways to make marked blends (`marked_blends.hpp`): all at once, but with a rule of the stages, an option or the order
// of the convexities changed for them.
#pragma once

namespace qel {

// Forward declarations are enough here, because the blends are passed by reference and the record
// is only named as a return type. A file that calls or defines one of the runs needs the full
// `run_record`.
class marked_blends;
struct run_record;

// The functions come in pairs, a question and then the run that belongs to it. The question takes
// the blends as const and answers yes or no, so it can be asked before deciding on the run.
bool were_cut_short(marked_blends const& blends);
// Each run takes the blends as non-const and may change them, so ask its question first if the
// answer should describe their state before the run.
run_record run_with_near_caps(marked_blends& blends);
bool have_followed_an_edge(marked_blends const& blends);
run_record run_straight_on(marked_blends& blends);
bool would_change_corners(marked_blends const& blends);
run_record run_with_changed_corners(marked_blends& blends);
bool have_hit_limits(marked_blends const& blends);
run_record run_without_limits(marked_blends& blends);
bool have_missed_cusps(marked_blends const& blends);
run_record run_past_cusps(marked_blends& blends);
bool have_caps_beside_edges(marked_blends const& blends);
run_record run_with_caps_on_edges(marked_blends& blends);
bool may_change_places(marked_blends const& blends);
run_record run_other_convexity_first(marked_blends& blends);
bool are_partly_without_place(marked_blends const& blends);
run_record run_with_edges_used_up(marked_blends& blends);
bool have_bulging_patches(marked_blends const& blends);
run_record run_with_flat_patches(marked_blends& blends);
bool contradict_the_body(marked_blends const& blends);
run_record run_with_remote_features(marked_blends& blends);
bool cut_into_a_hole(marked_blends const& blends);
run_record run_into_holes(marked_blends& blends);
bool have_joined_older_faces(marked_blends const& blends);
run_record run_with_faces_apart(marked_blends& blends);
bool lie_on_bent_walls(marked_blends const& blends);
run_record run_with_bends_as_edges(marked_blends& blends);
bool may_all_but_coincide(marked_blends const& blends);
run_record run_coarsely(marked_blends& blends);
bool have_found_no_cap(marked_blends const& blends);
run_record run_with_any_starts_and_caps(marked_blends& blends);

}  // namespace qel
