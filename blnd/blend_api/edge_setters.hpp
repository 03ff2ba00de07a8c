// Marking edges for blends, which `api_fix_blends` then makes. A mark replaces the edge's previous one.
//
// A setback leaves room for a vertex blend: it is how far short of the edge's start or end the blend meets that. With a
// stop angle, in degrees, it ends the blend there, square at 90; at 180 the cut runs out to the vertex. Without either
// it does nothing. A setback difference makes the end oblique, unless it is not `set` and so is worked out. With a
// setback of 0, a stop ends the blend with its edge, if it would go further. A closed edge has no ends, so stops have
// no effect on it.
//
// Where listed edges meet and form a chain, all of it runs the way of its first listed edge. So left and right, start
// and end are carried on along it, whichever way the other edges run themselves.
//
// Each fails for a negative length, for an entry that is no edge, with BL_ON_SH_BNDRY for a free edge of a sheet, and
// with BL_SETBACK_TOO_LARGE when the setbacks do not fit the edge.
#pragma once

#include "blnd/blend_util_init/blend_enums.hpp"
#include "kernel/base/errors.hpp"

namespace qel {

class CURVE;

// Rounds of one radius. `how` says what a round does where it runs off a face.
outcome api_set_const_rounds(ENTITY_LIST const& edges, double radius, double start_setback = 0.0,
                             double end_setback = 0.0, double start_sb_diff = 0.0, double end_sb_diff = 0.0,
                             bool start_sb_diff_set = true, bool end_sb_diff_set = true, double start_stop_angle = 0.0,
                             double end_stop_angle = 0.0, blend_how how = bl_how_default,
                             OrvoOptions* options = nullptr);

// Chamfers that reach the given distances into the faces on the left and the right of the edge.
outcome api_set_const_chamfers(ENTITY_LIST const& edges, double left_offset, double right_offset,
                               double start_setback = 0.0, double end_setback = 0.0, double start_sb_diff = 0.0,
                               double end_sb_diff = 0.0, bool start_sb_diff_set = true, bool end_sb_diff_set = true,
                               double start_stop_angle = 0.0, double end_stop_angle = 0.0,
                               OrvoOptions* options = nullptr);

// Rounds whose radius changes along `def_curve`, which runs from `first_edge` to `last_edge`; null stands for each edge
// itself. Equal radii give constant rounds while the option blend_make_simple is on.
outcome api_set_var_blends(ENTITY_LIST const& edges, double start_radius, double end_radius, double start_setback = 0.0,
                           double end_setback = 0.0, CURVE* def_curve = nullptr, EDGE* first_edge = nullptr,
                           EDGE* last_edge = nullptr, double start_sb_diff = 0.0, double end_sb_diff = 0.0,
                           bool start_sb_diff_set = true, bool end_sb_diff_set = true, double start_stop_angle = 0.0,
                           double end_stop_angle = 0.0, OrvoOptions* options = nullptr);

}  // namespace qel
