/*
 * Leaves marks on sheet vertices for the body edges, faces and vertices they touch, and walks or
 * checks the edges round a vertex. set_adjent sorts an intercept, marking a face itself and
 * passing an edge on to set_adjedge. Each setter looks for a mark of the same thing first, so
 * repeated calls add nothing.
 */
#include "blnd/blend_stage1_proto/src/sheet_vertices.hpp"

#include <algorithm>

#include "blnd/blend_attrib/sheet_markers.hpp"
#include "blnd/blend_stage1_proto/src/proto_options.hpp"
#include "blnd/blend_util_error/blend_messages.hpp"
#include "blnd/blend_util_geom/sections.hpp"
#include "blnd/blend_util_init/trace_items.hpp"
#include "kernel/base/errors.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/topology.hpp"

namespace qel {

namespace {

constexpr std::size_t max_edges_at_vertex = 10'000;

template <class Marker, class Test>
bool has_marker(VERTEX const* vertex, Test matches) {
  return std::ranges::any_of(attribs_of<Marker>(vertex), matches);
}

}  // namespace

void set_adjedge(VERTEX* sheet_vertex, EDGE* edge, QELparameter t) {
  // Only the edge is compared: a second call with another t keeps the first parameter.
  if (has_marker<ATTRIB_ADJEDGE>(sheet_vertex, [&](auto const* marker) { return marker->edge() == edge; })) return;
  new ATTRIB_ADJEDGE(sheet_vertex, edge, t);
}

void set_adjent(VERTEX* sheet_vertex, intercept const& icpt) {
  if (icpt.si_rel == si_in_face) {
    FACE* face = icpt.face();
    if (has_marker<ATTRIB_ADJFACE>(sheet_vertex, [&](auto const* marker) { return marker->face() == face; })) return;
    new ATTRIB_ADJFACE(sheet_vertex, face, icpt.face_pars);
  } else if (COEDGE const* coedge = icpt.si_rel == si_unknown ? nullptr : icpt.coedge()) {
    // An intercept on the curve but outside the edge's own range leaves no mark.
    if (coedge->edge()->param_range() >> icpt.edge_par) set_adjedge(sheet_vertex, coedge->edge(), icpt.edge_par);
  }
}

void set_blvertvert(VERTEX* sheet_vertex, VERTEX* body_vertex) {
  QEL_TRACE_ITEMS(blend1_module_header, 40, "\nset_blvertvert on sheet vertex ", sheet_vertex, " for bb vertex ",
                  body_vertex);
  if (has_marker<ATTRIB_XVERT>(sheet_vertex, [&](auto const* marker) { return marker->vertex() == body_vertex; }))
    return;
  new ATTRIB_XVERT(sheet_vertex, body_vertex);
}

std::vector<COEDGE*> edge_ends_at(COEDGE* arriving) {
  std::vector<COEDGE*> found;
  for (COEDGE* coedge = arriving; coedge;) {
    if (found.size() > max_edges_at_vertex) sys_error(BL_NON_MAN_EDVERT);
    found.push_back(coedge);
    if (COEDGE* leaving = coedge->next(); leaving->partner()) {
      coedge = leaving->partner();
    } else {
      // Go on from the far side of the gap.
      found.push_back(leaving);
      // Turns the other way round the vertex until a coedge without a partner, the other side of
      // the gap; the walk then resumes from there towards `arriving`. With edges a, b, c, where a
      // and c are free, starting at b gives b, c, a. The step limit stops a ring that never opens.
      for (std::size_t step = 0; coedge->partner() && step < max_edges_at_vertex; ++step) {
        coedge = coedge->partner()->previous();
      }
    }
    if (coedge == arriving) break;
  }
  return found;
}

bool check_vertex_consistent(VERTEX const* vertex) {
  for (EDGE const* edge : edges_around(vertex)) {
    if (!edge->geometry()) continue;
    QELinterval const range = edge->curve_range();
    // A forward edge starts at the low end of its curve range, a reversed one at the high end.
    double const guess = (edge->start() == vertex) == (edge->sense() == FORWARD) ? range.start_pt() : range.end_pt();
    if (edge->geometry()->equation().test_point_tol(vertex->position(), 0.0, guess)) continue;
    QEL_TRACE_ITEMS(blend1_module_header, 30, "\nTopological inconsistency at vertex: ", vertex->position());
    return false;
  }
  return true;
}

bool bl_check_vertices_consistent(EDGE const* edge) {
  if (!bl_smooth_check.on() || is_TEDGE(edge)) return true;
  return check_vertex_consistent(edge->start()) && check_vertex_consistent(edge->end());
}

}  // namespace qel
