/*
 * Tells a hole from an outer boundary by the sign of the area that the loop encloses in (u, v),
 * set against the side on which the face lies.
 */
#include "kernel/topology/loop_kinds.hpp"

#include "kernel/geometry/surface.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

bool is_hole_loop(LOOP const* loop) {
  constexpr int samples_per_coedge = 12;
  FACE const* face = loop->face();
  if (!face->geometry() || !face->loop()->next()) return false;
  surface const& sf = face->geometry()->equation();

  // The polygon of the samples in (u, v), unwrapped, and relative to its first point.
  QELpar_pos const origin = coedge_param_uv(loop->start(), loop->start()->start_param());
  QELpar_vec at;
  double area = 0.0;
  for (COEDGE const* coedge : coedges_of(loop)) {
    // A straight edge on a plane needs only its end. Elsewhere the steps must stay below half a
    // period, or the unwrapping would go the wrong way.
    int const samples = SUR_is_plane(sf) && is_linear_edge(coedge->edge()) ? 1 : samples_per_coedge;
    for (int i = 1; i <= samples; ++i) {
      double const t = coedge->param_range().interpolate(static_cast<double>(i) / samples);
      QELpar_vec const step = coedge_param_uv(coedge, t) - origin;
      // With a period of 6.283, a step of 0.1 after 6.2 becomes 6.383, so that crossing the seam
      // makes no leap.
      QELpar_vec const next(nearest_periodic(step.du, sf.param_period_u(), at.du),
                            nearest_periodic(step.dv, sf.param_period_v(), at.dv));
      area += cross(at, next);
      at = next;
    }
  }
  for (int const direction : {u_direction, v_direction}) {
    // A loop that ends a whole period from its start runs round the surface and encloses no hole.
    if (sf.periodic(direction) && std::fabs(at[direction]) > 0.5 * sf.period(direction)) return false;
  }
  bool const face_on_left = sf.left_handed_uv() == (face->sense() == REVERSED);
  return (area < 0.0) == face_on_left;
}

}  // namespace qel
