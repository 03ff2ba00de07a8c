/*
 * Judges how faces meet along edges and how edges meet at vertices. The edge tests reduce a
 * bl_ed_convexity, taken at the start, middle, end or a given parameter, to a yes or no or to a
 * coarser class. The vertex tests either collect all edges that can be reached or walk the coedges
 * round the vertex as a coedge_fan. A walk marked open has met a boundary, so tests that need the
 * other side start a second walk from the partner of the first coedge.
 */
#include "blnd/blend_util_geom/smoothness.hpp"

#include <algorithm>
#include <cmath>

#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/vertex_walks.hpp"
#include "blnd/blend_util_init/blend_debug.hpp"
#include "blnd/blend_util_init/blend_enums.hpp"
#include "blnd/blend_util_init/trace_items.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/adjacency.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/split_merge.hpp"

namespace qel {

namespace {

// The exact kind is handed back before it is reduced to a yes or no, so the caller needn't
// evaluate the edge twice.
bool report_smooth(bl_ed_convexity kind, opt_ref<bl_ed_convexity> convexity) {
  convexity.set(kind);
  return is_smooth_convexity(kind);
}

COEDGE* first_coedge(VERTEX const* vertex) { return vertex->edge() ? vertex->edge()->coedge() : nullptr; }

// Undefined for an edge that has no say in the convexity of its vertices.
bl_ed_convexity decisive_convexity(EDGE const* edge) {
  COEDGE const* coedge = edge->coedge();
  // Passes only an edge with two coedges that are each other's partner. A sheet boundary has no
  // partner, and in a ring of three the second step doesn't lead back.
  if (!coedge || !coedge->partner() || coedge->partner()->partner() != coedge) return bl_ed_undefined;
  bl_ed_convexity const kind = bl_edge_mid_convex(edge);
  // A plain smooth or cusp edge has no convex or concave side. Kinds such as bl_ed_convex_smooth
  // do have one and are kept.
  return kind == bl_ed_smooth || kind == bl_ed_cusp ? bl_ed_undefined : kind;
}

// The curvature goes with the direction because the tolerance of same_dir depends on it.
struct heading {
  QELunit_vector direction;
  double curvature;
};

heading heading_at(COEDGE const* coedge, blend_end end) {
  if (end == at_start) return {coedge_start_dir(coedge), coedge_start_curv(coedge).len()};
  return {coedge_end_dir(coedge), coedge_end_curv(coedge).len()};
}

bool same_heading(heading const& a, heading const& b) {
  // The more strongly curved of the two sets the tolerance, so the order of the arguments doesn't
  // matter.
  return same_dir(a.direction, b.direction, std::max(a.curvature, b.curvature));
}

}  // namespace

bool bl_edge_param_smooth(EDGE* edge, double t, opt_ref<bl_ed_convexity> convexity) {
  return report_smooth(bl_edge_param_convex(edge, t), convexity);
}

bool bl_edge_start_smooth(EDGE* edge, opt_ref<bl_ed_convexity> convexity) {
  return report_smooth(bl_edge_start_convex(edge), convexity);
}

bool bl_edge_mid_smooth(EDGE* edge, opt_ref<bl_ed_convexity> convexity) {
  return report_smooth(bl_edge_mid_convex(edge), convexity);
}

bool bl_edge_end_smooth(EDGE* edge, opt_ref<bl_ed_convexity> convexity) {
  return report_smooth(bl_edge_end_convex(edge), convexity);
}

bool vertex_univex(VERTEX* vertex, opt_ref<bl_ed_convexity> convexity) {
  QEL_TRACE_ITEMS(blend1_module_header, 40, "\nTesting convexity of vertex ", vertex);
  // Set at the outset so that each false result leaves the caller with bl_ed_undefined.
  convexity.set(bl_ed_undefined);
  ENTITY_LIST edges;
  bool non_manifold = false;
  bool sheet_edge = false;
  gather_edges_at_vertex(vertex, edges, non_manifold, sheet_edge);
  if (non_manifold) sys_error(BL_NON_MAN_EDVERT);

  bl_ed_convexity common = bl_ed_undefined;
  for (EDGE const* edge : edges.array<EDGE>()) {
    bl_ed_convexity const kind = decisive_convexity(edge);
    if (kind == bl_ed_undefined) continue;
    bool const convex = kind == bl_ed_convex || kind == bl_ed_convex_smooth;
    QEL_TRACE_ITEMS(blend1_module_header, 40,
                    common == bl_ed_undefined ? "\n\tstart_convex con" : "\n\tthis_convex con",
                    convex ? "vex " : "cave ", edge);
    // Looks for the opposite of the present kind. Convex, convex_smooth, concave: the first two
    // leave common at bl_ed_convex, and the third finds its opposite there and ends the test.
    if (common == (convex ? bl_ed_concave : bl_ed_convex)) {
      QEL_TRACE(blend1_module_header, 40, "\n\tresult: not univex (opp cvxty found)");
      return false;
    }
    common = convex ? bl_ed_convex : bl_ed_concave;
  }
  QEL_TRACE(blend1_module_header, 40,
            common == bl_ed_undefined ? "\n\tresult F (no cvxty defined)" : "\n\tresult: univex");
  convexity.set(common);
  return common != bl_ed_undefined;
}

bool vertex_cuspate(VERTEX* vertex) {
  COEDGE* first = first_coedge(vertex);
  if (!first) return false;
  auto const heading_of = [&](COEDGE const* coedge) {
    return heading_at(coedge, coedge->start() == vertex ? at_start : at_end);
  };

  coedge_fan const fan = fan_beyond(first, vertex);
  // The walk is compared pair by pair, each edge with the one before it, so it has to begin with
  // the heading of the edge it starts from.
  heading previous = heading_of(first);
  for (COEDGE const* coedge : fan.coedges) {
    heading const current = heading_of(coedge);
    if (same_heading(previous, current)) return true;
    previous = current;
  }
  // An open walk has seen only one side of the first edge, and the other side is reached through
  // its partner. A closed walk has gone all the way round, so nothing is left to test.
  if (!fan.open || !first->partner()) return false;
  heading const reference = heading_of(first->partner());
  return std::ranges::any_of(fan_beyond(first->partner(), vertex).coedges,
                             [&](COEDGE const* coedge) { return same_heading(reference, heading_of(coedge)); });
}

// The count comes first, so headings are evaluated only at vertices with exactly three edges.
bool cuspate(VERTEX* vertex) { return num_edges_at_vertex(vertex) == 3 && vertex_cuspate(vertex); }

bool same_dir(QELunit_vector const& a, QELunit_vector const& b, double curvature) {
  // The sine alone can't tell parallel from opposite directions, so opposite and perpendicular
  // ones are ruled out here.
  if (dot(a, b) <= QELresnor) return false;
  double const sine = cross(a, b).len();
  // A curve of curvature k turns by about sqrt(2 * k * d) while it strays a distance d from its
  // tangent, so a smaller angle can't be told from none within QELresabs. With a distance of 1e-6
  // and a curvature of 2 the limit is 0.002. For straight edges this limit is zero and QELresnor
  // alone decides.
  return sine < QELresnor || sine < std::sqrt(2.0 * QELresabs * std::fabs(curvature));
}

bool same_dir(COEDGE* first, COEDGE* second) {
  heading const arriving = heading_at(first, at_end);
  heading const leaving = heading_at(second, at_start);
  bool const same = same_heading(arriving, leaving);
  QEL_TRACE_ITEMS(blend1_module_header, 40, "\nsame_dir for coedges ", first, " ", second, " curv ",
                  std::max(arriving.curvature, leaving.curvature), " result ", same);
  return same;
}

int num_edges_at_vertex(VERTEX* vertex) {
  COEDGE* first = first_coedge(vertex);
  if (!first) return 0;
  coedge_fan const fan = fan_beyond(first, vertex);
  std::size_t count = fan.coedges.size();
  if (!fan.open) return static_cast<int>(count);

  // An open walk lists neither the edge that it starts from nor the boundary edge that stops it.
  count += 2;
  // The starting edge is already counted, so this side adds only its own boundary edge. With 2
  // coedges beyond the first and 1 beyond the partner the count is 2 + 2 + 1 + 1 = 6.
  if (first->partner()) count += fan_beyond(first->partner(), vertex).coedges.size() + 1;
  return static_cast<int>(count);
}

// Reports non-manifold and sheet edges through the flags and leaves the verdict to the caller;
// only a vertex with no edge is an error here.
int gather_edges_at_vertex(VERTEX* vertex, ENTITY_LIST& edges, bool& non_manifold, bool& sheet_edge) {
  if (!vertex->edge()) sys_error(BL_NON_MAN_EDVERT);
  edges.add(vertex->edge());
  non_manifold = sheet_edge = false;
  // The list grows while it is walked, so edges added below get their turn too. The loop ends only
  // because add passes over an edge that is already listed.
  for (ENTITY const* edge : edges) {
    std::vector<COEDGE*> const ring = coedges_of(edge);
    for (COEDGE const* coedge : ring) {
      // A coedge that ends at the vertex is followed there by its next; one that starts there is
      // preceded by its previous. Either way the neighbour meets the same vertex.
      COEDGE const* neighbour = coedge->end() == vertex ? coedge->next() : coedge->previous();
      if (neighbour) edges.add(neighbour->edge());
    }
    sheet_edge = sheet_edge || ring.size() == 1;
    non_manifold = non_manifold || ring.size() > 2;
  }
  QEL_TRACE_ITEMS(blend1_module_header, 40, "\n\tgather_edges_at_vertex called for vertex ", vertex, "\n\t\t",
                  edges.count(), " edges found", sheet_edge ? " sheet_edge_met" : "",
                  non_manifold ? " non_man_edge_met" : "");
  return edges.count();
}

bool sheet_v(VERTEX* vertex) {
  COEDGE* first = first_coedge(vertex);
  return first && (!first->partner() || fan_beyond(first, vertex).open);
}

bool smooth(COEDGE const* coedge) { return bl_edge_mid_smooth(coedge->edge()); }

bool start_smooth(COEDGE const* coedge) {
  // A REVERSED coedge starts where its edge ends.
  return coedge->sense() == FORWARD ? bl_edge_start_smooth(coedge->edge()) : bl_edge_end_smooth(coedge->edge());
}

int num_smooth_edges_at_vertex(VERTEX* vertex, opt_ref<EDGE*> first) {
  // The walk below starts from a single edge, so it can't cover a vertex that holds several
  // separate groups of edges.
  if (vertex->count_edges() > 1) sys_error(BL_NON_MAN_EDVERT);
  std::vector<COEDGE*> coedges = fan_round(vertex->edge(), vertex).coedges;
  // The partner test comes first, so a boundary coedge is dropped without its convexity being
  // evaluated.
  std::erase_if(coedges, [](COEDGE const* coedge) { return !coedge->partner() || !smooth(coedge); });
  first.set(coedges.empty() ? nullptr : coedges.front()->edge());
  return static_cast<int>(coedges.size());
}

bool vertex_smooth(VERTEX* vertex) {
  coedge_fan const fan = fan_round(vertex->edge(), vertex, false);
  // all_of is true for an empty list, so a vertex with no coedges has to be refused separately.
  if (fan.open || fan.coedges.empty() || !std::ranges::all_of(fan.coedges, start_smooth)) return false;
  QEL_TRACE_ITEMS(blend1_module_header, 40, "smooth_vertex returning true for vertex ", vertex);
  return true;
}

EDGE* rest_of_divided_edge(EDGE const* edge, VERTEX const* vertex) {
  constexpr double angle = 1e-5;
  std::vector<EDGE*> edges = edges_around(vertex);
  std::size_t const all = edges.size();
  std::erase_if(edges, parts_nothing);
  // Two edges must be left that do part something, and at least one other must have been dropped.
  // If the vertex had just two edges from the start, nothing divides them here and the answer is
  // null.
  if (edges.size() != 2 || all == 2) return nullptr;
  // The comparison serves as the index: if edge is at 0 it gives 1, otherwise 0.
  EDGE* const other = edges[edges[0] == edge];
  return biparallel(edge_dir_at(edge, vertex), edge_dir_at(other, vertex), angle) ? other : nullptr;
}

int cap_edge_convexity(EDGE* edge) {
  // Indexed by bl_ed_convexity, so the entries must keep its order up to bl_ed_cusp; a later kind
  // gives cvty_unset.
  constexpr cvty bits[] = {cvty_unset,
                           cvty_convex,
                           cvty_concave,
                           cvty_convex | cvty_tangent,
                           cvty_concave | cvty_tangent,
                           cvty_tangent,
                           cvty_convex | cvty_knife,
                           cvty_concave | cvty_knife,
                           cvty_knife};
  bl_ed_convexity const kind = bl_edge_mid_convex(edge);
  return kind <= bl_ed_cusp ? bits[kind] : cvty_unset;
}

edge_convexity_class blend_edge_convexity(EDGE const* edge) {
  bl_ed_convexity const kind = bl_edge_mid_convex(edge);
  // Smoothness is tested first, so a kind that passes here is never classed as convex or concave.
  if (is_smooth_convexity(kind)) return smooth_edge_class;
  if (is_convex_kind(kind)) return convex_edge_class;
  return is_concave_kind(kind) ? concave_edge_class : other_edge_class;
}

COEDGE* coedge_leading_round_tip(EDGE const* edge, VERTEX const* vertex) {
  for (COEDGE* own : coedges_of(edge)) {
    FACE const* const face = own->face();
    // Cylinders share the cone type but have no apex, so they are left out along with all other
    // surfaces.
    if (!face || !is_CONE(face->geometry()) || as<cone>(face->geometry()->equation()).cylinder()) continue;
    // The apex test needs the coedge that leaves the vertex: own if it starts there, otherwise the
    // one after it.
    if (!coedge_start_at_apex(own->start() == vertex ? own : own->next())) continue;
    ellipse const& base = as<cone>(face->geometry()->equation()).base;
    QELvector const outwards = perpendicular_part(coedge_mid_pos(own) - base.centre, base.normal);
    // outwards points from the axis to the face. With outwards (2, 0, 0) and a normal of (-0.8, 0,
    // 0.6) the product is -1.6, so the face looks towards its axis and is hollow.
    bool const is_hollow = dot(coedge_mid_norm(own), outwards) < 0.0;
    // A hollow cone fits a convex edge, and a cone that isn't hollow fits an edge of any other
    // class.
    if (is_hollow == (blend_edge_convexity(edge) == convex_edge_class)) return own;
  }
  return nullptr;
}

}  // namespace qel
