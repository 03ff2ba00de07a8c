// Which ends of an entity-entity blend are closed by a mitre with the next blended sequence.
#pragma once

namespace qel {

class ATT_BL_ENT_ENT;
class COEDGE;
class blend_edge;

// Whether the blend ends in a mitre at the start or the end of its own edge.
bool tvx_mitred_end(blend_edge const* edge, bool at_edge_start);
// Whether the blend ends in a mitre at that open coedge of its sheet.
bool tvx_mitred_end(ATT_BL_ENT_ENT* att, COEDGE const* open);

}  // namespace qel
