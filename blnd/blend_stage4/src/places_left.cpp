/*
 * Answers what is left of a body near a place or along an edge that was to be blended: whether a
 * point is still on it, whether a support still has it, and whether a sharp edge remains. Supports
 * are known by their surface, not by their face, as faces may be split or replaced. Sharp edges
 * are sought from the faces near a point, or among the changed edges when the whole path or its
 * middle is asked about.
 */
#include "blnd/blend_stage4/src/places_left.hpp"

#include <algorithm>
#include <optional>
#include <vector>

#include "blnd/blend_stage4/src/asked_section.hpp"
#include "blnd/blend_stage4/src/changed_parts.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/model/geometry_holders.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/boxes.hpp"
#include "kernel/topology/containment.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

bool is_on_body(BODY const* body, QELposition const& point, double tolerance) {
  // With no face near, both searches below are empty and the answer is no.
  std::vector<FACE*> const faces = faces_near(body, QELbox(point, point), tolerance);
  // Most that are asked for were on an edge, and what is left of that is quickly found.
  auto const is_near = [&](QELbox const& box) { return enlarge_box(box, QELresabs) >> point; };
  // The boxes are enlarged by just QELresabs, even if the tolerance is larger. An edge missed for
  // that is no loss, as the search over whole faces follows.
  auto const is_on_edge_of = [&](FACE const* face) {
    return std::ranges::any_of(coedges_near(face, is_near), [&](COEDGE const* coedge) {
      EDGE const* const edge = coedge->edge();
      return edge->geometry() && is_near(get_edge_box(edge)) && closest_point_on_edge(edge, point).distance < tolerance;
    });
  };
  return std::ranges::any_of(faces, is_on_edge_of) || std::ranges::any_of(faces, [&](FACE const* face) {
           return distance(find_cls_ptto_face(point, face), point) < tolerance;
         });
}

bool is_of_support(asked_blend const& asked, blend_side side, FACE const* face) {
  SURFACE const* const support = asked.supports[side];
  // The same geometry settles it at once. Otherwise equal equations do, for a face with a surface
  // object of its own.
  return face->geometry() == support || face->geometry()->equation() == support->equation();
}

bool is_on_support(asked_blend const& asked, blend_side side, QELposition const& point, double tolerance) {
  return std::ranges::any_of(faces_near(asked.body, QELbox(point, point), tolerance), [&](FACE const* face) {
    // Any answer but outside will do, so a point on the border of the face is on the support.
    return is_of_support(asked, side, face) && point_in_face(point, face) != point_outside_face;
  });
}

namespace {

// Goes from the faces of the left support to their edges near the region, and keeps those that
// also have a face of the right support and are not smooth.
std::vector<EDGE*> sharp_edges_left(asked_blend const& asked, QELbox const& region) {
  std::vector<EDGE*> left;
  auto const is_near = [&](QELbox const& box) { return enlarge_box(box, QELresabs) && region; };
  for (FACE const* face : faces_near(asked.body, region, QELresabs)) {
    if (!is_of_support(asked, left_side, face)) continue;
    for (COEDGE const* coedge : coedges_near(face, is_near)) {
      EDGE* const edge = coedge->edge();
      if (!edge->geometry() || !is_near(get_edge_box(edge))) continue;
      bool const is_between = std::ranges::any_of(
          faces_of(edge), [&](FACE const* beside) { return is_of_support(asked, right_side, beside); });
      if (is_between && !bl_edge_mid_smooth(edge)) left.push_back(edge);
    }
  }
  return left;
}

}  // namespace

bool is_left_sharp(asked_blend const& asked, QELposition const& point) {
  return std::ranges::any_of(sharp_edges_left(asked, QELbox(point, point)),
                             [&](EDGE const* edge) { return closest_point_on_edge(edge, point).distance < QELresabs; });
}

std::optional<QELposition> part_left_sharp(asked_blend const& asked, changed_edges const& changed) {
  curve const& path = asked.path->equation();
  for (EDGE* edge : changed.near(path.bound(asked.edge_range))) {
    if (get_owning_body(edge) != asked.body) continue;
    auto const is_beside = [&](blend_side side) {
      return std::ranges::any_of(faces_of(edge), [&](FACE const* face) { return is_of_support(asked, side, face); });
    };
    // Edges no longer than QELresfit are passed over as mere slivers.
    if (!is_beside(left_side) || !is_beside(right_side) || edge->length() <= QELresfit) continue;
    QELposition const middle = edge_mid_pos(edge);
    if (!path.test_point_tol(middle) || bl_edge_mid_smooth(edge)) continue;
    // The curve may run on past the edge, so being on it is not enough. On a closed path the
    // parameter is first brought near the range: with a period of 6.28 and a range from 5 to 7,
    // 0.5 becomes 6.78 and is inside.
    if (asked.edge_range >> reduce_to_range(asked.edge_range, path.param_period(), path.param(middle))) return middle;
  }
  return std::nullopt;
}

std::optional<QELposition> middle_left_sharp(asked_blend const& asked, changed_edges const& changed) {
  if (asked.blend_range.empty()) return std::nullopt;
  auto const place_at = [&](double share) {
    return asked.path->equation().eval_position(asked.blend_range.interpolate(share));
  };
  QELposition const middle = place_at(0.5);
  auto const runs_along = [&](EDGE* edge) {
    // An edge that merely crosses the path at its middle has that one point. One that runs along
    // it also has a point 1 percent to one side. One side is enough, as the edge may end at the
    // middle.
    auto const has = [&](double share) { return closest_point_on_edge(edge, place_at(share)).distance < QELresabs; };
    // Another body may have touched this one along the edge before.
    bool const is_own = edge->geometry() && (is_new(edge) || edge->geometry() == asked.path);
    return is_own && get_owning_body(edge) == asked.body && has(0.5) && (has(0.49) || has(0.51)) &&
           !bl_edge_mid_smooth(edge);
  };
  return std::ranges::any_of(changed.near(QELbox(middle, middle)), runs_along) ? std::optional(middle) : std::nullopt;
}

}  // namespace qel
