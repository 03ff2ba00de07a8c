/*
 * Finds an end of the blended edge where the two faces are tangent, and adds it to the intersector
 * as a terminator. check_for_terminator compares the normals at the chosen end and writes the
 * parameters into ssi.fval(); add_completed_terminator then evaluates and refines that same value,
 * so the parameters must be in place before it is called.
 */
#include "blnd/blend_stage1_geom/offset_terminators.hpp"

#include "blnd/blend_attrib/const_round.hpp"
#include "blnd/blend_stage1_geom/src/offset_help_points.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/geometry/surface.hpp"
#include "kernel/intersect/ssi.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

// A search that fails leaves the value where it was.
SSI_FVAL* complete_terminator(SSI_FVAL& value, double* measure) {
  value.overwrite_svecs(value.svec(0).base_uv(), value.svec(1).base_uv());
  if (!value.evaluated()) return nullptr;
  // Taken before turning_point, which may move the value, so it belongs to the point as given.
  if (measure) *measure = value.gradient_measure();
  value.ssi().turning_point(value);
  return &value;
}

HELP_POINT* check_for_terminator(ATTRIB_CONST_ROUND* round, blend_end end, SSI& ssi) {
  if (!between_own_faces(round) || !round->blended_edge()->geometry()) return nullptr;
  EDGE const* const edge = round->blended_edge();
  COEDGE const* const left = side_coedge(edge, left_side);
  COEDGE const* const right = side_coedge(edge, right_side);
  // The left coedge runs with the edge and the right one against it, so at either end one of them
  // starts there and the other needs its next().
  if (spines_may_pass_an_apex() && (coedge_start_at_apex(end == at_start ? left : left->next()) ||
                                    coedge_start_at_apex(end == at_start ? right->next() : right))) {
    return nullptr;
  }

  QELposition foot;
  double const t =
      edge->oriented_curve()->point_perp(end == at_start ? edge->start_pos() : edge->end_pos(), foot, NULL_REF,
                                         end == at_start ? edge->start_param() : edge->end_param());
  QELpar_pos uv[2];
  QELunit_vector normals[2];
  for (COEDGE const* const coedge : {left, right}) {
    FACE const* const face = coedge->face();
    std::unique_ptr<surface> const sf = outward_surface(face);
    int const side = coedge == left ? left_support_index : right_support_index;
    uv[side] = foot_beside_coedge(*sf, foot, coedge, coedge == left ? t : -t).uv;
    normals[side] = sf->eval_normal(uv[side]);
  }
  if (dot(normals[0], normals[1]) <= QELresnor) return nullptr;
  // The angle at which offsets by the radius differ by about QELresabs. The dot product has
  // already ruled out normals that face opposite ways.
  if (cross(normals[0], normals[1]).len() >= QELresabs / round->radius()) return nullptr;

  support_svec(ssi.fval(), round, left_side).overwrite(uv[left_support_index]);
  support_svec(ssi.fval(), round, right_side).overwrite(uv[right_support_index]);
  return add_completed_terminator(ssi);
}

HELP_POINT* add_completed_terminator(SSI& ssi) {
  SSI_FVAL const* const completed = complete_terminator(ssi.fval());
  return completed ? ssi.add_terminator(*completed) : nullptr;
}

}  // namespace qel
