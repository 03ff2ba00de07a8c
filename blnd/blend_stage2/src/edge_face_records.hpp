// Writers of the records that tell the Boolean where an edge meets the surface of a face.
//
// Parameters are those of the EDGE, and `body` is the edge's. A point that is recorded already is merged with the old
// one. A point outside the face's box is dropped, unless it is a coincidence.
#pragma once

#include "kernel/base/opt_ref.hpp"
#include "kernel/blend_surfaces/sides_and_ends.hpp"
#include "kernel/intersect/curve_surface.hpp"

namespace qel {

class BODY;
class COEDGE;
class EDGE;
class FACE;
class VERTEX;

void set_efint(FACE* face, EDGE* edge, BODY* body, double t, opt_ref<QELpar_pos const> uv, curve_surf_rel rel,
               double tol);

// For the side of one coedge, which has a point of its own if it is tolerant.
void set_cfint(FACE* face, COEDGE* coedge, BODY* body, double t, QELposition const& point, opt_ref<QELpar_pos const> uv,
               curve_surf_rel rel, double tol);

// Records that a tolerant coedge and its partner lie on the face at both ends of their edge. Others are left alone.
void mark_tcoedge_coincidence(FACE* face, COEDGE* coedge, BODY* body, QELpar_pos const& start_uv,
                              QELpar_pos const& end_uv);

// Records one end of a spring against the face beyond the blank edge on which it ends. With `check`, only where that
// edge and its neighbour agree with the blend's convexity.
void add_extra_spring_efint(COEDGE* spring, blend_end end, bool convex, bool check);

// Whether two vertices stand at one place, given their tolerances.
bool same_point(VERTEX const* first, VERTEX const* second);

}  // namespace qel
