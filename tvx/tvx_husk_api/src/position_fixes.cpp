/*
 * Works out radii at the vertices of an edge chain and turns them into radius functions. Given
 * fixes are matched to vertices by position; vertices without one get a radius interpolated by
 * length, which is then drawn in where a curved edge has little room. A separate pass sorts the
 * edges into those of constant and those of varying radius and tells whether the chain is smooth.
 * The last step lays a function through a fix at each vertex. Edges are walked in chain order
 * throughout, so callers must pass them in that order.
 */
#include "tvx/tvx_husk_api/src/position_fixes.hpp"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <optional>

#include "blnd/blend_attrib/face_face_blend.hpp"
#include "blnd/blend_stage1_graph/smooth_sequences.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/geometry/analytic_curves.hpp"
#include "kernel/geometry/surface.hpp"
#include "kernel/model/entity_list.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/splines/bs2_curve.hpp"
#include "kernel/topology/edge_convexity.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

// A null vertex matches nothing, so callers need not test for it.
bool lies_at(QELposition const& position, VERTEX const* vertex) {
  return vertex && same_point(position, vertex->geometry()->coords());
}

// Neighbours hand in their shared vertex twice. generate_midnode_fixes relies on the list to hold
// it once when it counts the vertices.
ENTITY_LIST vertices_of_edges(ENTITY_LIST const& edges) {
  ENTITY_LIST vertices;
  for (EDGE const* edge : edges.array<EDGE>()) {
    vertices.add(edge->start());
    vertices.add(edge->end());
  }
  return vertices;
}

// Two edges that form a ring share both vertices; the start of the first edge is then the answer.
// Null means that they do not touch.
VERTEX* chk_edges_match(EDGE const* first, EDGE const* second) {
  for (VERTEX* const vertex : {first->start(), first->end()}) {
    if (vertex == second->start() || vertex == second->end()) return vertex;
  }
  return nullptr;
}

// Smooth and unknown kinds are neither convex nor concave here, so an edge of such a kind never
// joins smoothly in is_blend_edge_join_smooth.
bool is_convex(bl_ed_convexity kind) { return kind == bl_ed_convex || kind == bl_ed_convex_cusp; }
bool is_concave(bl_ed_convexity kind) { return kind == bl_ed_concave || kind == bl_ed_concave_cusp; }

// ---- Room for a ball

constexpr double unlimited = -1.0;
// Keeps a capped radius just below the radius of curvature: where there is room for 10, the cap is
// 9.9.
constexpr double room_share = 0.99;

// The room for a ball where the edge bends away from the face normals. The curvature vector is
// projected on both normals and the smaller value counts: -0.1 leaves a radius of 10, while zero
// or more sets no limit. A missing face counts as almost no room.
double insupport_edge_R(curve const& path, double t, FACE const* first, FACE const* second) {
  if (!first || !second) return QELresabs;
  QELposition const at = path.eval_position(t);
  QELvector const curvature = path.eval_curvature(t);
  double const outwards =
      std::min(dot(curvature, sg_get_face_normal(first, at)), dot(curvature, sg_get_face_normal(second, at)));
  if (outwards >= 0.0) return unlimited;
  // The lower bound on the divisor keeps the result at 1 / QELresabs or less when the edge hardly
  // bends.
  return 1.0 / std::max(-outwards, static_cast<double>(QELresabs));
}

class edge_room {
 public:
  edge_room(EDGE const* edge, bool from_supports) : edge_(edge), from_supports_(from_supports) {
    COEDGE const* coedge = edge->coedge();
    // Starts from the coedge that runs with the edge, if there is one, so that the order of the
    // two faces does not depend on which coedge the edge happens to point to.
    if (coedge->sense() == REVERSED && coedge->partner()) coedge = coedge->partner();
    faces_[0] = coedge->face();
    faces_[1] = coedge->partner() ? coedge->partner()->face() : nullptr;
  }

