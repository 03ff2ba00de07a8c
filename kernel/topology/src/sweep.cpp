/*
 * Sweeps an edge along a vector into a sheet body with one double-sided face, and offers that
 * function through the pointer at the end. The edge's curve and a moved copy of it bound the face,
 * which lies on a plane if the path is straight and on a sum surface otherwise. Pcurves are added
 * once the body is finished.
 */
#include "kernel/topology/sweep.hpp"

#include "kernel/base/messages/topology.hpp"
#include "kernel/base/transf.hpp"
#include "kernel/geometry/procedural_surfaces.hpp"
#include "kernel/topology/body_builder.hpp"
#include "kernel/topology/pcurves.hpp"

namespace qel {

namespace {

std::unique_ptr<surface> swept_surface(curve const& path, QELvector const& along) {
  QELinterval const range = path.param_range();
  if (CUR_is_straight(path)) {
    return plane(path.eval_position(range.start_pt()), cross(path.eval_deriv(range.start_pt()), along)).copy_surf();
  }
  return spline(new sum_spl_sur(path, range, straight({}, along), {0.0, along.len()})).copy_surf();
}

BODY* sweep_edge(EDGE const* swept, QELvector const& along) {
  std::unique_ptr<curve> const path = swept->oriented_curve();
  if (!path || along.is_zero()) sys_error(TOPO_BAD_SIZE);
  // Limiting the curve before it is copied gives both edges the same parameter range.
  path->limit(swept->param_range());
  std::unique_ptr<curve> const far = path->make_copy();
  *far *= translate_transf(along);

  QELposition const start = swept->start_pos(), end = swept->end_pos();
  bool const closed = swept->start() == swept->end();
  VERTEX* const near_start = body_builder::vertex(start);
  VERTEX* const near_end = closed ? near_start : body_builder::vertex(end);
  VERTEX* const far_start = body_builder::vertex(start + along);
  VERTEX* const far_end = closed ? far_start : body_builder::vertex(end + along);
  EDGE* const near_edge = body_builder::edge(near_start, near_end, *path);
  EDGE* const far_edge = body_builder::edge(far_start, far_end, *far);
  // A closed edge has no side lines, so its face has two rings of one edge. An open one has a
  // single ring: near edge, line across, far edge backwards, line back.
  std::vector<body_builder::ring> rings{{{near_edge}}, {{far_edge, REVERSED}}};
  if (!closed) {
    rings = {{{near_edge},
              {body_builder::line(near_end, far_end)},
              {far_edge, REVERSED},
              {body_builder::line(near_start, far_start), REVERSED}}};
  }
  body_builder builder;
  builder.face(*swept_surface(*path, along), rings);
  BODY* const sheet = builder.finish(double_sided);
  sg_add_pcurves_to_entity(sheet);
  return sheet;
}

}  // namespace

edge_sweep sweep_chain_vec_func = &sweep_edge;

}  // namespace qel
