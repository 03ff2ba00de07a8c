/*
 * Finds notches that cut short the upright edge of a corner where two blended edges meet, and
 * makes the blends as if the notches were not there. The search starts at each end of the blended
 * edges, takes the third edge there as the upright, and collects the faces of the notch from its
 * far end. The planes of those faces become half spaces, from which a solid is cut that stands for
 * the notch. That solid is united with a copy before blending, and a wider one is then subtracted
 * from what the blends add. Both entry points run the same search, so they need the same edges and
 * walls, with the blend attributes still on them.
 */
#include "blnd/blend_api/src/notched_corners.hpp"

#include <algorithm>
#include <cmath>
#include <limits>
#include <optional>
#include <vector>

#include "blnd/blend_api/src/side_of_wall.hpp"
#include "blnd/blend_attrib/const_chamfer.hpp"
#include "blnd/blend_attrib/const_round.hpp"
#include "blnd/blend_stage4/result_checks.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "kernel/boolean/boolean_api.hpp"
#include "kernel/model/copy.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/adjacency.hpp"
#include "kernel/topology/boxes.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/primitives.hpp"

namespace qel {

namespace {

// The face lists are filled first, then the extent, and the half spaces last. Only then can a
// solid be made from it.
struct corner_notch {
  QELposition corner;
  double extent = 0.0;   // of all that is to be filled or cleared
  ENTITY_LIST own = {};  // its floor and sides
  ENTITY_LIST cut = {};  // the walls that it cuts, and the top to which it leads out
  std::vector<side_of_wall> clear = {}, solid = {};

  // Looking at the vertices is enough, since the faces and their neighbours are planes and a half
  // space is convex.
  bool holds_all_of(std::vector<side_of_wall> const& sides) const {
    return std::ranges::all_of(own, [&](ENTITY const* face) {
      return std::ranges::all_of(vertices_of(face), [&](VERTEX const* vertex) {
        return std::ranges::all_of(sides, [&](side_of_wall const& side) { return side.holds(vertex->position()); });
      });
    });
  }

