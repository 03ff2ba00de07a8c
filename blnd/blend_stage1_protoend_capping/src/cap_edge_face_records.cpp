/*
 * Records where an edge meets the faces round a crossing, and judges crossings as a curve is
 * traced through them. The walkers choose the faces, and whether the edge lies in them or just
 * touches them; their records go through cap_add_efint, which hangs a record on the edge and on
 * its end vertex. The edge's list is kept in parameter order, and a point that is already recorded
 * is reused. The checks take a flag that earlier checks may have cleared, and never set it again.
 */
#include "blnd/blend_stage1_protoend_capping/cap_edge_face_records.hpp"

#include <algorithm>
#include <array>

#include "blnd/blend_stage1_imprint/segment_attribute.hpp"
#include "blnd/blend_stage1_protoend_capping/cap_information.hpp"
#include "blnd/blend_stage1_protoend_capping/cap_topology.hpp"
#include "blnd/blend_stage1_protoend_capping/src/fan_walks.hpp"
#include "kernel/geometry/intcurve.hpp"
#include "kernel/geometry/surface.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/boxes.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

using namespace cap_walks;

namespace {

// How far short of a crossing to step, in units of the resolution.
constexpr double step_back_factor = 5.0;

// Turns a length in space into a step of the parameter: at speed 2 a length of 6 is a step of 3.
// Where the speed vanishes the length itself is returned, which avoids dividing by nearly zero.
double param_step(curve const& path, double t, double length) {
  double const speed = path.eval_deriv_len(t);
  return speed > QELresnor ? length / speed : length;
}

edge_face_ptr make_end_record(EDGE* edge, blend_end end, FACE const* face, curve_surf_rel before,
                              curve_surf_rel after) {
  VERTEX* const vertex = end == at_start ? edge->start() : edge->end();
  double const t = end == at_start ? edge->start_param() : edge->end_param();
  // A reversed edge has parameters of the opposite sign to its curve's, hence the -t. The band is
  // the stretch of parameter within QELresabs of the vertex; insert_by_band takes overlapping
  // bands for one point.
  double const band =
      edge->geometry() ? param_step(edge->geometry()->equation(), edge->sense() ? -t : t, QELresabs) : QELresabs;
  auto hit = std::make_unique<curve_surf_int>(nullptr, vertex->position(), t, before, after);
  if (face->geometry()) hit->surf_param = face->geometry()->equation().param(vertex->position());
  hit->low_param = t - band;
  hit->high_param = t + band;

  edge_face_ptr record = make_handle<edge_face_int>(nullptr, edge, std::move(hit));
  record->vertex = vertex;
  record->body = get_owning_body(edge);
  record->kind = efint_supplied;
  return record;
}

// Gives the record that then stands for the point: this one, or one that was there.
edge_face_ptr insert_by_band(ATTRIB_EFINT* attrib, edge_face_ptr const& record) {
  edge_face_int* before = nullptr;
  edge_face_int* after = attrib->intersect();
  // The list ascends by parameter. With the bands [0, 1] and [4, 5] there, [2, 3] goes between
  // them, while [4.5, 5.5] is dropped and the record of [4, 5] returned.
  while (after && after->cs_int->high_param < record->cs_int->low_param) {
    before = after;
    after = after->next.get();
  }
  if (after && after->cs_int->low_param < record->cs_int->high_param) return after;
  record->next = after;
  if (before) {
    before->next = record;
  } else {
    attrib->set_intersect(record);
  }
  return record;
}

// As it does where the next blend goes on in the surface of this one.
bool lies_on_surface(EDGE const* edge, FACE const* face) {
  // An end that touches the face says nothing of the rest, so three inner points are tested, and
  // all must lie on the surface.
  return edge->geometry() && face->geometry() && std::ranges::all_of(std::array{0.25, 0.5, 0.75}, [&](double share) {
           QELposition const point = edge_param_pos(edge, edge->param_range().interpolate(share));
           return face->geometry()->equation().test_point_tol(point);
         });
}

bool beyond_safe_range(curve const* path, double t) {
  return is_intcurve(path) && !(as<intcurve>(path)->safe_range() >> t);
}

}  // namespace

