// Telling the later stages what each edge and vertex of a sheet face is: a spring, a cross edge, an end or side that is
// still to be capped, and which edges and faces of the body meet there.
//
// `start_rel_coedge` and `end_rel_coedge` are the coedges of the blank to which the cross edges relate; null stands for
// the blended edge's own.
#pragma once

#include "blnd/blend_util_geom/sections.hpp"
#include "blnd/blend_util_init/blend_enums.hpp"

namespace qel {

class ATTRIB_BLEND;
class ENTITY_LIST;
class blend_int_face;
class support_entity;

// Leaves all that the functions below leave, for a whole face.
void munge_attributes(FACE* face, ffsegment* segment, COEDGE* start_rel_coedge, COEDGE* end_rel_coedge,
                      bl_end_condition start_cond, bl_end_condition end_cond, ENTITY_LIST& del_list);

// Only at the two ends of a chain of segments, and only if there is a coedge to relate to.
void attach_cross_atts(ATT_BL_SEG const* cross, EDGE* blended_edge, ffsegment* segment, COEDGE* start_rel_coedge,
                       COEDGE* end_rel_coedge);

// Unless forced, an end that is not open counts as a cross edge. The edge, segment and coedges may be null. False when
// a support is no face, unless `caps_may_end_on_any_support`.
bool attach_endcap_atts(ATT_BL_SEG const* cap, EDGE* blended_edge, ffsegment* segment, COEDGE* start_rel_coedge,
                        COEDGE* end_rel_coedge, bl_end_condition start_cond, bl_end_condition end_cond, bool force);

// With `remote`, a stretch that is univex at both ends is not to be capped.
void attach_sidecap_atts(ATT_BL_SEG const* cap, bool remote, bool convex);
// Caps are not to extend the faces that the blend rests on.
void keep_supports_as_they_are(support_entity const* first);

// Also marks the back face for deletion.
void attach_spring_atts(ATT_BL_SEG const* spring, ffsegment* segment, ENTITY_LIST& del_list);

// The records are keyed by the coedge, which may be null. False when the vertex does not lie on a face. Raises
// BL_END_TOO_CMPLX when it has no contact of that blend.
bool attach_vertex_atts(VERTEX* vertex, ATTRIB_BLEND const* att, COEDGE* key_coedge);

// Where the first spring runs straight into the second. The edge may be null.
void attach_pointy_atts(VERTEX* vertex, ATT_BL_SEG const* first, ATT_BL_SEG const* second, EDGE* blended_edge);

// Unless there is an equal record. The coedges may be null.
void add_adjedge_att(VERTEX* vertex, EDGE* edge, double t, COEDGE* coedge, COEDGE* key_coedge);

intercept make_incpt(blend_int_face const* contact, bool entering);

// The length along the chords of the loop, from a point of one coedge to the near end of another; 1e10 if their loops
// differ.
double loop_distance(QELposition const& point, COEDGE const* from, COEDGE const* to, bool forward);

// When one end of a cap is this many times as far from the blended edge as the other, capping starts from the nearer.
inline constexpr double much_further = 5.0;

}  // namespace qel
