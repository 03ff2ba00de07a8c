// Ways to make marked blends (`marked_blends.hpp`): all at once, just as asked, and what follows from how they come
// out.
#pragma once

namespace qel {

class marked_blends;
struct run_record;

run_record run_as_asked(marked_blends& blends);
bool were_made_in_parts(marked_blends const& blends);
bool have_removed_features(marked_blends const& blends);
run_record run_again(marked_blends& blends);
bool have_stopped_short(marked_blends const& blends);
run_record run_once_more(marked_blends& blends);
bool were_parted_by_an_edge(marked_blends const& blends);
run_record run_straight_on_in_one_piece(marked_blends& blends);

}  // namespace qel