  // What it has taken away from the body, or all that is clear in front of it.
  BODY* make(bool within_body, BODY const* body) const {
    // A cube around the corner, with the body's diagonal as half its side, so it reaches beyond
    // the whole body before it is cut down.
    std::vector<QELposition> corners;
    for (double const x : {-extent, extent}) {
      for (double const y : {-extent, extent}) {
        for (double const z : {-extent, extent}) corners.push_back(corner + QELvector(x, y, z));
      }
    }
    BODY* const space = make_hull(corners);
    // The notch's own faces bound both forms. The walls bound only the one that fills the body,
    // because what the blends add lies in front of them.
    for (side_of_wall const& side : clear) side.cut(space);
    if (within_body) {
      for (side_of_wall const& side : solid) side.cut(space);
    }
    place_like(space, body);
    return space;
  }
};

// Its floor and sides meet in inner edges. Other features in them are not for here.
bool follow_walls(corner_notch& notch) {
  constexpr int most_walls = 6;
  // The list grows while it is gone through, so that a side found across a concave edge is
  // followed in its turn.
  for (ENTITY* entity : notch.own) {
    auto* const face = static_cast<FACE*>(entity);
    if (!is_PLANE(face->geometry()) || notch.own.iteration_count() > most_walls) return false;
    for (COEDGE const* side : coedges_of(face)) {
      FACE* const beyond = face_across(side);
      edge_convexity_class const kind = blend_edge_convexity(side->edge());
      if (!beyond || (kind != convex_edge_class && kind != concave_edge_class)) return false;
      (kind == concave_edge_class ? notch.own : notch.cut).add(beyond);
    }
  }
  // A floor alone is no notch, and a face that is reached across both a concave and a convex edge
  // cannot be on both sides.
  return notch.own.iteration_count() > 1 && std::ranges::all_of(notch.cut, [&](ENTITY* face) {
           return is_PLANE(static_cast<FACE*>(face)->geometry()) && !notch.own.contains(face);
         });
}

// Whether it leaves enough of both walls for the blends to end there beside it.
bool is_narrow(corner_notch const& notch, EDGE const* upright, double reach, notched_walls walls) {
  QELunit_vector const up = edge_mid_dir(upright);
  return std::ranges::all_of(faces_of(upright), [&](FACE const* wall) {
    bool const may_be_notched =
        walls == notched_walls::any || std::ranges::any_of(vertices_of(wall), [&](VERTEX const* vertex) {
          // With an upright of length 4, a wall with a vertex at height 10 passes, but one that
          // ends at height 4 does not.
          return std::fabs(dot(vertex->position() - notch.corner, up)) > upright->length() + QELresabs;
        });
    // The cross product gives the distance from the upright's line: (3, 4, 9) with up along z
    // gives 5. One near end is enough for each rim.
    return may_be_notched && std::ranges::all_of(coedges_of(wall), [&](COEDGE const* rim) {
             return !notch.own.contains(face_across(rim)) ||
                    std::min(cross(rim->start()->position() - notch.corner, up).len(),
                             cross(rim->end()->position() - notch.corner, up).len()) < reach;
           });
  });
}

// Blends that come over all of its mouth fill it up.
bool is_covered(corner_notch const& notch, EDGE const* upright, double reach) {
  QELunit_vector const up = edge_mid_dir(upright);
  // A notch that also cuts a face not beside the upright, such as the top, stays open there
  // however high the blends are.
  bool const leads_on =
      std::ranges::any_of(notch.cut, [&](ENTITY* face) { return !upright->coedge(static_cast<FACE*>(face)); });
  return !leads_on && std::ranges::all_of(notch.own, [&](ENTITY const* face) {
    return std::ranges::all_of(vertices_of(face), [&](VERTEX const* vertex) {
      return std::fabs(dot(vertex->position() - notch.corner, up)) < reach + QELresabs;
    });
  });
}

std::optional<corner_notch> notch_above(VERTEX const* corner, ENTITY_LIST const& blended, notched_walls walls) {
  constexpr std::size_t at_plain_corner = 3;
  std::vector<EDGE*> const edges = edges_around(corner);
  auto const is_blended = [&](EDGE* edge) { return blended.contains(edge); };
  // Exactly two blended edges out of three leave one upright, so the search below cannot come back
  // empty.
  if (edges.size() != at_plain_corner || std::ranges::count_if(edges, is_blended) != 2) return std::nullopt;
  EDGE const* const upright = *std::ranges::find_if_not(edges, is_blended);
  // The lower of the two blends decides, as both have to rise above the upright.
  double reach = std::numeric_limits<double>::infinity();
  for (EDGE const* edge : edges) {
    if (edge != upright) reach = std::min(reach, reach_of_blend(edge));
  }
  // With a reach of 5, an upright of length 3 goes on to the next tests, but one of length 5 is
  // left to ordinary blending.
  if (blend_edge_convexity(upright) != convex_edge_class || !is_linear_edge(upright) ||
      upright->length() > reach - QELresabs)
    return std::nullopt;

  corner_notch notch{corner->position()};
  VERTEX const* const far_end = upright->start() == corner ? upright->end() : upright->start();
  // Of the faces at the far end, the one that the upright does not border is the floor.
  for (FACE* face : faces_around(far_end)) {
    if (!upright->coedge(face)) notch.own.add(face);
  }
  // The count has to come first, because following the walls adds the sides to the same list.
  if (notch.own.iteration_count() != 1 || !follow_walls(notch) || !is_narrow(notch, upright, reach, walls) ||
      is_covered(notch, upright, reach))
    return std::nullopt;
  // A body of 20 by 30 by 60 gives 70.
  QELbox const box = get_body_box(get_owning_body(corner));
  notch.extent = (box.high() - box.low()).len();
  for (ENTITY const* face : notch.own)
    notch.clear.emplace_back(static_cast<FACE const*>(face), /*is_clear=*/true, notch.corner, notch.extent);
  for (ENTITY const* face : notch.cut)
    notch.solid.emplace_back(static_cast<FACE const*>(face), /*is_clear=*/false, notch.corner, notch.extent);
  // Otherwise it bends, or cuts something that does.
  return notch.holds_all_of(notch.clear) && notch.holds_all_of(notch.solid) ? std::optional(notch) : std::nullopt;
}

std::vector<corner_notch> notches_above(ENTITY_LIST const& blended, notched_walls walls) {
  std::vector<corner_notch> found;
  ENTITY_LIST corners;
  for (ENTITY* entity : blended) {
    EDGE* const foot = entity_cast<EDGE>(entity);
    // One edge that is curved, or has another kind of blend, rules out the notches of all the
    // others too.
    if (!foot || !is_linear_edge(foot) || !(find<ATTRIB_CONST_ROUND>(foot) || find<ATTRIB_CONST_CHAMFER>(foot)))
      return {};
    for (VERTEX* vertex : vertices_of(foot)) corners.add(vertex);
  }
  for (VERTEX const* corner : corners.array<VERTEX>()) {
    std::optional<corner_notch> const notch = notch_above(corner, blended, walls);
    // A slot may lead from corner to corner.
    bool const is_new = notch && std::ranges::none_of(found, [&](corner_notch const& other) {
                          // The first face is the floor found from this corner, as it was added
                          // before any sides.
                          return other.own.contains(notch->own.first());
                        });
    if (is_new) found.push_back(*notch);
  }
  return found;
}

}  // namespace

bool meet_below_notches(ENTITY_LIST const& blended, notched_walls walls) {
  return !notches_above(blended, walls).empty();
}

void blend_below_notched_corners(BODY* body, ENTITY_LIST const& blended, notched_walls walls, fix_all const& blend) {
  // Found before anything is reshaped, and used by both steps below.
  std::vector<corner_notch> const notches = notches_above(blended, walls);
  fill_on_reshaped_copy(
      body, blended, blend,
      [&](BODY* copy) {
        for (corner_notch const& notch : notches)
          check_outcome(api_unite(notch.make(/*within_body=*/true, body), copy));
      },
      [&](BODY* added) {
        for (corner_notch const& notch : notches)
          check_outcome(api_subtract(notch.make(/*within_body=*/false, body), added));
      });
}

}  // namespace qel
