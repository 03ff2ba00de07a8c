/*
 * Gathers the edges over which one blend runs on, by walking from vertex to vertex while the next
 * edge is tangent to the last. One search grows a list of edges and vertices while it loops over
 * that list; the other follows a chain of sharp edges of one convexity, first past the end of the
 * given edge and then past its start. Both look at the coedges round a vertex to choose where to
 * go. Smaller tests built on the same tangency check tell whether an edge merely touches a foot at
 * a vertex, so that a sequence can pass it by.
 */
#include "blnd/blend_stage1_graph/smooth_sequences.hpp"

#include <algorithm>
#include <array>

#include "blnd/blend_attrib/face_face_blend.hpp"
#include "blnd/blend_stage1_graph/blend_graph.hpp"
#include "blnd/blend_stage1_graph/blend_networks.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "blnd/blend_util_geom/vertex_walks.hpp"
#include "blnd/blend_util_init/blend_debug.hpp"
#include "blnd/blend_util_init/blend_options.hpp"
#include "blnd/blend_util_init/trace_items.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/base/kernel_options.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

// Directions further apart than these allow are never tangent, whatever the curvature.
constexpr double least_tangent_cosine = 0.7;
// About 5.7 degrees, so this is the tighter limit. The cosine is still needed, because an edge
// that doubles back has a sine near zero too.
constexpr double greatest_tangent_sine = 0.1;

// Whether a sharp edge is convex; nothing for any other edge.
std::optional<bool> sharp_convexity(EDGE const* edge) {
  bl_ed_convexity const kind = bl_edge_mid_convex(edge);
  if (kind == bl_ed_convex || kind == bl_ed_convex_cusp) return true;
  if (kind == bl_ed_concave || kind == bl_ed_concave_cusp) return false;
  return std::nullopt;
}

// False for a null edge, for one without coedges and for one with a face on one side only; callers
// rely on this before they follow partners.
bool has_two_sides(EDGE const* edge) { return edge && edge->coedge() && edge->coedge()->partner(); }

// The end direction points out past the end, so it is negated to lead back into the edge. An edge
// closed on one vertex gives its start direction.
QELunit_vector direction_leaving(EDGE const* edge, VERTEX const* vertex) {
  return vertex == edge->start() ? edge_start_dir(edge) : -edge_end_dir(edge);
}

double curvature_at(EDGE const* edge, VERTEX const* vertex) {
  return (vertex == edge->start() ? edge_start_curv(edge) : edge_end_curv(edge)).len();
}

bool smooth_at(EDGE* edge, VERTEX const* vertex) {
  return vertex == edge->start() ? bl_edge_start_smooth(edge) : bl_edge_end_smooth(edge);
}

// The looser value applies either at tolerant vertices or, failing that rule, beside tolerant
// edges, depending on the version switches. The maximum keeps it from falling below QELresnor.
double tangency_tolerance(EDGE const* edge, VERTEX const* vertex, EDGE const* other) {
  bool const tolerant = smoothness_is_looser_at_tolerant_vertices()
                            ? is_TVERTEX(vertex)
                            : smoothness_may_be_looser_between_tolerant_edges() && bl_tol_hot.count() == 1 &&
                                  (is_TEDGE(edge) || is_TEDGE(other));
  return tolerant ? std::max(QELresnor, res_near_tangent.value()) : QELresnor;
}

bool stops_at_apex(EDGE const* edge, VERTEX const* vertex) {
  if (sequences_stop_at_the_apex_of_any_face()) {
    return std::ranges::any_of(fan_round(edge, vertex).coedges, coedge_start_at_apex);
  }
  // The start of the next coedge is the end of this one, so both ends of the edge are tested here,
  // whichever vertex was asked for.
  auto const touches_apex = [](COEDGE const* coedge) {
    return coedge && (coedge_start_at_apex(coedge) || coedge_start_at_apex(coedge->next()));
  };
  return edge->coedge() && (touches_apex(edge->coedge()) || touches_apex(edge->coedge()->partner()));
}

