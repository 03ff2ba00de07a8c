/*
 * Tells whether a blend has run on past an edge at its end, beyond the place where that edge comes
 * deepest into the strip. There are three cases: a straight blend followed by an arc, a circular
 * or elliptic blend whose next edge dips towards the centre between its ends, and such a blend
 * that has swallowed a corner of straight walls. Each of them is dropped if another blend of the
 * request may reach the place in question, since that one may have taken it.
 */
#include "blnd/blend_stage4/src/passed_corners.hpp"

#include <algorithm>
#include <array>
#include <cmath>
#include <optional>
#include <utility>
#include <vector>

#include "blnd/blend_stage4/src/asked_section.hpp"
#include "blnd/blend_stage4/src/places_left.hpp"
#include "kernel/geometry/analytic_curves.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/model/geometry_holders.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

// Whether the arc is all that is left of a circle, and the most of it, and nothing stands beside that within reach, as
// at the end of a shaft. Whatever has cut into that, its rim is blended as if it had been whole.
bool is_rim_of_a_disc(asked_blend const& asked, ellipse const& circle, std::vector<EDGE const*> const& lost) {
  // An arc of 200 degrees goes on to the further tests, one of 170 does not.
  if (!is_convex(asked) || !circle.circular() || asked.edge_range.length() < 0.5 * circle.param_period()) return false;
  std::optional<asked_section> const at = section_of(asked, asked.edge_range.mid_pt());
  if (!at) return false;
  QELunit_vector const inwards = normalise(circle.centre - at->root);
  // Of the two faces, the one that leads more towards the centre is the end of the disc, and the
  // other is its wall. Up is then the way out of the end face, against the direction in which the
  // wall leads away.
  bool const left_is_end = dot(at->across.left, inwards) > dot(at->across.right, inwards);
  if (dot(left_is_end ? at->across.left : at->across.right, inwards) < QELresnor) return false;  // the mouth of a hole
  QELvector const up = left_is_end ? -at->across.right : -at->across.left;
  double const radius = circle.major_axis_length(), reach = width_at(asked, asked.edge_range.mid_pt());
  auto const height_of = [&](QELposition const& point) { return dot(point - circle.centre, up); };
  auto const out_of_wall = [&](QELposition const& point) {
    return cross(point - circle.centre, circle.normal).len() - radius;
  };
  auto const is_other_piece = [&](EDGE const* edge) {
    // Two ends on the circle would not be enough, as a chord has them there too. The middle tells
    // the two apart.
    std::array const points{edge_start_pos(edge), edge_mid_pos(edge), edge_end_pos(edge)};
    return edge->geometry() != asked.path && std::ranges::all_of(points, [&](auto const& point) {
             return std::abs(height_of(point)) < QELresfit && std::abs(out_of_wall(point)) < QELresfit;
           });
  };
  auto const stands_beside = [&](QELposition const& point) {
    double const height = height_of(point), out = out_of_wall(point);
    // Something counts if it rises above the end face no further in from the wall than the reach,
    // or sticks out of the wall no deeper below the end face than that. With a reach of 2, a point
    // 1 above the face counts at 1.5 inside the wall, but not at 3.
    return (height > QELresfit && out > -reach) || (out > QELresfit && height > -reach);
  };
  auto const comes_beside = [&](EDGE const* edge) {
    return edge->geometry() &&
           (stands_beside(edge_start_pos(edge)) || stands_beside(edge_mid_pos(edge)) || is_other_piece(edge));
  };
  return std::ranges::none_of(lost, comes_beside) && std::ranges::none_of(edges_of(asked.body), comes_beside);
}

}  // namespace

// Holds if the edge leaves a straight path, bends away from it and comes part of the way back,
// beyond the end of the blend.
bool passes_an_arc(std::vector<asked_blend> const& request, asked_blend const& asked, EDGE const* edge) {
  curve const& path = asked.path->equation();
  if (!is_straight(&path)) return false;
  auto const offset = [&](QELposition const& point) { return point - path.eval_position(path.foot_param(point)); };
  QELposition root = edge_start_pos(edge), beyond = edge_end_pos(edge);
  // The end nearer to the path is taken as the one where the edge leaves it, whichever way the
  // edge runs.
  if (offset(beyond).len() < offset(root).len()) std::swap(root, beyond);
  QELvector const deepest = offset(edge_mid_pos(edge));
  // The share compares the far end with the middle of the edge. With the middle 4 off the path and
  // the far end 1 off on the same side, it is 0.25 and passes. A far end back on the path gives 0,
  // and one that goes on to 5 gives 1.25; both fail.
  double const share = dot(offset(beyond), deepest) / deepest.len_sq(), margin = QELresfit / deepest.len();
  if (offset(root).len() > QELresfit || share < margin || share > 1.0 - margin) return false;

  QELinterval const& range = asked.edge_range;
  double const from = path.foot_param(root), to = path.foot_param(beyond);
  auto const takes = [&](asked_blend const& other) {
    return &other != &asked && may_reach(other, beyond, reach_allowance);
  };
  // The far end must lie outside the range on the side where the edge starts. For a range from 0
  // to 10 and an edge that leaves at 10, a far end at 12 passes, while one at 8 has turned back
  // beside the blend.
  return (from < range.mid_pt() ? to < range.start_pt() : to > range.end_pt()) && std::ranges::none_of(request, takes);
}

