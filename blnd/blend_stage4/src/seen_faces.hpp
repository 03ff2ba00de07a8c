// The faces that an edge sees across its section, and the balls that have rolled along them.
#pragma once

#include <optional>
#include <vector>

#include "blnd/blend_stage4/src/asked_section.hpp"

namespace qel {

class FACE;

// Faces near a place, by how far their boxes are from it.
struct boxed_face {
  double gap;
  FACE const* face;
};
std::vector<boxed_face> nearest_boxes_first(BODY const* body, QELposition const& point, double reach);

// A face that the edge sees across the section, by its nearest point.
struct seen_face {
  FACE const* face;
  QELposition point;
  double distance;
};
std::optional<seen_face> seen_from(asked_blend const& asked, asked_section const& at, FACE const* face, double slack);
// A ball that has passed the far edge of a support may have come to the next wall beyond that. The edge then sees only
// the part of its path that is on its own side of the support.
std::optional<seen_face> seen_below_far_edge(asked_blend const& asked, asked_section const& at, FACE const* face,
                                             double slack);

// A face may end short of the section, and is then seen from one side.
std::optional<QELposition> point_in_section(FACE const* face, QELposition point, asked_section const& at, double slack);
bool reaches_section(FACE const* face, QELposition const& point, asked_section const& at, double slack);

struct rolled_ball {
  QELposition centre;
  double radius;
};

// The ball whose path the surface is, if that is one of the radius that was asked for.
std::optional<rolled_ball> ball_of(asked_blend const& asked, surface const& shape, QELposition const& point);

// Whether the face is the path of the ball along the edge, and not round it or across.
bool runs_along(asked_blend const& asked, asked_section const& at, FACE const* face);

// A ball may leave a support over its far edge, but not cut into it.
bool cuts_into_a_support(asked_blend const& asked, asked_section const& at, rolled_ball const& ball);
bool reaches_both_supports(asked_blend const& asked, asked_section const& at, rolled_ball const& ball);

// Whether the support leads from the contact back to what has been made along the edge. A blend does not get to the far
// side of a gap in it.
bool leads_back_to_blend(asked_blend const& asked, asked_section const& at, blend_side side,
                         QELposition const& contact);
// Whether the face, carried on in its section, does so on both sides.
bool leads_from_support_to_support(asked_blend const& asked, asked_section const& at, FACE const* face,
                                   QELposition const& point);

}  // namespace qel
