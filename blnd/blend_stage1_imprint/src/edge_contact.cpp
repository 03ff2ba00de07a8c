/*
 * Works out what happens where a blend resting on an edge has a contact, and records it for the
 * later joining of sheet and body. The contact may meet a vertex, a coedge or nothing, and that,
 * with the edge's interior coedge, decides which coedge caps the blend or carries it on.
 * make_intercept turns this into an intercept, while the attach functions store relations between
 * sheet edges and body faces and between body edges and the sheet face. The parameters just before
 * and just after the contact are on the edge itself and differ where the contact covers a stretch
 * of it.
 */
#include "blnd/blend_stage1_imprint/edge_contact.hpp"

#include "blnd/blend_stage1_imprint/intersection_records.hpp"
#include "blnd/blend_stage1_imprint/segment_attribute.hpp"
#include "blnd/blend_stage1_support/support_edge.hpp"
#include "blnd/blend_util_geom/sections.hpp"
#include "blnd/blend_util_geom/vertex_walks.hpp"
#include "kernel/base/size_accumulator.hpp"
#include "kernel/boolean/edge_face_int.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/geometry/pcurve.hpp"
#include "kernel/intersect/surface_surface.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/boxes.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

// The relation of an edge that leaves the vertex of the support edge to the sheet face, which lies along the latter.
curve_surf_rel relation_beside(COEDGE const* coedge, QELunit_vector const& support_dir,
                               QELvector const& support_curvature) {
  QELbox const box = get_edge_box(coedge->edge());
  double const tol = std::max(QELresabs, slack_of_tolerant_edge * coedge->get_tolerance());
  // The sine of the angle times the box diagonal estimates how far the edge strays from the
  // support edge over its length: a sine of 0.001 on a diagonal of 10 gives 0.01. The cross
  // product makes opposite directions count as parallel.
  if (cross(coedge_start_dir(coedge), support_dir).len() * (box.high() - box.low()).len() >= tol) return curve_unknown;
  // Equal tangents aren't enough, as the edges could still curve apart; only matching curvature
  // makes the relation coincident.
  return (coedge_start_curv(coedge) - support_curvature).len() < QELresnor ? curve_coin : curve_unknown;
}

}  // namespace

blend_int_edge::blend_int_edge(support_entity* support, QELposition const& position, double t, ENTITY* entity_met,
                               edge_containment const& info_before, edge_containment const& info_after,
                               bool caps_on_edge)
    : blend_int(support),
      met(entity_met),
      just_before(info_before),
      just_after(info_after),
      caps_inside(caps_on_edge),
      point_(position),
      param_(t) {}

std::unique_ptr<blend_int> blend_int_edge::copy() const { return std::make_unique<blend_int_edge>(*this); }

// The cast is unchecked, so a contact of this class must be created with a support_edge and
// nothing else.
support_edge const& blend_int_edge::edge_support() const { return static_cast<support_edge const&>(*support()); }
EDGE* blend_int_edge::supported_edge() const { return edge_support().edge(); }
VERTEX* blend_int_edge::vertex_met() const { return entity_cast<VERTEX>(met); }
COEDGE* blend_int_edge::interior_coed() const { return edge_support().interior_coed(); }
bool blend_int_edge::runs_along_edge() const { return edge_support().direction != edge_has_no_inside; }

std::vector<COEDGE*> blend_int_edge::coedges_round(VERTEX const* vertex) const {
  return fan_round(supported_edge(), vertex).coedges;
}

// At a vertex the cap lies on the interior coedge's neighbour in the loop: the next one on the
// leaving side, else the previous one, with the parameter at the end they share. Away from a
// vertex the interior coedge itself caps, but only if caps_inside is set or its partner was met.
// When null is returned, t is left as it was.
COEDGE* blend_int_edge::capping_coed(contact_side side, opt_ref<double> t) const {
  COEDGE* const inner = interior_coed();
  if (!inner) return nullptr;
  if (vertex_met()) {
    COEDGE* const wing = side == leaving_side ? inner->next() : inner->previous();
    t.set(side == leaving_side ? edge_param_at_start(wing) : edge_param_at_end(wing));
    return wing;
  }
  if (!caps_inside && (!met || met != inner->partner())) return nullptr;
  t.set(just_before.param);
  return inner;
}

