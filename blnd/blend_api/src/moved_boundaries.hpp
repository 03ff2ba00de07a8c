// The boundaries of walls that are moved a little while blends are made, and are put back afterwards.
//
// What is left of them by then is known by where it lies. The checks of a request know an edge by its curve, so it gets
// the same one again.
#pragma once

#include <deque>
#include <memory>
#include <vector>

#include "kernel/base/interval.hpp"
#include "kernel/base/vector.hpp"
#include "kernel/model/geometry_holders.hpp"

namespace qel {

class EDGE;
class ENTITY_LIST;
class VERTEX;
class curve;

class moved_boundaries {
 public:
  moved_boundaries();
  ~moved_boundaries();

  // Before they are moved. Edges that are tolerant only until they are put back are also in the second list.
  void note(ENTITY_LIST const& edges, ENTITY_LIST const& made_tolerant, ENTITY_LIST const& vertices);
  // The same in the same order, once they are where they stay for the while.
  void note_moved(ENTITY_LIST const& edges, ENTITY_LIST const& vertices);

  double greatest_move() const;
  // Whether the point lies on the edge with this index, or beside it, where that is now.
  bool passes(int index, QELposition const& point) const;
  bool knows(EDGE const* edge) const { return line_of(edge) != nullptr; }
  // Return the entity, or the exact one that takes its place. A vertex has to come after its edges.
  EDGE* put_back(EDGE* edge) const;
  // Null if it is none of them.
  VERTEX* put_back(VERTEX* vertex) const;

 private:
  struct moved_line {
    moved_line(CURVE* line, bool exact);
    geometry_use<CURVE> before;
    bool was_exact;
    std::unique_ptr<curve> moved;
    QELinterval range;  // on that

    bool passes(QELposition const& point) const;
  };
  struct moved_point {
    QELposition before, moved;
  };

  moved_line const* line_of(EDGE const* edge) const;

  std::deque<moved_line> lines_;
  std::vector<moved_point> points_;
};

}  // namespace qel
