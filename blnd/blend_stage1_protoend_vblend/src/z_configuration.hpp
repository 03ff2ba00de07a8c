// A short edge between two bi-blend vertices, whose side edges leave it on opposite sides like the strokes of a Z. The
// one face made for such a vertex spans the whole edge, and so belongs to the edge's blend.
#pragma once

#include <span>

namespace qel {

class ATTRIB_FFBLEND;
class ATTRIB_VBLEND;
class COEDGE;
class ENTITY_LIST;
class FACE;
class segend;

// `coedge` leaves the vertex along the edge of `edge_blend`; `section` is one end of the chain that made the faces, and
// `segment_blend` the blend of its segment there. If true, the face has been handed over and both vertex blends are
// suspended; otherwise nothing has changed.
bool check_z_config(COEDGE* coedge, ATTRIB_VBLEND* vertex_blend, ATTRIB_FFBLEND* edge_blend, segend const* section,
                    ENTITY_LIST const& atts, std::span<FACE* const> faces, ATTRIB_FFBLEND* segment_blend);

}  // namespace qel
