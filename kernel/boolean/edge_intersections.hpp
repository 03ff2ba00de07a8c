// Edges against edges, and against planes.
#pragma once

#include <vector>

#include "kernel/boolean/edge_face_int.hpp"
#include "kernel/intersect/curve_curve.hpp"

namespace qel {

class ENTITY_LIST;
class plane;

// Where two edges meet, ends included, in order along the first. The parameters are those of the EDGES. A stretch that
// they share comes as its two ends. The tolerance is raised to that of the edges.
curve_curve_list eded_int(EDGE const* first, EDGE const* second, double tolerance = QELresabs);

// Two edges that meet other than at a vertex of both.
class ERROR_ENTITY : public ENTITY {
  QEL_ENTITY_CLASS(ERROR_ENTITY, ENTITY, "error_entity");

 public:
  explicit ERROR_ENTITY(ENTITY* first = nullptr, ENTITY* second = nullptr) : parties_{first, second} {}

  ENTITY* get_owner(int index) const { return parties_[index]; }
  bool copyable() const override { return false; }
  bool savable() const override { return false; }

 private:
  ENTITY* parties_[2];
};
QEL_ENTITY_NAMES(ERROR_ENTITY);

// Adds an ERROR_ENTITY, for the caller to delete, for each pair of an edge from either list that meet improperly.
void improper_el_el_ints(ENTITY_LIST const& first_edges, ENTITY_LIST const& second_edges, ENTITY_LIST& markers);

// An edge made ready for many cuts by planes. The answers are exact, whatever the tolerance.
class edge_approx {
 public:
  explicit edge_approx(EDGE* edge);

  EDGE* edge() const { return edge_; }
  // The points where the edge meets the plane, in edge order, followed by `rest`. `coincident` is set when the edge has
  // a stretch in the plane, and is otherwise left alone.
  edge_face_ptr int_with_plane(edge_face_ptr rest, plane const& cutter, bool& coincident) const;

 private:
  EDGE* edge_;
  QELbox box_;
};

class face_edges_approx {
 public:
  explicit face_edges_approx(FACE const* face);

  edge_face_ptr int_with_plane(plane const& cutter, bool& coincident) const;

 private:
  std::vector<edge_approx> edges_;
};

}  // namespace qel
