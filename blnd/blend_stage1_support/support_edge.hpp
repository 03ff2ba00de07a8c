// A sharp edge on which a blend rests, with its two faces beside it. Its contacts are all `blend_int_edge`.
#pragma once

#include <memory>
#include <optional>

#include "blnd/blend_util_geom/support_entity.hpp"
#include "kernel/base/interval.hpp"
#include "kernel/blend_surfaces/sides_and_ends.hpp"

namespace qel {

class EDGE;
class curve;
class surface;

// Which way the EDGE runs along the blend. A blend that wraps round the edge at one point has no inner side.
enum support_edge_direction { edge_runs_along = 0, edge_runs_against = 1, edge_has_no_inside = 2, edge_dir_unset = 3 };

// The blend surface for which a support edge is imprinted. It belongs to the blend's geometry.
struct surface_on_edge {
  surface const* blend = nullptr;
  blend_side side = left_side;  // The cross-section runs from left to right.
  bool convex = false;
};

class support_edge : public support_entity {
 public:
  support_edge(ATTRIB_BLEND* att, EDGE* supported);
  ~support_edge() override;

  support_edge_direction direction = edge_dir_unset;
  // For a blend that wraps round the edge at a point: whether it does so anticlockwise, seen against the EDGE.
  bool wraps_forwards = false;
  std::optional<surface_on_edge> blend_surface;

  virtual EDGE* edge() const;
  // The edge's curve in the edge's sense, so that its parameters are those of the EDGE. Owned by the support.
  curve const* crv() const;
  // The coedge whose face lies on the blend's side; null when there is no inside. Raises TVX_UNSUPP_EDGE when the edge
  // lacks it.
  COEDGE* interior_coed() const;
  void set_edge_dir(curve const& along);

  // Contacts where the spring passes the ends of the edge, and where the blend becomes tangent to a face beside it.
  void imprint_vertex_pts();
  void imprint_face_pts();

  std::unique_ptr<support_entity> copy() const override;
  void imprint() override;
  blend_int* make_int(double t) override;
  QELbox get_box() const override;
  bl_par_info param(QELposition const& position, double t) override;
  FACE* lateral_face() const override;
  point_face_containment on_support(v_bl_contacts* slice, bool left) override;
  bool check_cvxty(COEDGE* sheet_coedge) override;
  // The same at any point of the spring, given the blend's outward normal there and the way to the other contact.
  bool carries(QELposition const& contact, QELunit_vector const& normal, QELvector const& across, bool concave);
  void attach_global_ints(COEDGE* sheet_coedge, VERTEX* sheet_vertex, FACE* sheet_face) override;
  void attach_non_ints(FACE* sheet_face) override;
  void full_size(SizeAccumulator& total, bool count_self = true) const override;

 private:
  mutable std::unique_ptr<curve> curve_;
};

// An edge as a support, of which the blend lies on one side.
class support_coedge final : public support_edge {
 public:
  support_coedge(ATTRIB_BLEND* att, COEDGE* supported);

  EDGE* edge() const override;
  std::unique_ptr<support_entity> copy() const override;
  void imprint() override;
};

// Widens the range of a support edge's curve to three times the given one, unless it is bounded and of that order.
void bl_limit_support_edge_geom(curve& shape, QELinterval const& range);

}  // namespace qel
