// The two ends of a mitre's cross curve.
#pragma once

namespace qel {

struct mitre_site;

// An end on a shared face to which both blends are tangent may be left for the cross curve to find. Raises
// BL_MITRE_TOO_CMPLX when several edges lie between the supports on one side.
bool find_mitre_end_positions(mitre_site& site);

}  // namespace qel