  bool curved() const {
    if (CUR_is_straight(path())) return false;
    // With supports, a bend counts only if it takes room from them, and this is judged at the
    // middle of the edge alone.
    return !from_supports_ || insupport_edge_R(path(), edge_->curve_range().mid_pt(), faces_[0], faces_[1]) > 0.0;
  }

  double largest_radius() const {
    QELinterval const range = edge_->curve_range();
    // Starts from a value that stands for no limit in practice. The `unlimited` answer is negative
    // and is skipped below, so it cannot win the minimum.
    double most = 1.0 / QELresabs;
    for (double const t : {range.start_pt(), range.end_pt()}) {
      double const radius = from_supports_
                                ? insupport_edge_R(path(), t, faces_[0], faces_[1])
                                : 1.0 / std::max(path().eval_curvature(t).len(), static_cast<double>(QELresabs));
      if (radius > 0.0) most = std::min(most, radius);
    }
    return most;
  }

  // The radius of a circular edge between a plane and a cone or cylinder, which a round may just reach.
  std::optional<double> circle_on_flat() const {
    // Null faces are ruled out here, before the helper below reads their geometry.
    if (!CUR_is_ellipse(path()) || !as<ellipse>(path()).circular() || !faces_[0] || !faces_[1]) return std::nullopt;
    auto const between = [&](int flat, int round) {
      return is_PLANE(faces_[flat]->geometry()) && is_CONE(faces_[round]->geometry());
    };
    return between(0, 1) || between(1, 0) ? std::optional(as<ellipse>(path()).major_axis_length()) : std::nullopt;
  }

 private:
  curve const& path() const { return edge_->geometry()->equation(); }

  EDGE const* edge_;
  bool from_supports_;
  FACE const* faces_[2];
};

// Draws new radii at the ends of a curved edge together, the more the less room there is.
void limit_to_room(EDGE const* edge, bool from_supports, std::span<radius_fix> added, radius_fixes* capped) {
  edge_room const room(edge, from_supports);
  if (!room.curved()) return;
  double const most = room.largest_radius();
  // Looks only among the new fixes. A radius that the caller gave is therefore never changed, and
  // its end counts as absent below.
  auto const added_at = [&](VERTEX const* vertex) {
    auto const found =
        std::ranges::find_if(added, [&](radius_fix const& fix) { return lies_at(fix.position, vertex); });
    return found == added.end() ? nullptr : &*found;
  };
  radius_fix *const start = added_at(edge->start()), *const end = added_at(edge->end());
  // An absent end counts as -1 in the maximum and the mean.
  double const start_radius = start ? start->radius : -1.0, end_radius = end ? end->radius : -1.0;
  double const mean = std::midpoint(start_radius, end_radius);
  // With the switch on, an edge is tight if a radius exceeds the room but the mean is still below
  // twice that room. With room for 10, radii 12 and 14 are tight: the larger exceeds 10 and their
  // mean, 13, is below 20.
  bool const tight =
      !radii_yield_only_on_tight_edges() || (std::max(start_radius, end_radius) > most && mean < 2.0 * most);
  double const cap = tight ? room_share * most : 1.0 / QELresabs;

  // Only one end is new, or a closed edge has one vertex for both. There is no pair to balance, so
  // the cap alone applies.
  if (!start || !end || start == end) {
    for (radius_fix* const only : {start, end}) {
      if (only) only->radius = std::min(only->radius, cap);
    }
  } else if (tight && ((start_radius > cap && end_radius > cap) || cap < mean)) {
    // Both ends get the same radius, which makes the edge one of constant radius.
    start->radius = end->radius = cap;
    double const reported = room.circle_on_flat().value_or(cap);
    if (capped) capped->insert(capped->end(), {{start->position, reported}, {end->position, reported}});
  } else if (!from_supports || most < room_share / QELresabs) {
    // The difference between the ends shrinks as their mean nears the room. With room for 10 and
    // radii 4 and 8, the mean is 6 and `apart` is 0.4 * 0.5 * 4 = 0.8, so they become 5.2 and 6.8.
    double const apart = (most - mean) / most * 0.5 * (end_radius - start_radius);
    start->radius = std::min(mean - apart, cap);
    end->radius = std::min(mean + apart, cap);
  }
}

