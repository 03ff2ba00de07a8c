// What a mitre records of its new edges for stage two and for capping.
#pragma once

#include "kernel/boolean/face_face_int.hpp"

namespace qel {

class CURVE;
class PCURVE;

// The faces meet along the curve, else along the sheet coedge, else at the vertex. The curve is parametrised like that
// of the coedge's edge; the record runs with the coedge if `convex`, and against it if not.
void attach_faceint(FACE* sheet_face, FACE* bl_face, COEDGE const* sh_coedge, bool convex, bool tangent,
                    curve const* crv = nullptr, VERTEX const* vtx = nullptr);

// The faces meet nowhere, except as already recorded.
void attach_faceint_done(FACE* sheet_face, FACE* bl_face);

// How one end of a coedge of the sheet lies on the boundary of a face of the body.
struct cap_end_info {
  COEDGE* coedge;  // Null inside the face.
  containment contained;
  tangency direction;
};

void add_coed_cap_info(COEDGE* coed, cap_end_info const& start, cap_end_info const& end, FACE* face, bool univex);

// The parameter curves for the two coedges of an edge; either may be null.
struct edge_pcurves {
  PCURVE* own = nullptr;
  PCURVE* partner = nullptr;
};

// For an edge on `crv`, which was made from the record. `given` may be null. Those that are new have no use yet.
edge_pcurves extract_ssi_pcurves(PCURVE* given, surf_surf_int const& ssi, CURVE* crv, surface const& surf);

// The parameter curve of an intersection curve, for its first (1) or second (2) surface; null unless that surface is
// parametric.
PCURVE* parametric_pcurve_of(CURVE* crv, int index, bool reversed);

}  // namespace qel
