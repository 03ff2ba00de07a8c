// Reading the configuration of a mitre from the body and the sheet.
#pragma once

class segend;
struct mitre_side;
struct mitre_site;

// What the body tells. False when the ends of the two sheets do not lie on adjoining faces. Raises BL_NO_MITRE_MIXED.
bool classify_mitre_vertex(mitre_site& site, segend* this_segend, segend* other_segend);

// The springs and surfaces of the two blend faces. Raises BL_MITRE_TOO_CMPLX and BL_MITRE_AWRY.
void classify_mitre_sheets(mitre_site& site);

// Whether a single edge lies between the supports of the two blends.
bool one_intervening_edge(mitre_site const& site, mitre_side const& side);
