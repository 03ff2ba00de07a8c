#include "blnd/blend_stage1_protoend_capping/src/univex_capping.hpp"

#include "blnd/blend_attrib/ends_in_loops.hpp"
#include "blnd/blend_attrib/vertex_blend.hpp"
#include "blnd/blend_stage1_protoend_capping/cap_scorers.hpp"
#include "blnd/blend_stage1_protoend_capping/src/fan_walks.hpp"
#include "blnd/blend_stage1_protoend_capping/src/sheet_open_end.hpp"
#include "blnd/blend_stage1_protoend_capping/univex_face_step.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/sections.hpp"
#include "blnd/blend_util_init/blend_debug.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/geometry/surface.hpp"
#include "kernel/model/geometry_holders.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

using namespace cap_walks;

namespace {

// Far more faces than one end of a blend can cross.
constexpr int max_passes = 1000;

COEDGE const* coedge_leaving_in(FACE const* face, VERTEX const* vertex) {
  std::vector<COEDGE*> const ring = coedges_of(vertex ? vertex->edge() : nullptr);
  auto const first = std::ranges::find(ring, vertex, &COEDGE::start);
  if (first == ring.end()) sys_error(BL_NON_MAN_EDVERT);
  COEDGE const* coedge = *first;
  for (step_limit limit; coedge->face() != face; limit.step()) {
    coedge = coedge->partner() ? coedge->partner()->next() : nullptr;
    if (!coedge || coedge == *first || coedge->start() != vertex) bl_sys_error(BL_NO_FACE_AT_VERT, vertex);
  }
  return coedge;
}

std::optional<double> param_on_edge(EDGE const* edge, QELposition const& point) {
  if (point == edge->start_pos()) return edge->start_param();
  if (point == edge->end_pos()) return edge->end_param();
  edge_foot const foot = closest_point_on_edge(edge, point);
  return edge->geometry() && foot.distance < QELresabs ? std::optional(foot.param) : std::nullopt;
}

// Equal blends on both boundary edges go on round the end of this one, for the vertex blend that joins them.
void carry_blend_across(COEDGE const* open, VERTEX const* vertex, EDGE const* first, EDGE const* second) {
  ATTRIB_BLEND const* const one = find<ATTRIB_BLEND>(first);
  ATTRIB_BLEND const* const other = find<ATTRIB_BLEND>(second);
  if (find_vblend_attrib(vertex) && one && other && *one == *other) one->copy()->move(open->edge());
}

// In order of parameter, in place of anything that an intersector has found at the same point.
void add_to_edge(edge_face_ptr const& record, FACE* sheet_face) {
  EDGE* const edge = record->edge;
  ATTRIB_EFINT* attrib = find_efint(edge, sheet_face);
  if (!attrib) attrib = new ATTRIB_EFINT(edge, sheet_face, nullptr, edge->start_param(), edge->end_param());
  edge_face_ptr head = attrib->intersect();
  auto const superseded = [&](edge_face_ptr const& old) {
    return old && old->kind != efint_supplied && old->int_point == record->int_point;
  };
  edge_face_ptr* link = &head;
  while (*link && (*link)->param < record->param && !superseded(*link)) link = &(*link)->next;
  record->next = superseded(*link) ? (*link)->next : *link;
  *link = record;
  attrib->set_intersect(head);
}

// The springs are tangent to their faces, so no intersector could be trusted to find where they end.
edge_face_int* record_spring_end(COEDGE const* open, blend_end end, EDGE* edge, double param, FACE const* lateral) {
  QELposition const& point = vertex_at(open, end)->position();
  edge_face_ptr const record = make_edge_face_int(edge, point, param);
  record->body = get_owning_body(lateral);
  record->kind = efint_supplied;
  record->vertex = point == edge->start_pos() ? edge->start() : point == edge->end_pos() ? edge->end() : nullptr;
  if (COEDGE const* const spring = along_loop(open, end == at_end); spring->geometry())
    record->cs_int->surf_param = coedge_param_uv(spring, end == at_start ? spring->end_param() : spring->start_param());

  add_to_edge(record, open->face());
  if (record->vertex && !find_vfint(record->vertex, open->face()))
    new ATTRIB_EFINT(record->vertex, open->face(), record);
  return record.get();
}

// One of the two ends from which the open coedge is trimmed.
struct walker {
  walker(edge_face_int* start, FACE* lateral_face) : record(start), face(lateral_face), lateral(lateral_face) {
    if (face) cross_edge();
  }

  void advance_to(edge_face_int* reached) {
    if (reached) record = reached;
    cross_edge();
    if (face && face == lateral) bl_sys_error(BL_NO_CAP, face, nullptr, record->int_point);
  }

  bool on_free_edge() const { return !record->edge->coedge()->partner(); }
  intercept as_intercept() const {
    return {record->edge->coedge(), record->int_point, record->param, null_unitvec, false};
  }

  edge_face_int* record;
  FACE* face;  // to be crossed next; null beyond a free edge
  FACE const* lateral;

