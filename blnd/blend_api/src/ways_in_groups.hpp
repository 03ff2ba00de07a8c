// Ways to make marked blends (`marked_blends.hpp`): equal rounds in groups, the later of which go round the ends of the
// earlier ones, so that their corners need no patches.
#pragma once

namespace qel {

class marked_blends;
struct run_record;

bool have_odd_edges(marked_blends const& blends);
run_record run_odd_edges_first(marked_blends& blends);
bool have_odd_corners(marked_blends const& blends);
run_record run_corner_by_corner(marked_blends& blends);
bool may_begin_with_other_corners(marked_blends const& blends);
run_record run_corners_as_they_lie(marked_blends& blends);
bool have_steps_without_land(marked_blends const& blends);
run_record run_along_steps_first(marked_blends& blends);
bool have_narrow_lands(marked_blends const& blends);
run_record run_past_narrow_lands_first(marked_blends& blends);
bool have_outgrown_edges(marked_blends const& blends);
run_record run_outgrown_edges_last(marked_blends& blends);
bool have_short_uprights(marked_blends const& blends);
run_record run_uprights_first(marked_blends& blends);
bool have_short_uprights_near_recesses(marked_blends const& blends);
run_record run_uprights_first_past_recesses(marked_blends& blends);

}  // namespace qel
