// Sliding a corner of the open end of a blend face along its spring.
#pragma once

#include "kernel/base/opt_ref.hpp"
#include "kernel/base/vector.hpp"
#include "kernel/blend_surfaces/sides_and_ends.hpp"

namespace qel {

class COEDGE;
class EDGE;
class FACE;
class VERTEX;
class segend;

enum corner_move { corner_not_moved = 0, corner_moved = 1, corner_edge_removed = 2 };

// `pair` picks the spring that follows the end in the blend face's loop, else the one before it; `left` the intercept
// that takes the position. If `mitres_replace_slivers`, `shrunk_face` is set when the face loses its spring edge.
// Raises BL_MITRE_AWRY, after setting `unhandled` if another kind of mitre may yet be tried.
corner_move move_sheet_corner(segend* section, bool pair, blend_side side, QELposition const& target,
                              opt_ref<FACE*> shrunk_face = NULL_REF, opt_ref<bool> unhandled = NULL_REF);

// The move itself, without regard to contacts.
corner_move move_sheet_corner_actual(EDGE* edge, VERTEX* corner, VERTEX* far_vertex, COEDGE* coedge,
                                     QELposition const& target, opt_ref<FACE*> shrunk_face = NULL_REF);

// Moves the corner on one side of a mitre, of one of its two blends, unless it is there already.
void call_move_sheet_corner(segend* first, segend* second, COEDGE const* first_spring, COEDGE const* second_spring,
                            QELposition const& target, blend_side side, bool move_first);

// Removes the coedge's edge with its start or its end, and answers the coedge that came after it or before it.
COEDGE* bl_kev(COEDGE* coedge, blend_end end);

}  // namespace qel