 private:
  void cross_edge() {
    if (!record->edge) sys_error(BL_NO_CLEAN_INT);
    COEDGE const* const coedge = record->edge->coedge();
    face = coedge->face() == face ? face_across(coedge) : coedge->face();
  }
};

// Whether a point of the blend's surface lies on the far side of a contact from the other one. These springs may run
// either way, so their direction does not tell the sides apart, as it does for the scorers of caps. Where the two all
// but touch, nothing does.
bool is_past_contact(QELposition const& point, surface const& blend, curve const& spring, curve const& other) {
  double const t = spring.foot_param(point);
  QELposition const contact = spring.eval_position(t);
  QELunit_vector const across = normalise(cross(blend.point_normal(contact), spring.eval_direction(t)));
  double const width = dot(other.eval_position(other.foot_param(contact)) - contact, across);
  double const distance = dot(point - contact, across);
  return (width > 0.0 ? distance : -distance) < -contact_slack;
}

// The blend's surface goes on beyond its contacts, and may come out at the far side of a thin wall. What is reached
// there, the blend itself does not cut.
void reject_past_contacts(edge_face_int const* reached, FACE const* blend_face, ffblend_geom const* geom) {
  if (!reached || !geom) return;
  curve const* const left = geom->left_spring.cur();
  curve const* const right = geom->right_spring.cur();
  if (!left || !right) return;
  surface const& blend = blend_face->geometry()->equation();
  if (is_past_contact(reached->int_point, blend, *left, *right) ||
      is_past_contact(reached->int_point, blend, *right, *left))
    bl_sys_error(BL_NO_CAP, reached->edge, nullptr, reached->int_point);
}

// True when the two sides have met.
bool cross_next_faces(COEDGE* open, ffblend_geom const* geom, walker& from_start, walker& from_end) {
  if (from_start.face) {
    edge_face_int* start = from_start.record;
    edge_face_int* end = from_start.face == from_end.face ? from_end.record : nullptr;
    sheet_face_face(open->face(), from_start.face, open, start, end);
    if (!start && !end) return true;
    for (edge_face_int const* reached : {start, end}) reject_past_contacts(reached, open->face(), geom);
    from_start.advance_to(start);
    if (end) from_end.advance_to(end);
  }
  if (from_end.face && from_end.face != from_start.face) {
    edge_face_int* start = nullptr;
    edge_face_int* end = from_end.record;
    sheet_face_face(open->face(), from_end.face, open, start, end);
    if (!end) return true;
    reject_past_contacts(end, open->face(), geom);
    from_end.advance_to(end);
  }
  return false;
}

}  // namespace

void find_spring_edge(intercept const& end, bool first, VERTEX const* vertex, EDGE*& edge, double& param) {
  if (end.coedge() && end.si_rel != si_unknown) {
    edge = end.coedge()->edge();
    param = end.edge_par;
    return;
  }
  if (end.si_rel != si_in_face) sys_error(BL_BAD_INTERCEPT);

  COEDGE const* const leaving = coedge_leaving_in(end.face(), vertex);
  std::vector<COEDGE*> boundary = ring_of(leaving);
  if (first) std::ranges::reverse(boundary);
  for (COEDGE const* coedge : boundary) {
    if (std::optional<double> const t = param_on_edge(coedge->edge(), end.pos)) {
      edge = coedge->edge();
      param = *t;
      return;
    }
  }
  bl_sys_error(BL_NO_CAP, vertex, nullptr, end.pos);
}

void process_univex_open_end(COEDGE* open, FACE* first_lateral, FACE* second_lateral, ffsegment* segment,
                             blend_end end) {
  segend const& section = *segment->section(end);
  EDGE *first_edge = nullptr, *second_edge = nullptr;
  double first_param = 0.0, second_param = 0.0;
  find_spring_edge(section.side_intercept(first_side(end)), true, section.blend_vertex, first_edge, first_param);
  find_spring_edge(section.side_intercept(second_side(end)), false, section.blend_vertex, second_edge, second_param);
  carry_blend_across(open, section.blend_vertex, first_edge, second_edge);

  walker from_start(record_spring_end(open, at_start, first_edge, first_param, first_lateral), first_lateral);
  walker from_end(record_spring_end(open, at_end, second_edge, second_param, second_lateral), second_lateral);
  for (int pass = 0; pass < max_passes; ++pass) {
    if (cross_next_faces(open, segment->ffbl_geom.get(), from_start, from_end)) return;
    if (!from_start.on_free_edge() || !from_end.on_free_edge()) continue;

    QEL_TRACE(blend1_module_header, 30, "close with a sheet edge\n");
    segend gap;
    gap.side_intercept(first_side(end)) = from_start.as_intercept();
    gap.side_intercept(second_side(end)) = from_end.as_intercept();
    do_sheet_open_end(&gap, end, segment->ffbl_attrib, open, open);
    return;
  }
  bl_sys_error(BL_NO_CAP, section.blend_vertex, nullptr, vertex_at(open, at_start)->position());
}

}  // namespace qel
