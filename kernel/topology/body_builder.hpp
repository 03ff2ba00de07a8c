// Puts a body of one shell together from faces whose edges are already known.
#pragma once

#include <vector>

#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/model/topology.hpp"

namespace qel {

class body_builder {
 public:
  // A null edge is passed over: it stands for a side that has shrunk to a point.
  struct side {
    EDGE* edge;
    relative_sense sense = FORWARD;
  };
  using ring = std::vector<side>;

  static VERTEX* vertex(QELposition const& position) { return new VERTEX(new APOINT(position)); }
  static EDGE* edge(VERTEX* start, VERTEX* end, curve const& shape) { return new EDGE(start, end, make_curve(shape)); }
  static EDGE* line(VERTEX* start, VERTEX* end);
  // The arc runs anticlockwise about the axis.
  static EDGE* arc(VERTEX* start, VERTEX* end, QELposition const& centre, QELvector const& axis);
  // The same sides, run through the other way.
  static ring reversed(ring sides);
  static FACE* free_face(surface const& shape, std::vector<ring> const& rings);

  // The surface's normal points out.
  FACE* face(surface const& shape, std::vector<ring> const& rings);
  BODY* finish(face_sides sides = single_sided);
  // Fails with TOPO_BAD_SIZE, leaving nothing, if there is hardly anything between two of the faces.
  BODY* finish_solid();

 private:
  std::vector<FACE*> faces_;
};

}  // namespace qel
