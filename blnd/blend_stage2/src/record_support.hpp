// Questions that the writers of intersection records share.
#pragma once

#include <memory>
#include <optional>
#include <vector>

#include "kernel/base/opt_ref.hpp"
#include "kernel/blend_surfaces/sides_and_ends.hpp"
#include "kernel/boolean/edge_face_int.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/geometry/pcurve.hpp"

namespace qel {

class ATTRIB_BLEND;

// Whether the entity keeps a list of records for each of its sides.
bool has_sided_records(ENTITY const* entity);

// The faces of the first shell of each lump.
std::vector<FACE*> leading_faces(BODY const* sheet);

// The blend that made a face of the sheet, if it did not come from an end of mixed convexity and still has an owner.
ATTRIB_BLEND* blend_of_face(FACE const* face);
bool is_slope_continuous(ATTRIB_BLEND const* blend);

// The edge's first coedge, or its partner if the first is in the face.
COEDGE* coedge_beyond(EDGE const* edge, FACE const* face);

QELpar_pos params_on(FACE const* face, QELposition const& point, std::optional<QELpar_pos> const& guess = std::nullopt);
// The place on the face at a parameter of the coedge's EDGE, from its parameter curve if it has one.
std::optional<QELpar_pos> pcurve_guess(COEDGE const* coedge, double edge_param);
// The place on a support at a parameter of an edge that lies on it, from its curve or else from the parameter curve
// given.
std::optional<QELpar_pos> support_guess(EDGE const* edge, pcurve const* lateral, double edge_param);

// The coedge's own position at one end of its EDGE.
QELposition own_position(COEDGE const* coedge, blend_end edge_end);
// The derivative of the edge's curve, which it must have, with respect to its parameter.
double speed_at(EDGE const* edge, double edge_param);

inline curve_surf_rel touching(bool convex) { return convex ? curve_out_tangent : curve_in_tangent; }

// Both ends of the edge lie on the face; with `sided`, for each side of a tolerant coedge.
void record_lying_on(FACE* face, COEDGE* coedge, BODY* body, bool sided = false);
// The edge meets the face nowhere, unless something else is recorded; with `sided`, on neither side either.
void record_missing(EDGE* edge, FACE* face, bool sided = false);

}  // namespace qel