// Whether a ridge between two rounds comes down to their foot just where these are tangent to each other.
bool fades_out_at_foot(EDGE const* edge, VERTEX const* vertex, EDGE const* foot, EDGE const* next) {
  if (!feet_go_on_past_edges_that_touch_them() || edge == foot || edge == next ||
      blend_edge_convexity(edge) != convex_edge_class || blend_edge_convexity(foot) != concave_edge_class ||
      blend_edge_convexity(next) != concave_edge_class)
    return false;
  // With parallel normals on its two faces, the ridge has no angle left at the vertex.
  std::vector<FACE*> const beside = faces_of(edge);
  auto const normal = [&](FACE const* face) { return sg_get_face_normal(face, vertex->position()); };
  return beside.size() == 2 && parallel(normal(beside[0]), normal(beside[1]));
}

// Null where the chain ends, or meets one of the edges that it has already.
EDGE* continuation(EDGE* edge, VERTEX* vertex, bool convex, ENTITY_LIST const& chain) {
  if (stops_at_apex(edge, vertex) || !has_two_sides(vertex->edge())) return nullptr;
  // Holds the arrival direction and curvature for this edge and vertex, so that they are worked
  // out once for all candidates. It must not be reused for another pair.
  edge_tangency_cache cache;
  EDGE* found = nullptr;
  int sharp = 0;
  std::vector<COEDGE*> const fan = fan_round(vertex->edge(), vertex).coedges;
  for (COEDGE const* coedge : fan) {
    EDGE* other = coedge->edge();
    if (other == edge) continue;
    // Any listed edge at the vertex ends the walk, tangent or not. This is what stops a closed
    // ring.
    if (chain.contains(other)) return nullptr;
    std::optional<bool> const other_convex = sharp_convexity(other);
    if (other_convex) ++sharp;
    // An edge that is not sharp holds no value, and so never equals the wanted convexity.
    if (other_convex == convex && smooth_blnd_tan_edges(edge, vertex, cache, other)) found = other;
  }
  if (!found) return nullptr;
  auto const is_passed = [&](COEDGE const* coedge) { return only_touches(coedge->edge(), vertex, edge, found); };
  // Edges that only touch are not rivals. With three sharp edges besides the arriving one, two of
  // them only touching, 3 - 2 = 1 leaves the found edge alone.
  bool const is_alone = sharp == 1 || sharp - std::ranges::count_if(fan, is_passed) == 1;
  // With real rivals left, the chain goes on only if both edges are smooth at the vertex.
  return is_alone || (smooth_at(edge, vertex) && smooth_at(found, vertex)) ? found : nullptr;
}

void seed_blend_seq(ENTITY* start, bool blends_set, ENTITY_LIST& list) {
  if (EDGE* edge = entity_cast<EDGE>(start)) {
    if (blends_set ? blended(edge) : !smooth_edge(edge)) list.add(edge);
  } else if (VERTEX* vertex = entity_cast<VERTEX>(start)) {
    // A vertex inside a set blend gives the pair of edges that run through it, whereas without set
    // blends the vertex itself is listed and the main loop expands it.
    if (blends_set) add_eds_at_smooth_bl_v(vertex, true, list);
    if (!blends_set && !vertex_smooth(vertex)) list.add(vertex);
  }
}

void continue_blend_seq(COEDGE const* leaving, bool smooth_only, bool blends_set, ENTITY_LIST& list) {
  // The previous coedge arrives at the vertex in the same face, so its partner leaves the vertex
  // in the face next to it.
  COEDGE const* neighbour = leaving->previous()->partner();
  if (coedge_start_at_apex(leaving) || !neighbour || coedge_start_at_apex(neighbour)) return;
  // The wider search runs only where the first one returns false and the caller accepts more than
  // smooth blends.
  if (!add_bl_ed_of_smooth_v(leaving->start(), leaving->edge(), blends_set, list) && !smooth_only) {
    add_eds_at_smooth_bl_v(leaving->start(), blends_set, list);
  }
}

}  // namespace

void find_blend_seq(EDGE* edge, bool smooth_only, ENTITY_LIST& list) {
  find_blend_seq_from_ent(edge, smooth_only, true, list);
}

