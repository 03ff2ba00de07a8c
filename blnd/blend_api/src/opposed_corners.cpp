/*
 * Rounds the four straight edges of a wall whose fillet has to come after the round at one end and
 * before that at the other. ring_of_wall tells the parts of the four edges, or answers none if the
 * wall is of another kind or has room enough. have_opposed_corners asks that question, and
 * blend_opposed_corners_apart relies on a yes for the same list. It makes part of the rounds on
 * copies of the body and carries the difference over.
 */
#include "blnd/blend_api/src/opposed_corners.hpp"

#include <algorithm>
#include <cmath>
#include <optional>
#include <vector>

#include "blnd/blend_attrib/const_round.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "kernel/boolean/boolean_api.hpp"
#include "kernel/model/api_frame.hpp"
#include "kernel/model/copy.hpp"
#include "kernel/model/deletion.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

// At a corner of three edges, the one that is neither this nor the other listed one.
EDGE* sharp_edge_beside(EDGE const* edge, VERTEX const* corner, ENTITY_LIST const& blended) {
  constexpr std::size_t at_plain_corner = 3;
  std::vector<EDGE*> const around = edges_around(corner);
  // An edge that begins and ends at the corner is counted twice there, and is turned away. The
  // edge must itself be among the blended ones, or it would count as a sharp one.
  if (around.size() != at_plain_corner || std::ranges::count(around, edge) != 1) return nullptr;
  auto const is_sharp = [&](EDGE const* each) { return !blended.contains(each); };
  return std::ranges::count_if(around, is_sharp) == 1 ? *std::ranges::find_if(around, is_sharp) : nullptr;
}

// The first upright is rounded together with the foot on the body itself, the second one on a copy
// that has the fillet already. The rim is whichever edge is left.
struct ring {
  EDGE *foot, *first_upright, *rim, *second_upright;
};

std::optional<ring> ring_of_wall(ENTITY_LIST const& blended) {
  constexpr int sides = 4;
  if (blended.iteration_count() != sides) return std::nullopt;
  std::vector<EDGE*> edges;
  double radius = 0.0;
  for (ENTITY* entity : blended) {
    EDGE* const edge = entity_cast<EDGE>(entity);
    ATTRIB_CONST_ROUND const* const round = edge ? find<ATTRIB_CONST_ROUND>(edge) : nullptr;
    if (!round || !is_linear_edge(edge)) return std::nullopt;
    if (edges.empty()) radius = round->radius();
    if (std::fabs(round->radius() - radius) > QELresabs) return std::nullopt;
    edges.push_back(edge);
  }
  auto const is_foot = [](EDGE const* edge) { return blend_edge_convexity(edge) == concave_edge_class; };
  if (std::ranges::count_if(edges, is_foot) != 1) return std::nullopt;
  ring found{*std::ranges::find_if(edges, is_foot), nullptr, nullptr, nullptr};
  for (VERTEX const* corner : {found.foot->start(), found.foot->end()}) {
    EDGE const* const sharp = sharp_edge_beside(found.foot, corner, blended);
    if (!sharp) return std::nullopt;
    std::vector<EDGE*> const around = edges_around(corner);
    EDGE* const upright =
        *std::ranges::find_if(around, [&](EDGE* each) { return each != found.foot && each != sharp; });
    (goes_before_upright(found.foot, corner, blended) ? found.second_upright : found.first_upright) = upright;
  }
  // If both corners are of the same kind, the second has overwritten the first, and one upright is
  // still missing.
  if (!found.first_upright || !found.second_upright) return std::nullopt;
  for (EDGE* edge : edges) {
    if (edge != found.foot && edge != found.first_upright && edge != found.second_upright) found.rim = edge;
  }
  // Until two of them touch across the wall, the fillet can be made in two halves.
  double const height = std::min(found.first_upright->length(), found.second_upright->length());
  // With uprights of 5 and a foot of 10, a radius of 3 is too large, as 6 exceeds 5. One of 2 is
  // not, and the ring is refused.
  double const least = std::min(height, found.foot->length());
  return found.rim && 2.0 * radius > least + QELresabs ? std::optional(found) : std::nullopt;
}

}  // namespace

bool goes_before_upright(EDGE const* foot, VERTEX const* corner, ENTITY_LIST const& blended) {
  EDGE const* const sharp = sharp_edge_beside(foot, corner, blended);
  return sharp && blend_edge_convexity(sharp) == concave_edge_class;
}

bool have_opposed_corners(ENTITY_LIST const& blended) { return ring_of_wall(blended).has_value(); }

void blend_opposed_corners_apart(BODY* body, ENTITY_LIST const& blended, fix_all const& blend) {
  ring const wall = *ring_of_wall(blended);
  auto const blend_copy = [&](ENTITY_LIST const& part) {
    ENTITY_LIST originals{body}, copies, own;
    copy_entities(originals, copies);
    // Originals and copies run in the same order, so the place of an edge in one list finds its
    // copy in the other.
    for (ENTITY const* edge : part) own.add(copies[originals.lookup(edge)]);
    auto* const copy = static_cast<BODY*>(copies.first());
    keep_marks_of(own, copy);
    blend(copy, own);
    return copy;
  };
  BODY* const taken = blend_copy({wall.foot});
  // Both copies have the fillet, so their difference is what the rim and the second upright take
  // away. If the first copy has a volume of 105 and the second one of 102, a piece of 3 is left.
  check_outcome(api_subtract(blend_copy({wall.foot, wall.rim, wall.second_upright}), taken));
  // The copies above needed these attributes, so they go only now. The cut stands in for the two
  // rounds.
  for (EDGE* edge : {wall.rim, wall.second_upright}) lose_attribs<ATTRIB_BLEND>(edge);
  blend(body, {wall.foot, wall.first_upright});
  // A difference without a lump has nothing to cut off, and is deleted instead.
  taken->lump() ? check_outcome(api_subtract(taken, body)) : delete_body(taken);
}

}  // namespace qel
