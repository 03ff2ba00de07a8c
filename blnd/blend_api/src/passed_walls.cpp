/*
 * Finds blends of circular rims that are too wide to end on the straight edge where the rim stops,
 * and makes them on a copy in which the rim runs on beyond that wall. The geometry of one end
 * comes from wall_passed_at, and rims_with gathers the blends that have to go with it. Then
 * blend_rims adds or cuts out a segment of the circle, sets a square stop halfway along it, and
 * has the given function blend that copy. Call blend_past_next_walls only where pass_next_walls
 * holds, since it takes the first wall untested.
 */
#include "blnd/blend_api/src/passed_walls.hpp"

#include <algorithm>
#include <array>
#include <cmath>
#include <limits>
#include <optional>
#include <vector>

#include "blnd/blend_api/src/edge_track.hpp"
#include "blnd/blend_attrib/blend_kinds.hpp"
#include "blnd/blend_attrib/blend_stops.hpp"
#include "blnd/blend_attrib/vertex_blend.hpp"
#include "blnd/blend_stage4/result_checks.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "kernel/boolean/boolean_api.hpp"
#include "kernel/geometry/analytic_curves.hpp"
#include "kernel/geometry/surface.hpp"
#include "kernel/model/api_frame.hpp"
#include "kernel/model/copy.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/adjacency.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

// The arch, carried on, leaves the wall's plane at the vertex and comes back to it.
struct passed_wall {
  edge_track rim;
  EDGE* edge;
  double middle;  // of the edge, on the rim
  VERTEX const* vertex;
  // The vertex mirrored at the place of the wall's edge that is nearest to the centre.
  QELposition comes_back;
  QELvector into_wall;
  double setback;  // from there to where the wall is nearest to the axis
};

// An end that has a stop already is left alone, since stop_beyond would overwrite its angle and
// setback.
std::optional<passed_wall> wall_passed_at(EDGE* edge, blend_end end) {
  constexpr double margin = 1.25;
  ATTRIB_FFBLEND const* const blend = find_ffblend_attrib(edge);
  VERTEX const* const vertex = end == at_start ? edge->start() : edge->end();
  if (!blend || edge->start() == edge->end() || stop_angle_at(*blend, end) > 0.0 || find_vblend_attrib(vertex))
    return std::nullopt;
  std::optional<edge_track> const rim = edge_track::of(edge);
  if (!rim || !rim->is_circle()) return std::nullopt;

  blend_side const flat_side = is_PLANE(side_coedge(edge, left_side)->face()->geometry()) ? left_side : right_side;
  COEDGE const* const own = side_coedge(edge, flat_side);
  // In the loop of the flat face, the wing is the next coedge if the rim's arrives at the vertex,
  // and the previous one if it leaves from there.
  bool const by_next = own->end() == vertex;
  COEDGE const* const wing = by_next ? own->next() : own->previous();
  FACE const* const wall = face_across(wing);
  // What is added to a convex rim may reach into the wall, but what is cut out for a concave one may not end before it.
  bool const may_serve = wall && (is_PLANE(wall->geometry()) || (rim->is_convex() && is_CONE(wall->geometry())));
  // The distances below are measured along a straight line, so the wing has to be one.
  if (!may_serve || !is_linear_edge(wing->edge()) || find_ffblend_attrib(wing->edge()) ||
      blend_edge_convexity(wing->edge()) != blend_edge_convexity(edge))
    return std::nullopt;

  auto const contacts = contacts_of_blend(edge, edge->curve_range().mid_pt());
  if (!contacts) return std::nullopt;
  QELposition const& centre = as<ellipse>(edge->geometry()->equation()).centre;
  QELposition const corner = vertex->position();
  QELunit_vector const onwards = by_next ? coedge_start_dir(wing) : -coedge_end_dir(wing);
  QELunit_vector const ahead = by_next ? coedge_end_dir(own) : -coedge_start_dir(own);
  double const to_nearest = dot(centre - corner, onwards), radius = distance(centre, corner);
  QELposition const nearest = corner + to_nearest * onwards;
  QELvector const reached = (*contacts)[flat_side] - centre;
  // Say the rim has radius 5 and its corner lies 4 along the wing from the foot of the centre. The
  // wing then passes the centre at 3. A contact circle of radius 2.5 never meets it, so the wall
  // is passed, while one of 3.5 still ends on it. The last test drops a blend that reaches beyond
  // the axis.
  bool const is_passed = dot(onwards, ahead) > 0.0 && to_nearest > QELresabs && to_nearest < wing->edge()->length() &&
                         reached.len() < distance(centre, nearest) && dot(reached, edge->mid_pos() - centre) > 0.0;
  if (!is_passed) return std::nullopt;

  COEDGE const* const on_wall = wing->partner();
  QELposition const root = coedge_mid_pos(on_wall);
  QELunit_vector const inwards = normalise(cross(coedge_mid_norm(on_wall), coedge_mid_dir(on_wall)));
  // Where the body ends sooner than that, so does what is added for a ball, which rests on the far edge there.
  EDGE const* const upright = (by_next ? on_wall->next() : on_wall->previous())->edge();
  // A chamfer gets the full margin. With a reach of 4 that is a depth of 5, while a round beside
  // an upright edge of 3 gets only 3.
  double const to_far_edge = is_chamfer(blend) ? std::numeric_limits<double>::infinity() : upright->length();
  double const depth = std::min(margin * reach_of_blend(edge), to_far_edge);
  QELposition const deep = root + depth * inwards;
  // On a cone a straight step leaves the surface, so its end is put back there. On a plane this
  // changes nothing.
  QELvector const into_wall = wall->geometry()->equation().find_foot(deep).point - root;
  // In the example above, the rim comes back 8 along the wing from the corner. The setback is 5 *
  // asin(4 / 5), about 4.64, which is half the arc beyond the wall.
  return passed_wall{*rim,
                     edge,
                     rim->place_of(edge->mid_pos()),
                     vertex,
                     nearest + to_nearest * onwards,
                     into_wall,
                     radius * std::asin(to_nearest / radius)};
}

