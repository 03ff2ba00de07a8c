// A section through a blended edge, and whether a ball has a place there.
#pragma once

#include <memory>

#include "blnd/blend_stage1/src/resting_ball.hpp"
#include "blnd/blend_util_geom/support_entity.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"

namespace qel {

class ATTRIB_FFBLEND;

// One side of the ball.
struct search_side {
  edge_face_ptr exit;               // Where the section plane leaves the face.
  std::unique_ptr<ellipse> circle;  // About that point.
  EDGE* excluded = nullptr;         // The edge over which the ball has come to the present face.
  QELposition start;                // On the face.

  EDGE* edge() const { return exit ? exit->edge : nullptr; }
};

struct placed_ball {
  left_and_right<ENTITY*> on;
  QELposition centre;
  bool complete() const { return on.left && on.right; }
};

struct ball_section {
  ball_section(ATTRIB_FFBLEND* the_blend, double param);

  // Whether the section has the face in a straight line, as it does with planes, and with cones about the axis of a
  // turned edge.
  bool is_straight_across(FACE const* face) const;
  // Whether it has the face in an arc, as it does with a cylinder along the edge.
  bool is_arc_across(FACE const* face) const;
  // Where the face that the section leaves through its exit is nearest to the ball. On a cone that goes right round, it
  // may be nearer on the far side.
  QELposition foot_on(blend_side side, QELposition const& centre) const;
  left_and_right<QELposition> contacts(placed_ball const& ball) const;
  // Whether a ball on two edges would leave nothing of what lies between them and the blended edge: all round a hole,
  // or up to where both faces end.
  bool rests_on_last_edges() const;
  // Away from the blended edge, a face may bend back towards the other one. Beyond where they are parallel, as at the
  // far edge of half a cylinder, only a ball that is too big for the room between them rests on an edge. Where they
  // are, it may still rest on an edge and touch the other face. But on two edges, or on the far edge of a plane that it
  // has rolled on to, it is past all that lies between the faces.
  bool faces_close_in(placed_ball const& ball) const;
  // Whether the section point lies about where the ball would touch.
  bool section_is_near(placed_ball const& ball) const;
  // Whether the ball lies on the far edge of a face that it would touch before that.
  bool reaches_through_a_face(placed_ball const& ball) const;
  bool rests_on_smooth_exit(placed_ball const& ball) const;
  bool is_beyond_gap(blend_side side, QELposition const& centre) const;
  // The radius of the ball that touches the face right where the section leaves it.
  double radius_at_exit(blend_side side) const;
  // Whether the ball lies between two faces that face each other and would never meet, since one of them bends away, as
  // the fillet at the root of a flange does. It is past the narrowest place then, and would take away all that stands
  // there. A ball that has rolled there, and has not just passed what cannot carry it, has come by that place only if
  // the faces have it.
  bool is_beyond_a_neck(left_and_right<FACE*> const& faces, QELposition const& centre, bool has_rolled = true) const;

  ATTRIB_FFBLEND* att;
  double t;
  double size;
  left_and_right<FACE*> own_faces;
  plane cut;
  left_and_right<search_side> sides;
};

// What has held a ball is left only for faces between which it has more room than this.
inline constexpr double room_to_spare = 0.1;

// Whether the ball fits between the two faces only just, so that it has no way along them.
bool is_wedged(FACE const* face, FACE const* facing, QELposition const& centre, double margin = 0.01);

// Whether the ball would come out of the face, within its boundary.
bool reaches_through(FACE const* face, QELposition const& centre, double size);

}  // namespace qel
