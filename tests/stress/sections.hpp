// The sections that a blend must have, worked out from the two faces of its edge alone, as they are before the blend.
//
// A share is of the edge's length, as stops are measured along that. Its parameter may run unevenly.
#pragma once

#include <array>
#include <optional>

#include "kernel/base/vector.hpp"

namespace qel {

class COEDGE;
class EDGE;
class FACE;
class ellipse;

namespace stress {

// A constant round, or a chamfer with its ranges on the left and the right of the edge.
struct sized_blend {
  EDGE const* edge = nullptr;
  bool chamfer = false;
  std::array<double, 2> sizes = {};
  std::array<FACE const*, 2> supports = {};  // What a ball rests on in place of the edge's own faces, if anything.
};

struct blend_section {
  QELposition on_edge;
  std::array<QELposition, 2> feet;  // On the left and the right face, where the blend runs into them.
  QELposition middle;               // Of the arc or the chord between them.
  QELposition centre;               // Of the ball that the blend rests on, whose radius is 0 for a chamfer.
  double radius = 0;

  double width() const;  // From the edge to the farther foot.
};

// The index, in the arrays above, of what belongs to the face beside a coedge.
int side_of(COEDGE const* coedge);

// Nothing where no ball rests on the two surfaces, or no chord reaches them.
std::optional<blend_section> section_at(sized_blend const& blend, double share);

// How sharply a round bends along the edge where it bends inwards most, in its own radii. From 1 on it crosses itself.
// Nothing where no ball rests on the two surfaces.
std::optional<double> bend_of_round(sized_blend const& blend, double share);

// No farther from an edge than this does its blend change anything, were the faces flat.
double reach_of(sized_blend const& blend, double share);

QELposition point_on(EDGE const* edge, double share);

// At which the edge comes nearest to another one.
double nearest_share(EDGE const* edge, EDGE const* other);

// On the face beside the middle of the coedge.
QELposition point_beside(COEDGE const* coedge, double distance);

bool is_on(FACE const* face, QELposition const& point);

// Null if the edge is no arc of a circle.
ellipse const* circle_of(EDGE const* edge);

}  // namespace stress

}  // namespace qel
