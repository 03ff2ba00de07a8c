/*
 * Stores intersections as attributes on edges and faces, and works out surface parameters for
 * points on coedges. An edge-face hit is snapped to a nearby vertex, given a parameter range, and
 * then merged into the ordered list of its edge and face, or put in a new attribute if there is
 * none. Face pairs can also be given attributes without any intersection. Parameters at a
 * singularity of the surface come with the side on which the face lies.
 */
#include "blnd/blend_stage1_imprint/intersection_records.hpp"

#include <cmath>
#include <utility>

#include "blnd/blend_util_geom/vertex_walks.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/boolean/face_face_int.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/geometry/pcurve.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

// The step of the edge's parameter that moves QELresabs.
double edge_resolution(EDGE const* edge, double t) {
  // A reversed edge runs against its curve, so its parameter is negated for the evaluation. At
  // speed 10 the step is a tenth of QELresabs; with no curve or almost no speed QELresabs itself
  // is used, which avoids dividing by nearly zero.
  double const speed =
      edge->geometry() ? edge->geometry()->equation().eval_deriv_len(edge->sense() == REVERSED ? -t : t) : 0.0;
  return speed > QELresnor ? QELresabs / speed : QELresabs;
}

// Moves a hit that is within `step` of an end of the edge to that end, and answers its vertex.
VERTEX* snap_to_end(curve_surf_int& hit, EDGE const* edge, double step) {
  double const from_start = std::fabs(hit.param - edge->start_param());
  double const from_end = std::fabs(hit.param - edge->end_param());
  if (std::min(from_start, from_end) >= step) return nullptr;
  // On an edge so short that both ends are equally near, the end vertex is taken.
  bool const at_start = from_start < from_end;
  VERTEX* vertex = at_start ? edge->start() : edge->end();
  hit.param = at_start ? edge->start_param() : edge->end_param();
  hit.int_point = vertex->position();
  return vertex;
}

void insert_in_order(ATTRIB_EFINT& attrib, COEDGE const* coedge, edge_face_ptr const& record) {
  curve_surf_int const& hit = *record->cs_int;
  edge_face_int* before = nullptr;
  edge_face_int* after = attrib.context_get_intersect(coedge);
  // The list is kept in rising parameter order. Records that end before the hit begins are passed
  // over, so after is the first that could overlap it.
  for (; after && after->cs_int->high_param < hit.low_param; after = after->next.get()) before = after;

  // Ranges that merely touch count as overlapping: a known 0.2 to 0.4 absorbs a hit from 0.4 to
  // 0.5. The known record only has its unknown relations filled in, and the new one is not linked.
  if (after && after->cs_int->low_param <= hit.high_param) {
    curve_surf_int& known = *after->cs_int;
    if (known.low_rel == curve_unknown) known.low_rel = hit.low_rel;
    if (known.high_rel == curve_unknown) known.high_rel = hit.high_rel;
    return;
  }
  record->next = after;
  if (before) {
    before->next = record;
  } else {
    attrib.context_set_intersect(coedge, record);
  }
}

void rule_out_edges(FACE const* face, FACE* other) {
  for (EDGE* edge : edges_of(face)) {
    // An edge that already has an attribute for this face keeps it, so hits found earlier survive.
    if (!find_efint(edge, other)) new ATTRIB_EFINT(edge, other, nullptr, edge->start_param(), edge->end_param());
  }
}

bl_par_side side_in(surface const& sf, int direction, double value, double inward) {
  // At a singular value the direction into the face decides the side. Elsewhere only the ends of
  // the range have one: in a range from 0 to 6, 0 is above, 6 is below and 3 is neither.
  if (sf.singular(direction, value)) return inward > QELresnor ? bl_side_above : bl_side_below;
  QELinterval const range = sf.range(direction);
  if (value < range.start_pt() + QELresnor) return bl_side_above;
  return value > range.end_pt() - QELresnor ? bl_side_below : bl_side_neither;
}

