// Finding one's way round the sheet faces of a blend that has been made.
//
// A forward coedge of the blended edge stands for the blend's start, a reversed one for its end. The list, if given, is
// searched for an entity-entity blend that has replaced the face-face one. Every failure is a null result.
#pragma once

#include "kernel/base/opt_ref.hpp"

namespace qel {

class ATTRIB_FFBLEND;
class ATT_BL_SEG;
class COEDGE;
class ENTITY_LIST;
class FACE;
class support_entity;

// The supports between which a sheet face runs, left first unless `in_order` is clear. When no pair is found the two
// keep what the caller put there, and the answer is whether both are set.
bool bl_find_blend_supports(FACE const* face, support_entity*& first, support_entity*& second, bool in_order = true);

// The face from which the walk to that end sets out.
FACE* bl_find_seed_face(ATTRIB_FFBLEND* att, COEDGE const* coedge, opt_ref<ENTITY_LIST const> atts);

// An end at which another blend takes over counts only with `accept_handed_on`.
FACE* bl_find_blend_face_at_end(ATTRIB_FFBLEND* att, COEDGE const* coedge, opt_ref<ENTITY_LIST const> atts,
                                bool accept_handed_on);
// The cross segment or end cap that closes that face.
ATT_BL_SEG* bl_find_cross_at_end(ATTRIB_FFBLEND* att, COEDGE const* coedge, bool accept_handed_on,
                                 opt_ref<ENTITY_LIST const> atts);

}  // namespace qel
