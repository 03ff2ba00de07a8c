/*
 * Splits edges at a point, and merges faces and edges where the boundary between them parts
 * nothing. A split keeps the old edge as its first stretch and adds a piece for the rest, with a
 * new coedge for each old one. Merging goes across edges first, by parts_nothing and merge_across,
 * and then at vertices, by merge_at, since a vertex may be left with two edges only after others
 * have gone. On both paths the older entity is preferred as the survivor, and attributes are split
 * or merged along with the topology.
 */
#include "kernel/topology/split_merge.hpp"

#include <algorithm>
#include <cmath>

#include "kernel/base/kernel_options.hpp"
#include "kernel/geometry/extend.hpp"
#include "kernel/model/attrib.hpp"
#include "kernel/model/bulletin_board.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/linking.hpp"
#include "kernel/topology/pcurves.hpp"
#include "kernel/topology/src/edge_path.hpp"
#include "kernel/topology/tolerant.hpp"

namespace qel {

namespace {

// The angle up to which two edges may meet and still be tried as one curve.
constexpr double max_joint_angle = 1e-5;

// The new edge has no vertices yet. The curve is the same for both, and a tolerant edge passes its
// tolerance on.
EDGE* make_like(EDGE const* edge) {
  if (!is_a<TEDGE>(edge)) return new EDGE(nullptr, nullptr, edge->geometry(), edge->sense(), edge->get_convexity());
  return new TEDGE(nullptr, nullptr, edge->geometry(), edge->sense(), edge->get_convexity(), NULL_REF,
                   edge->get_tolerance());
}

// Puts a new coedge beside the old one, on the side of the old edge's end.
COEDGE* add_coedge_beyond(COEDGE* coedge) {
  COEDGE* piece = is_a<TCOEDGE>(coedge) ? new TCOEDGE : new COEDGE;
  piece->set_sense(coedge->sense());
  piece->set_owner(coedge->owner());
  // A reversed coedge starts at the end of its edge, so its new neighbour goes in front of it, not
  // after it.
  bool const forward = coedge->sense() == FORWARD;
  COEDGE* neighbour = forward ? coedge->next() : coedge->previous();
  // At the free end of a wire a coedge may be its own neighbour.
  if (neighbour == coedge && coedge->start() != coedge->end()) {
    forward ? piece->set_next(piece) : piece->set_previous(piece);
  } else {
    // The far link is made first, from the neighbour read above, because linking the old coedge to
    // the piece replaces that link. For a closed edge alone in its loop, the two links make a ring
    // of two.
    forward ? link_coedges(piece, neighbour) : link_coedges(neighbour, piece);
  }
  forward ? link_coedges(coedge, piece) : link_coedges(piece, coedge);
  return piece;
}

// The path is taken by value, as both halves are cut from the same whole. The coedge must already
// have its new range.
void give_part_of(pcurve path, COEDGE* coedge) {
  if (path.undefined()) return;
  QELinterval const range = coedge->param_range();
  double const shift = pcurve_shift(coedge, path);
  // The shift brings the path onto the parameters of the edge: over 7 to 9 with a shift of 7, it
  // becomes 0 to 2.
  if (shift != 0.0) path.reparam(path.param_range().start_pt() - shift, path.param_range().end_pt() - shift);
  QELinterval const part = path.periodic() ? range : range & path.param_range();
  if (part.length() > QELresnor) path.trim(part);
  coedge->set_geometry(new PCURVE(path));
}

// Whether the first was made earlier, so that it is the one that callers hold.
bool is_older(ENTITY const* first, ENTITY const* second) { return first->serial_number() < second->serial_number(); }

// Each surface may have been cut down, or grown, to suit its own face.
void cover_both(FACE* kept, surface const& other) {
  surface const& own = kept->geometry()->equation();
  // Nothing is done if the surface already reaches over both faces. One without parameters needs
  // just its subset removed, while a parametric one is then extended to the union of both ranges.
  if (own.parametric() ? own.param_range() >> other.param_range() : !own.subsetted()) return;
  std::unique_ptr<surface> const whole = own.unsubset();
  if (whole->parametric()) extend_surface(*whole, own.param_range() | other.param_range());
  kept->set_geometry(make_surface(*whole));
}

void merge_across(EDGE* edge) {
  COEDGE* going = edge->coedge();
  if (going->face() != going->partner()->face()) {
    // The coedge in hand must be on the face that goes, so it moves to its partner if its own face
    // is the older.
    if (is_older(going->face(), going->partner()->face())) going = going->partner();
    FACE *kept = going->partner()->face(), *lost = going->face();
    merge_attrib(kept, lost);
    if (kept->geometry() != lost->geometry()) {
      cover_both(kept, lost->geometry()->equation());
      // One analytic shape has many parametrisations.
      if (!kept->geometry()->equation().parametric()) sg_rm_pcurves_from_entity(lost);
    }
  }
  // The face data are settled first, while each coedge still tells which face it is on.
  dissolve_edge(going);
}

// Whether every coedge of the one edge runs straight on into the other at the vertex.
bool run_on(EDGE const* first, EDGE const* second, VERTEX const* vertex) {
  std::vector<COEDGE*> const ring = partner_ring_of(first);
  // Rings of equal size mean that no coedge of the second edge is left without a counterpart.
  return ring.size() == partner_ring_of(second).size() && std::ranges::all_of(ring, [&](COEDGE const* coedge) {
           COEDGE const* neighbour = coedge->end() == vertex ? coedge->next() : coedge->previous();
           return neighbour && neighbour->edge() == second;
         });
}

QELunit_vector direction_from(EDGE const* edge, VERTEX const* vertex) {
  return edge->start() == vertex ? edge_start_dir(edge) : -edge_end_dir(edge);
}

// The range that `kept` would have if it went on over `going`; none if its curve does not go that way.
std::optional<QELinterval> range_over_both(EDGE const* kept, EDGE const* going, VERTEX const* vertex) {
  // Walks along the going edge away from the vertex, and asks at each sample whether the kept
  // curve passes there, further on than before.
  constexpr int samples = 4;
  std::unique_ptr<curve> const shape = kept->oriented_curve();
  // Limits are lifted, because the samples lie beyond the present end of the kept edge.
  shape->unlimit();
  bool const forwards = kept->end() == vertex, going_leaves = going->start() == vertex;
  double const onward = forwards ? 1.0 : -1.0, period = shape->natural_period();
  double const tolerance = std::max(working_tolerance(kept), working_tolerance(going));

  double reached = forwards ? kept->end_param() : kept->start_param();
  for (int i = 1; i <= samples; ++i) {
    double const fraction = static_cast<double>(i) / samples;
    QELposition const point =
        edge_param_pos(going, going->param_range().interpolate(going_leaves ? fraction : 1.0 - fraction));
    // Aiming half a period ahead picks the turn that follows what was reached. With kept from 1 to
    // 3 and period 6.28, a foot at 0.5 is compared with 6.14 and becomes 6.78.
    double const t = nearest_periodic(shape->foot_param(point), period, reached + 0.5 * onward * period);
    if (onward * (t - reached) <= 0.0 || !same_point(shape->eval_position(t), point, tolerance)) return std::nullopt;
    reached = t;
  }
  QELinterval const range = kept->param_range() | reached;
  // If the edges also meet at their other ends, the result is a closed edge. Its range is set to
  // exactly one period, so that rounding leaves no gap or overlap.
  if (period == 0.0 || going->other_vertex(vertex) != kept->other_vertex(vertex)) return range;
  return forwards ? QELinterval(range.start_pt(), range.start_pt() + period)
                  : QELinterval(range.end_pt() - period, range.end_pt());
}

void unlink_coedge(COEDGE* going, VERTEX const* vertex) {
  COEDGE* kept = going->start() == vertex ? going->previous() : going->next();
  merge_attrib(kept, going);
  // A coedge that is its own neighbour marks the free end of a wire. The kept coedge must take
  // over that mark, or the wire would seem to go on.
  COEDGE* before = going->previous() == going ? nullptr : going->previous();
  COEDGE* after = going->next() == going ? nullptr : going->next();
  link_coedges(before, after);
  if (going->next() == going) kept->set_next(kept);
  if (going->previous() == going) kept->set_previous(kept);
  // The owner may hold the coedge that goes as its entry point, and must be given the kept one
  // instead.
  if (LOOP* loop = going->loop(); loop && loop->start() == going) loop->set_start(kept);
  if (WIRE* wire = going->wire(); wire && wire->coedge() == going) wire->set_coedge(kept);
}

void merge_edges(EDGE* kept, EDGE* going, VERTEX* vertex, QELinterval const& range) {
  merge_attrib(kept, going);
  // The ring is gathered now because its members are needed again below, after they have been
  // unlinked.
  std::vector<COEDGE*> const lost = partner_ring_of(going);
  // The unlinking finds the neighbour by the vertex, so it comes before the ends of the kept edge
  // move.
  for (COEDGE* coedge : lost) unlink_coedge(coedge, vertex);

  VERTEX* far_end = going->other_vertex(vertex);
  far_end->replace_edge(going, kept);
  // A curve cut down to the old edge would not reach over the new range.
  if (curve const& shape = kept->geometry()->equation(); shape.subsetted())
    kept->set_geometry(make_curve(*shape.unsubset()));
  kept->end() == vertex ? kept->set_end(far_end) : kept->set_start(far_end);
  ensure_range(kept, range);
  if (kept->get_convexity() != going->get_convexity()) {
    // Two different kinds of tangent convexity still make a tangent edge. Other mixtures leave the
    // convexity to be found again.
    bool const tangent = is_tangent_cvty(kept->get_convexity()) && is_tangent_cvty(going->get_convexity());
    kept->set_convexity(tangent ? edge_cvty_tangent : edge_cvty_unknown);
  }
  for (COEDGE* coedge : lost) coedge->lose();
  going->lose();
  vertex->lose();

  if (auto* tolerant = entity_cast<TEDGE>(kept)) update_edge_tolerance(tolerant);
  for (COEDGE* coedge : partner_ring_of(kept)) {
    if (auto* tolerant = entity_cast<TCOEDGE>(coedge)) tolerant->set_param_range(NULL_REF);
    // The old parameter curve covers just the old stretch, so a new one is made over the whole
    // range.
    coedge->set_geometry(nullptr);
    sg_add_pcurve_to_coedge(coedge);
  }
}

// Returns the edge that was merged away, now lost, or null.
EDGE* merge_at(VERTEX* vertex, edge_merge_selector selector) {
  std::vector<EDGE*> edges = edges_around(vertex);
  auto const is_open_curve = [](EDGE const* edge) { return edge->geometry() && edge->start() != edge->end(); };
  // With a third edge at the vertex, or one alone, the vertex is needed. A closed edge has no
  // other end to go on to.
  if (edges.size() != 2 || !std::ranges::all_of(edges, is_open_curve)) return nullptr;
  if (edges[0]->geometry()->equation().type() != edges[1]->geometry()->equation().type()) return nullptr;
  if (!run_on(edges[0], edges[1], vertex)) return nullptr;
  // Both directions lead away from the vertex, so edges that run on smoothly point opposite ways.
  if (!antiparallel(direction_from(edges[0], vertex), direction_from(edges[1], vertex), max_joint_angle))
    return nullptr;

  std::ranges::sort(edges, is_older);
  // The older edge is tried first as the survivor. The other way round is tried if its curve does
  // not follow the younger edge.
  for (auto const& [kept, going] : {std::pair(edges[0], edges[1]), std::pair(edges[1], edges[0])}) {
    // Merging a tolerant edge into an exact one would lose the tolerance.
    if (is_a<TEDGE>(going) && !is_a<TEDGE>(kept)) continue;
    std::optional<QELinterval> const range = range_over_both(kept, going, vertex);
    if (!range) continue;
    // A refusal by the selector ends the matter, without trying the other way round.
    if (selector && !selector(kept, going)) return nullptr;
    merge_edges(kept, going, vertex, *range);
    return going;
  }
  return nullptr;
}

}  // namespace

EDGE* sg_split_edge_at_vertex(EDGE* edge, VERTEX* vertex, ENTITY_LIST* coedges) {
  EDGE* piece = sg_split_edge_at_param(edge, vertex, closest_point_on_edge(edge, vertex->position()).param);
  if (coedges) {
    coedges->add(partner_ring_of(edge));
    coedges->add(partner_ring_of(piece));
  }
  return piece;
}

EDGE* sg_split_edge_at_param(EDGE* edge, VERTEX* vertex, double param) {
  // The range is read before the ends change, since both halves are measured from it.
  QELinterval const range = edge->param_range();
  double const period = edge->geometry() ? edge->geometry()->equation().natural_period() : 0.0;
  // A parameter from another turn is brought into the range, and one outside is moved to the
  // nearer end.
  double const t = range.clamp(reduce_to_range(range, period, param));

  std::vector<COEDGE*> const ring = partner_ring_of(edge);
  std::vector<COEDGE*> pieces;
  // This asks for the ends of the old edge, so it must come before set_end below.
  for (COEDGE* coedge : ring) pieces.push_back(add_coedge_beyond(coedge));

  EDGE* piece = make_like(edge);
  VERTEX* old_end = edge->end();
  // The old end now belongs to the piece. If the edge was closed, it still starts there, and the
  // loop below adds it again.
  if (old_end) old_end->replace_edge(edge, piece);
  attach_edge(piece, vertex, old_end);
  edge->set_end(vertex);
  set_partner_ring(piece, pieces);
  // The vertex may have had edges of its own, and a closed edge may have been all that joined two fans at its end.
  for (VERTEX* meeting : {vertex, old_end == edge->start() ? old_end : nullptr}) {
    for (EDGE* each : {piece, edge}) {
      if (meeting && std::ranges::count(edges_around(meeting), each) == 0) meeting->add_edge(each);
    }
  }
  // With a range of 0 to 10 and a split at 4, the edge keeps 0 to 4 and the piece gets 4 to 10.
  // Both must be set before the parameter curves are cut, which go by them.
  ensure_range(edge, {range.start_pt(), t});
  ensure_range(piece, {t, range.end_pt()});

  for (std::size_t i = 0; i < ring.size(); ++i) {
    if (auto* tolerant = entity_cast<TCOEDGE>(ring[i])) tolerant->set_param_range(NULL_REF);
    if (!ring[i]->geometry()) continue;
    pcurve const whole = ring[i]->geometry()->equation();
    give_part_of(whole, ring[i]);
    give_part_of(whole, pieces[i]);
  }
  split_attrib(edge, piece);
  for (std::size_t i = 0; i < ring.size(); ++i) split_attrib(ring[i], pieces[i]);
  return piece;
}

bool parts_nothing(EDGE const* edge) {
  COEDGE const* coedge = edge->coedge();
  COEDGE const* partner = coedge ? coedge->partner() : nullptr;
  // The edge must have just two coedges, running opposite ways. Otherwise it is a free edge or
  // several faces meet there.
  if (!partner || partner->partner() != coedge || partner->sense() == coedge->sense()) return false;
  FACE const *left = coedge->face(), *right = partner->face();
  surface const *left_shape = surface_or_null(left), *right_shape = surface_or_null(right);
  // Faces that differ in sidedness or containment bound material differently, even on the same
  // surface.
  if (!left_shape || !right_shape || left->sides() != right->sides() || left->cont() != right->cont()) return false;
  if (left != right) return same_surfaces(*left_shape, left->sense(), *right_shape, right->sense());
  // Within one face, an edge whose coedges follow each other sticks out into the face and bounds
  // nothing.
  if (!left_shape->parametric() || coedge->next() == partner || partner->next() == coedge) return true;
  // A spline keeps its seam unless it is periodic and may do without.
  return std::ranges::none_of(std::array{u_direction, v_direction}, [&](int direction) {
    return left_shape->closed(direction) && (!left_shape->periodic(direction) || split_periodic_splines.on());
  });
}

void merge_edge_list(ENTITY_LIST const& edges, ENTITY_LIST& vertices) {
  // Lost vertices stay readable for as long as a board is open.
  bulletin_board board;
  ENTITY_LIST ends;
  for (EDGE* edge : edges.array<EDGE>()) {
    if (edge->is_lost() || !edge->coedge()) continue;
    // The ends are noted before the merge, after which the edge may be lost.
    ends.add(edge->start());
    ends.add(edge->end());
    if (parts_nothing(edge)) merge_across(edge);
  }
  vertices.add(ends);
  for (ENTITY* vertex : vertices) {
    // Vertices that went with their edges are dropped, so the caller gets those still in use.
    if (vertex->is_lost()) vertices.remove(vertex);
  }
  board.keep();
}

void merge_vertex_list(ENTITY_LIST const& vertices, edge_merge_selector selector, ENTITY_LIST& removed_edges) {
  for (VERTEX* vertex : vertices.array<VERTEX>()) {
    if (!vertex->is_lost()) removed_edges.add(merge_at(vertex, selector));
  }
}

void merge_edges_on_same_surfaces(BODY* body) {
  for (VERTEX* vertex : vertices_of(body)) merge_at(vertex, nullptr);
}

void merge_redundant_topology(BODY* body) {
  for (EDGE* edge : edges_of(body)) {
    if (!parts_nothing(edge)) continue;
    merge_across(edge);
    edge->lose();
  }
  // The vertices are gathered after the edges have gone, so that those left with two edges can be
  // merged too.
  merge_edges_on_same_surfaces(body);
}

}  // namespace qel
