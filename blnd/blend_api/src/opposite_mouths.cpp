/*
 * Rounds the mouths of a short straight hole where the rounds use up the wall between them and a
 * bend lies beside a mouth. find_hole tries the faces at the first edge, and hole_behind goes from
 * wall to wall and sorts the rims into two mouths. If both mouths are to be rounded, they are made
 * in turn. If one has been rounded before, the other is made on a copy in which the hole is led
 * on. The two functions that answer a bool are to be asked first, as those that change the body
 * take the hole for granted.
 */
#include "blnd/blend_api/src/opposite_mouths.hpp"

#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>
#include <optional>
#include <vector>

#include "blnd/blend_api/src/near_end_walls.hpp"
#include "blnd/blend_attrib/const_round.hpp"
#include "blnd/blend_stage4/result_checks.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/blend_surface_queries.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "kernel/boolean/boolean_api.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/model/api_frame.hpp"
#include "kernel/model/copy.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/search.hpp"
#include "kernel/topology/adjacency.hpp"
#include "kernel/topology/edge_crossings.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/primitives.hpp"

namespace qel {

namespace {

// Beside a bend, one of two rounds reaches deeper, and the other one less deep.
constexpr double deeper = 1.25;

// The count takes in borders of older rounds as well as edges to be rounded. So a mouth of four
// edges, of which three are to be rounded and one borders an older round, is not one to be
// rounded. The reach is the largest of its rounds.
struct hole_mouth {
  ENTITY_LIST rounded = {};  // edges that are to be
  int edges = 0;
  QELinterval depth = {};
  double reach = 0.0;  // of the rounds

  bool is_to_be_rounded() const { return !rounded.empty() && rounded.iteration_count() == edges; }
};

// Depths and extents are distances from the origin along the axes, and the first mouth is the one
// at the lesser depth.
struct short_hole {
  QELposition origin;
  std::array<QELunit_vector, 3> axes = {};  // the first leads from one mouth to the other
  std::array<QELinterval, 2> extent = {};   // of the mouths, across
  std::array<hole_mouth, 2> mouths = {};
  bool is_bent = false;  // The wall that it leads through bends beside a mouth.

