// Older fillets that run out in cusps, where the blend of one edge comes to lie on that of another.
//
// Where bars are laid crosswise, the foot of one goes on in line as a convex edge. Its fillet has a flat end there, and
// the arc round that turns back into the upright edge which it leaves in the corner between the bars. Blends of the
// arcs that reach past half of that edge leave nothing of it. Where the tip of a gusset lies on the rim of its plate,
// the fillet at its foot runs out along the rim. No cap or patch serves such places. So the later blends are made
// together with the fillets, as if the feet were still sharp.
//
// So are rounds that are much wider than the fillets round the foot of a lug, and are to go on along the mitres of
// these. The path of the ball bends too tightly there.
#pragma once

#include "blnd/blend_api/src/crossing_blends.hpp"
#include "kernel/base/counted_scope.hpp"

namespace qel {

// Whether both edges of such a cusp are listed. All blends are of one kind and size.
bool meet_in_cusps_of_fillets(ENTITY_LIST const& blended);
// Whether those round flat ends leave nothing of an edge between bars.
bool use_up_cusps_of_fillets(ENTITY_LIST const& blended);
// Takes the fillets out of the body, with those that meet them in mitres or balls, and makes them anew with the others.
void blend_with_cusped_fillets(BODY* body, ENTITY_LIST const& blended, fix_all const& blend);

// The same for balls that cannot follow the mitre of two older fillets. All blends are of one size.
bool outgrow_mitres_of_fillets(ENTITY_LIST const& blended);
void blend_with_outgrown_fillets(BODY* body, ENTITY_LIST const& blended, fix_all const& blend);

// While one lives, such fillets stay in the body. To make them anew has not helped a request, and would not help those
// that its other ways make within it.
class outgrown_fillets_kept : public counted_scope<outgrown_fillets_kept> {};

}  // namespace qel
