// Concluding a mitre: its edges on the two sheets, or the tolerant joint that stands in for them.
#pragma once

namespace qel {

struct mitre_site;

// These two raise BL_MITRE_AWRY. The second leaves the sheets joined.
void make_mitre_sheet_edges(mitre_site& site);
void fall_back_on_tolerant_mitre(mitre_site const& site);

// Turns a blend face that is left without width between two cross edges into a tolerant edge. True if one was, and the
// blends are joined by it. If they are not `joined` yet, the other blend is still to be joined to that edge.
bool replace_mitre_slivers(mitre_site const& site, bool joined);

}  // namespace qel
