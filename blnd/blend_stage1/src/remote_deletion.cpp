/*
 * Compares the springs of a blend with the edges they belong to, in the parameter space of the
 * support surface. Containment is read from the angle a spring's pcurve sweeps about a point of
 * the edge, and turns round a cylinder or torus from how far a path travels in u and v. Travel is
 * compared with half a period, since two closed paths differ by whole periods or by next to
 * nothing. Nothing is kept between calls.
 */
#include "blnd/blend_stage1/src/remote_deletion.hpp"

#include <algorithm>

#include "blnd/blend_attrib/face_face_blend.hpp"
#include "blnd/blend_stage1_graph/blend_graph.hpp"
#include "blnd/blend_util_geom/blend_geometry.hpp"
#include "kernel/base/maths.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/geometry/pcurve.hpp"
#include "kernel/geometry/surface.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/splines/bs2_curve.hpp"
#include "kernel/topology/adjacency.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/geometry_check.hpp"

namespace qel {

namespace {

// Whether two coedges of one loop would be in different loops but for its seams.
bool parted_by_seams(COEDGE const* own, COEDGE const* other) {
  // With the ring beginning at own, a seam has to lie on both ways round to the other coedge: own,
  // seam, other, seam qualifies, while own, other, seam does not.
  std::vector<COEDGE*> const ring = ring_of(own);
  auto const place = std::ranges::find(ring, other);
  return place != ring.end() && std::any_of(ring.begin(), place, is_seam) &&
         std::any_of(place + 1, ring.end(), is_seam);
}

// Another edge between the same two faces, away from this one.
EDGE const* remote_edge(COEDGE const* own) {
  for (COEDGE const* coedge : coedges_of(own->face())) {
    // The partner of own is read unchecked, so the caller must have made sure of it. Open edges of
    // the face are passed over.
    if (coedge->edge() == own->edge() || !coedge->partner() || coedge->partner()->face() != own->partner()->face())
      continue;
    if (coedge->loop() != own->loop() || parted_by_seams(own, coedge)) return coedge->edge();
  }
  return nullptr;
}

pcurve const* on_support(point_cur const& spring) { return spring.is_curve() ? spring.other_pcur() : nullptr; }

QELpar_box box_of(pcurve const* path) { return path && path->cur() ? path->bound(path->param_range()) : QELpar_box(); }

// Judged by its ends, since a box of control points may be too large.
bool spans_a_period(pcurve const& path) {
  QELinterval const range = path.param_range();
  QELpar_vec const travel = path.eval_position(range.end_pt()) - path.eval_position(range.start_pt());
  return std::ranges::any_of(std::array{u_direction, v_direction}, [&](int direction) {
    // The ends of a closed spring differ by whole periods or by almost nothing. With a period of 2
    // pi, a travel of 6.28 counts and one of 0.01 does not.
    double const period = path.surf().period(direction);
    return period > 0.0 && std::abs(travel[direction]) > 0.5 * period;
  });
}

// The polygon has a corner at the foot of the centre, so that no chord can pass on the wrong side of it there.
double winding_angle(pcurve const& path, QELpar_pos const& centre) {
  constexpr int fewest_corners = 16;
  QELinterval const range = path.param_range();
  // The knots follow the spline where it changes, and the even steps keep a pcurve with few knots
  // from becoming too coarse a polygon. Repeating the first corner after the sort closes it.
  std::vector<double> corners = bs2_curve_knots(path.cur());
  for (int i = 1; i < fewest_corners; ++i)
    corners.push_back(range.interpolate(static_cast<double>(i) / fewest_corners));
  corners.push_back(map_param_into_interval(range, path.param(centre)));
  std::ranges::sort(corners);
  corners.push_back(corners.front());

  double angle = 0.0;
  QELpar_vec from = path.eval_position(corners.front()) - centre;
  for (double const t : corners) {
    QELpar_vec const to = path.eval_position(t) - centre;
    // Signed turns add up to about 2 pi, of either sign, for a centre inside a simple loop, and to
    // about 0 for one outside. The first pass compares a corner with itself and adds nothing.
    angle += std::atan2(cross(from, to), dot(from, to));
    from = to;
  }
  return angle;
}

template <class Test>
bool in_an_open_direction(FACE const* face, Test test) {
  surface const& shape = face->geometry()->equation();
  return shape.parametric() &&
         ((!shape.periodic_u() && test(u_direction)) || (!shape.periodic_v() && test(v_direction)));
}

}  // namespace

QELpar_vec travel_on(surface const& support, EDGE const* edge) {
  constexpr int steps = 32;
  QELpar_pos const start = support.param(edge->start_pos());
  QELpar_pos here = start;
  for (int i = 1; i <= steps; ++i) {
    QELpar_pos next = support.param(edge_param_pos(edge, edge->param_range().interpolate(1.0 * i / steps)), here);
    // Bringing each point to the period nearest the last one lets a full circle on a cylinder add
    // up to 2 pi, not 0. This holds while one step covers less than half a period.
    for (int const d : {u_direction, v_direction}) next[d] = nearest_periodic(next[d], support.period(d), here[d]);
    here = next;
  }
  return here - start;
}

bool counts_turns(surface const& support) { return is_cylinder(&support) || is_torus(&support); }

bool detect_remote_deletion(EDGE* edge, ATTRIB_FFBLEND* att, ffblend_geom* geom) {
  COEDGE const* coedge = edge && att && geom ? edge->coedge() : nullptr;
  if (!coedge || !coedge->face() || !coedge->partner() || !coedge->partner()->face()) return false;
  std::size_t const other_loops = loops_of(coedge->partner()->face()).size();
  // If both faces have several loops, the search runs over the one with no more loops than the
  // other: with 3 here and 2 on the partner, it moves to the partner.
  if (other_loops >= 2 && loops_of(coedge->face()).size() >= other_loops) coedge = coedge->partner();

  EDGE const* remote = remote_edge(coedge);
  pcurve const* spring = on_support(geom->left_spring) ? on_support(geom->left_spring) : on_support(geom->right_spring);
  if (!remote || !spring) return false;
  if (!edge_pc_contained_within_spring_pc(edge, spring)) return true;
  // The spring goes round both edges, which alone proves nothing. Only a blend surface that also
  // intersects itself settles it.
  return edge_pc_contained_within_spring_pc(remote, spring) && geom->blend_surf &&
         !d3_sf_check(*geom->blend_surf, {check_self_intersects}).empty();
}

bool edge_pc_contained_within_spring_pc(EDGE const* edge, pcurve const* spring) {
  if (!edge || !spring || !spring->cur()) return false;
  if (spans_a_period(*spring)) return true;
  // The spring may lie in any period of its surface.
  QELpar_pos uv = spring->surf().param(edge->geometry() ? edge->mid_pos() : edge->start_pos());
  QELpar_pos const middle = box_of(spring).mid();
  for (int const direction : {u_direction, v_direction}) {
    // The edge's point is moved to the period in which the spring lies, or the winding angle would
    // be taken about a copy of it outside the loop.
    uv[direction] = nearest_periodic(uv[direction], spring->surf().period(direction), middle[direction]);
  }
  return std::abs(winding_angle(*spring, uv)) >= QEL_TWO_PI - QELresfit;
}

bool spring_winds_unlike_ring(blend_seq const& ring, point_cur const& spring) {
  pcurve const* path = on_support(spring);
  if (!path || !path->cur() || !spring.cur()->closed()) return false;
  surface const& support = path->surf();
  if (!counts_turns(support)) return false;
  QELinterval const range = path->param_range();
  QELpar_vec const of_spring = path->eval_position(range.end_pt()) - path->eval_position(range.start_pt());
  QELpar_vec of_ring(0.0, 0.0);
  for (blend_edge const* part : ring.edges()) {
    if (!support.test_point_tol(part->edge->mid_pos())) return false;
    // Parts that run against the ring are subtracted, so that the sum is the travel of one walk
    // round it.
    of_ring = of_ring + (part->sense == REVERSED ? -1.0 : 1.0) * travel_on(support, part->edge);
  }
  return std::ranges::any_of(std::array{u_direction, v_direction}, [&](int d) {
    double const period = support.period(d);
    // Only magnitudes are compared, as the spring may run against the ring: 2 pi and -2 pi agree,
    // 2 pi and 0 do not.
    return period > 0.0 && std::abs(std::abs(of_spring[d]) - std::abs(of_ring[d])) > 0.5 * period;
  });
}

bool spring_winds_unlike_edge(EDGE const* edge, point_cur const& spring, blend_side side, QELposition const& start,
                              QELposition const& end) {
  pcurve const* path = on_support(spring);
  if (!path || !path->cur() || !is_intcurve(spring.cur())) return false;
  surface const& support = path->surf();
  if (!counts_turns(support) || !support.test_point_tol(edge->mid_pos())) return false;

  double const from = spring.cur()->param(start);
  double to = spring.cur()->param(end);
  // Left springs run against the blend.
  if (spring.cur()->periodic() && (side == left_side ? to > from : to < from)) {
    // Moves the end past the seam so that the spring is followed in its own direction. For a left
    // spring with period 2 pi, from 1 and to 5 give an end at about -1.28.
    to += (side == left_side ? -1.0 : 1.0) * spring.cur()->param_period();
  }
  QELpar_vec const of_spring = path->eval_position(to) - path->eval_position(from);
  QELpar_vec const of_edge = travel_on(support, edge);
  QELpar_vec const before = support.param(start) - support.param(edge->start_pos());
  QELpar_vec const after = support.param(end) - support.param(edge->end_pos());
  return std::ranges::any_of(std::array{u_direction, v_direction}, [&](int d) {
    double const period = support.period(d);
    if (period <= 0.0) return false;
    // Closes the circuit from the edge's start across to the spring, along it and back to the
    // edge's end. Less the edge's travel, that leaves about 0, or whole periods if the spring
    // makes extra turns.
    double const across = nearest_periodic(before[d], period, 0.0) - nearest_periodic(after[d], period, 0.0);
    return std::abs(across + of_spring[d] - of_edge[d]) > 0.5 * period;
  });
}

bool edge_outside_spring_boxes(EDGE* edge, ATTRIB_FFBLEND* att, ffblend_geom* geom) {
  COEDGE const* left = edge->coedge();
  COEDGE const* right = left->partner();
  if (!left->geometry() || !right->geometry()) return false;
  if (left->face() == att->right_face()) std::swap(left, right);
  auto const box_on_face = [](COEDGE const* coedge) {
    pcurve const path = coedge->geometry()->equation();
    return box_of(&path);
  };
  QELpar_box const left_edge = box_on_face(left);
  QELpar_box const right_edge = box_on_face(right);
  for (QELpar_box const& box : {left_edge, right_edge}) {
    // An edge along a parameter line has a box without width, on which this test gives no verdict.
    if (std::min(box.u_range().length(), box.v_range().length()) <= QELresnor) return false;
  }

  QELpar_box const left_spring = box_of(on_support(geom->left_spring));
  QELpar_box const right_spring = box_of(on_support(geom->right_spring));
  return in_an_open_direction(att->left_face(), [&](int d) { return !(left_spring.range(d) >> left_edge.range(d)); }) ||
         in_an_open_direction(att->right_face(),
                              [&](int d) { return !(right_spring.range(d) && right_edge.range(d)); });
}

}  // namespace qel
