/*
 * Builds the records of where an edge meets the surface of a face, and keeps them in order of
 * parameter. set_efint and set_cfint pack their arguments into a `meeting`, and record_meeting
 * does the rest: it makes a record, merges it with one already there or links it in, and hands the
 * surviving record to attach_vfint. The writers for tolerant coedges and for the ends of springs
 * work out parameters and positions, and then go through the same two functions.
 */
#include "blnd/blend_stage2/src/edge_face_records.hpp"

#include <algorithm>
#include <cmath>

#include "blnd/blend_attrib/sheet_markers.hpp"
#include "blnd/blend_attrib/spring_markers.hpp"
#include "blnd/blend_stage1_protoend_capping/cap_topology.hpp"
#include "blnd/blend_stage2/src/record_support.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "blnd/blend_util_geom/vertex_walks.hpp"
#include "blnd/blend_util_init/blend_debug.hpp"
#include "blnd/blend_util_init/trace_items.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/boxes.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

struct meeting {
  FACE* face;
  EDGE* edge;
  COEDGE* side;  // null for the edge as a whole
  BODY* body;
  double t;
  QELposition point;
  QELpar_pos uv;
  curve_surf_rel rel;
  double tolerance;
};

// The box of a face with an edge still to be made says nothing.
bool is_beyond_face(FACE const* face, QELposition const& point) {
  // The point is mostly on the boundary, and the box of a spline face is costly.
  auto const holds_point = [&](LOOP const* loop) { return get_loop_box(loop) >> point; };
  // While the face has no box of its own, those of its loops are tried first. If one of them holds
  // the point, that settles the answer and the face's box is not computed here.
  if (!face->bound() && std::ranges::any_of(loops_of(face), holds_point)) return false;
  return !(get_face_box(face) >> point) &&
         std::ranges::all_of(coedges_of(face), [](COEDGE const* coedge) { return coedge->edge()->geometry(); });
}

double param_tolerance(meeting const& at) {
  if (!at.edge->geometry()) return QELresabs;
  double const speed = speed_at(at.edge, at.t);
  // Where the curve stands still, no band can be derived from its speed. That is an error for the
  // edge as a whole, while the side of a coedge makes do with QELresabs. At speed 2 the band is
  // half of QELresabs.
  if (speed < QELresnor && !at.side) sys_error(BL_NO_CLEAN_INT);
  return speed > QELresnor ? QELresabs / speed : QELresabs;
}

edge_face_ptr make_record(meeting const& at, bool dummy) {
  curve_surf_rel const rel = dummy ? curve_dummy_coin : at.rel;
  double const band = param_tolerance(at);
  edge_face_ptr const record = make_edge_face_int(at.edge, at.point, at.t, rel, rel);
  curve_surf_int& hit = *record->cs_int;
  hit.tolerance = std::max(QELresabs, at.tolerance);
  hit.low_param = at.t - band;
  hit.high_param = at.t + band;
  hit.surf_param = at.uv;
  record->body = at.body;
  record->kind = dummy ? efint_dummy_coincidence : efint_ordinary;
  if (std::fabs(at.t - at.edge->start_param()) < band) {
    record->vertex = at.edge->start();
    // A dummy at the start of the edge leaves the side before it unknown, which a later record at
    // the same point may fill in.
    if (dummy) hit.low_rel = curve_unknown;
  } else if (std::fabs(at.t - at.edge->end_param()) < band) {
    record->vertex = at.edge->end();
    if (dummy) hit.high_rel = curve_unknown;
  }
  return record;
}

// Answers the record that stands for the point from now on.
edge_face_int* put_on_edge(meeting const& at, edge_face_ptr const& record, curve_surf_rel rel) {
  ATTRIB_EFINT* const attrib = find_efint(at.edge, at.face);
  if (!attrib) {
    COEDGE const* const side = at.side ? at.side : at.edge->coedge();
    bool const sided = side && has_sided_records(at.side ? static_cast<ENTITY*>(at.side) : at.edge);
    new ATTRIB_EFINT(at.edge, at.face, record, at.edge->start_param(), at.edge->end_param(),
                     sided ? side->face() : nullptr);
    return record.get();
  }

  edge_face_int* before = nullptr;
  edge_face_int* after = attrib->context_get_intersect(at.side);
  // The list is sorted, and each record covers the band from low_param to high_param. With bands
  // of 0.9 to 1.1 and 4.9 to 5.1, a point at 5.05 joins the second record, and one at 3 goes
  // between them.
  for (; after && after->cs_int->high_param < at.t; after = after->next.get()) before = after;
  if (after && after->cs_int->low_param < at.t) {
    for (curve_surf_rel* known : {&after->cs_int->low_rel, &after->cs_int->high_rel}) {
      // A merge fills in unknown relations and keeps known ones, except that a coincidence of the
      // edge as a whole overrides them. The new record is then not linked in.
      if (*known == curve_unknown || (rel == curve_coin && !at.side)) *known = rel;
    }
    if (!after->vertex) after->vertex = record->vertex;
    return after;
  }
  // The rest of the list is linked to the new record before the pointer that led to it is
  // overwritten.
  record->next = after;
  if (before) {
    before->next = record;
  } else {
    attrib->context_set_intersect(at.side, record);
  }
  return record.get();
}

