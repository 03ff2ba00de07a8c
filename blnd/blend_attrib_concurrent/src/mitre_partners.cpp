/*
 * Finds the blend that another one has to mitre against at an end, tells whether a blend has to
 * wait for a chain that may still arrive, and estimates how far the mitre extends. The number of
 * an end is turned into a vertex through the order of the two supports, and the edges round that
 * vertex are then searched for blends. The estimate reads `mitre_blend` and `end_vertex` of the
 * march, so a partner must have been entered there beforehand.
 */
#include "blnd/blend_attrib_concurrent/mitre_partners.hpp"

#include <algorithm>
#include <cmath>
#include <vector>

#include "blnd/blend_attrib_concurrent/blend_definition.hpp"
#include "blnd/blend_attrib_concurrent/concurrent_blend.hpp"
#include "blnd/blend_attrib_concurrent/march_record.hpp"
#include "blnd/blend_attrib_concurrent/src/support_boundaries.hpp"
#include "blnd/blend_stage1_graph/blend_graph.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/support_entity.hpp"
#include "blnd/blend_util_init/blend_context.hpp"
#include "kernel/base/tolerances.hpp"
#include "kernel/geometry/surface.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/edge_convexity.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

// Between the outward normals of the two faces of an edge.
double cosa_btw_normals_at_pt(QELposition const& point, COEDGE const* coedge) {
  FACE const* const faces[] = {coedge->face(), coedge->partner() ? coedge->partner()->face() : nullptr};
  // Without two faces the edge counts as one at a right angle, with sine 1.
  if (!faces[0] || !faces[1] || !faces[0]->geometry() || !faces[1]->geometry()) return 0.0;
  // Rounding can take the product just past 1, and the square root of 1 - cosine * cosine would
  // then not be a number.
  return std::clamp(sg_get_face_normal(faces[0], point) % sg_get_face_normal(faces[1], point), -1.0, 1.0);
}

// One that has its face already must have come to the vertex. A member of a chain may have passed the edge by, or may
// still have to come this way.
bool may_end_at(ATTRIB_CONC_BLEND const& blend, VERTEX const* vertex) {
  if (blend.n_sheet_faces() == 0) return blend.primary();
  march_record const* const march = blend.march();
  return march && (march->end_vertex[0] == vertex || march->end_vertex[1] == vertex);
}

// Along one of the further edges at the vertex.
bool chain_may_reach(ATTRIB_CONC_BLEND const& blend, EDGE const& own, VERTEX const* vertex) {
  // Bounds the walk, which could otherwise circle for ever in a closed loop of edges without a
  // blend.
  constexpr int longest_chain = 1000;
  std::vector<EDGE*> const edges = edges_around(vertex);
  if (edges.size() < 3) return false;
  for (EDGE const* first : edges) {
    EDGE const* edge = first;
    VERTEX const* ahead = vertex;
    for (int i = 0; i < longest_chain && edge && edge != &own && !find<ATTRIB_CONC_BLEND>(edge); ++i) {
      ahead = edge->start() == ahead ? edge->end() : edge->start();
      edge = edge_straight_on(edge, ahead);
    }
    // A blend on `first` itself is a direct neighbour and not a chain, so the edge must lie
    // further on. One that has sheet faces already is not waited for.
    auto const* const there = edge && edge != first && edge != &own ? find<ATTRIB_CONC_BLEND>(edge) : nullptr;
    if (there && there != &blend && !there->is_zero() && there->n_sheet_faces() == 0 && is_made_too(there)) return true;
  }
  return false;
}

}  // namespace

// Null gives false. A blend that is not primary, or a call without a current graph, gives true;
// otherwise the graph has to list the blend.
bool is_made_too(ATTRIB_BLEND const* blend) {
  blend_graph const* const graph = current_blend_graph();
  return blend && (!blend->primary() || !graph || graph->all_imp_atts()->contains(blend));
}

std::optional<bool> edge_orientation_wrt_blend(ATTRIB_CONC_BLEND const& blend) {
  auto const* const edge = entity_cast<EDGE>(blend.owner());
  COEDGE const* coedge = edge ? edge->coedge() : nullptr;
  if (coedge && coedge->sense() == REVERSED) coedge = coedge->partner();
  if (!coedge || !coedge->partner() || !blend.march()) return std::nullopt;
  ENTITY const* const faces[] = {coedge->face(), coedge->partner()->face()};
  ENTITY const* const supports[] = {blend.march()->support(0)->entity, blend.march()->support(1)->entity};
  // One match is enough, so the other support may be something else by now: with faces A and B,
  // supports A and X give false, and X and A give true.
  if (supports[0] == faces[0] || supports[1] == faces[1]) return false;
  if (supports[0] == faces[1] || supports[1] == faces[0]) return true;
  return std::nullopt;
}