void find_blend_seq_from_ent(ENTITY* start, bool smooth_only, bool blends_set, ENTITY_LIST& list) {
  QEL_TRACE_ITEMS(blend1_module_header, 20, "\nfind_blend_seq: (", smooth_only ? "" : "not ", "smooth blends ",
                  blends_set ? "" : "not ", "set) from ", start ? start->type_name() : "null", " ", start);
  // The list is not cleared, so entries that the caller left in it are expanded as well.
  seed_blend_seq(start, blends_set, list);
  if (list.empty()) QEL_TRACE(blend1_module_header, 20, "\n\tno ents in blend seq.");

  // The list grows during the loop, and so the entities found are expanded in their turn. It ends
  // only because adding a listed entity again must not lengthen the list.
  for (ENTITY* entity : list) {
    if (VERTEX* vertex = entity_cast<VERTEX>(entity)) {
      add_eds_at_smooth_bl_v(vertex, blends_set, list);
    } else if (EDGE const* edge = entity_cast<EDGE>(entity)) {
      // Ends the whole search and keeps what has been gathered; the partner is followed below and
      // has to exist.
      if (!has_two_sides(edge)) return;
      COEDGE const* from_start = coedge_leaving(edge, edge->start());
      continue_blend_seq(from_start, smooth_only, blends_set, list);
      // The partner runs the other way and leaves the end vertex, so the two calls cover both
      // ends.
      continue_blend_seq(from_start->partner(), smooth_only, blends_set, list);
    }
  }
}

bool add_eds_at_smooth_bl_v(VERTEX* vertex, bool same_blend, ENTITY_LIST& list) {
  QEL_TRACE_ITEMS(blend1_module_header, 40, "\nadd_eds_at_smooth_bl_v ", vertex, "\n");
  if (sheet_v(vertex)) return false;
  COEDGE* arriving = nullptr;
  for (COEDGE* coedge : fan_round(vertex->edge(), vertex).coedges) {
    // If the same blend is wanted, only blended edges count; otherwise sharp edges without a blend
    // do too.
    if (!blended(coedge->edge()) && (same_blend || smooth_edge(coedge->edge()))) continue;
    if (!arriving) {
      // The partner runs into the vertex, so its direction can be compared with that of a coedge
      // leaving it. Later candidates are compared with this first one alone.
      arriving = coedge->partner();
    } else if ((!same_blend || same_ed_blend(arriving, coedge)) && same_dir(arriving, coedge)) {
      list.add(arriving->edge());
      list.add(coedge->edge());
      return true;
    }
  }
  return false;
}

void find_smooth_edge_seq(EDGE* edge, ENTITY_LIST& list) {
  // Paired with the call at the end, so both branches have to fall through to that; an early
  // return would leave the attributes behind.
  bl_edge_clear_cvxty_attribs();
  if (!new_blngraph.on()) {
    find_blend_seq_from_ent(edge, /*smooth_only=*/true, /*blends_set=*/false, list);
  } else {
    list.clear();
    if (std::optional<bool> const convex = has_two_sides(edge) ? sharp_convexity(edge) : std::nullopt) {
      // The list is not in order along the chain: for A, B, C, D started at B it reads B, C, D, A.
      // On a closed ring the second walk meets a listed edge at once and adds nothing.
      find_smooth_edge_seq_internal(edge, *convex, /*at_end=*/true, list, /*single=*/false);
      find_smooth_edge_seq_internal(edge, *convex, /*at_end=*/false, list, /*single=*/false);
    }
  }
  bl_edge_clear_cvxty_attribs();
}

void find_smooth_edge_seq_internal(EDGE* edge, bool convex, bool at_end, ENTITY_LIST& list, bool single) {
  // For a single step the given edge stays out of the list, which gains one successor at most.
  if (!single) list.add(edge);
  VERTEX* vertex = at_end ? edge->end() : edge->start();
  while ((edge = continuation(edge, vertex, convex, list))) {
    list.add(edge);
    if (single) return;
    vertex = edge->other_vertex(vertex);
  }
}

EDGE* find_next_smooth_edge(EDGE* edge, bool at_end) {
  // The chain passed on is empty, so unlike the full walk this can return an edge that the caller
  // has already visited.
  std::optional<bool> const convex = has_two_sides(edge) ? sharp_convexity(edge) : std::nullopt;
  return convex ? continuation(edge, at_end ? edge->end() : edge->start(), *convex, {}) : nullptr;
}

EDGE* find_next_edge_between_other_faces(EDGE* edge, bool at_end) {
  EDGE* const next = find_next_smooth_edge(edge, at_end);
  if (!next || next == edge) return nullptr;
  // An edge has a coedge in a face only if it borders that face, so the next edge is kept only
  // where it shares no face with this one.
  auto const is_beside_next = [&](COEDGE const* coedge) { return next->coedge(coedge->face()) != nullptr; };
  return std::ranges::none_of(coedges_of(edge), is_beside_next) ? next : nullptr;
}

