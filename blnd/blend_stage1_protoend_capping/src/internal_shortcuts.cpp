/*
 * Spares a surface intersection where two faces already meet in an edge, by using the curve of
 * that edge. cap_find_coi_edge notes such an edge on the next state as the boundary crosses from
 * one blank face to another, and cap_deduce_blank_intn later turns it into a line stored on the
 * face. One record gathers the lines of several edges between the same faces. It lasts only while
 * each request brings an edge; the first one without drops it, so that the whole intersection is
 * computed.
 */
#include "blnd/blend_stage1_protoend_capping/internal_shortcuts.hpp"

#include "blnd/blend_stage1_protoend_capping/cap_topology.hpp"
#include "blnd/blend_stage1_protoend_capping/capping_records.hpp"
#include "blnd/blend_stage1_protoend_capping/search_states.hpp"
#include "blnd/blend_stage1_protoend_capping/src/edge_lines.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "blnd/blend_util_geom/vertex_walks.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/blend_surfaces/spring_int_cur.hpp"
#include "kernel/boolean/face_face_int.hpp"
#include "kernel/geometry/extend.hpp"
#include "kernel/geometry/intcurve.hpp"
#include "kernel/topology/edge_convexity.hpp"

namespace qel {

namespace {

// For a curve that has no range of its own.
constexpr double nominal_reach = 1000.0;

// The order counts: the coedge itself must be on `own`, so of the two coedges of an edge only one
// passes.
bool lies_between(COEDGE const* coedge, FACE const* own, FACE const* other) {
  return coedge->face() == own && coedge->partner() && coedge->partner()->face() == other;
}

// Only the spring of a blend can be continued exactly where its faces are tangent.
bool is_extensible_spring(COEDGE const* coedge) {
  CURVE const* geometry = coedge->edge()->geometry();
  if (!caps_along_springs_may_follow_them() || !geometry || !int_cur_of<blend_int_cur>(geometry->equation()))
    return false;
  bool const on_splines = is_SPLINE(coedge->face()->geometry()) && is_SPLINE(coedge->partner()->face()->geometry());
  // Between two splines the spring can be continued only if it carries its parameter curves on
  // both of them.
  return !on_splines || (geometry->equation().has_pcur(1) && geometry->equation().has_pcur(2));
}

surf_surf_list line_along(COEDGE const* coedge, FACE const* other, cap_edge_kind kind, QELbox const& box) {
  EDGE* const edge = coedge->edge();
  auto line = std::make_unique<surf_surf_int>(edge->oriented_curve());
  // A smooth edge is prolonged at one end, and parameter curves taken from the edge would not
  // reach over the added part. A sharp edge is used as it is, with both.
  if (kind == cap_smooth_forward || kind == cap_smooth_reversed) {
    bl_extend_cu_to_box(*line->cur, box, kind == cap_smooth_forward);
  } else {
    line->pcur1 = pcurve_of(coedge, coedge->sense());
    line->pcur2 = pcurve_of(coedge->partner(), coedge->partner()->sense());
  }

  // Where another edge between the same two faces takes over, this line stops.
  for (blend_end const end : {at_start, at_end}) {
    // A reversed coedge ends where its edge starts, so the neighbour at the edge's start is then
    // the next one. A closed edge may be its own neighbour, and does not stop itself.
    COEDGE const* onward = (end == at_start) != coedge->sense() ? coedge->previous() : coedge->next();
    if (onward != coedge && lies_between(onward, coedge->face(), other)) terminate_at(*line, edge, end);
  }

  int const convexity = cap_edge_convexity(edge);
  if (convexity & cvty_tangent) {
    set_tangent_relations(*line);
  } else {
    set_crossing_relations(*line, (coedge->sense() == FORWARD) == bool(convexity & cvty_convex));
  }
  return line;
}

}  // namespace

void cap_find_coi_edge(int_state* from, int_state* to, face_face_int const* crossing) {
  if (!crossing || !crossing->leaving || from->type() != int_state_on_blank || to->type() != int_state_on_blank) return;
  cap_info const* info = from->info();
  // `own` is the face that the cap coedge will run on, and changes places with `other` between the
  // two ends of the blend.
  FACE const* own = info->end == at_start ? to->face1() : to->face2();
  FACE const* other = info->end == at_start ? to->face2() : to->face1();
  if (crossing->inside_edge()) {
    if (lies_between(crossing->leaving, own, other)) to->set_edge(crossing->leaving->edge(), cap_sharp_edge);
    return;
  }

  // At a vertex the first edge between the two faces decides, even if it turns out not to be
  // usable.
  for (COEDGE const* coedge : fan_from(crossing->leaving).coedges) {
    if (!lies_between(coedge, own, other)) continue;
    int const convexity = cap_edge_convexity(coedge->edge());
    if (!(convexity & cvty_tangent)) {
      // A convex blend takes only an edge that is not convex, and the reverse.
      if (bool(convexity & cvty_convex) != info->convex) to->set_edge(coedge->edge(), cap_sharp_edge);
    } else if (is_extensible_spring(coedge)) {
      // The kind also tells line_along which end to prolong: forward the start of the curve,
      // reversed its end.
      to->set_edge(coedge->edge(), coedge->sense() == FORWARD ? cap_smooth_forward : cap_smooth_reversed);
    }
    return;
  }
}

ATTRIB_FACEINT* cap_deduce_blank_intn(FACE* face, FACE* other, int_state* state, ENTITY_LIST& face_ints) {
  ATTRIB_FACEINT* known = find_faceint(face, other);
  ATTRIB_BOX* deduced = find_box_att(known);
  // A result without edges comes from a real intersection and is complete, so there is nothing to
  // deduce.
  if (known && !(deduced && deduced->has_edges())) return nullptr;

  EDGE* const edge = state->edge();
  if (!edge) {
    if (known) {
      face_ints.remove(known);
      known->lose();
    }
    return nullptr;
  }
  if (!known) {
    known = new ATTRIB_FACEINT(face, other);
    deduced = new ATTRIB_BOX(known);
    face_ints.add(known);
  }
  // This edge has given its line before; a second one would make the same curve a candidate twice.
  if (deduced->_lookup(edge) >= 0) return known;

  deduced->add(edge);
  COEDGE const* coedge = edge->coedge()->face() == face ? edge->coedge() : edge->coedge()->partner();
  insert_records(known->edit_intersect(), line_along(coedge, other, state->edge_kind(), state->info()->box));
  return known;
}

bool bl_extend_cu_to_box(curve& extended, QELbox const& box, bool at_start) {
  extended.unlimit();
  if (extended.param_range().empty() || extended.param_range().infinite()) {
    // On a large body the box may lie far from where the line's parameter starts.
    double const middle = box.finite() && !box.empty() ? extended.foot_param(box.mid()) : 0.0;
    // The range spans both the origin and the box. With the box at parameter 5000 it becomes -1000
    // to 6000.
    extended.limit(QELinterval(-nominal_reach, nominal_reach) | enlarge_interval(QELinterval(middle), nominal_reach));
  }
  if (extended.closed()) return true;

  QELinterval const range = extended.param_range();
  double const end = at_start ? range.start_pt() : range.end_pt();
  double const speed = extended.eval_deriv_len(end);
  // An end outside the box already reaches far enough, and where the curve hardly moves no useful
  // step can be found.
  if (!(box >> extended.eval_position(end)) || speed <= QELresnor) return true;
  // Turns one box diagonal into parameter length. With a diagonal of 30 and a speed of 2 the step
  // is 15, so an end at 10 moves to 25.
  double const step = box.diagonal() / speed;
  if (step > QELresnor) extend_curve(extended, range | (at_start ? end - step : end + step));
  return true;
}

}  // namespace qel
