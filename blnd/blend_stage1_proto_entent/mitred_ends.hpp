// Which ends of an entity-entity blend are closed by a mitre with the next blended sequence.
#pragma once

namespace qel {

class ATT_BL_ENT_ENT;
class COEDGE;
class blend_edge;

// At the start or the end of the blend edge's own edge.
bool tvx_mitred_end(blend_edge const* edge, bool at_edge_start);
// At an open coedge of the blend's sheet.
bool tvx_mitred_end(ATT_BL_ENT_ENT* att, COEDGE const* open);

}  // namespace qel