// An edge gives two walls if both of its ends pass one. Entities other than edges are skipped.
std::vector<passed_wall> passed_walls_of(ENTITY_LIST const& blended) {
  std::vector<passed_wall> found;
  for (ENTITY* entity : blended) {
    for (blend_end const end : {at_start, at_end}) {
      std::optional<passed_wall> const wall =
          is_EDGE(entity) ? wall_passed_at(static_cast<EDGE*>(entity), end) : std::nullopt;
      if (wall) found.push_back(*wall);
    }
  }
  return found;
}

// Edges of the copy are not the one that was measured, so the rim is found by its circle. The old
// middle tells its piece from others on the same circle.
void stop_beyond(passed_wall const& wall, BODY const* copy) {
  constexpr double square = 90.0;
  for (EDGE* edge : edges_of(copy)) {
    ATTRIB_FFBLEND* const blend = find_ffblend_attrib(edge);
    std::optional<edge_track> const own = blend && edge->start() != edge->end() ? edge_track::of(edge) : std::nullopt;
    if (!own || !own->is_same_as(wall.rim) || !wall.rim.holds(wall.rim.part_along(edge), wall.middle)) continue;
    // The segment has to be in place by now. If neither end lay where the arch comes back, the
    // stop would land on the end of the edge.
    blend_end const end = same_point(edge->start_pos(), wall.comes_back) ? at_start : at_end;
    ffblend_end changed = blend->end_data(end);
    changed.setback = wall.setback;
    changed.stop_angle = square;
    blend->set_end_data(end, changed);
  }
}

// Vertices count as alike. When `convex` is false, smooth edges pass as well as concave ones.
bool are_alike(ENTITY_LIST const& blended, bool convex) {
  return std::ranges::all_of(blended, [&](ENTITY* entity) {
    return !is_EDGE(entity) || (blend_edge_convexity(static_cast<EDGE*>(entity)) == convex_edge_class) == convex;
  });
}

