// Edges that an earlier blend leaves where it uses up those of a later one of the other convexity.
//
// As on a hub with an arm, whose rim is rounded down to below the arm's top. That met the hub's wall along the edge
// that was to be filled next, and now meets the round along another one, which the fillet can have instead. Or a boss
// stands near the rim of its plate, and its fillet comes out past that: the rim's round can have the edge there.
#pragma once

#include <memory>
#include <vector>

#include "blnd/blend_util_geom/smoothness.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/model/collection.hpp"

namespace qel {

// That of all edges of the list, or `other_edge_class` if they differ.
edge_convexity_class common_convexity(ENTITY_LIST const& blended);

// Whether a face is as tight across the edge as the ball, or tighter, as that of an equal blend of the same convexity
// is. There the ball can't roll along the edge, and would turn off into a gap beside it.
bool is_too_tight_for_a_ball(EDGE const* edge, double radius);

class replaced_edges {
 public:
  // While these edges are there.
  replaced_edges(ENTITY_LIST const& blended, bool with_corners);

  // The edges that part the faces that were beside them from new ones, lie where there was none, have their convexity
  // and no blend yet. None unless the earlier blends had the other convexity: those of the same leave such edges
  // wherever they end. Nor where more than two of these blends met, unless they are to do that anywhere in the new
  // edge. Nor where a ball of that radius has no room; 0 stands for another blend.
  ENTITY_LIST find(edge_convexity_class earlier, double radius) const;

 private:
  scoped_entity<LOP_PROTECTED_LIST> beside_convex_, beside_concave_;
  ENTITY_LIST known_;                          // These faces, and those around them.
  std::vector<std::unique_ptr<curve>> sides_;  // Of these faces, but for the edges to be blended.
};

}  // namespace qel