COEDGE* blend_int_edge::sequence_coed(contact_side side, opt_ref<double> t) const {
  // Holds the parameter before the contact unless capping_coed replaces it at a vertex with one on
  // the neighbouring edge. It is turned to the coedge's sense only at the end.
  double edge_param = just_before.param;
  COEDGE* const coedge = vertex_met() ? capping_coed(side, edge_param) : interior_coed();
  if (coedge) t.set(by_sense_of(coedge, edge_param));
  return coedge;
}

void blend_int_edge::make_intercept(intercept& result, blend_end end, intercept_choice choice) {
  double t = 0.0;
  // Tried in order: the shadow coedge if the caller allows it, then the capping coedge, then a
  // point within the interior face. An edge without an interior coedge that gets no cap leaves
  // result unchanged.
  if (COEDGE* shadow = choice.capping && choice.use_shadow ? shadow_capping_coed(NULL_REF, t) : nullptr) {
    result = intercept(shadow, point(), by_sense_of(shadow, t), null_unitvec, false);
  } else if (COEDGE* coedge = capping_coed(edge_side_of_cross(end), t)) {
    result = intercept(coedge, point(), t, null_unitvec, choice.use_partner);
  } else if (COEDGE* inner = interior_coed()) {
    FACE* const face = inner->face();
    QELpar_pos uv;
    bool const parametric = face->geometry()->equation().parametric();
    // Face parameters are worked out only for a parametric surface; for others a null reference is
    // handed on.
    if (parametric) uv = bl_get_face_pars(inner, just_before.param, point());
    result = intercept(point(), face, null_unitvec, opt_ref<QELpar_pos const>::from_pointer(parametric ? &uv : nullptr),
                       true);
  }
}

void blend_int_edge::attach_non_ints(COEDGE* sheet_coedge, bl_coedge_place) {
  VERTEX const* vertex = vertex_met();
  if (!vertex) return;
  // Each face round the vertex is paired with the sheet face, with null in place of an
  // intersection.
  for (COEDGE const* coedge : coedges_round(vertex)) bl_add_faceint(sheet_coedge->face(), coedge->face(), nullptr);
}

void blend_int_edge::attach_spring_ints(COEDGE* sheet_coedge, double t, bool coincident_only) {
  EDGE const* edge = sheet_coedge->edge();
  // Exact comparison: only a contact at the very end of the sheet edge is recorded, because the
  // record needs the vertex there.
  if (t != edge->start_param() && t != edge->end_param()) return;
  QELposition const position = (t == edge->start_param() ? edge->start() : edge->end())->position();
  double const on_support = support()->param(point(), param()).t();
  COEDGE* const inner = interior_coed() ? interior_coed() : supported_edge()->coedge();
  auto const record = [&](COEDGE* coedge, double at, curve_surf_rel relation) {
    bl_set_efint(position, coedge->face(), sheet_coedge, t, bl_get_face_pars(coedge, at, point()), relation, relation);
  };
  // The support edge bounds both of these faces, so the spring curve along it coincides with each
  // of them.
  record(inner, on_support, curve_coin);
  if (inner->partner()) record(inner->partner(), on_support, curve_coin);

  if (coincident_only || !vertex_met()) return;
  for (COEDGE* coedge : coedges_round(vertex_met())) {
    // The interior face already has its coincident record and must not get a second one marked
    // unknown.
    if (coedge->face() && coedge->face() != inner->face()) record(coedge, edge_param_at_start(coedge), curve_unknown);
  }
}

