// Positions, directions, normals and curvatures along edges and coedges.
//
// An edge form takes the edge's parameter (the curve's, negated for a reversed edge), a coedge form the coedge's (the
// edge's, negated for a reversed coedge). Directions are unit vectors along the edge or coedge. Normals are the outward
// normals of the face, which lies to the left: normal x direction points into it. What is undefined, for want of a
// curve or a surface, comes back as the zero vector. An edge without a curve counts as the chord between its vertices
// for positions.
#pragma once

#include <memory>

#include "kernel/base/opt_ref.hpp"
#include "kernel/base/vector.hpp"

namespace qel {

class COEDGE;
class EDGE;
class FACE;
class QELpar_pos;
class QELtransf;
class VERTEX;
class curve;
class surface;

using opt_transf = opt_ref<QELtransf const>;

QELposition edge_start_pos(EDGE const* edge, opt_transf transf = NULL_REF);
QELposition edge_mid_pos(EDGE const* edge, opt_transf transf = NULL_REF);
QELposition edge_end_pos(EDGE const* edge, opt_transf transf = NULL_REF);
QELposition edge_param_pos(EDGE const* edge, double t, opt_transf transf = NULL_REF);

QELunit_vector edge_start_dir(EDGE const* edge, opt_transf transf = NULL_REF);
QELunit_vector edge_mid_dir(EDGE const* edge, opt_transf transf = NULL_REF);
QELunit_vector edge_end_dir(EDGE const* edge, opt_transf transf = NULL_REF);
QELunit_vector edge_param_dir(EDGE const* edge, double t, opt_transf transf = NULL_REF);
// At the start if the edge starts at the vertex, and otherwise at the end.
QELunit_vector edge_dir_at(EDGE const* edge, VERTEX const* vertex);

// These point to the centre of curvature, and are as long as the curvature.
QELvector edge_start_curv(EDGE const* edge, opt_transf transf = NULL_REF);
QELvector edge_end_curv(EDGE const* edge, opt_transf transf = NULL_REF);
QELvector edge_param_curv(EDGE const* edge, double t, opt_transf transf = NULL_REF);

double coedge_mid_param(COEDGE const* coedge);

QELposition coedge_start_pos(COEDGE const* coedge, opt_transf transf = NULL_REF);
QELposition coedge_mid_pos(COEDGE const* coedge, opt_transf transf = NULL_REF);
QELposition coedge_end_pos(COEDGE const* coedge, opt_transf transf = NULL_REF);
QELposition coedge_param_pos(COEDGE const* coedge, double t, opt_transf transf = NULL_REF);

QELunit_vector coedge_start_dir(COEDGE const* coedge, opt_transf transf = NULL_REF);
QELunit_vector coedge_mid_dir(COEDGE const* coedge, opt_transf transf = NULL_REF);
QELunit_vector coedge_end_dir(COEDGE const* coedge, opt_transf transf = NULL_REF);
QELunit_vector coedge_param_dir(COEDGE const* coedge, double t, opt_transf transf = NULL_REF);

QELvector coedge_start_curv(COEDGE const* coedge, opt_transf transf = NULL_REF);
QELvector coedge_end_curv(COEDGE const* coedge, opt_transf transf = NULL_REF);
QELvector coedge_param_curv(COEDGE const* coedge, double t, opt_transf transf = NULL_REF);

// The normal of `face`, by default the coedge's own. At an apex it is the limit along the coedge.
QELunit_vector coedge_start_norm(COEDGE const* coedge, opt_transf transf = NULL_REF, FACE const* face = nullptr);
QELunit_vector coedge_mid_norm(COEDGE const* coedge, opt_transf transf = NULL_REF, FACE const* face = nullptr);
QELunit_vector coedge_end_norm(COEDGE const* coedge, opt_transf transf = NULL_REF, FACE const* face = nullptr);
QELunit_vector coedge_param_norm(COEDGE const* coedge, double t, opt_transf transf = NULL_REF,
                                 FACE const* face = nullptr);

// The direction out of the material: the normal of the coedge's own face.
QELunit_vector coedge_mid_outdir(COEDGE const* coedge, opt_transf transf = NULL_REF);
QELunit_vector coedge_param_outdir(COEDGE const* coedge, double t, opt_transf transf = NULL_REF);

// The face's normal curvature across the coedge, positive where the face is convex; infinite where undefined.
double coedge_mid_cross(COEDGE const* coedge);
double coedge_param_cross(COEDGE const* coedge, double t);

// Where the coedge's point lies on its face's surface; the parameter curve, if any, picks the period.
QELpar_pos coedge_param_uv(COEDGE const* coedge, double t);

// Whether the coedge starts at a point where its face has no normal, such as the apex of a cone.
bool coedge_start_at_apex(COEDGE const* coedge);

// The outward normal of the face at the foot of the position.
QELunit_vector sg_get_face_normal(FACE const* face, QELposition const& position);

// The point of the bounded edge that is nearest to a position.
struct edge_foot {
  QELposition position;
  double param;  // the edge's
  double distance;
};
edge_foot closest_point_on_edge(EDGE const* edge, QELposition const& position);

// Whether a point of the edge's curve lies between the edge's ends, these included. The position decides: the parameter
// may be the edge's or the curve's, in any period.
bool pt_on_edge(QELposition const& position, double param_hint, EDGE const* edge);

bool is_linear_edge(EDGE const* edge);
bool is_elliptical_edge(EDGE const* edge);

}  // namespace qel
