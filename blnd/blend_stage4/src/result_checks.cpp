#include "blnd/blend_stage4/result_checks.hpp"

#include <algorithm>
#include <functional>
#include <vector>

#include "blnd/blend_util_error/blend_errors.hpp"
#include "kernel/blend_surfaces/vbl_surf.hpp"
#include "kernel/model/entity_list.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/boxes.hpp"
#include "kernel/topology/checker.hpp"
#include "kernel/topology/edge_crossings.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/face_clashes.hpp"

namespace {

// All the edges that the blend has made, lengthened or shortened.
ENTITY_LIST edges_at_corners_of(ENTITY_LIST const& faces) {
  ENTITY_LIST vertices, edges;
  for (ENTITY const* face : faces) {
    for (COEDGE const* coedge : coedges_of(face)) vertices.add(coedge->start());
  }
  for (VERTEX const* vertex : vertices.array<VERTEX>()) edges.add(edges_around(vertex));
  return edges;
}

// What is left of an edge or a face that the blend all but uses up.
bool has_sliver(ENTITY_LIST const& edges) {
  constexpr double always_short = 100.0;  // in tolerances
  constexpr double never_short = 10.0;    // in fit tolerances
  constexpr double short_share = 0.01;    // of the longest
  QELinterval sizes;
  for (EDGE const* edge : edges.array<EDGE>()) {
    if (edge->geometry()) sizes |= get_edge_box(edge).diagonal();
  }
  double const limit = std::min(short_share * sizes.end_pt(), never_short * QELresfit);
  return !sizes.empty() && sizes.start_pt() < std::max(limit, always_short * QELresabs);
}

bool has_loose_end(EDGE const* edge) {
  if (std::max(edge->start()->get_tolerance(), edge->end()->get_tolerance()) > QELresabs) return true;
  if (!is_linear_edge(edge) && !is_elliptical_edge(edge)) return false;
  return !same_point(edge_param_pos(edge, edge->start_param()), edge->start()->position()) ||
         !same_point(edge_param_pos(edge, edge->end_param()), edge->end()->position());
}

// A patch fills whatever boundary it is given, even one that no smooth face can.
bool is_patch(FACE const* face) { return face->geometry() && SUR_is_vertex_blend(face->geometry()->equation()); }

// A chamfer that undercuts a curved support, say, meets its neighbours on the wrong side of its own spring.
void reject_twisted_loops(ENTITY_LIST const& edges) {
  ENTITY_LIST loops;
  for (ENTITY const* edge : edges) {
    for (COEDGE const* coedge : coedges_of(edge)) loops.add(coedge->loop());
  }
  for (ENTITY const* loop : loops) {
    if (std::optional<edge_crossing> const found = find_edge_crossing(edges_of(loop), edges))
      bl_sys_error(BL_BLEND_FACES_INTSECT, nullptr, nullptr, found->where);
  }
}

void reject_faults_around(BODY const* blank, ENTITY_LIST const& faces) {
  check_report const report = check_surroundings(blank, faces);
  if (report.ok()) return;
  bool const crossing = report.has(fault_kind::loops_cross) || report.has(fault_kind::folded_face) ||
                        report.has(fault_kind::faces_intersect);
  sys_error(crossing ? BL_BLEND_FACES_INTSECT : BL_UNFIN_SHEET);
}

}  // namespace

void reject_invalid_blend(BODY const* blank, ENTITY_LIST const& blend_faces, bool strained) {
  ENTITY_LIST const edges = edges_at_corners_of(blend_faces);
  if (strained || has_sliver(edges) || std::ranges::any_of(edges.array<EDGE>(), has_loose_end)) {
    reject_faults_around(blank, blend_faces);
  } else {
    std::vector<FACE*> patches = blend_faces.array<FACE>();
    std::erase_if(patches, std::not_fn(is_patch));
    if (!patches.empty()) reject_faults_around(blank, ENTITY_LIST(patches));
    reject_twisted_loops(edges);
  }
  if (std::optional<face_clash> const clash = find_local_clash(blank, blend_faces))
    bl_sys_error(BL_BLEND_FACES_INTSECT, nullptr, nullptr, clash->where);
}
