// The end of a mitre on a side where one edge of the body lies between the supports of the two blends.
//
// If both springs meet that edge in one point, the mitre ends there. Otherwise it ends where the nearer spring meets
// the further blend, which is closed from there to its own corner by a capping curve on the nearer blend's support.
#pragma once

namespace qel {

struct mitre_side;
struct mitre_site;

// Fills in the side. A corner that must move is only noted there if `mitre_corners_wait_for_the_cross_curve`. Raises
// BL_FOUR_ED_MXD and BL_SMOOTH_LATERAL.
bool find_int_edge_pos(mitre_site const& site, mitre_side& side);

}  // namespace qel