// Those rims, and all blends that meet them elsewhere than at such a wall. None unless they meet the rest only there,
// and are of one convexity if there is any.
ENTITY_LIST rims_with(std::vector<passed_wall> const& walls, ENTITY_LIST const& blended) {
  auto const ends_at_wall = [&](VERTEX const* vertex) {
    return std::ranges::count(walls, vertex, &passed_wall::vertex) > 0;
  };
  // There has to be at least one wall here.
  bool const are_convex = walls.front().rim.is_convex();
  ENTITY_LIST rims;
  for (passed_wall const& wall : walls) {
    if (wall.rim.is_convex() != are_convex) return {};
    rims.add(wall.edge);
  }
  // The list grows while it is walked, so whole chains are followed. The walk does not go on
  // through a vertex at a wall, where the others are to stay apart.
  for (int i = 0; i < rims.count(); ++i) {
    if (!is_EDGE(rims[i])) continue;
    for (VERTEX* vertex : vertices_of(rims[i])) {
      if (ends_at_wall(vertex)) continue;
      if (blended.contains(vertex)) rims.add(vertex);
      for (EDGE* next : edges_around(vertex)) {
        if (blended.contains(next)) rims.add(next);
      }
    }
  }
  // A chain may still come round to such a vertex from its other side. Then the rim cannot be made
  // apart from what it meets there.
  bool const are_parted = std::ranges::all_of(walls, [&](passed_wall const& wall) {
    return std::ranges::none_of(edges_around(wall.vertex),
                                [&](EDGE const* other) { return other != wall.edge && rims.contains(other); });
  });
  // Mixed convexities will do only if nothing is left over, because the rims are otherwise joined
  // to the rest by a cut or a fill, not by both.
  bool const are_all = rims.iteration_count() == blended.iteration_count();
  return are_parted && (are_all || are_alike(rims, are_convex)) ? rims : ENTITY_LIST();
}

// Walls are measured anew, as the body may itself be a copy with other edges than those first
// looked at.
void blend_rims(BODY* body, ENTITY_LIST const& rims, fix_all const& blend) {
  std::vector<passed_wall> const walls = passed_walls_of(rims);
  bool const are_convex = walls.front().rim.is_convex();
  auto const make_segment = [&](passed_wall const& wall) {
    BODY* const segment = wall.rim.make_segment(wall.vertex->position(), wall.comes_back, wall.into_wall);
    place_like(segment, body);
    return segment;
  };
  // A rim with walls at both ends has its full length only once both segments are in, so the stops
  // wait for a second loop.
  auto const carry_on = [&](BODY* copy) {
    for (passed_wall const& wall : walls)
      check_outcome(are_convex ? api_unite(make_segment(wall), copy) : api_subtract(make_segment(wall), copy));
    for (passed_wall const& wall : walls) stop_beyond(wall, copy);
  };
  auto const trim = [&](BODY* change) {
    if (are_convex) return;  // The body has nothing there that could be taken away.
    // The blend may fill part of what was cut out of the copy. The body itself never lost that, so
    // it is taken off the change.
    for (passed_wall const& wall : walls) check_outcome(api_subtract(make_segment(wall), change));
  };
  auto const change = !are_alike(rims, are_convex) ? change_on_reshaped_copy
                      : are_convex                 ? fix_on_reshaped_copy
                                                   : fill_on_reshaped_copy;
  change(body, rims, blend, carry_on, trim);
}

}  // namespace

// The test for no walls comes first, as rims_with reads the first one.
bool pass_next_walls(ENTITY_LIST const& blended) {
  std::vector<passed_wall> const walls = passed_walls_of(blended);
  return !walls.empty() && !rims_with(walls, blended).empty();
}

void blend_past_next_walls(BODY* body, ENTITY_LIST const& blended, fix_all const& blend) {
  std::vector<passed_wall> const walls = passed_walls_of(blended);
  ENTITY_LIST const rims = rims_with(walls, blended);
  ENTITY_LIST others = blended;
  for (ENTITY const* rim : rims) others.remove(rim);
  auto const blend_all_rims = [&](BODY* copy, ENTITY_LIST const& moved) { blend_rims(copy, moved, blend); };
  // With nothing else to blend, the rims are made directly. Otherwise they are of one convexity,
  // and the first tells whether they cut or fill.
  if (others.empty()) return blend_all_rims(body, rims);
  (walls.front().rim.is_convex() ? fix_and_cut : fix_and_fill)(body, others, rims, blend, blend_all_rims);
}

}  // namespace qel