bool hardly_bends_into(EDGE const* next, EDGE const* edge, VERTEX const* vertex) {
  constexpr double slight_turn = 0.0175;  // the sine of a degree
  bool const is_free = next->coedge() && !next->coedge()->partner();
  // Either sense will do, since the two edges may run opposite ways through the vertex. A free
  // edge has a single face, and so its convexity is not compared.
  return biparallel(edge_dir_at(edge, vertex), edge_dir_at(next, vertex), slight_turn) &&
         (is_free || blend_edge_convexity(next) == blend_edge_convexity(edge));
}

bool becomes_a_foot(EDGE* edge, VERTEX const* vertex, EDGE* next) {
  auto const is_beside_next = [&](COEDGE const* coedge) { return next->coedge(coedge->face()) != nullptr; };
  // The two must share a face, the reverse of the rule in find_next_edge_between_other_faces.
  if (next == edge || !next->geometry() || std::ranges::none_of(coedges_of(edge), is_beside_next)) return false;
  edge_tangency_cache arrival;
  if (!smooth_blnd_tan_edges(edge, vertex, arrival, next)) return false;
  edge_convexity_class const own = blend_edge_convexity(edge), other = blend_edge_convexity(next);
  return (own == convex_edge_class && other == concave_edge_class) ||
         (own == concave_edge_class && other == convex_edge_class);
}

bool smooth_blnd_tan_edges(EDGE* edge, VERTEX const* vertex, edge_tangency_cache& cache, EDGE* other) {
  if (!cache.direction) cache.direction = -direction_leaving(edge, vertex);
  QELunit_vector const leaving = direction_leaving(other, vertex);
  double const sine = cross(*cache.direction, leaving).len();
  // Rejects edges that turn back: at 180 degrees the sine is 0 but the cosine is -1. At 45 degrees
  // the cosine of 0.707 passes, and the sine test below rejects it.
  if (dot(*cache.direction, leaving) < least_tangent_cosine) return false;
  if (sine < tangency_tolerance(edge, vertex, other)) return true;
  if (sine > greatest_tangent_sine) return false;

  // Only angles between the tolerance and the greatest sine get here, so curvature is fetched no
  // sooner. The greater of the two decides.
  if (!cache.curvature) cache.curvature = curvature_at(edge, vertex);
  return same_dir(*cache.direction, leaving, std::max(*cache.curvature, curvature_at(other, vertex)));
}

bool only_touches(EDGE const* edge, VERTEX const* vertex, EDGE const* foot, EDGE const* next) {
  // An edge with a blend of its own never counts as merely touching.
  return !find_ffblend_attrib(edge) &&
         (touches_foot(edge, vertex, foot, next) || fades_out_at_foot(edge, vertex, foot, next));
}

bool touches_foot(EDGE const* edge, VERTEX const* vertex, EDGE const* foot, EDGE const* next) {
  // The foot and the next edge must form one line through the vertex, both concave, with the
  // convex edge lying along that line.
  QELunit_vector const direction = direction_leaving(edge, vertex), onwards = direction_leaving(next, vertex);
  return feet_go_on_past_edges_that_touch_them() && biparallel(direction, onwards) &&
         antiparallel(onwards, direction_leaving(foot, vertex)) && blend_edge_convexity(edge) == convex_edge_class &&
         blend_edge_convexity(foot) == concave_edge_class && blend_edge_convexity(next) == concave_edge_class;
}

bool touches_sequence(EDGE const* edge, blend_seq const& sequence) {
  return std::ranges::any_of(sequence.edges(), [&](blend_edge const* member) {
    return std::ranges::any_of(std::array{at_start, at_end}, [&](blend_end end) {
      VERTEX const* const vertex = member->vertex(end);
      blend_edge const* const next = member->neighbour(end);
      // A shared vertex counts unless the sequence goes on there past an edge that only touches
      // it. At the last member there is no neighbour, so any shared vertex counts.
      return (vertex == edge->start() || vertex == edge->end()) &&
             !(next && only_touches(edge, vertex, member->edge, next->edge));
    });
  });
}

}  // namespace qel