void record_meeting(meeting const& at) {
  bool const dummy = is_beyond_face(at.face, at.point);
  QEL_TRACE_ITEMS(blend2_module_header, 40, "\nset_efint: face ", at.face, " edge ", at.edge, " param ", at.t,
                  " point ", at.point, " box ", get_face_box(at.face));
  if (dummy && at.rel != curve_coin) {
    QEL_TRACE(blend2_module_header, 40, "\nset_efint: not in face box - give up");
    return;
  }
  edge_face_ptr const record = make_record(at, dummy);
  // The vertex must refer to the record that is in the list, which after a merge is the old one.
  attach_vfint(at.face, put_on_edge(at, record, dummy ? curve_dummy_coin : at.rel), at.side);
  QEL_TRACE_ITEMS(blend2_module_header, 30, "\n\tefint of edge ", at.edge, " with face ", at.face, " at ", at.t);
}

bool is_convex_edge(EDGE* edge) { return (cap_edge_convexity(edge) & cvty_convex) != 0; }

// Whether the spring's other end, or the far end of its neighbour, shows that the face beyond is no business of this
// end.
bool is_ruled_out(COEDGE const* spring, blend_end end, bool convex, FACE const* lateral, FACE const* beyond) {
  // If an edge at the spring's other end borders on the same face, the face is taken to belong to
  // that end.
  for (ATTRIB_ADJEDGE const* other : attribs_of<ATTRIB_ADJEDGE>(end == at_start ? spring->end() : spring->start())) {
    EDGE const* const edge = other->edge();
    if (edge->coedge() && edge->coedge()->partner() && coedge_beyond(edge, lateral)->face() == beyond) return true;
  }
  // One vertex beyond this end, a single edge of the other convexity is enough to rule the face
  // out.
  VERTEX const* const far = end == at_start ? spring->previous()->start() : spring->next()->end();
  return std::ranges::any_of(attribs_of<ATTRIB_ADJEDGE>(far),
                             [&](ATTRIB_ADJEDGE const* other) { return is_convex_edge(other->edge()) != convex; });
}

}  // namespace

void set_efint(FACE* face, EDGE* edge, BODY* body, double t, opt_ref<QELpar_pos const> uv, curve_surf_rel rel,
               double tol) {
  record_meeting({face, edge, nullptr, body, t, edge_param_pos(edge, t), uv.value_or({}), rel, tol});
}

void set_cfint(FACE* face, COEDGE* coedge, BODY* body, double t, QELposition const& point, opt_ref<QELpar_pos const> uv,
               curve_surf_rel rel, double tol) {
  record_meeting({face, coedge->edge(), coedge, body, t, point, uv.value_or({}), rel, tol});
}

void mark_tcoedge_coincidence(FACE* face, COEDGE* coedge, BODY* body, QELpar_pos const& start_uv,
                              QELpar_pos const& end_uv) {
  if (!is_TCOEDGE(coedge)) return;
  for (COEDGE* side : {coedge, coedge->partner()}) {
    if (!side) continue;
    // A reversed coedge has the negated parameters of its edge, so its -7 to -2 becomes 2 to 7.
    QELinterval const range = side->sense() == FORWARD ? side->param_range() : -side->param_range();
    set_cfint(face, side, body, range.start_pt(), own_position(side, at_start), start_uv, curve_coin,
              side->edge()->start()->get_tolerance());
    set_cfint(face, side, body, range.end_pt(), own_position(side, at_end), end_uv, curve_coin,
              side->edge()->end()->get_tolerance());
  }
}

void add_extra_spring_efint(COEDGE* spring, blend_end end, bool convex, bool check) {
  ATTRIB_SPRING const* const marker = find<ATTRIB_SPRING>(spring->edge());
  VERTEX const* const vertex = end == at_start ? spring->start() : spring->end();
  ATTRIB_ADJEDGE const* const adjacent = find<ATTRIB_ADJEDGE>(vertex);
  // With a second adjacent edge at the vertex it would be ambiguous which face lies beyond, so
  // nothing is recorded.
  if (!marker || !adjacent || find_next<ATTRIB_ADJEDGE>(adjacent)) return;
  EDGE* const edge = adjacent->edge();
  // A tangent edge passes this test whatever its convexity. Any other must be convex exactly when
  // the blend is.
  if (check && !(cap_edge_convexity(edge) & cvty_tangent) && is_convex_edge(edge) != convex) return;
  COEDGE const* const beyond = coedge_beyond(edge, marker->lateral_face());
  if (!beyond || (check && is_ruled_out(spring, end, convex, marker->lateral_face(), beyond->face()))) return;

  double const t = end == at_start ? edge_param_at_start(spring) : edge_param_at_end(spring);
  QELpar_pos const uv = params_on(beyond->face(), vertex->position(), pcurve_guess(beyond, adjacent->edge_param()));
  set_efint(beyond->face(), spring->edge(), get_owning_body(spring), t, uv, curve_unknown, vertex->get_tolerance());
}

bool same_point(VERTEX const* first, VERTEX const* second) {
  // Each vertex reaches at least half of QELresabs, so two exact ones match within QELresabs. A
  // tolerance of 0.01 adds its full 0.01 to the sum, but only where the version switch lets
  // tolerances count.
  auto const reach = [](VERTEX const* vertex) {
    return std::max(edges_of_the_body_end_within_tolerance() ? vertex->get_tolerance() : 0.0, 0.5 * QELresabs);
  };
  return same_point(first->position(), second->position(), reach(first) + reach(second));
}

}  // namespace qel