  // What is left of its walls all round.
  QELinterval land() const { return {mouths[0].depth.end_pt(), mouths[1].depth.start_pt()}; }
  // With depths of 0 to 2 at one mouth and 10 to 11 at the other, the land runs from 2 to 10 and
  // is 8 long, while the widest is 11.
  double widest_land() const { return mouths[1].depth.end_pt() - mouths[0].depth.start_pt(); }
  QELposition at(double inwards, double first, double second) const {
    return origin + inwards * axes[0] + first * axes[1] + second * axes[2];
  }
};

// Both ends are among the places, so there are 17 of them. The factor of 1.0 keeps the division
// from being one of integers.
std::vector<QELposition> places_on(EDGE const* edge) {
  constexpr int samples = 16;
  std::vector<QELposition> places;
  for (int i = 0; i <= samples; ++i)
    places.push_back(edge_param_pos(edge, edge->param_range().interpolate(1.0 * i / samples)));
  return places;
}

// The range is that of the samples, so a curved edge may swing slightly past it between two of
// them.
QELinterval range_of(EDGE const* edge, QELposition const& origin, QELunit_vector const& along) {
  QELinterval range;
  for (QELposition const& place : places_on(edge)) {
    double const value = dot(place - origin, along);
    range |= QELinterval(value, value);
  }
  return range;
}

// Whether the ball leaves the face beside the mouth there, and reaches deeper into the hole.
bool comes_to_bend(EDGE const* rim, FACE const* wall, double reach) {
  // The bend is sought on the face across the rim, not on the wall. The test by
  // plainly_further_apart comes first and spares the distances from the samples where the edges
  // are far apart.
  COEDGE const* const inside = rim->coedge(wall);
  FACE const* const beside = inside ? face_across(inside) : nullptr;
  return beside && std::ranges::any_of(edges_of(beside), [&](EDGE const* bend) {
           return blend_edge_convexity(bend) == smooth_edge_class && !plainly_further_apart(rim, bend, reach) &&
                  std::ranges::any_of(places_on(rim), [&](QELposition const& place) {
                    return closest_point_on_edge(bend, place).distance < reach;
                  });
         });
}

// Where two such rounds meet, a short piece of the edge between their walls may be left.
bool is_older_round(COEDGE const* border) {
  // A plane is ruled out before its surface is asked for a radius. The sign of that does not
  // matter.
  FACE const* const beyond = face_across(border);
  return beyond && !is_PLANE(beyond->geometry()) && blend_surface_radius(beyond->geometry()->equation()) != 0.0;
}

// Along which the wall goes straight on through the body. None for a round one that is no hollow.
std::optional<QELunit_vector> axis_of(FACE const* wall, ENTITY_LIST const& blended) {
  if (is_CONE(wall->geometry())) {
    auto const& shape = as<cone>(wall->geometry()->equation());
    QELposition const on_wall = coedge_mid_pos(wall->loop()->start());
    // The normal of a hollow points towards the axis. At a place 5 along x from the centre it is
    // (-1, 0, 0), and the product is -5. On a cylinder, how far the place lies along the axis adds
    // nothing.
    bool const is_hollow = dot(sg_get_face_normal(wall, on_wall), on_wall - shape.base.centre) < 0.0;
    return shape.cylinder() && shape.circular() && is_hollow ? std::optional(shape.base.normal) : std::nullopt;
  }
  if (!is_PLANE(wall->geometry())) return std::nullopt;
  // A wall may have other loops, such as those of openings in it. Just the loops with edges to be
  // rounded can tell the way through the hole.
  ENTITY_LIST blended_loops;
  for (EDGE const* edge : blended.array<EDGE>()) {
    for (COEDGE const* side : coedges_of(edge)) {
      if (side->face() == wall) blended_loops.add(side->loop());
    }
  }
  for (LOOP const* loop : loops_among(wall, blended_loops)) {
    for (COEDGE const* side : coedges_of(loop)) {
      // The loop of a damaged body may be open.
      EDGE const* const next = side->next() ? side->next()->edge() : nullptr;
      // The straight edge that follows a rounded one and stays sharp is the one between this wall
      // and the next, and so runs through the hole.
      if (next && blended.contains(side->edge()) && !blended.contains(next) && is_linear_edge(next))
        return edge_mid_dir(next);
    }
  }
  return std::nullopt;
}

// Where it begins with that wall, and has no mouths but two.
std::optional<short_hole> hole_behind(FACE* first, ENTITY_LIST const& blended) {
  std::optional<QELunit_vector> const axis = axis_of(first, blended);
  if (!axis) return std::nullopt;
  // The middle of an edge to be rounded will do as origin, as just differences of depth count
  // later.
  short_hole hole{edge_mid_pos(static_cast<EDGE const*>(blended.first()))};
  hole.axes = {*axis, any_perpendicular(*axis), {}};
  hole.axes[2] = normalise(cross(*axis, hole.axes[1]));

  std::vector<COEDGE const*> rims;
  QELinterval length;
  // Neighbours are added to the list that is being walked, so the search spreads round the hole
  // from the first wall.
  ENTITY_LIST walls{first};
  for (ENTITY* entity : walls) {
    auto* const wall = static_cast<FACE*>(entity);
    std::optional<QELunit_vector> const own = axis_of(wall, blended);
    // The walls may run either way along the axis, but a slanting one ends the search.
    if (!own || !biparallel(*own, *axis)) return std::nullopt;
    for (COEDGE const* side : coedges_of(wall)) {
      if (is_linear_edge(side->edge()) && biparallel(edge_mid_dir(side->edge()), *axis)) {
        // The hole is closed all round.
        FACE* const next = face_across(side);
        // Walls that meet in a convex edge stand round a boss or a rib and not round a hole.
        // Smooth edges pass, as between a flat wall and a rounded end.
        if (!next || blend_edge_convexity(side->edge()) == convex_edge_class) return std::nullopt;
        walls.add(next);
        continue;
      }
      // A side across the axis has to be a mouth. One that is neither to be rounded nor borders an
      // older round makes this another kind of hole.
      if (!blended.contains(side->edge()) && !is_older_round(side)) return std::nullopt;
      rims.push_back(side);
      length |= range_of(side->edge(), hole.origin, *axis);
    }
  }
  // The middle of the hole is known once all rims have been gathered, so they are sorted in a
  // second pass. With rims at 0 and 10 the middle is 5, and the one at 10 goes to the second
  // mouth.
  for (COEDGE const* rim : rims) {
    EDGE* const edge = rim->edge();
    QELinterval const depth = range_of(edge, hole.origin, *axis);
    hole_mouth& mouth = hole.mouths[depth.mid_pt() > length.mid_pt() ? 1 : 0];
    ++mouth.edges;
    mouth.depth |= depth;
    for (int const i : {0, 1}) hole.extent[i] |= range_of(edge, hole.origin, hole.axes[i + 1]);
    // Borders of older rounds have counted for the depth and the extent, but have no reach of
    // their own to add.
    if (!blended.contains(edge)) continue;
    mouth.rounded.add(edge);
    mouth.reach = std::max(mouth.reach, reach_of_blend(edge));
    hole.is_bent = hole.is_bent || comes_to_bend(edge, rim->face(), reach_of_blend(edge));
  }
  // So it does beside the other mouth if an older round has gone in unevenly there.
  for (hole_mouth const& mouth : hole.mouths) hole.is_bent = hole.is_bent || mouth.depth.length() > QELresfit;
  // If the sums differ, some edge to be rounded lies elsewhere, and the list is not about this
  // hole alone.
  int const rounded = hole.mouths[0].rounded.iteration_count() + hole.mouths[1].rounded.iteration_count();
  return rounded == blended.iteration_count() && hole.is_bent ? std::optional(hole) : std::nullopt;
}

std::optional<short_hole> find_hole(ENTITY_LIST const& blended) {
  auto const is_rounded = [](ENTITY* entity) {
    EDGE const* const edge = entity_cast<EDGE>(entity);
    return edge && find<ATTRIB_CONST_ROUND>(edge) && blend_edge_convexity(edge) == convex_edge_class;
  };
  if (blended.empty() || !std::ranges::all_of(blended, is_rounded)) return std::nullopt;
  // Either face at the edge may be the wall, the other one being that outside the mouth.
  for (FACE* wall : faces_of(static_cast<EDGE*>(blended.first()))) {
    if (auto const found = hole_behind(wall, blended)) return found;
  }
  return std::nullopt;
}

// The hole if one mouth is to be rounded, and the other one has been. That one comes last.
std::optional<short_hole> hole_with_older_round(ENTITY_LIST const& blended) {
  std::optional<short_hole> hole = find_hole(blended);
  // The two answers are alike if both mouths are to be rounded, or neither is. Both cases are
  // refused.
  if (!hole || hole->mouths[0].is_to_be_rounded() == hole->mouths[1].is_to_be_rounded()) return std::nullopt;
  if (hole->mouths[1].is_to_be_rounded()) {
    // From here on the first mouth is the one to be rounded. The axis is turned, and the depths
    // with it: mouths at 0 and 10 become -10 for the first and 0 for the second, so that the land
    // still runs upwards. The extents lie across the axis and stay.
    std::swap(hole->mouths[0], hole->mouths[1]);
    hole->axes[0] = -hole->axes[0];
    for (hole_mouth& mouth : hole->mouths) mouth.depth.negate();
  }
  double const land = hole->land().length(), reach = hole->mouths[0].reach;
  // With a reach of 4, a land of 4.5 is used up, being less than 5. One of 6 leaves room for an
  // ordinary round. If even the widest land is plainly less than 4, the round has no place.
  bool const is_used_up = land > QELresfit && land < deeper * reach && hole->widest_land() > reach - QELresfit;
  return is_used_up && hole->mouths[1].rounded.empty() ? hole : std::nullopt;
}

// What lies round the hole in its land, led on inwards.
BODY* make_continuation(short_hole const& hole, BODY* body) {
  BODY* const part = copy_without_marks(body);
  double const reach = hole.mouths[0].reach;
  double const beside = std::numbers::sqrt2 * reach;  // Few features end just there.
  // Both cuts lie inside the land, clear of the mouths. If that runs from 0 to 8, the slice is
  // taken from 2 to 6.
  double const end = hole.land().interpolate(0.75);
  std::vector<QELposition> corners;
  for (double const inwards : {hole.land().interpolate(0.25), end}) {
    for (double const first : {hole.extent[0].start_pt() - beside, hole.extent[0].end_pt() + beside}) {
      for (double const second : {hole.extent[1].start_pt() - beside, hole.extent[1].end_pt() + beside})
        corners.push_back(hole.at(inwards, first, second));
    }
  }
  BODY* const block = make_hull(corners);
  place_like(block, body);
  check_outcome(api_intersect(block, part));

  QELposition const on_cut = hole.at(end, 0.0, 0.0);
  std::vector<FACE*> cuts = faces_of(part);
  // Just plane faces at the far cut that look along the axis are kept. Those of the near cut look
  // the other way. There may be several where the slice falls into pieces.
  std::erase_if(cuts, [&](FACE const* face) {
    return !is_PLANE(face->geometry()) || !parallel(sg_get_face_normal(face, on_cut), hole.axes[0]) ||
           std::fabs(as<plane>(face->geometry()->equation()).signed_distance(on_cut)) > QELresabs;
  });
  if (cuts.empty()) bl_sys_error(BL_UNFIN_SHEET, nullptr, nullptr, on_cut);
  // Moving the far cut outwards draws the walls of the hole on with it. With a reach of 4 it goes
  // 12 farther, from 6 to 18.
  for (FACE* cut : cuts) move_wall(cut, 3.0 * reach * hole.axes[0]);
  return part;
}

}  // namespace

bool come_to_round_of_other_mouth(ENTITY_LIST const& blended) { return hole_with_older_round(blended).has_value(); }

void round_up_to_other_mouth(BODY* body, ENTITY_LIST const& blended, fix_all const& blend) {
  short_hole const hole = hole_with_older_round(blended).value();
  // The continuation is made from the copy and joined to it, so the body does not get the added
  // material from this step.
  fix_on_reshaped_copy(body, blended, blend,
                       [&](BODY* copy) { check_outcome(api_unite(make_continuation(hole, copy), copy)); });
}

bool use_up_hole_from_both_mouths(ENTITY_LIST const& blended) {
  std::optional<short_hole> const hole = find_hole(blended);
  if (!hole || !hole->mouths[0].is_to_be_rounded() || !hole->mouths[1].is_to_be_rounded()) return false;
  double const reach = hole->mouths[0].reach + hole->mouths[1].reach;
  // With reaches of 3 and 3 the limit is 7.5, so a land of 7 is used up and one of 8 is not. The
  // widest land must still come to 6, less the small allowance.
  return hole->land().length() < deeper * reach && hole->widest_land() > reach - QELresfit;
}

void round_mouths_in_turn(BODY* body, ENTITY_LIST const& blended, fix_all const& blend) {
  short_hole const hole = find_hole(blended).value();
  // The hole is measured once, before the first round is made. The edges of the second mouth are
  // those found then, so they have to outlast the first round.
  for (hole_mouth const& mouth : hole.mouths) blend(body, mouth.rounded);
}

}  // namespace qel