// The vertex that the chain starts from.
VERTEX* entry_of(EDGE const* first, QELposition const& start, QELposition const& end, bool from_either) {
  for (QELposition const* const from : {&start, &end}) {
    for (VERTEX* const vertex : {first->start(), first->end()}) {
      // A tolerant vertex may lie further from the given position than the usual tolerance, so its
      // own is used when it is larger.
      double const tolerance = std::max(vertex->get_tolerance(), static_cast<double>(QELresabs));
      if (same_point(*from, vertex->geometry()->coords(), tolerance)) return vertex;
    }
    // Unless either end will do, only `start` is compared, and a chain that does not begin there
    // raises the error below.
    if (!from_either) break;
  }
  bl_sys_error(BL_INTERNAL_ERR, first);
}

// New fixes at the free vertices, in proportion to the length between the fixed ones.
radius_fixes interpolate_fixes(std::vector<EDGE*> const& edges, VERTEX const* from, std::span<radius_fix const> fixes) {
  struct free_vertex {
    QELposition position;
    double length;
  };
  // Free vertices wait here, each with its length from the last fixed vertex, until the next fixed
  // one tells what to interpolate towards.
  std::vector<free_vertex> pending;
  radius_fixes added;
  std::optional<double> last;
  double length = 0.0;
  auto const visit = [&](VERTEX const* vertex) {
    auto const fix = std::ranges::find_if(fixes, [&](radius_fix const& f) { return lies_at(f.position, vertex); });
    if (fix == fixes.end()) return pending.push_back({vertex->geometry()->coords(), length});
    for (free_vertex const& each : pending) {
      // Between radii 2 and 6 that lie a length of 10 apart, a vertex at 2.5 gets 3. Before the
      // first fix there is nothing to start from, so its radius is used as it is.
      added.push_back({each.position, last ? std::lerp(*last, fix->radius, each.length / length) : fix->radius});
    }
    pending.clear();
    // Vertices beyond the last fix stay pending and get nothing. generate_midnode_fixes compares
    // the count of new fixes and raises if it falls short.
    last = fix->radius;
    length = 0.0;
  };
  visit(from);
  for (EDGE const* edge : edges) {
    length += edge->length();
    from = edge->other_vertex(from);
    visit(from);
  }
  return added;
}

}  // namespace

// Fixes are found by position and not by order, so this also works after generate_midnode_fixes
// has appended new ones at the end.
std::size_t find_fix_index(VERTEX const* vertex, std::span<radius_fix const> fixes) {
  auto const found = std::ranges::find_if(fixes, [&](radius_fix const& fix) { return lies_at(fix.position, vertex); });
  if (found == fixes.end()) bl_sys_error(BL_INTERNAL_ERR, vertex);
  return static_cast<std::size_t>(found - fixes.begin());
}

bool check_fixes_at_vertices(std::span<radius_fix const> fixes, ENTITY_LIST const& edges) {
  // An open chain of n edges has n + 1 vertices, so more fixes than that cannot each have a vertex
  // of their own. Two fixes at the same vertex do pass.
  if (std::cmp_greater(fixes.size(), edges.iteration_count() + 1)) return false;
  std::vector<VERTEX*> const vertices = vertices_of_edges(edges).array<VERTEX>();
  return std::ranges::all_of(fixes, [&](radius_fix const& fix) {
    return std::ranges::any_of(vertices, [&](VERTEX const* vertex) { return lies_at(fix.position, vertex); });
  });
}

