/*
 * Finds edges that can take a blend in place of ones that an earlier blend has used up. The
 * constructor has to run while the old edges are still there: it notes the faces beside them by
 * convexity, the faces around those, and the curves of the other edges. After the earlier blend,
 * `find` looks along the noted faces for an edge that borders on an unknown face and lies on none
 * of the old curves.
 */
#include "blnd/blend_api/src/replaced_edges.hpp"

#include <algorithm>

#include "blnd/blend_api/src/joined_parts.hpp"
#include "blnd/blend_stage1_graph/blend_networks.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/geometry/surface.hpp"
#include "kernel/model/geometry_holders.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

// Here `smooth_edge_class` also stands for nothing found yet, so a list without edges gives that.
edge_convexity_class common_convexity(ENTITY_LIST const& blended) {
  edge_convexity_class common = smooth_edge_class;
  for (ENTITY const* entity : blended) {
    if (!is_EDGE(entity)) continue;
    edge_convexity_class const kind = blend_edge_convexity(static_cast<EDGE const*>(entity));
    if (common == smooth_edge_class) common = kind;
    if (kind != common) return other_edge_class;
  }
  return common;
}

bool is_too_tight_for_a_ball(EDGE const* edge, double radius) {
  if (!rounds_go_on_only_where_balls_have_room()) return false;
  double const towards_ball = blend_edge_convexity(edge) == convex_edge_class ? radius : -radius;
  return std::ranges::any_of(faces_of(edge), [&](FACE const* face) {
    if (!face->geometry()) return false;
    surface const& beside = face->geometry()->equation();
    double const bend = beside.eval_cross(beside.find_foot(edge->mid_pos()).uv, edge_mid_dir(edge));
    // Curvature times radius reaches 1 where the face is as tight as the ball. With a curvature of
    // 0.2 towards the ball, a radius of 5 gives 1.0 and has no room, while 4 gives 0.8 and has. A
    // radius of 0 passes on any face.
    return (face->sense() == FORWARD ? bend : -bend) * towards_ball > 1.0 - QELresfit;
  });
}

replaced_edges::replaced_edges(ENTITY_LIST const& blended, bool with_corners)
    : beside_convex_(new LOP_PROTECTED_LIST), beside_concave_(new LOP_PROTECTED_LIST) {
  // Leaving the lists empty is enough to make `find` return nothing later.
  if (!with_corners && !meet_in_pairs(blended)) return;
  ENTITY_LIST convex, concave;
  for (ENTITY const* entity : blended) {
    if (auto const* const edge = entity_cast<EDGE>(entity))
      (blend_edge_convexity(edge) == convex_edge_class ? convex : concave).add(faces_of(edge));
  }
  beside_convex_->add_ent(convex);
  beside_concave_->add_ent(concave);
  for (ENTITY_LIST const* faces : {&convex, &concave}) {
    for (ENTITY const* face : *faces) {
      for (EDGE const* side : edges_of(face)) {
        known_.add(faces_of(side));
        // The curves are copied because the edges themselves may be gone or changed by the time
        // `find` compares with them.
        if (side->geometry() && !blended.contains(side)) sides_.push_back(side->geometry()->equation().make_copy());
      }
    }
  }
}

ENTITY_LIST replaced_edges::find(edge_convexity_class earlier, double radius) const {
  ENTITY_LIST found;
  if (earlier != convex_edge_class && earlier != concave_edge_class) return found;
  // Edges are sought for the blends still to come, which have the other convexity than those just
  // made.
  edge_convexity_class const kind = earlier == convex_edge_class ? concave_edge_class : convex_edge_class;
  ENTITY_LIST const& beside = (kind == convex_edge_class ? beside_convex_ : beside_concave_)->list();
  auto const is_new = [&](FACE const* face) {
    return !known_.contains(face) && !beside_convex_->list().contains(face) && !beside_concave_->list().contains(face);
  };
  // The middle of an edge is enough to tell: if it lies on an old curve, the edge is what is left
  // of an old one.
  auto const was_there = [&](EDGE const* edge) {
    return std::ranges::any_of(sides_, [&](auto const& side) { return side->test_point_tol(edge->mid_pos()); });
  };
  for (ENTITY const* face : beside) {
    for (EDGE* edge : edges_of(face)) {
      if (std::ranges::any_of(faces_of(edge), is_new) && blend_edge_convexity(edge) == kind && !blended(edge) &&
          !is_too_tight_for_a_ball(edge, radius) && !was_there(edge))
        found.add(edge);
    }
  }
  return found;
}

}  // namespace qel
