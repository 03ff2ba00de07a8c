// Networks that run into each other, each made as if the others were not there, so that they meet in ridges.
#pragma once

namespace qel {

class ENTITY_LIST;
struct failed_request;

void fix_in_ridges(failed_request const& request);
// Whether networks of both convexities, which come last in ridges, would find the rounds of others on a land.
bool cross_mixed_networks(ENTITY_LIST const& entities);

// A network of both convexities has to be made in one body, which the convex blends of the others then cut.
void fix_in_ridges_across(failed_request const& request);
// Whether there are networks of both kinds for that, and none of the fillets would rest on a round of the others. Made
// without that, and cut afterwards, it would be left with a lip that hangs over the round.
bool may_cross_both_convexities(ENTITY_LIST const& entities);

}  // namespace qel
