// A three-sided vertex blend made by rolling a ball from the end of one round to the end of another.
#pragma once

namespace qel {

class ATTRIB_VBLEND;
class COEDGE;
class ENTITY_LIST;
class vblend_geom;

enum class vertex_fit { not_made, made, failed };

// The section whose cross curve is to be replaced comes without it.
vertex_fit rolling_ball_fits(ATTRIB_VBLEND* att, vblend_geom* geom, COEDGE* rbvbl_spr_coed, COEDGE* sheet_coed,
                             ENTITY_LIST const& list, int n_segs, int n_coinc);

}  // namespace qel