// `before` and `after` follow the curve's parameter, so travelling backward swaps them: what lies
// behind is `before` going forward and `after` going backward.
containment cap_get_cont(face_face_int const* crossing, cap_travel_side side, cap_direction direction) {
  return (side == cap_behind) != (direction == cap_backward) ? crossing->before : crossing->after;
}

coedge_place cap_followed(face_face_int const& crossing, cap_travel_side side, cap_direction direction) {
  bool const before_point = (side == cap_behind) == (direction == cap_forward);
  return before_point ? crossing.beside_before() : crossing.beside_after();
}

std::vector<COEDGE*> coedges_round(face_face_int const& crossing) {
  std::vector<COEDGE*> fan;
  // Inside an edge the walk goes from partner to partner. At a vertex next() leaves it and the
  // partner of that one arrives there again, so the fan holds a coedge for each face passed. A
  // missing partner at an open border ends the walk early.
  for (COEDGE* coedge = crossing.entering; coedge && std::ranges::find(fan, coedge) == fan.end();) {
    fan.push_back(coedge);
    coedge = crossing.inside_edge() ? coedge->partner() : coedge->next()->partner();
  }
  return fan;
}

// A univex line may not be out, a line on the blank may not be in, and any other must be out, save
// at the poor ends of an intcurve. A missing crossing leaves `build` as it was.
void check_other_ffi(face_face_int const* crossing, cap_travel_side side, cap_direction direction, int_state_type kind,
                     surf_surf_int const* line, bool& build) {
  if (!crossing) return;
  containment const contained = cap_get_cont(crossing, side, direction);
  if (kind == int_state_univex) {
    build = build && contained != cont_out;
  } else if (kind == int_state_on_blank) {
    build = build && contained != cont_in;
  } else if (contained != cont_out) {
    // Near its ends an intersection curve may be too poor to tell "on" from "out".
    build = build && kind == int_state_on_blend && contained == cont_on &&
            beyond_safe_range(line->cur.get(), crossing->param);
  }
}

void check_end_cap_ffi(face_face_int const* crossing, bool& go_on) {
  if (crossing && (coed_univex(crossing->entering) || coed_univex(crossing->leaving))) go_on = false;
}

void cap_add_efint(EDGE* edge, bool at_start, FACE* face, curve_surf_rel before, curve_surf_rel after) {
  edge_face_ptr record = make_end_record(edge, end_from_flag(at_start), face, before, after);
  ATTRIB_EFINT* on_vertex = find_vfint(record->vertex, face);
  if (!on_vertex) on_vertex = new ATTRIB_EFINT(record->vertex, face);
  if (ATTRIB_EFINT* const on_edge = find_efint(edge, face)) {
    // An earlier record may come back here, and the vertex must then be given that one rather than
    // the new one.
    record = insert_by_band(on_edge, record);
  } else {
    new ATTRIB_EFINT(edge, face, record, edge->start_param(), edge->end_param());
  }
  // The first record stays, however many edges at the vertex are recorded later.
  if (!on_vertex->intersect()) on_vertex->set_intersect(record);
}

void cap_add_coincident_efints(EDGE* edge, FACE* face) {
  for (blend_end const end : {at_start, at_end}) cap_add_efint(edge, end == at_start, face, curve_coin, curve_coin);
}

// Leaves the edge alone if a coedge in the partner's ring carries an ATT_CAP_INFO. When the face
// beyond carries one itself, the records are filed under the face that it names.
void mark_coi_coed_efints(COEDGE const* coincident, EDGE* edge) {
  FACE* const beyond = face_across(coincident);
  if (!beyond) return;
  for (COEDGE const* coedge : ring_of(coincident->partner())) {
    if (find_cap_att(coedge)) return;
  }
  if (FACE* const key = find_cap_att(beyond) ? cap_face_of(beyond) : beyond) cap_add_coincident_efints(edge, key);
}

