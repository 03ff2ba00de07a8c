/*
 * Builds a transform from an edge's mid direction and the normal there, with a default transform
 * when either is unavailable or the two are parallel.
 */
#include "blnd/blend_util_geom/edge_frame.hpp"

#include "kernel/model/topology.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

QELtransf upright_along(EDGE const* edge) {
  if (!edge || !edge->coedge()) return {};
  QELvector const along = edge_mid_dir(edge), across = coedge_mid_norm(edge->coedge());
  return cross(along, across).is_zero(QELresnor) ? QELtransf() : upright_along(along, across);
}

}  // namespace qel
