/*
 * Finds where edges meet surfaces and other edges. Against a surface, raw hits are wrapped in
 * records, moved onto a vertex where they cannot be told from it, rid of repeats and only then
 * linked into a chain; the plane tests for one edge or a whole face put a box test in front of
 * this. Edges of two lists are paired through a box tree, and a pair that meets away from a common
 * vertex gets a marker.
 */
#include "kernel/boolean/edge_intersections.hpp"

#include <algorithm>
#include <cmath>

#include "kernel/boolean/src/contact.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/model/entity_list.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/topology/box_tree.hpp"
#include "kernel/topology/boxes.hpp"
#include "kernel/topology/edge_crossings.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

// Moves a hit that cannot be told from an end of the edge onto that end. A tangent hit may be far from the end and
// still be joined to it by a stretch that stays within tolerance.
void snap_to_end(edge_face_int& record, surface const& target) {
  EDGE* const edge = record.edge;
  curve_surf_int& hit = *record.cs_int;
  QELinterval const range = edge->param_range();
  // Only the end on the hit's side of the middle is tried.
  bool const at_start = hit.param < range.mid_pt();
  VERTEX* const vertex = at_start ? edge->start() : edge->end();
  double const end = at_start ? range.start_pt() : range.end_pt();
  if (!vertex) return;
  bool const in_band = QELinterval(hit.low_param, hit.high_param) >> end;
  if (!same_point(hit.int_point, vertex->position(), reach_of(vertex)) &&
      !(in_band && target.test_point_tol(vertex->position(), reach_of(vertex), hit.surf_param)))
    return;
  // Record and hit both carry point and parameter, so both move. The band only widens: 0.3 to 0.5
  // on an edge that starts at 0 becomes 0 to 0.5.
  record.vertex = vertex;
  record.param = hit.param = end;
  record.int_point = hit.int_point = vertex->position();
  hit.low_param = std::min(hit.low_param, end);
  hit.high_param = std::max(hit.high_param, end);
}

// The band shifts with the parameter and keeps its width: a record at 0 with a band of 0 to 0.2,
// copied to 4, gets 4 to 4.2.
edge_face_ptr copy_at(edge_face_int const& record, double param) {
  auto copy = make_handle<edge_face_int>(record);
  copy->cs_int->low_param += param - record.param;
  copy->cs_int->high_param += param - record.param;
  copy->param = copy->cs_int->param = param;
  return copy;
}

// Needs ascending records, as only the first and last are looked at. The exact comparisons work
// because snap_to_end assigns the very end of the range. Both flags are taken before anything is
// added, so a copy does not call forth another.
void repeat_at_both_ends(EDGE const* edge, std::vector<edge_face_ptr>& records) {
  if (records.empty() || edge->start() != edge->end()) return;
  QELinterval const range = edge->param_range();
  bool const has_start = records.front()->vertex && records.front()->param == range.start_pt();
  bool const has_end = records.back()->vertex && records.back()->param == range.end_pt();
  if (has_start && !has_end) records.push_back(copy_at(*records.front(), range.end_pt()));
  if (has_end && !has_start) records.insert(records.begin(), copy_at(*records.back(), range.start_pt()));
}

bool is_vertex_of(VERTEX const* vertex, EDGE const* edge) { return vertex == edge->start() || vertex == edge->end(); }

// Edges that leave a common vertex tangentially stay within tolerance of each other for a while.
bool belongs_to_common_vertex(curve_curve_int const& hit, EDGE const* first, EDGE const* second) {
  for (bool const at_start : {true, false}) {
    VERTEX const* const vertex = at_start ? first->start() : first->end();
    if (!vertex || !is_vertex_of(vertex, second)) continue;
    double const reach = std::max({reach_of(vertex), reach_of(first), reach_of(second)});
    if (same_point(hit.int_point, vertex->position(), 2.0 * reach)) return true;
    // A tangent hit further off still belongs to the vertex if the edges are close midway: with
    // the vertex at 0 and the hit at 0.4, the first edge's point at 0.2 is measured against the
    // second.
    double const halfway = 0.5 * (hit.param1 + (at_start ? first->start_param() : first->end_param()));
    if (hit.low_rel == cur_cur_tangent && hit.high_rel == cur_cur_tangent &&
        closest_point_on_edge(second, edge_param_pos(first, halfway)).distance <= 2.0 * reach)
      return true;
  }
  return false;
}

// One hit away from a common vertex is enough. If either edge has no curve, eded_int finds nothing
// and the answer is false.
bool meet_improperly(EDGE const* first, EDGE const* second) {
  if (first->geometry() && second->geometry() && plainly_apart(first, second)) return false;
  curve_curve_list const hits = eded_int(first, second);
  for (curve_curve_int const& hit : records_of(hits)) {
    if (!belongs_to_common_vertex(hit, first, second)) return true;
  }
  return false;
}

}  // namespace