void set_tool_efints(EDGE* edge, bool at_start, face_face_int const* crossing) {
  if (!crossing) return;
  for (COEDGE const* coedge : coedges_round(*crossing)) {
    if (!find_seg_attrib(coedge)) continue;
    FACE* const face = coedge->face();
    // A coincident edge gets the records of both ends at once. If a call for its other end
    // follows, it asks for an unknown record there, but the band overlaps that of the coincident
    // one, which stays.
    if (!find_efint(edge, face) && lies_on_surface(edge, face)) {
      cap_add_coincident_efints(edge, face);
    } else {
      cap_add_efint(edge, at_start, face, curve_unknown, curve_unknown);
    }
  }
}

void cap_add_efints(EDGE* edge, bool at_start, face_face_int const* crossing, bool convex) {
  if (!crossing) return;
  // Starting with the edge's own two faces keeps it from being recorded against them; after that
  // the list keeps a face met by several coedges from being recorded twice.
  ENTITY_LIST done{cap_get_face(edge->coedge()), cap_get_face(edge->coedge()->partner())};
  auto const touch = [&](COEDGE const* coedge) {
    FACE* const face = cap_get_face(coedge);
    if (!face || get_owning_body(face) == get_owning_body(edge) || done.contains(face)) return;
    done.add(face);
    cap_add_efint(edge, at_start, face, curve_unknown, curve_unknown);
  };
  step_limit limit;
  for (COEDGE const* coedge = crossing->entering; coedge; limit.step()) {
    touch(coedge);
    // At a vertex the leaving coedge is visited too, and the walk goes on across that one; inside
    // an edge it goes on across the coedge just visited.
    if (!crossing->inside_edge()) touch(coedge = coedge->next());
    coedge = cap_partner(coedge, convex);
    if (coedge == crossing->entering) break;
  }
}

void add_blank_efints(FACE const* face, FACE* other, QELbox const& box) {
  for (COEDGE const* coedge : coedges_of(face)) {
    EDGE* const edge = coedge->edge();
    if (face_across(coedge) != other || !(get_edge_box(edge) && box)) continue;
    // A record on one shared edge ends the whole pass, not just the work on that edge.
    if (find_efint(edge, other)) return;
    for (bool const at_start : {coedge->sense() == FORWARD, coedge->sense() != FORWARD}) {
      if (box >> (at_start ? edge->start_pos() : edge->end_pos())) {
        cap_add_efint(edge, at_start, other, curve_coin, curve_coin);
      } else {
        // Outside the box, the dummy coincidence is on the side towards the middle of the edge:
        // after its start and before its end.
        cap_add_efint(edge, at_start, other, at_start ? curve_unknown : curve_dummy_coin,
                      at_start ? curve_dummy_coin : curve_unknown);
      }
    }
  }
}

void cap_update_ef_int_tolerance(FACE const* face, ENTITY const* other, QELposition const& point, double tolerance) {
  for (COEDGE const* coedge : coedges_of(face)) {
    ATTRIB_EFINT const* const attrib = find_efint(coedge->edge(), other);
    if (!attrib || (!coedge->edge()->geometry() && !find_cap_att(coedge))) continue;
    for (edge_face_int& record : records_of(attrib->context_get_intersect(coedge))) {
      // The tolerance is both the search distance and the value stored, so it must already be wide
      // enough to reach the recorded point.
      if (record.cs_int && same_point(record.int_point, point, tolerance)) record.cs_int->tolerance = tolerance;
    }
  }
}

// A curve that comes to its crossing from outside is stopped short of it: going forward at speed 2
// to a crossing at parameter 10, the point is taken at 10 - 2.5 * QELresabs. All the slots are
// cleared, as the point no longer sits on a crossing. On false nothing has changed.
bool cap_adjust_for_bad_cont(std::span<face_face_int*> slots, int index, cap_direction direction, curve const* path,
                             QELposition& point) {
  face_face_int const* const crossing = slots[index];
  bool const forward = direction == cap_forward;
  if (!crossing || (forward ? crossing->before : crossing->after) != cont_out) return false;
  double const step = param_step(*path, crossing->param, step_back_factor * QELresabs);
  point = path->eval_position(crossing->param + (forward ? -step : step));
  std::ranges::fill(slots, nullptr);
  return true;
}

}  // namespace qel
