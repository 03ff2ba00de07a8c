// Tests on a new edge of a cap face, and preparations for making one.
#pragma once

#include "blnd/blend_stage1_protoend_capping/cap_edge_face_records.hpp"
#include "kernel/blend_surfaces/sides_and_ends.hpp"

namespace qel {

class cap_region;

// Where the capping curve follows an edge of the blank from (or up to) this crossing: whether the cap face leaves that
// edge on a side that its convexity forbids. False whenever that cannot be told.
bool cap_check_cvxty_violation(face_face_int const* crossing, bool start_record, FACE const* cap_face,
                               surf_surf_int const* line, cap_direction direction, bool cap_face_first, blend_end end,
                               bool convex);

// Stands in for the cross curvature where that is infinite: a finite principal curvature, if there is one.
double coedge_param_cross_degen(COEDGE const* coedge, double t);

// Whether an edge of a cap leaves the track of a ball, which ends at the springs though an analytic surface goes on.
bool cap_runs_past_springs(EDGE const* edge, FACE const* blend);

// Whether the edge leaves the parameter range of an analytic blend face, if one of the two faces is such.
bool cap_out_of_bounds(EDGE const* edge, FACE const* face1, FACE const* face2, cap_open_faces const* open_faces);

// Makes the surface of a face of the blank cover the region.
void do_face_extension(FACE* face, BODY const* blank, QELposition const& position, cap_region const& region);

// Crossings at those vertices of the body that touch the face on the curve, with no edge lying on the face.
face_face_list cap_compute_isol_vert_imprints(FACE const* face, BODY const* body, surf_surf_int const* line,
                                              QELbox const& box);

}  // namespace qel
