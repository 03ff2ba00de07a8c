// Points of a round's spine for the marcher to start from and to stop at.
#pragma once

#include "kernel/base/vector.hpp"
#include "kernel/blend_surfaces/sides_and_ends.hpp"

namespace qel {

class ATTRIB_CONST_ROUND;
class COEDGE;
class SSI;
class SSI_FVAL;
class SVEC;
class segend;
class surface;
struct HELP_POINT;
struct surface_foot;

// Makes the section, which may be null, an entry or exit point. One that has shrunk to a point sets `terminator`
// instead, and one that the spine misses sets `rejected`; both then give null.
HELP_POINT* add_segend_help_point(ATTRIB_CONST_ROUND* round, segend* section, blend_end end, SSI& ssi,
                                  HELP_POINT*& terminator, bool& rejected);

// Puts the evaluators at the section's intercepts.
void bl_overwrite_svecs(segend const* section, surface const& left_sf, surface const& right_sf, SVEC& left,
                        SVEC& right);

// Moves a rough value onto the curve and within both bounded surfaces, and returns it; null when that fails.
SSI_FVAL* complete_help_point(SSI_FVAL& value);

// Moves an evaluator that is outside its bounds onto them, and answers whether it did.
bool pull_in_bounds(SVEC& point);

// A point near the spine of a round whose face is being remade by a local operation.
QELposition compute_lop_help_point(ATTRIB_CONST_ROUND* round);

// The marcher's evaluator on one support.
SVEC& support_svec(SSI_FVAL& value, ATTRIB_CONST_ROUND const* round, blend_side side);
// Whether the round is on an edge, and rests on that edge's own left and right faces.
bool between_own_faces(ATTRIB_CONST_ROUND* round);
// The foot of a point on the surface of a coedge's face, guided by the coedge's parameter curve at t if it has one.
surface_foot foot_beside_coedge(surface const& sf, QELposition const& point, COEDGE const* coedge, double t);

}  // namespace qel
