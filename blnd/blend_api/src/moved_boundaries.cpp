/*
 * Remembers edge curves and vertex positions from before and after a move, and later finds what is
 * left of them by place to give back the old geometry. The first pass stores the old state and the
 * second fills in the new one by index, so both need the same lists in the same order. Lookups
 * compare with the moved state, and so need both passes first.
 */
#include "blnd/blend_api/src/moved_boundaries.hpp"

#include <algorithm>

#include "kernel/base/tolerances.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/healing/healed_geometry.hpp"
#include "kernel/model/entity_list.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/tolerant.hpp"

namespace qel {

namespace {

// Samples at the start, middle and end stand for the whole edge; one without a curve lies on
// nothing.
bool lies_on(EDGE const* edge, curve const& line) {
  return edge->geometry() && std::ranges::all_of(std::initializer_list{0.0, 0.5, 1.0}, [&](double share) {
           QELposition const point = edge_param_pos(edge, edge->param_range().interpolate(share));
           return same_point(point, line.eval_position(line.foot_param(point)));
         });
}

}  // namespace

moved_boundaries::moved_line::moved_line(CURVE* line, bool exact) : before(line), was_exact(exact) {}

bool moved_boundaries::moved_line::passes(QELposition const& point) const {
  // On a periodic curve the foot may come out a turn away from the range: with period 10 and range
  // 8 to 12, a foot at 1 counts as 11.
  return range >> reduce_to_range(range, moved->param_period(), moved->foot_param(point));
}

moved_boundaries::moved_boundaries() = default;
moved_boundaries::~moved_boundaries() = default;

void moved_boundaries::note(ENTITY_LIST const& edges, ENTITY_LIST const& made_tolerant, ENTITY_LIST const& vertices) {
  for (EDGE* edge : edges.array<EDGE>()) lines_.emplace_back(edge->geometry(), made_tolerant.contains(edge));
  for (VERTEX const* vertex : vertices.array<VERTEX>()) points_.push_back({vertex->position(), {}});
}

void moved_boundaries::note_moved(ENTITY_LIST const& edges, ENTITY_LIST const& vertices) {
  for (int i = 0; EDGE * edge : edges.array<EDGE>()) {
    lines_[i].range = edge->curve_range();
    lines_[i++].moved = edge->geometry()->equation().make_copy();
  }
  for (int i = 0; VERTEX * vertex : vertices.array<VERTEX>()) points_[i++].moved = vertex->position();
}

double moved_boundaries::greatest_move() const {
  double greatest = 0.0;
  for (moved_point const& each : points_) greatest = std::max(greatest, distance(each.before, each.moved));
  return greatest;
}

bool moved_boundaries::passes(int index, QELposition const& point) const { return lines_[index].passes(point); }

moved_boundaries::moved_line const* moved_boundaries::line_of(EDGE const* edge) const {
  moved_line const* found = nullptr;
  for (moved_line const& line : lines_) {
    if (!lies_on(edge, *line.moved)) continue;
    if (line.passes(edge_mid_pos(edge))) return &line;
    // Several noted edges may share a curve, so one whose range misses the middle of this edge is
    // only second choice.
    if (!found) found = &line;
  }
  return found;
}

EDGE* moved_boundaries::put_back(EDGE* edge) const {
  moved_line const* const line = line_of(edge);
  if (!line) return edge;
  curve const &before = line->before->equation(), &now = edge->geometry()->equation();
  double const t = edge->curve_range().mid_pt();
  // The old curve may run against the present one. Flipping the sense then keeps the edge's
  // direction in space. This is worked out before the edge loses its present curve.
  bool const against = dot(before.point_direction(now.eval_position(t)), now.eval_direction(t)) < 0.0;
  if (against) edge->set_sense(edge->sense() == FORWARD ? REVERSED : FORWARD);
  rq_set_geometry(edge, line->before.get());
  edge->set_convexity(edge_cvty_unknown);
  return line->was_exact ? replace_tedge_with_edge(edge) : edge;
}

VERTEX* moved_boundaries::put_back(VERTEX* vertex) const {
  auto const is_here = [&](moved_point const& each) { return same_point(each.moved, vertex->position()); };
  auto const point = std::ranges::find_if(points_, is_here);
  if (point == points_.end()) return nullptr;
  rq_set_geometry(vertex, new APOINT(point->before));
  // The vertex stays tolerant as long as a tolerant edge still meets it.
  return std::ranges::none_of(edges_around(vertex), is_a<TEDGE>) ? replace_tvertex_with_vertex(vertex) : vertex;
}

}  // namespace qel
