// Capping one open end of an entity-entity blend's sheet against the faces of the body.
#pragma once

#include <vector>

#include "blnd/blend_util_geom/contact_side.hpp"
#include "blnd/blend_util_geom/parameter_info.hpp"

namespace qel {

class ATTRIB_BLEND;
class ATT_BL_ENT;
class BODY;
class COEDGE;
class ENTITY;
class ENTITY_LIST;
class FACE;
class bl_ent_list;
class blend_int;

// The faces of the sheet that belong to the blend, in order.
std::vector<FACE*> faces_made_by(ATTRIB_BLEND const* att, BODY const* sheet);

// By a search from one end of the chain of open coedges. `made_elsewhere` tells that the cap was made from another
// coedge of the chain. The coedges that run along the cap are added to `caps`.
bool tvx_new_process_cap(ATT_BL_ENT* att, COEDGE* open, bool at_start, ENTITY_LIST& caps, bool& made_elsewhere);

// The older way, along the edges of the body. The first and last coedges of what replaces the open one are set. Raises
// when the end cannot be closed.
void tvx_process_cap(ATT_BL_ENT* att, COEDGE* open, COEDGE*& first, COEDGE*& last);

// The face onto which the blend continues at an end; null when there is none. The option may be null.
FACE* tvx_find_next_interior_support_at_end(blend_int* contact, contact_side side, bl_ent_list const* option);

// Whether the blend rolls smoothly over the edge that it meets; the entity and its parameters then become those of the
// face beyond.
bool tvx_roll_across_smooth_edge(blend_int const* contact, ENTITY*& entity, bl_par_info& where);

}  // namespace qel
