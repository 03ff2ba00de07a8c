// Checks for placing face-face blends, and removal of blend attributes. The placing itself is
// ATTRIB_FFBLEND::set_ffblends.
#pragma once

namespace qel {

class EDGE;
class ENTITY;
class ENTITY_LIST;
class FACE;

// The factor by which a length in model space is multiplied to be one in the coordinates of the entity's body. It is 1
// for versions before 11, whose callers give lengths there.
double scale_from_space(ENTITY const* entity);

// Whether left and right are exchanged between the two.
bool is_mirrored_in_space(ENTITY const* entity);

// The setters take lengths and sides in model space. For those that came in the body's own coordinates, this takes back
// what the setters did to them.
void undo_conversion_from_space(ENTITY_LIST const& edges);

// Whether the setbacks overlap or run off the edge.
bool setback_too_large(EDGE const* edge, double start_setback, double end_setback);

// Raises BL_ON_SH_BNDRY when the entity is an edge without a face on both sides.
void reject_sheet_boundary(ENTITY* entity);

// Loses every blend attribute of the entity.
void delete_blend(ENTITY* entity);

// Loses the attributes that declare the face to be a blend.
void delete_exp_blend(FACE* face);

}  // namespace qel
