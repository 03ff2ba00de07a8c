// What the records of a spring have in common, be it on a face or on an edge.
#pragma once

#include "blnd/blend_util_init/blend_enums.hpp"
#include "kernel/intersect/surface_surface.hpp"

namespace qel {

class COEDGE;
class FACE;
class blend_int;
class pcurve;
class support_entity;

// For t at one end of a periodic spring, the contact at the other end.
blend_int const* contact_across_seam(support_entity const& support, double t);

// Where the spring goes on beyond that end of the coedge on the same sheet face, the line ends there.
surf_surf_term_ptr spring_terminator(COEDGE const* sheet_coedge, blend_end end, FACE const* sheet_face);

// The first surface is the blend's.
void set_spring_relations(surf_surf_int& line, bl_convexity convexity, bool tangent);

void cut_to(pcurve& path, QELinterval const& range);

}  // namespace qel
