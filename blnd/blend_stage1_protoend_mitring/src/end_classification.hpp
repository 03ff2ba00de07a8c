// Reading the configuration of a mitre from the body and the sheet.
#pragma once

#include "blnd/blend_stage1_protoend_mitring/src/mitre_site.hpp"

namespace qel {

// The vertex, its two blends and their coedges. Raises BL_NO_MITRE_MIXED.
void read_mitred_blends(mitre_site& site, segend* this_segend, segend* other_segend);
// The spring coedge of the blend face next to its end. A piece of a cross curve in two parts is passed over.
COEDGE* spring_beside_end(mitre_site const& site, mitre_role role, mitre_side const& side);

// The first of those, and all else that the body tells. False when the ends of the two sheets do not lie on adjoining
// faces. Raises BL_NO_MITRE_MIXED.
bool classify_mitre_vertex(mitre_site& site, segend* this_segend, segend* other_segend);

// The springs and surfaces of the two blend faces. Raises BL_MITRE_TOO_CMPLX and BL_MITRE_AWRY.
void classify_mitre_sheets(mitre_site& site);

// Whether a single edge lies between the supports of the two blends.
bool one_intervening_edge(mitre_site const& site, mitre_side const& side);

}  // namespace qel
