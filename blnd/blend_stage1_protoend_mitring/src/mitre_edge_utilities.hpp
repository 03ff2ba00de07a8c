// Small tests and edits of the blend sheet that the mitres share.
#pragma once

#include <memory>

namespace qel {

class COEDGE;
class EDGE;
class FACE;
class SURFACE;
class VERTEX;
class curve;
class intercept;
class segend;
class surface;
class tolerant_surf_surf_int;

bool is_spring_edge(EDGE const* edge);
// Whether it has a curve that can be evaluated.
bool is_valid_edge_curve(EDGE const* edge);
// `not_spring` says that the blend's spring on its support must stand in for the coedge's own curve.
bool is_valid_mitre_spring(COEDGE const* coedge, bool& not_spring);

// Whether two intercepts on one side of a mitre lie on one face or, unless `same_face`, on faces that adjoin.
bool intercepts_mitre_compatible(intercept const& a, intercept const& b, bool convex, bool same_face);
// The intercept's coedge on the face that the spring lies on; null when there is none.
COEDGE* support_side_coedge(intercept const& icpt);

// The face of the body under a spring coedge of the blend of that edge; may be null.
FACE* find_support_face(COEDGE const* coedge, EDGE const* blended_edge);
// The spring on which one end of the coedge lies, running with the blend; may be null, or a single point.
std::unique_ptr<curve> find_support_spring(COEDGE const* coedge, bool use_start);

// Shrinks the coedge's edge to nothing, stretching a neighbour that has no curve. False when both have one.
bool delete_sheet_coedge(COEDGE* coedge);
// Removes the coedge's edge and one of its vertices, whose other edges pass to the other. No attribute is told.
void collapse_coedge(COEDGE* coedge, bool remove_start);
// Makes two pointy ends share one vertex. False when the other end is not pointy.
bool mitre_pointy_ends(segend* this_segend, segend* other_segend);
// Splits the coedge's edge at the start of `other`, from round which the pieces take their parameter curves.
void bl_split_edge(COEDGE* coedge, COEDGE const* other);

// Measures the parameter again after the vertex, which may be null, has been moved.
void move_adjedge_param(VERTEX* vertex);
// The coedge runs with the intersection. Answers the one that replaces it.
COEDGE* bl_replace_edge_with_tedge(COEDGE* coedge, tolerant_surf_surf_int const* tssi);
// Replaces it on every face of the body of `face` that has the old surface, or an equal one.
void replace_face_geometries(FACE const* face, SURFACE const* old_surface, SURFACE* new_surface);
// Gives a face of the body, and the faces of the sheet on its surface, an extension of its outward surface.
void adopt_extended_surface(FACE* face, surface const& extended, FACE const* sheet_face);

}  // namespace qel
