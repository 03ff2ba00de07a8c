// Giving the cross edges of a proto face their curves, and propping a closed face open with one.
//
// `blend_type` is that of `get_blend_type`: a round's section is an arc, a chamfer's a line, any other's a parameter
// line of the surface. The spine may be null.
#pragma once

#include <vector>

#include "kernel/base/interval.hpp"

namespace qel {

class BODY;
class COEDGE;
class FACE;
class bl_ent_list;
class bl_point_curve;
class support_entity;
class surface;

// Sets the edge's curve, the pcurves and the section of the segments. `partner`, which may be null, is the coedge of
// the blend face on the other side. Raises BL_BLEND_TOO_BIG.
void make_cross_curve(COEDGE* coedge, COEDGE* partner, surface const& blend_surface, bl_point_curve const* spine,
                      int blend_type);

// For a cross edge at a transition that is still to be resolved. Note the order of the options. Pointers may be null.
void make_incomplete_cross_curve(COEDGE* coedge, COEDGE* mate, bl_ent_list* end_option, bl_ent_list* start_option,
                                 FACE* coi_face, surface const& blend_surface, bl_point_curve const* spine,
                                 int blend_type);

enum prop_result { prop_failed = -1, prop_not_needed = 0, prop_added = 1 };

// Joins the loops of the first face that has several by a cross edge: at the start of the range or, unless `at_start`,
// by preference where both springs lie outside their faces. `t` is left at the parameter tried last.
prop_result add_prop_to_face(BODY* body, support_entity* first, support_entity* second, surface const& blend_surface,
                             bl_point_curve const* spine, int blend_type, bool convex, bool at_start, double& t,
                             bool with_curve);
prop_result add_prop(FACE* face, support_entity* first, support_entity* second, surface const& blend_surface,
                     bl_point_curve const* spine, int blend_type, bool convex, double t, bool with_curve);

// The middle of the longest stretch over which both springs lie inside their faces, or both outside.
bool suggest_prop_param(support_entity const* first, support_entity const* second, bool inside, double& t,
                        QELinterval& stretch);

// Those stretches of one spring, the last first. With no boundary between them there is one, empty or unbounded.
using interval_list = std::vector<QELinterval>;
interval_list make_interval_list(support_entity const* support, bool inside);

}  // namespace qel
