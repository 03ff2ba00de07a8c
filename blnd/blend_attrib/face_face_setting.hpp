// Checks for placing face-face blends, and removal of blend attributes. The placing itself is
// ATTRIB_FFBLEND::set_ffblends.
#pragma once

namespace qel {

class EDGE;
class ENTITY;
class FACE;

// Whether the setbacks overlap or run off the edge, judged from the curve's speed at the two ends.
bool setback_too_large(EDGE const* edge, double start_setback, double end_setback);

// Raises BL_ON_SH_BNDRY when the entity is an edge without a face on both sides.
void reject_sheet_boundary(ENTITY* entity);

// Loses every blend attribute of the entity.
void delete_blend(ENTITY* entity);

// Loses the attributes that declare the face to be a blend.
void delete_exp_blend(FACE* face);

}  // namespace qel
