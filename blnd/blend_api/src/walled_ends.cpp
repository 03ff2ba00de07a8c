/*
 * Finds the low walls at the ends of a blended edge, and has the blend made on a copy of the body
 * that is reshaped there. `low_wall_at` does the finding for convex and concave edges alike, from
 * the edges and faces round the end vertex. For a convex edge the copy is cut back to what lies in
 * front of the walls; for a concave one it is filled up behind them. Walls are looked up on the
 * entities handed in, while the booleans change the copy, so faces and corners found stay valid
 * between cuts.
 */
#include "blnd/blend_api/src/walled_ends.hpp"

#include <algorithm>
#include <array>
#include <cmath>
#include <optional>
#include <vector>

#include "blnd/blend_api/src/crossing_blends.hpp"
#include "blnd/blend_attrib/const_chamfer.hpp"
#include "blnd/blend_attrib/const_round.hpp"
#include "blnd/blend_stage4/result_checks.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "blnd/blend_util_geom/vertex_walks.hpp"
#include "kernel/base/turned_box.hpp"
#include "kernel/boolean/boolean_api.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/model/copy.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/boxes.hpp"
#include "kernel/topology/containment.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/primitives.hpp"

namespace qel {

namespace {

// Whether the face is a plane, or the outside of a cylinder.
bool is_plain_wall(FACE const* face, QELposition const& on_face) {
  surface const& shape = face->geometry()->equation();
  // A cylinder's normal is square to its axis, so the height of the point above the base centre
  // drops out. At radius 5 and height 7, the outside of a boss gives 5 and the inside of a hole
  // -5.
  return is_plane(&shape) ||
         (is_cylinder(&shape) && dot(sg_get_face_normal(face, on_face), on_face - as<cone>(shape).base.centre) > 0.0);
}

// Whether a face beside the blended edge goes on past the far end of the wing. Otherwise it is the face that ends
// there, and not the wall.
bool goes_on_past(EDGE const* wing, VERTEX const* near_end, EDGE const* edge) {
  return std::ranges::any_of(coedges_of(wing), [&](COEDGE const* coedge) {
    if (!edge->coedge(coedge->face())) return false;
    bool const onwards = coedge->start() == near_end;
    // The two coedges that meet at the far end of the wing, in loop order. If the coedge runs
    // towards `near_end`, its own start is the far end, and the one before it comes first.
    COEDGE const *const first = onwards ? coedge : coedge->previous(), *const second = first->next();
    QELvector const turn = cross(coedge_end_dir(first), coedge_start_dir(second));
    // A loop has its face on the left, so a right turn means a corner of more than 180 degrees,
    // with the face on both sides of it. With the normal along z, going along x and then along -y
    // gives -1. Straight on gives 0 and does not count.
    return dot(turn, sg_get_face_normal(coedge->face(), second->start()->position())) < -QELresnor;
  });
}

// Which way the edge leads there from that end, if it goes on beyond the end. The back of a lug on a round rim is
// square to that in its middle, and not at the end of the edge.
QELunit_vector inwards_beside(EDGE const* edge, VERTEX const* end, QELposition const& place) {
  curve const& path = edge->geometry()->equation();
  auto const along = [&](QELposition const& point) { return path.eval_direction(path.foot_param(point)); };
  QELunit_vector const there = along(place);
  bool const is_start = edge->start() == end;
  // The curve may run against its edge. Running with it, it leads inwards at the start and
  // outwards at the end; running against it, the other way round. Comparing the two flags covers
  // all four cases.
  bool const runs_inwards = (dot(along(end->position()), edge_dir_at(edge, end)) > 0.0) == is_start;
  return runs_inwards ? there : -there;
}

// The foot of the face in which the wall goes on past the wing.
EDGE const* foot_beyond_bend(EDGE const* wing, VERTEX const* vertex, EDGE const* edge) {
  for (COEDGE const* coedge : coedges_of(wing)) {
    if (!edge->coedge(coedge->face())) continue;
    // The neighbour of the wing at its far end, within the face beside the edge. Which way that is
    // depends on the sense of the coedge.
    COEDGE const* const next = coedge->start() == vertex ? coedge->next() : coedge->previous();
    FACE const* const wall = face_across(next);
    // A wall that goes on must rise from the face, hence concave, and still look back along the
    // edge. One that has turned square to the edge or away from it does not stop the blend.
    if (wall && blend_edge_convexity(next->edge()) == concave_edge_class &&
        dot(sg_get_face_normal(wall, coedge_mid_pos(next)), inwards_beside(edge, vertex, coedge_mid_pos(next))) >
            QELresnor)
      return next->edge();
  }
  return nullptr;
}

// Whether the wall leans so far over a face beside the edge that the plane has passed the other end of that before it
// comes to where the ball would touch the face.
bool cuts_off_the_land(QELunit_vector const& ahead, EDGE const* edge, VERTEX const* vertex) {
  VERTEX const* const other = edge->start() == vertex ? edge->end() : edge->start();
  return std::ranges::any_of(coedges_of(edge), [&](COEDGE const* side) {
    // Normal times direction points from the edge into the face, so this is the way to the border
    // of the blend there.
    QELvector const across = reach_of_blend(edge) * normalise(cross(coedge_mid_norm(side), coedge_mid_dir(side)));
    // With the edge 4 long along x, a reach of 4 across along y and a wall normal of (0.6, -0.8,
    // 0), the sum is 2.4 - 3.2 = -0.8: the border at the other end is already behind the wall's
    // plane.
    return dot(other->position() + across - vertex->position(), ahead) < -QELresabs;
  });
}

// Whether the faces beside the edge meet in another one, too.
bool goes_on(EDGE const* edge) {
  COEDGE const* const own = edge->coedge();
  // It is enough to go round one of the two faces, as an edge that both share has a coedge there.
  return std::ranges::any_of(coedges_of(own->face()), [&](COEDGE const* other) {
    return other->edge() != edge && face_across(other) == face_across(own);
  });
}

// Gives the first face at that end which can serve as a wall, or nothing. The wings are judged
// first, by their size and shape, and then the face by the way it looks.
std::optional<low_wall> low_wall_at(EDGE const* edge, blend_end end) {
  // The blended edge and the two wings, one in each face beside it.
  constexpr std::size_t at_plain_end = 3;
  VERTEX const* const vertex = end == at_start ? edge->start() : edge->end();
  // Points into the edge from either end, so that a wall that faces the edge has a positive
  // product with it.
  QELunit_vector const inwards = end == at_start ? edge_start_dir(edge) : -edge_end_dir(edge);
  std::vector<EDGE*> const around = edges_around(vertex);
  double const reach = reach_of_blend(edge);
  // Judged by both ends of the foot: if either is as far off as the blend reaches, the wall is
  // long enough there.
  auto const is_short = [&](EDGE const* foot) {
    return std::max(distance(foot->start_pos(), vertex->position()), distance(foot->end_pos(), vertex->position())) <
           reach;
  };
  // Of a slanted wing, what counts is how far it goes from the edge.
  auto const breadth = [&](EDGE const* wing) {
    // On an edge along x, a wing of (3, 4, 0) counts as 4 and not as its length 5, and is low for
    // a reach of 4.5.
    return perpendicular_part(wing->end_pos() - wing->start_pos(), inwards).len();
  };
  auto const is_low = [&](EDGE const* wing) {
    if (wing == edge || blend_edge_convexity(wing) != concave_edge_class || breadth(wing) >= reach ||
        !goes_on_past(wing, vertex, edge))
      return false;
    // A narrow wing alone does not make a low wall. If the wall goes on round a bend and is not
    // short there, the blend still runs into it.
    EDGE const* const beyond = foot_beyond_bend(wing, vertex, edge);
    return !beyond || is_short(beyond);
  };
  if (around.size() != at_plain_end || std::ranges::none_of(around, is_low)) return std::nullopt;
  // A fillet that passes a bump on both sides goes on over that, up to the end of the body.
  if (blend_edge_convexity(edge) == concave_edge_class && std::ranges::count_if(around, is_low) > 1 && !goes_on(edge))
    return std::nullopt;
  FACE* below = nullptr;
  for (EDGE const* wing : around) {
    EDGE const* const beyond = is_low(wing) ? foot_beyond_bend(wing, vertex, edge) : nullptr;
    if (!beyond) continue;
    // Otherwise the face beside the edge goes on round the wall, and the blend only to the first part of that.
    VERTEX const* const bend = wing->start() == vertex ? wing->end() : wing->start();
    if (goes_on_past(beyond, bend, edge)) continue;
    // One face of that foot lies beside the edge. The other is the wall's further part.
    for (FACE* face : faces_of(beyond)) {
      if (!edge->coedge(face)) below = face;
    }
  }
  for (FACE* face : faces_around(vertex)) {
    if (std::ranges::count(faces_of(edge), face) > 0 || !is_plain_wall(face, vertex->position())) continue;
    QELunit_vector const ahead = sg_get_face_normal(face, vertex->position());
    // The tolerance leaves out a face that the edge merely runs along, which has no side in front
    // of it for the blend to be made on.
    if (dot(ahead, inwards) > QELresnor && !cuts_off_the_land(ahead, edge, vertex))
      return low_wall{face, vertex->position(), below};
  }
  return std::nullopt;
}

std::vector<low_wall> low_walls_at_ends_of(EDGE const* edge) {
  std::vector<low_wall> walls;
  for (blend_end const end : {at_start, at_end}) {
    if (std::optional<low_wall> const wall = low_wall_at(edge, end)) walls.push_back(*wall);
  }
  return walls;
}

EDGE const* lone_convex_edge(ENTITY_LIST const& blended) {
  EDGE const* const edge = blended.iteration_count() == 1 ? entity_cast<EDGE>(blended.first()) : nullptr;
  // Any second entity, even a marked vertex, rules the edge out, as does a blend of another kind
  // than these two.
  bool const suits = edge && (find<ATTRIB_CONST_ROUND>(edge) || find<ATTRIB_CONST_CHAMFER>(edge)) &&
                     is_linear_edge(edge) && blend_edge_convexity(edge) == convex_edge_class;
  return suits ? edge : nullptr;
}

std::vector<low_wall> plane_walls_at_ends_of(EDGE const* foot) {
  std::vector<low_wall> walls = low_walls_at_ends_of(foot);
  // Filling takes a single plane through the corner as the bound of the block, which a cylinder
  // does not have.
  std::erase_if(walls, [](low_wall const& wall) { return !is_PLANE(wall.face->geometry()); });
  return walls;
}

double reach_round(BODY const* body) {
  QELbox const box = get_body_box(body);
  // Two points of the body are at most a diagonal apart. Twice that, from any point on it, leads
  // well outside: a diagonal of 10 gives 20.
  return 2.0 * (box.high() - box.low()).len();
}

}  // namespace

BODY* make_space_before(QELposition const& on_wall, QELunit_vector const& ahead, BODY const* body) {
  double const reach = reach_round(body);
  QELunit_vector const up = any_perpendicular(ahead), across = normalise(cross(ahead, up));
  std::vector<QELposition> corners;
  // From the wall's plane forwards, and to both sides of the point: a reach of 20 makes a block 20
  // deep and 40 by 40 across.
  for (double const forward : {0.0, reach}) {
    for (double const u : {-reach, reach}) {
      for (double const v : {-reach, reach}) corners.push_back(on_wall + forward * ahead + u * up + v * across);
    }
  }
  BODY* const front = make_hull(corners);
  place_like(front, body);
  return front;
}

BODY* make_core(cone const& wall, BODY const* body) {
  struct core_end {
    QELposition centre;
    double radius;
  };
  double const reach = reach_round(body);
  auto const end_at = [&](double height) -> core_end {
    // With a radius of 5, a sine of 0.6 and a cosine of 0.8, a height of 4 gives 5 + 3 = 8. A
    // height of -20 would give -10, which is past the apex, so the core ends in that. A cylinder's
    // sine is 0, and its radius stays.
    double const radius = wall.base.major_axis_length() + height * wall.sine_angle / wall.cosine_angle;
    return radius > 0.0 ? core_end{wall.base.centre + height * wall.base.normal, radius}
                        : core_end{wall.get_apex(), 0.0};
  };
  core_end const bottom = end_at(-reach), top = end_at(reach);
  BODY* const core = wall.cylinder() ? make_cylinder(bottom.centre, top.centre, top.radius)
                                     : make_cone(bottom.centre, top.centre, bottom.radius, top.radius);
  place_like(core, body);
  return core;
}

bool wall_bends_beyond(EDGE const* wing, VERTEX const* vertex, EDGE const* edge) {
  return foot_beyond_bend(wing, vertex, edge);
}

// A lost face has to be ruled out before it is asked about the point. A corner on the boundary
// still counts as there.
bool low_wall::is_passed() const { return face->is_lost() || point_in_face(corner, face) == point_outside_face; }

std::vector<low_wall> low_walls_ending(ENTITY_LIST const& blended) {
  EDGE const* const edge = lone_convex_edge(blended);
  return edge ? low_walls_at_ends_of(edge) : std::vector<low_wall>();
}

EDGE* find_edge_passed_by_ball(EDGE const* edge) {
  auto const contacts = contacts_of_blend(edge, edge->curve_range().mid_pt());
  for (blend_side const side : {left_side, right_side}) {
    COEDGE const* const beside = side_coedge(edge, side);
    // A side without a contact or a face tells nothing and is passed over. The left side is asked
    // first, and the right one only if the ball finds its place there.
    if (!contacts || !beside || point_in_face((*contacts)[side], beside->face()) != point_outside_face) continue;
    // The minimum needs at least one edge to choose from, and the blended one bounds this face.
    return std::ranges::min(edges_of(beside->face()), {}, [&](EDGE const* bound) {
      return closest_point_on_edge(bound, (*contacts)[side]).distance;
    });
  }
  return nullptr;
}

bool is_too_big_for_its_faces(ENTITY_LIST const& blended) {
  EDGE const* const edge = lone_straight_edge(blended);
  return edge && find_edge_passed_by_ball(edge);
}

bool fills_past_low_walls(ENTITY_LIST const& blended) {
  EDGE const* const foot = lone_straight_edge(blended, /*convex=*/false);
  return foot && !plane_walls_at_ends_of(foot).empty() && find_edge_passed_by_ball(foot);
}

// Needs a list for which `fills_past_low_walls` holds, as the foot is used without a check for
// null.
void fill_up_to_walls(BODY* body, ENTITY_LIST const& blended,
                      std::function<void(BODY*, ENTITY_LIST const&)> const& blend) {
  auto const raise = [&](BODY* copy) {
    for (low_wall const& wall : plane_walls_at_ends_of(lone_straight_edge(blended, /*convex=*/false))) {
      // The block starts at the wall's plane and goes away from the edge, hence the minus. It
      // widens the pier without touching the space where the fillet goes.
      QELunit_vector const ahead = sg_get_face_normal(wall.face, wall.corner);
      check_outcome(api_unite(make_space_before(wall.corner, -ahead, body), copy));
    }
  };
  fill_on_reshaped_copy(body, blended, blend, raise, {});
}

void blend_up_to_walls(BODY* body, ENTITY_LIST const& blended,
                       std::function<void(BODY*, ENTITY_LIST const&)> const& blend) {
  fix_on_reshaped_copy(body, blended, blend, [&](BODY* copy) {
    for (low_wall const& wall : low_walls_ending(blended)) {
      QELposition const on_wall = coedge_mid_pos(wall.face->loop()->start());
      if (!is_PLANE(wall.face->geometry())) {
        // The sizes come from `body` and not from the copy, which has already been cut if this is
        // the second wall.
        check_outcome(api_subtract(make_core(as<cone>(wall.face->geometry()->equation()), body), copy));
        continue;
      }
      QELunit_vector const ahead = sg_get_face_normal(wall.face, on_wall);
      BODY* const front = make_space_before(on_wall, ahead, body);
      if (wall.below && is_PLANE(wall.below->geometry())) {
        QELposition const on_below = coedge_mid_pos(wall.below->loop()->start());
        BODY* const front_below = make_space_before(on_below, sg_get_face_normal(wall.below, on_below), body);
        // If the lower part lies behind the upper one's plane, what is in front of either is free,
        // so the blocks are united. If it juts out, only what is in front of both is. With `ahead`
        // along x and the upper part at x = 0, a lower one at -2 unites and one at 2 intersects.
        bool const recedes = dot(on_below - on_wall, ahead) < 0.0;
        check_outcome(recedes ? api_unite(front_below, front) : api_intersect(front_below, front));
      }
      // Comes last, once `front` has its final shape. With walls at both ends, the second cut
      // leaves what lies between them.
      check_outcome(api_intersect(front, copy));
    }
  });
}

}  // namespace qel
