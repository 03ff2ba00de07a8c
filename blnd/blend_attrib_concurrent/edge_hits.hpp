// Which edge of a face a spring has met.
#pragma once

#include "kernel/base/vector.hpp"

namespace qel {

class EDGE;
class ENTITY_LIST;
class FACE;

struct edge_hit {
  EDGE* edge = nullptr;  // Null when there is none, and then the rest means nothing.
  double param = 0.0;    // the edge's
  QELposition point;
};

// Whether the position is on the edge, between its ends. A tolerant edge goes by its own tolerance.
bool point_on_edge(EDGE const* edge, QELposition const& position, double tolerance = QELresabs);

// The first edge of the face on which the position lies.
edge_hit find_hit_edge(FACE const* face, QELposition const& position, double tolerance = QELresabs);

// The edge across which a contact has left the face, as seen from the centre of its ball. With `any_straight`, a
// straight edge need not pass between the two contacts.
edge_hit find_edge_btw_pts(FACE const* face, QELposition const& centre, QELposition const& inside,
                           QELposition const& outside, ENTITY_LIST const& passed_over, bool any_straight);

// The angle from the second radius vector round to the first, anticlockwise about the axis.
double find_blend_angle(QELunit_vector const& axis, QELvector const& first, QELvector const& second);

}  // namespace qel
