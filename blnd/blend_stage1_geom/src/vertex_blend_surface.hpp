// The surface of a vertex blend.
#pragma once

#include "blnd/blend_util_geom/blend_geometry.hpp"

namespace qel {

class ATTRIB_VBLEND;
class COEDGE;
class ENTITY_LIST;

// Answers the geometry, with its surface if one could be made; null when the rolling-ball fit failed. The coedges,
// which may be null, and the list serve that fit only.
vblend_geom_ptr make_vbl_surface(ATTRIB_VBLEND* att, vblend_geom* geom, COEDGE* rbvbl_spr_coed, COEDGE* sheet_coed,
                                 ENTITY_LIST const& list);

}  // namespace qel
