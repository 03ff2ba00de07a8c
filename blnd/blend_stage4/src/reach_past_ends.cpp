#include "blnd/blend_stage4/src/reach_past_ends.hpp"

#include <algorithm>
#include <array>
#include <cmath>
#include <optional>
#include <vector>

#include "blnd/blend_stage4/src/asked_section.hpp"
#include "blnd/blend_stage4/src/changed_parts.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/boxes.hpp"
#include "kernel/topology/containment.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

// Where a blend has run on, the body goes on beside it. `path_at` gives the path at shares of its length.
template <class PathAt>
bool is_beside_body(BODY const* body, PathAt path_at, double length, double reach) {
  constexpr double most_steps = 30.0;
  double const steps = std::min(std::ceil(length / reach), most_steps);
  for (double step = 1.0; step < steps; ++step) {
    QELposition const point = path_at(step / steps);
    auto const is_near = [&](FACE const* face) { return distance(find_cls_ptto_face(point, face), point) < reach; };
    if (std::ranges::none_of(faces_near(body, {point, point}, reach), is_near)) return false;
  }
  return true;
}

// Whether a fillet still lies in a corner there, between its own faces or others that close in on it from these.
bool is_in_a_corner(asked_blend const& asked, double t, double reach) {
  constexpr double least_likeness =
      0.7;  // to the side of a face that bends away from its own line by half a right angle
  std::optional<asked_section> const at = section_of(asked, t);
  if (!at) return false;
  std::vector<FACE*> const near = faces_near(asked.body, {at->root, at->root}, reach);
  return std::ranges::all_of(std::array{left_side, right_side}, [&](blend_side side) {
    QELunit_vector const normal = foot_on_support(asked, *at, side, at->root).normal;
    return std::ranges::any_of(near, [&](FACE const* face) {
      if (is_new(face) && is_new(face->geometry())) return false;
      QELposition const nearest = find_cls_ptto_face(at->root, face);
      QELvector const way = nearest - at->root;
      return way.len() < reach && dot(way, normal) > -QELresfit &&
             dot(sg_get_face_normal(face, nearest), normal) > least_likeness;
    });
  });
}

bool is_straight_past(asked_blend const& asked, blend_end end, QELposition const& point, double reach) {
  curve const& path = asked.path->equation();
  double const t = asked.end_param(end);
  QELposition const from = path.eval_position(t);
  QELunit_vector const onwards = end == at_start ? -path.eval_direction(t) : path.eval_direction(t);
  QELvector const offset = point - from;
  double const along = dot(offset, onwards);
  // A fillet always has its floor beside it, even where it has left its wall. So farther on it needs another one.
  constexpr double farthest_on_floor = 2.0;
  if (fillets_end_with_their_wall() && !is_convex(asked) && along > farthest_on_floor * reach &&
      !is_in_a_corner(asked, path.foot_param(point), reach))
    return false;
  return along > 0.0 && cross(offset, onwards).len() < reach &&
         is_beside_body(
             asked.body, [&](double share) { return from + share * along * onwards; }, along, reach);
}

// On the rest of the circle of which the edge is an arc, but nearer to this end than to the other.
bool is_round_past(asked_blend const& asked, blend_end end, QELposition const& point, double reach) {
  curve const& path = asked.path->equation();
  if (!is_ellipse(&path)) return false;
  double const from = asked.end_param(end), to = path.foot_param(point, asked.edge_range.mid_pt());
  if (end == at_start ? to >= from : to <= from) return false;
  return distance(path.eval_position(to), point) < reach &&
         is_beside_body(
             asked.body, [&](double share) { return path.eval_position(std::lerp(from, to, share)); },
             std::abs(path.length(from, to)), reach);
}

}  // namespace

bool is_past_an_end(asked_blend const& asked, QELposition const& point, double reach) {
  return std::ranges::any_of(std::array{at_start, at_end}, [&](blend_end end) {
    return is_straight_past(asked, end, point, reach) || is_round_past(asked, end, point, reach);
  });
}

}  // namespace qel