QELpar_pos surface_param(COEDGE const* coedge, double t, QELposition const& point, opt_ref<QELpar_pos const> guess) {
  surface const& sf = coedge->face()->geometry()->equation();
  // A guess from the caller takes precedence. Without one, the coedge's pcurve at t serves as the
  // guess, provided it exists and is defined.
  if (guess || !coedge->geometry()) return sf.param(point, guess);
  pcurve const path = coedge->geometry()->equation();
  return path.undefined() ? sf.param(point) : sf.param(point, path.eval_position(t));
}

}  // namespace

surface_quadrant bl_sided_par_pos::quad() const {
  if (u_side == bl_side_unset || v_side == bl_side_unset || u_side == bl_side_neither) return quadrant_unknown;
  if (v_side == bl_side_above) return u_side == bl_side_above ? quadrant_above_above : quadrant_below_above;
  return u_side == bl_side_above ? quadrant_above_below : quadrant_below_below;
}

void bl_set_efint(QELposition const& pos, FACE* face, COEDGE* coedge, double t, QELpar_pos const& uv,
                  curve_surf_rel before, curve_surf_rel after) {
  EDGE* edge = coedge->edge();
  auto hit = std::make_unique<curve_surf_int>(nullptr, pos, t, before, after);
  hit->surf_param = uv;
  if (records_are_as_tolerant_as_their_edge()) {
    hit->tolerance = std::max(QELresabs, edge->get_tolerance());
  }
  double const step = edge_resolution(edge, t);
  VERTEX* vertex = snap_to_end(*hit, edge, step);
  // The range is built around the snapped parameter, so snapping has to come first. A coincident
  // relation on either side leaves it with zero width.
  double const band = before == curve_coin || after == curve_coin ? 0.0 : step;
  hit->low_param = hit->param - band;
  hit->high_param = hit->param + band;

  edge_face_ptr const record = make_handle<edge_face_int>(nullptr, edge, std::move(hit));
  record->body = get_owning_body(edge);
  record->kind = efint_supplied;
  record->vertex = vertex;
  if (vertex) attach_vfint(face, record.get());

  if (ATTRIB_EFINT* attrib = find_efint(edge, face)) return insert_in_order(*attrib, coedge, record);
  new ATTRIB_EFINT(edge, face, record, edge->start_param(), edge->end_param(),
                   is_TCOEDGE(coedge) ? coedge->face() : nullptr);
}

void bl_add_faceint(FACE* face1, FACE* face2, std::unique_ptr<surf_surf_int> curves) {
  ATTRIB_FACEINT* attrib = find_faceint(face1, face2);
  // Null curves still create an attribute for a pair that has none, but leave an existing one
  // unchanged.
  if (!attrib) {
    new ATTRIB_FACEINT(face1, face2, std::move(curves));
  } else if (curves) {
    append_records(attrib->edit_intersect(), std::move(curves));
  }
}

void bl_add_null_ints(FACE* face1, FACE* face2) {
  // Each call covers the edges of one face against the other face, so both orders are needed.
  rule_out_edges(face1, face2);
  rule_out_edges(face2, face1);
  bl_add_faceint(face1, face2, nullptr);
}

bl_sided_par_pos bl_get_face_pars(COEDGE* coedge, double t, opt_ref<QELposition const> pos,
                                  opt_ref<QELpar_pos const> guess) {
  FACE const* face = coedge->face();
  if (!face || !face->geometry()) return QELpar_pos(QELnull, QELnull);
  surface const& sf = face->geometry()->equation();
  t = by_sense_of(coedge, t);
  QELpar_pos const uv = surface_param(coedge, t, pos ? *pos : coedge_param_pos(coedge, t), guess);
  // Away from singularities the parameters are complete and no side is worked out.
  if (!sf.singular_u(uv.u) && !sf.singular_v(uv.v)) return uv;

  QELpar_vec const along = sf.param_dir(coedge_param_dir(coedge, t), uv);
  // A quarter turn to the left of the coedge points into the face: along (1, 0) gives (0, 1). A
  // left-handed surface or a reversed face flips it, and the two together cancel out.
  QELpar_vec inward = QELpar_dir(-along.dv, along.du);
  if (sf.left_handed_uv() != (face->sense() == REVERSED)) inward = -inward;
  return {uv, side_in(sf, u_direction, uv.u, inward.du), side_in(sf, v_direction, uv.v, inward.dv)};
}

}  // namespace qel