edge_face_ptr edge_surface_hits(EDGE* edge, surface const& target) {
  std::unique_ptr<curve> const path = edge->oriented_curve();
  QELinterval const range = edge->param_range();
  curve_surf_list hits = reach_of(edge) > QELresabs
                             ? d3_cu_sf_int(*path, range, target, target.param_range(), reach_of(edge))
                             : int_cur_sur(*path, target, curve_bounds(range));
  if (!hits) return nullptr;

  BODY* const body = get_owning_body(edge);
  std::vector<edge_face_ptr> records;
  while (hits) {
    auto record = make_handle<edge_face_int>(nullptr, edge, pop_record(hits));
    record->body = body;
    snap_to_end(*record, target);
    // Snapping can bring neighbouring hits to the same end, and then the first is kept.
    if (records.empty() || records.back()->param != record->param) records.push_back(std::move(record));
  }
  // Has to come before the linking, since it may put a new record at the front, which heads the
  // chain.
  repeat_at_both_ends(edge, records);
  for (std::size_t i = 1; i < records.size(); ++i) records[i - 1]->next = records[i];
  return records.front();
}

// Null also comes back for an edge without a curve. The tolerance asked for is a lower bound:
// 0.001 with edges of 0.01 and 0.002 gives 0.01, for boxes and curves alike.
curve_curve_list eded_int(EDGE const* first, EDGE const* second, double tolerance) {
  if (!first->geometry() || !second->geometry()) return nullptr;
  tolerance = std::max({tolerance, first->get_tolerance(), second->get_tolerance()});
  if (!get_edge_box(first).overlaps(get_edge_box(second), tolerance)) return nullptr;
  return d3_cu_cu_int(*first->oriented_curve(), first->param_range(), *second->oriented_curve(), second->param_range(),
                      tolerance);
}

QEL_ENTITY_DEFINE(ERROR_ENTITY);

void improper_el_el_ints(ENTITY_LIST const& first_edges, ENTITY_LIST const& second_edges, ENTITY_LIST& markers) {
  std::vector<EDGE*> const others = second_edges.array<EDGE>();
  // The tree answers with indices that are used on others, so both must keep the same order.
  std::vector<QELbox> boxes;
  for (EDGE const* other : others) boxes.push_back(get_edge_box(other));
  box_tree const tree(boxes);

  for (EDGE* edge : first_edges.array<EDGE>()) {
    for (int const index : tree.overlapping(get_edge_box(edge), QELresabs)) {
      EDGE* const other = others[index];
      // Edges that are in both lists would meet twice. With A at 0 and B at 1 in first_edges, A
      // against B is tested, B against A is skipped, and the equality skips A against itself.
      bool const tried_already = second_edges.contains(edge) && first_edges.contains(other) &&
                                 first_edges.lookup(other) <= first_edges.lookup(edge);
      if (!tried_already && meet_improperly(edge, other)) markers.add(new ERROR_ENTITY(edge, other));
    }
  }
}

edge_approx::edge_approx(EDGE* edge) : edge_(edge), box_(get_edge_box(edge)) {}

// Puts this edge's hits in front of rest, or returns rest alone if there are none. The flag is set
// but not cleared here, so the caller must start it at false.
edge_face_ptr edge_approx::int_with_plane(edge_face_ptr rest, plane const& cutter, bool& coincident) const {
  QELinterval heights;
  // Distance from a plane is linear, so the corners give its extremes over the box. Heights of 0.5
  // to 3 mean the plane misses it.
  for (int corner = 0; corner < QELbox::corner_count; ++corner) heights |= cutter.signed_distance(box_.corner(corner));
  if (!edge_->geometry() || !heights.contains(0.0, QELresabs)) return rest;

  edge_face_ptr const hits = edge_surface_hits(edge_, cutter);
  edge_face_int* last = nullptr;
  for (edge_face_int& record : records_of(hits)) {
    if (record.cs_int->low_rel == curve_coin || record.cs_int->high_rel == curve_coin) coincident = true;
    last = &record;
  }
  if (!last) return rest;
  last->next = std::move(rest);
  return hits;
}

face_edges_approx::face_edges_approx(FACE const* face) {
  ENTITY_LIST edges;
  get_edges(face, edges);
  for (EDGE* edge : edges.array<EDGE>()) edges_.emplace_back(edge);
}

edge_face_ptr face_edges_approx::int_with_plane(plane const& cutter, bool& coincident) const {
  edge_face_ptr hits;
  // Goes backwards because each edge puts its hits in front of those gathered so far; the chain
  // then follows the order of edges_.
  for (auto edge = edges_.rbegin(); edge != edges_.rend(); ++edge) {
    hits = edge->int_with_plane(std::move(hits), cutter, coincident);
  }
  return hits;
}

}  // namespace qel
