// Where a point lies on an entity of the body, in that entity's own parameters.
#pragma once

#include "kernel/base/param.hpp"
#include "kernel/geometry/surface.hpp"

namespace qel {

// Which way the face lies from a point, in one parameter.
enum bl_par_side { bl_side_below = -1, bl_side_neither = 0, bl_side_above = 1, bl_side_unset = 99 };

// The sides are set only at a singularity of the surface, where they choose the derivatives.
class bl_sided_par_pos : public QELpar_pos {
 public:
  bl_sided_par_pos() = default;
  bl_sided_par_pos(QELpar_pos const& uv, bl_par_side in_u = bl_side_unset, bl_par_side in_v = bl_side_unset)
      : QELpar_pos(uv), u_side(in_u), v_side(in_v) {}

  bl_par_side u_side = bl_side_unset;
  bl_par_side v_side = bl_side_unset;

  // The quadrant from which to evaluate the surface.
  surface_quadrant quad() const;
};

// Numbered by how many parameters there are.
enum bl_par_kind { bl_par_vertex = 0, bl_par_edge = 1, bl_par_face = 2 };

struct bl_par_info {
  bl_par_kind kind = bl_par_vertex;
  bl_sided_par_pos uv;  // An edge's parameter is held in u.

  static bl_par_info on_edge(double t) { return {bl_par_edge, QELpar_pos(t, 0.0)}; }
  static bl_par_info on_face(bl_sided_par_pos const& uv) { return {bl_par_face, uv}; }
  double t() const { return uv.u; }
};

}  // namespace qel
