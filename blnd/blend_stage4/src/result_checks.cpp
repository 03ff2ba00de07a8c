#include "blnd/blend_stage4/result_checks.hpp"

#include <algorithm>
#include <functional>
#include <vector>

#include "blnd/blend_util_error/blend_errors.hpp"
#include "kernel/base/messages/boolean.hpp"
#include "kernel/blend_surfaces/vbl_surf.hpp"
#include "kernel/model/entity_list.hpp"
#include "kernel/model/geometry_holders.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/adjacency.hpp"
#include "kernel/topology/boxes.hpp"
#include "kernel/topology/checker.hpp"
#include "kernel/topology/edge_crossings.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/face_clashes.hpp"

namespace qel {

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

// Radii that are only nearly equal are taken as one, and the gaps that this leaves can add up.
bool is_off_its_faces(EDGE const* edge) {
  constexpr double noticeable = 0.01;  // in tolerances
  QELposition const middle = edge_mid_pos(edge);
  return std::ranges::any_of(coedges_of(edge), [&](COEDGE const* coedge) {
    SURFACE const* const shape = coedge->face()->geometry();
    return shape && !shape->equation().parametric() &&
           !same_point(shape->equation().find_foot(middle).point, middle, noticeable * QELresabs);
  });
}

bool is_loose(EDGE const* edge) {
  if (std::max(edge->start()->get_tolerance(), edge->end()->get_tolerance()) > QELresabs) return true;
  if (!is_linear_edge(edge) && !is_elliptical_edge(edge)) return false;
  return !same_point(edge_param_pos(edge, edge->start_param()), edge->start()->position()) ||
         !same_point(edge_param_pos(edge, edge->end_param()), edge->end()->position()) || is_off_its_faces(edge);
}

// Where the ball only just passes between its supports, the spine may go straight on through that place, and the arcs
// beyond it are then on the wrong side of the ball.
bool turns_over(FACE const* face) {
  return std::ranges::any_of(coedges_of(face), [](COEDGE const* coedge) {
    if (!is_manifold(coedge) || !is_tangent_cvty(coedge->edge()->get_convexity())) return false;
    auto const opposed_at = [&](double share) {
      double const t = coedge->param_range().interpolate(share);
      return dot(coedge_param_norm(coedge, t), coedge_param_norm(coedge->partner(), -t)) < 0.0;
    };
    return opposed_at(0.05) || opposed_at(0.95);
  });
}

// A patch fills whatever boundary it is given, even one that no smooth face can. Any other face has more than four
// sides only where it runs into something, and a marched one has three where it shrinks to a point and may turn over.
bool is_intricate(FACE const* face) {
  if (!face->geometry()) return false;
  surface const& shape = face->geometry()->equation();
  std::size_t const sides = coedges_of(face).size();
  return sides > 4 || SUR_is_vertex_blend(shape) || (shape.parametric() && (sides == 3 || turns_over(face)));
}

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

// Chamfers that exactly use up what lies between them leave two lines round no area, or two planes round no volume.
void reject_collapses(ENTITY_LIST const& edges) {
  for (EDGE const* edge : edges.array<EDGE>()) {
    if (!is_linear_edge(edge)) continue;
    COEDGE const* const first = edge->coedge();
    for (COEDGE const* coedge : {first, static_cast<COEDGE const*>(first->partner())}) {
      if (!coedge || coedge->next() != coedge->previous() || coedge->next()->edge() == edge) continue;
      if (is_linear_edge(coedge->next()->edge())) bl_sys_error(BL_UNFIN_SHEET, nullptr, nullptr, edge_mid_pos(edge));
    }
    COEDGE const* const second = first->partner();
    if (!second || second->sense() == first->sense()) continue;
    if (is_PLANE(first->face()->geometry()) && is_PLANE(second->face()->geometry()) &&
        (coedge_start_norm(first) + coedge_start_norm(second)).is_zero(QELresnor))
      bl_sys_error(BL_BLEND_FACES_INTSECT, nullptr, nullptr, edge_mid_pos(edge));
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
  reject_collapses(edges);
  reject_twisted_loops(edges);
  std::vector<FACE*> doubtful = blend_faces.array<FACE>();
  if (!strained && !has_sliver(edges) && std::ranges::none_of(edges.array<EDGE>(), is_loose))
    std::erase_if(doubtful, std::not_fn(is_intricate));
  if (!doubtful.empty()) reject_faults_around(blank, ENTITY_LIST(doubtful));
  if (std::optional<face_clash> const clash = find_local_clash(blank, blend_faces))
    bl_sys_error(BL_BLEND_FACES_INTSECT, nullptr, nullptr, clash->where);
}

blend_site::blend_site(ENTITY_LIST const& blended) {
  ENTITY_LIST ends, faces;
  for (ENTITY* entity : blended) {
    if (entity->is_lost()) continue;
    box_ |= get_entity_box(entity);
    if (auto const* edge = entity_cast<EDGE>(entity)) {
      ends.add(edge->start());
      ends.add(edge->end());
    }
  }
  for (VERTEX const* vertex : ends.array<VERTEX>()) {
    for (COEDGE const* coedge : coedges_leaving(vertex)) faces.add(coedge->face());
  }
  for (FACE const* face : faces.array<FACE>()) {
    if (many_loops_of(face)) continue;
    for (COEDGE const* coedge : coedges_of(face)) {
      if (!ends.contains(coedge->start())) bystanders_.push_back(coedge->start());
    }
  }
}

void blend_site::reject_damage(BODY const* blank, ENTITY_LIST const& blend_faces) const {
  if (blend_faces.empty()) return;
  if (std::ranges::any_of(bystanders_, &ENTITY::is_lost)) reject_faults_around(blank, blend_faces);
  QELbox region = box_;
  for (FACE const* face : blend_faces.array<FACE>()) region |= get_face_box(face);
  if (strands_a_shell(static_cast<FACE const*>(blend_faces.first()), region)) sys_error(BOOL_INCONSISTENT_RELATIONS);
}

}  // namespace qel
