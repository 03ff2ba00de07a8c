// The first, generous form of a blend's sheet: one face in a body of its own, bounded by the whole of each spring.
//
// Its coedges and vertices carry ATT_BL_SEG. Behind each loop lies a back face without a surface, whose coedges carry
// ATT_CAP_INFO.
#pragma once

#include <span>

#include "blnd/blend_util_init/blend_enums.hpp"

namespace qel {

class COEDGE;
class ENTITY;
class FACE;
class LOOP;
class VERTEX;
class bl_point_curve;
class blend_edge;
class blend_int;
class curve;
class support_entity;
class surface;

// The part of a spring along which the face is to lie. The boundary runs from the first contact to the last.
struct spring_stretch {
  blend_int* first;
  blend_int* last;
};

// Whether the spring runs on to other contacts either way, and does not meet the boundary of its support here.
bool is_clear_of_boundary(blend_int const* contact);

// From a chain of imprinted supports; the spine and the edge may be null. The body is the caller's. If it has no other
// face than this one, the boundary could not be made. Given a stretch for each of two supports, between contacts that
// are clear of its boundary, the face is what cutting the whole one at these would leave.
FACE* make_proto_blend_face(support_entity* supports, surface const& blend_surface, bl_convexity convexity,
                            bl_point_curve* spine, int blend_type, blend_edge const* edge,
                            std::span<spring_stretch const> stretches = {});

// Lengthens a slit by an edge, and answers its forward coedge. The curve and the previous coedge may be null.
COEDGE* build_edge(VERTEX* start, VERTEX* end, curve const* cur, bool negate, COEDGE* previous, LOOP* loop);

// Unless the vertex has one.
void add_vertex_cap_att(VERTEX* vertex, support_entity const* support);

// For a vertex of the sheet at a contact on a tolerant entity; null stands for the contact's own.
double get_imprint_tolerance(blend_int const* contact, ENTITY const* entity);

}  // namespace qel
