// The older mitre's second sheet, on a side with a lateral edge: the other sheet's corner is final and must be reached.
#pragma once

namespace qel {

struct mitre_side;
struct old_mitre_site;

// Raises BL_MITRE_AWRY.
void reach_evaluated_corner(old_mitre_site& site, mitre_side& side);

}  // namespace qel