bool is_blend_edge_join_smooth(EDGE* first, EDGE* second) {
  VERTEX* const vertex = first && second ? chk_edges_match(first, second) : nullptr;
  if (!vertex) return false;
  // A round turns over between a convex and a concave edge, so both have to be of one kind even
  // when they are tangent.
  bl_ed_convexity const kinds[] = {bl_edge_mid_convex(first), bl_edge_mid_convex(second)};
  if (!std::ranges::all_of(kinds, is_convex) && !std::ranges::all_of(kinds, is_concave)) return false;
  edge_tangency_cache cache;
  if (!smooth_blnd_tan_edges(first, vertex, cache, second)) return false;
  if (!chains_are_smooth_only_away_from_other_edges()) return true;
  ENTITY_LIST around;
  sg_q_edges_around_vertex(vertex, around);
  // Under the switch, a third edge at the vertex breaks the join unless it is smooth itself.
  return std::ranges::all_of(around.array<EDGE>(), [&](EDGE const* edge) {
    return edge == first || edge == second || is_smooth_convexity(bl_edge_mid_convex(edge));
  });
}

bool is_smooth_3edge_vtx(VERTEX const* vertex, EDGE const* edge) {
  ENTITY_LIST around;
  sg_q_edges_around_vertex(vertex, around);
  if (around.iteration_count() != 3) return false;
  around.remove(edge);
  std::vector<EDGE*> const others = around.array<EDGE>();
  // The direction away from the vertex: an edge that ends there has its end direction turned
  // round. Two edges that continue each other then point in opposite directions.
  auto const leaving = [&](EDGE const* other) {
    return other->start() == vertex ? edge_start_dir(other) : -edge_end_dir(other);
  };
  return antiparallel(leaving(others[0]), leaving(others[1]));
}

double end_param_of(edge_chain_curve const& chain, std::size_t index) {
  curve const& path = chain.geometry->equation();
  // A single edge counts only if it is closed itself, since an arc may lie on a full circle and
  // end before the seam.
  bool const at_seam = index + 1 == chain.edges.size() && path.closed() && (index > 0 || chain.edges[0].edge->closed());
  return at_seam ? path.param_range().end_pt() : chain.params[index + 1];
}

namespace {

// Each span between samples that touches the stretch must have equal radii at its ends. With
// samples at 0, 5, 10 and 15 and radii 2, 2, 2 and 3, the stretch from 3 to 9 stays the same, but
// 9 to 12 reaches the last span and does not.
bool radius_stays(radius_samples const& radii, double from, double to) {
  std::vector<double> const& params = radii.params;
  for (std::size_t i = 0; i + 1 < params.size(); ++i) {
    if (from >= params[i + 1] - QELresabs) continue;
    if (i == 0 && from < params[i] - QELresabs) return false;
    if (std::fabs(radii.radii[i] - radii.radii[i + 1]) > QELresnor) return false;
    if (to <= params[i + 1] + QELresabs) return true;
  }
  // The samples end before the stretch does, so nothing is known about the rest and it does not
  // count as constant.
  return false;
}

// Left and right are meant along the chain. An edge that runs against it has its sides exchanged,
// so that neighbours can be compared.
FACE const* face_beside(chain_edge const& link, blend_side side) {
  COEDGE const* const coedge = side_coedge(link.edge, (side == left_side) != link.reversed ? left_side : right_side);
  return coedge ? coedge->face() : nullptr;
}

bool same_support(chain_edge const& a, chain_edge const& b) {
  return face_beside(a, left_side) == face_beside(b, left_side) &&
         face_beside(a, right_side) == face_beside(b, right_side);
}

}  // namespace