VERTEX* vertex_ahead(ATTRIB_CONC_BLEND const& blend, int end) {
  std::optional<bool> const reversed = edge_orientation_wrt_blend(blend);
  if (!reversed) return nullptr;
  auto const* const edge = static_cast<EDGE const*>(blend.owner());
  // End 0 is the start of an edge that runs with the blend, and the end of one that runs against
  // it.
  return (end == 0) != *reversed ? edge->start() : edge->end();
}

mitre_partner find_blend_to_mitre_against(ATTRIB_CONC_BLEND const& blend, int end) {
  VERTEX* const vertex = vertex_ahead(blend, end);
  if (!vertex) return {};
  std::vector<EDGE*> const edges = edges_around(vertex);
  if (edges.size() < 3 || is_made_too(find<ATTRIB_BLEND>(vertex))) return {};
  for (EDGE const* other : edges) {
    auto* const there = other != blend.owner() ? find<ATTRIB_CONC_BLEND>(other) : nullptr;
    // The first that fits wins, in the order of edges_around.
    if (there && !there->is_zero() && is_made_too(there) && may_end_at(*there, vertex)) return {there, vertex};
  }
  return {};
}

bool waits_for_chain(ATTRIB_CONC_BLEND const& blend) {
  auto* const own = entity_cast<EDGE>(blend.owner());
  return own && (chain_may_reach(blend, *own, own->start()) || chain_may_reach(blend, *own, own->end()));
}

double predict_mitre_extent(ATTRIB_CONC_BLEND const& blend, int end, blend_slice const& slice,
                            EDGE* const (&crossed)[2]) {
  constexpr double more_than_enough = 10.0;  // as a multiple of the radius
  constexpr double margin = 1.25;
  constexpr double wide_margin = 1.5;
  march_record const& march = *blend.march();
  double const radius = march.radius(slice.v, 0);
  double const other_radius = march.mitre_blend[end]->definition()->radius(0.0);
  std::vector<EDGE*> edges = edges_around(march.end_vertex[end]);
  if (edges.size() != 3) return radius;
  std::erase_if(edges,
                [&](EDGE const* edge) { return edge == blend.owner() || edge == march.mitre_blend[end]->owner(); });
  if (edges.empty()) return radius;
  EDGE const* const third = edges.front();
  int const side = crossed[0] == third ? 0 : 1;
  if (crossed[side] != third) return more_than_enough * radius;

  QELposition const& point = slice.get_spring_pos(side);
  bl_ed_convexity const kind = bl_edge_param_convex(third, closest_point_on_edge(third, point).param);
  // The ball would have rolled on over a smooth edge if it fitted there.
  if (is_smooth_convexity(kind)) bl_sys_error(BL_BLEND_TOO_BIG, blend.owner());
  if ((kind != bl_ed_convex && kind != bl_ed_concave) || march.convexity == convexity_unknown) {
    sys_error(BL_INTERNAL_ERR);
  }
  double const cosine = cosa_btw_normals_at_pt(point, third->coedge());
  double const sine = std::sqrt(1.0 - cosine * cosine);
  bool const same_way = (kind == bl_ed_convex) == (march.convexity == blend_is_convex);
  if (same_way) {
    if (std::fabs(radius - other_radius) < QELresabs) return 0.0;
    if (other_radius < radius) {
      return sine > QELresnor ? margin * (radius * cosine - other_radius) / sine : radius;
    }
    // The first entry decides unless it lies on the boundary; then the second does.
    int const still_inside = slice.containment[0] == point_boundary_face ? 1 : 0;
    return slice.containment[still_inside] == point_inside_face ? more_than_enough * radius : 0.0;
  }
  // For radius 1, other radius 2 and faces at a right angle this gives 1.25 * (2 - 0) / 1 = 2.5.
  // Nearly parallel normals would divide by about 0, so they give the plain radius.
  if (radius < other_radius) {
    return sine > QELresnor ? margin * (other_radius - radius * cosine) / sine : radius;
  }
  // The result is 1.5 times the radius times the tangent of half the angle between the normals, so
  // 1.5 radii at a right angle. Opposite normals make the divisor 0 and give the plain radius.
  double const half_cosine = std::sqrt(0.5 * (1.0 + cosine));
  return half_cosine > QELresnor ? wide_margin * radius * std::sqrt(0.5 * (1.0 - cosine)) / half_cosine : radius;
}

}  // namespace qel