void blend_int_edge::attach_touching_ints(COEDGE* sheet_coedge, bl_coedge_place place) {
  bool const at_start = place == bl_at_coedge_start;
  double const t = at_start ? edge_param_at_start(sheet_coedge) : edge_param_at_end(sheet_coedge);
  VERTEX const* sheet_vertex = at_start ? sheet_coedge->start() : sheet_coedge->end();
  auto const record = [&](COEDGE* coedge, double at, curve_surf_rel before, curve_surf_rel after) {
    bl_set_efint(sheet_vertex->position(), coedge->face(), sheet_coedge, t, bl_get_face_pars(coedge, at, point()),
                 before, after);
  };

  ATT_BL_SEG const* segment = find_seg_attrib(sheet_coedge);
  // Without a segment of its own the coedge borrows the convexity from one at the same vertex that
  // belongs to the same support.
  ATT_BL_SEG const* known = segment ? segment : find_seg_attrib(sheet_vertex, support());
  bl_convexity const convexity = known ? known->convexity() : bl_convexity_unknown;
  COEDGE* const beside = interior_coed() ? interior_coed() : supported_edge()->coedge();
  if (!runs_along_edge() || convexity == bl_convexity_unknown) {
    record(beside, just_after.param, curve_unknown, curve_unknown);
  } else {
    // The relations follow the edge's direction, not the coedge's, and a reversed coedge starts at
    // the end of its edge. For a forward coedge starting here on a convex blend, at_edge_end and
    // leaves are both false, so the edge is out before the contact and in after it.
    bool const at_edge_end = at_start == (sheet_coedge->sense() == REVERSED);
    bool const leaves = at_edge_end == (convexity == bl_convex);
    record(beside, just_after.param, leaves ? curve_in : curve_out, leaves ? curve_out : curve_in);
  }
  if (beside->partner()) record(beside->partner(), just_after.param, curve_unknown, curve_unknown);

  if (place == bl_within_coedge) return;
  COEDGE const* neighbour = at_start ? sheet_coedge->previous() : sheet_coedge->next();
  ATT_BL_SEG const* next_segment = find_seg_attrib(neighbour);
  bool const capped_beyond = neighbour && (!next_segment || next_segment->cap());
  // The other faces round the vertex matter only where the blend runs on past it: the coedge must
  // have a segment that isn't a cap, and its neighbour must not be capped either.
  if (!segment || segment->cap() || capped_beyond || !vertex_met()) return;
  for (COEDGE* coedge : coedges_round(vertex_met())) {
    // An existing record may hold a definite relation, which an unknown one must not replace.
    if (find_efint(sheet_coedge->edge(), coedge->face())) continue;
    record(coedge, edge_param_at_start(coedge), curve_unknown, curve_unknown);
  }
}

void blend_int_edge::attach_body_ints(COEDGE* sheet_coedge, bl_coedge_place place) {
  double const step = std::fabs(just_after.param - just_before.param);
  // A contact inside the sheet coedge that covers no stretch of the edge gives nothing to record.
  if (place == bl_within_coedge && step == 0.0) return;
  bool const closed = sheet_coedge->start() == sheet_coedge->end();
  if (place != bl_within_coedge && closed && edge_support().crv()->periodic() && step < spring_respar()) return;

  FACE* const sheet_face = sheet_coedge->face();
  QELpar_pos guess;
  QELpar_pos const uv = sheet_face->geometry()->equation().param(point(), blend_uv_guess(guess));
  auto const record = [&](COEDGE* coedge, double t, curve_surf_rel relation) {
    bl_set_efint(point(), sheet_face, coedge, t, uv, relation, relation);
  };
  COEDGE* const first = supported_edge()->coedge();
  record(first, just_after.param, curve_coin);
  // If the contact covers a stretch, both its ends are recorded: with 0.2 before and 0.5 after,
  // the edge gets a coincident record at each.
  if (step != 0.0) record(first, just_before.param, curve_coin);

  VERTEX const* vertex = vertex_met();
  if (!vertex) return;
  EDGE const* const along = supported_edge();
  QELunit_vector const direction = edge_dir_at(along, vertex);
  QELvector const curvature = vertex == along->start() ? edge_start_curv(along) : edge_end_curv(along);
  for (COEDGE* coedge : coedges_round(vertex)) {
    // The support edge has been recorded as coincident above; the rest are judged by how closely
    // they follow it from this vertex.
    if (coedge->edge() == along) continue;
    record(coedge, edge_param_at_start(coedge), relation_beside(coedge, direction, curvature));
  }
}

void blend_int_edge::full_size(SizeAccumulator& total, bool count_self) const {
  if (count_self) total += sizeof(*this);
  // sizeof already includes the base part, so the base is told not to count itself again.
  blend_int::full_size(total, false);
}

}  // namespace qel
