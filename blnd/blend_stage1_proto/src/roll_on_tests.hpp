// Small tests behind the choice of a transition.
#pragma once

#include <array>

namespace qel {

class COEDGE;
class ENTITY;
class FACE;
class QELpar_pos;
class bl_ent_list;
class blend_edge;
class blend_int;
class blend_seq;
class surface;

// The first option that rolls on to an entity of that kind, or null.
bl_ent_list* face_rollon(bl_ent_list* options);
bl_ent_list* edge_rollon(bl_ent_list* options);

// Whether the face, near `uv`, is flat enough for the blend to roll on to it: across the spring and, with `principal`,
// in every direction. `coedge` is one of the proto face. False for null, and when an evaluation fails.
bool test_rollon_curvature(blend_int const* contact, COEDGE const* coedge, FACE const* face, QELpar_pos const& uv,
                           bool principal);

// Whether the face, near `uv`, bends towards the ball where the spring leaves its own, as an earlier round does. A ball
// that rolled on to it would turn off from its edge.
bool bends_round_the_ball(blend_int const* contact, FACE const* face, QELpar_pos const& uv, bool convex);

// Whether a ball that leaves its face over a smooth edge goes on between that face's neighbour and the one opposite
// until the spring is back, or until it comes to what ends its edge. `last` is the coedge of the edge that leaves the
// vertex there. The radii are how far the centre is from the one face and from the other, which differ only where a
// chamfer takes the place of a ball.
bool stays_beside_edge(blend_int const* contact, bool rising, FACE const* onto, FACE const* staying,
                       std::array<double, 2> const& radii, COEDGE* last, bool convex);

// Whether the spring leaves its face across the border of an older round that is of the blend's own convexity and no
// larger than its ball, which can find no place there. Along the border the ball may fit into the round, and if that
// lies beside an edge of the sequence, the ball turns about it.
bool crosses_tight_round(blend_int const* contact, ENTITY const* onto, surface const& blend, bool convex,
                         blend_seq const* sequence);

// Whether the contact lies on the seam of a direction in which the surface is closed but not periodic.
bool at_closed_surface_seam(blend_int const* contact, surface const& sf);

// Whether the contact is at a scar, and the next (or previous) blend of the sequence is of another class.
bool trans_scar_int(blend_int const* contact, blend_edge const* edge, bool next);

// Whether the contact belongs to a ball of constant radius that rolls round a ring of blended edges. Where it leaves a
// face it comes back, so what lies between can be capped, whatever it rests on at the other side.
bool rolls_round_a_ring(blend_int const* contact, blend_edge const* edge);

}  // namespace qel
