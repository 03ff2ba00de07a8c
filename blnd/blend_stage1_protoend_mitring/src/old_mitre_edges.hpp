// The older mitre's cross curve, and the edges that replace the open end of this sheet.
#pragma once

namespace qel {

struct old_mitre_site;

// Raises BL_MITRE_AWRY.
void make_old_mitre_edges(old_mitre_site& site);

}  // namespace qel