bool build_constR_edge_list(edge_chain_curve const& chain, radius_samples const& radii, ENTITY_LIST& constant) {
  std::vector<chain_edge> const& edges = chain.edges;
  std::size_t const n = edges.size();
  bool smooth = true;
  for (std::size_t i = 0; i < n; ++i) {
    // Once one join fails, the answer stays false and the later joins are not examined.
    if (smooth && i + 1 < n) smooth = is_blend_edge_join_smooth(edges[i].edge, edges[i + 1].edge);
    // Edges are only added here, so a caller that runs this twice has to clear the list in
    // between.
    if (radius_stays(radii, chain.params[i], end_param_of(chain, i))) constant.add(edges[i].edge);
  }
  if (!one_blend_serves_edges_between_the_same_faces()) return smooth;

  // One blend serves an edge and the neighbour that it shares its faces with.
  bool const closed = chain.geometry->equation().closed();
  // A constant edge beside a varying one with the same two faces is taken off the list and joins
  // its run. The change counts at once for the edges after it: if A varies and B and C are
  // constant on the same faces, B leaves first and then C. Only a closed curve lets the first and
  // last edge be neighbours.
  for (std::size_t i = 0; i < n; ++i) {
    auto const varies_on = [&](std::size_t other) {
      return !constant.contains(edges[other].edge) && same_support(edges[i], edges[other]);
    };
    bool const continued =
        ((i > 0 || closed) && varies_on((i + n - 1) % n)) || ((i + 1 < n || closed) && varies_on((i + 1) % n));
    if (constant.contains(edges[i].edge) && continued) constant.remove(edges[i].edge);
  }
  return smooth;
}

bool generate_midnode_fixes(ENTITY_LIST const& edges, QELposition const& start, QELposition const& end,
                            bool from_supports, radius_fixes& fixes, radius_fixes* capped) {
  std::vector<EDGE*> const chain = edges.array<EDGE>();
  auto const vertices = static_cast<std::ptrdiff_t>(vertices_of_edges(edges).count());
  if (chain.size() < 2 || !check_fixes_at_vertices(fixes, edges)) return false;
  // A chain of three edges has four vertices. With fixes at its two ends, two are missing and get
  // filled.
  std::ptrdiff_t missing = vertices - std::ssize(fixes);
  if (missing == 0) return false;
  if (closed_chains_may_begin_at_a_given_radius() && fixes.size() > 1) {
    auto const coincide = [](radius_fix const& a, radius_fix const& b) { return same_point(a.position, b.position); };
    bool const twice = std::ranges::adjacent_find(fixes, coincide) != fixes.end();
    // Two fixes at one vertex of a ring were counted as two vertices, so one more is free than the
    // difference says. With four vertices and two fixes at the seam, three are missing and not
    // two.
    if (twice || coincide(fixes.front(), fixes.back())) ++missing;
  }
  // A single free vertex is left alone; the function through the given fixes passes over it.
  if (missing < 2) return false;

  radius_fixes added = interpolate_fixes(chain, entry_of(chain.front(), start, end, from_supports), fixes);
  // Runs while the new fixes are still apart from the given ones, which keeps the given radii out
  // of its reach.
  for (EDGE const* edge : chain) limit_to_room(edge, from_supports, added, capped);
  if (std::ssize(added) != missing) bl_sys_error(BL_INTERNAL_ERR, chain.front());
  // The new fixes go to the end of the list, so from here on it is no longer in chain order.
  fixes.insert(fixes.end(), added.begin(), added.end());
  return true;
}

namespace {

// Moves one of two fixes at the seam of a ring to its other end.
void part_seam_fixes(curve const& along, std::span<radius_fix const> fixes, std::vector<double>& params) {
  if (!along.periodic() || !closed_chains_may_begin_at_a_given_radius()) return;
  QELinterval const range = along.param_range();
  double const ends[] = {range.start_pt(), range.end_pt()};
  std::vector<std::size_t> at[2];
  for (std::size_t i = 0; i < params.size(); ++i) {
    for (int const end : {0, 1}) {
      if (std::fabs(params[i] - ends[end]) >= QELresnor) continue;
      at[end].push_back(i);
      break;
    }
  }
  for (int const end : {0, 1}) {
    // Two equal radii at one end of the range are the start and the end of the ring. With a range
    // from 0 to 10 and both at 0, the first moves to 10, so that the law spans the whole ring.
    if (at[end].size() != 2 || std::fabs(fixes[at[end][0]].radius - fixes[at[end][1]].radius) >= QELresnor) continue;
    params[at[end][0]] = ends[1 - end];
    return;
  }
}

// The parameter from one end of an edge to the other, across the seam if it lies between.
double stretch(curve const& along, double from, double to) {
  // On a curve with period 10, going from 8 to 3 becomes 8 to 13, a stretch of 5. A closed curve
  // without a period is only handled where `to` is the seam itself.
  if (positions_may_lie_across_the_seam() && to < from - QELresnor && along.closed()) {
    QELinterval const range = along.param_range();
    if (along.periodic()) {
      while (to < from + QELresnor) to += along.param_period();
    } else if (std::fabs(to - range.start_pt()) <= QELresnor) {
      to = range.end_pt();
    }
  }
  // The result is used as a divisor, so anything but a positive stretch is an error.
  if (to <= from) bl_sys_error(BL_INTERNAL_ERR);
  return to - from;
}

}  // namespace