std::optional<QELposition> deepest_place_passed(std::vector<asked_blend> const& request, asked_blend const& asked,
                                                EDGE const* next, std::vector<EDGE const*> const& lost) {
  curve const& path = asked.path->equation();
  // Compares the points rather than the vertices, as the request holds only the geometry of its
  // ends.
  auto const is_end = [&](VERTEX const* vertex) {
    APOINT const* const point = vertex->geometry().get();
    return point == asked.end_points.start || point == asked.end_points.end;
  };
  if (!is_ellipse(&path) || !(is_end(next->start()) || is_end(next->end()))) return std::nullopt;
  auto const& circle = as<ellipse>(path);
  std::array const ends{edge_start_pos(next), edge_end_pos(next)};
  // For a circular path, deepest means nearest to the centre.
  QELposition const deepest = closest_point_on_edge(next, circle.centre).position;
  auto const rules_it_out = [&](QELposition const& end) {
    // The edge must have both ends in the plane of the circle and be deepest strictly between
    // them. If it is deepest at an end, it only leads in or out and has no dip to pass.
    return std::abs(dot(end - circle.centre, circle.normal)) > QELresfit || same_point(deepest, end, QELresfit);
  };
  auto const takes = [&](asked_blend const& other) { return &other != &asked && may_reach(other, deepest, 1.0); };
  if (std::ranges::any_of(ends, rules_it_out) || std::ranges::any_of(request, takes)) return std::nullopt;
  if (is_on_body(asked.body, deepest, QELresfit) || is_rim_of_a_disc(asked, circle, lost)) return std::nullopt;
  return deepest;
}

bool passes_a_corner(std::vector<asked_blend> const& request, asked_blend const& asked, EDGE const* edge,
                     std::vector<EDGE const*> const& lost) {
  curve const& path = asked.path->equation();
  if (!is_ellipse(&path) || !is_convex(asked) || !is_linear_edge(edge) || !edge->start()->is_lost() ||
      !edge->end()->is_lost())
    return false;
  auto const& circle = as<ellipse>(path);
  // For a straight wall the two ends are enough to show that all of it lies in the plane.
  auto const is_in_plane = [&](EDGE const* wall) {
    return std::ranges::all_of(vertices_of(wall), [&](VERTEX const* vertex) {
      return std::abs(dot(vertex->position() - circle.centre, circle.normal)) < QELresfit;
    });
  };
  if (!is_in_plane(edge)) return false;
  auto const is_deepest_at = [&](EDGE const* wall, VERTEX const* vertex) {
    return same_point(closest_point_on_edge(wall, circle.centre).position, vertex->position(), QELresfit);
  };
  // Walks back from the vertex over lost straight walls, each of which must come deepest at the
  // vertex from which the walk enters it, until one ends where the arc does. At least one wall has
  // to be crossed, so an edge that itself starts at the end of the arc does not pass by that
  // alone.
  auto const walls_lead_in_to = [&](VERTEX const* vertex) {
    EDGE const* last = edge;
    // The bound ends the walk even if the walls form a closed ring.
    for (std::size_t passed = 0; passed <= lost.size(); ++passed) {
      auto const leads_here = [&](EDGE const* wall) {
        return wall != last && is_linear_edge(wall) && (wall->start() == vertex || wall->end() == vertex) &&
               is_in_plane(wall) && is_deepest_at(wall, vertex);
      };
      auto const wall = std::ranges::find_if(lost, leads_here);
      if (wall == lost.end()) return false;
      last = *wall;
      vertex = last->start() == vertex ? last->end() : last->start();
      for (blend_end const end : {at_start, at_end}) {
        if (same_point(path.eval_position(asked.end_param(end)), vertex->position())) return true;
      }
    }
    return false;
  };
  bool const from_start = walls_lead_in_to(edge->start());
  // The bottom of a keyway leads back to the other end of the arc.
  if (from_start == walls_lead_in_to(edge->end())) return false;
  VERTEX const* const beyond = from_start ? edge->end() : edge->start();
  // A part of a request asks for some of its blends again, and none of them is another one.
  auto const takes = [&](asked_blend const& other) {
    bool const is_same = other.path == asked.path && other.edge_range == asked.edge_range;
    return !is_same && may_reach(other, beyond->position(), 1.0);
  };
  // If the edge were deepest at its far end, the walls would still be leading in there and the
  // deepest corner would lie further on.
  return !is_deepest_at(edge, beyond) && std::ranges::none_of(request, takes);
}

}  // namespace qel