bs2_curve_ptr rfunc_with_zero_slopes(ENTITY_LIST const& edges, curve const& along, QELposition const& start,
                                     std::span<radius_fix const> fixes, radius_end_slopes const& slopes, bool by_curve,
                                     std::vector<double>& params) {
  std::vector<EDGE*> const chain = edges.array<EDGE>();
  std::vector<double> fix_slopes(fixes.size(), 0.0);
  params.assign(fixes.size(), 0.0);
  if (by_curve) {
    std::ranges::transform(fixes, params.begin(),
                           [&](radius_fix const& fix) { return along.foot_param(fix.position); });
  }

  // If the chain does not start at the first edge's start, its end is taken without a further
  // test.
  VERTEX const* from = lies_at(start, chain.front()->start()) ? chain.front()->start() : chain.front()->end();
  double length = 0.0;
  for (EDGE const* edge : chain) {
    VERTEX const* const to = edge->other_vertex(from);
    // Raises if either vertex has no fix, so the fixes have to be complete before this is called.
    std::size_t const before = find_fix_index(from, fixes), after = find_fix_index(to, fixes);
    length += edge->length();
    if (!by_curve) params[after] = length;
    from = to;
    // The slopes at a circular or elliptical edge stay zero, even where slopes were given for the
    // ends.
    if (CUR_is_ellipse(edge->geometry()->equation())) continue;

    // A parabola that is flat at the inner end.
    double const rise = fixes[after].radius - fixes[before].radius;
    // A parabola that is flat at one end and changes by `rise` over a length has the slope 2 *
    // rise / length at the other: -3 over 6 gives -1. It is worked out only when needed, since
    // stretch may raise.
    auto const steepest = [&] {
      return 2.0 * rise / (by_curve ? stretch(along, params[before], params[after]) : edge->length());
    };
    // Without a given slope, the outer end is steep only if the radius is largest there. Otherwise
    // it is flat like the inner vertices.
    if (edge == chain.front()) fix_slopes[before] = slopes.start ? *slopes.start : rise < 0.0 ? steepest() : 0.0;
    if (edge == chain.back()) fix_slopes[after] = slopes.end ? *slopes.end : rise > 0.0 ? steepest() : 0.0;
  }
  // Has to follow the loop, which measures its stretches with the parameters as they were found.
  if (by_curve) part_seam_fixes(along, fixes, params);

  // Samples and slopes keep the order of the fixes, which need not be the order of the parameters.
  radius_samples samples{params, {}};
  for (radius_fix const& fix : fixes) samples.radii.push_back(fix.radius);
  bs2_curve_ptr function = rad_fcn_from_params(std::move(samples), std::move(fix_slopes));
  if (function && radius_laws_close_with_their_chain()) {
    if (along.periodic()) {
      bs2_curve_set_periodic(function.get());
    } else if (along.closed()) {
      bs2_curve_set_closed(function.get());
    } else {
      bs2_curve_set_open(function.get());
    }
  }
  return function;
}

}  // namespace qel
