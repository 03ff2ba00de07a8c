#include "blnd/blend_api/src/near_end_walls.hpp"

#include <algorithm>
#include <array>
#include <cmath>
#include <limits>
#include <optional>
#include <vector>

#include "blnd/blend_attrib/const_round.hpp"
#include "blnd/blend_attrib/ends_in_loops.hpp"
#include "blnd/blend_stage4/result_checks.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "kernel/boolean/boolean_api.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/healing/boundary_repair.hpp"
#include "kernel/model/api_frame.hpp"
#include "kernel/model/copy.hpp"
#include "kernel/model/geometry_holders.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/adjacency.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/primitives.hpp"

namespace qel {

namespace {

struct near_wall {
  QELposition corner;  // where the edge ends
  QELunit_vector ahead;
  double way;    // that it would have to lie farther ahead for the ball to come to the next face before it
  double reach;  // of the ball from the corner, until then
};

// The wall at that end, if all edges there are of the blend's kind.
FACE* wall_ending(EDGE const* edge, VERTEX const* vertex) {
  constexpr std::size_t at_plain_end = 3;
  std::vector<EDGE*> const edges = edges_around(vertex);
  edge_convexity_class const kind = blend_edge_convexity(edge);
  if (edges.size() != at_plain_end || faces_around(vertex).size() != at_plain_end ||
      !std::ranges::all_of(edges, [&](EDGE const* each) { return blend_edge_convexity(each) == kind; }))
    return nullptr;
  for (FACE* face : faces_around(vertex)) {
    if (!edge->coedge(face)) return is_PLANE(face->geometry()) ? face : nullptr;
  }
  return nullptr;
}

// A ball that rests on a cylinder and a plane, near the wall at the end of their edge.
struct rolling_ball {
  cone const& pipe;
  QELposition on_flat;
  QELunit_vector flat_normal;
  double to_centre;  // from its contacts, along the normals

  // How far ahead of a place it comes to touch the plane, before it turns round in the pipe.
  double most_ahead(QELposition const& place, QELunit_vector const& ahead, double from_axis) const {
    QELunit_vector const& axis = pipe.base.normal;
    double const steepness = dot(axis, flat_normal);
    if (std::fabs(steepness) < QELresnor) return std::numeric_limits<double>::infinity();
    QELposition const& root = pipe.base.centre;
    QELposition const middle = root + (to_centre - dot(root - on_flat, flat_normal)) / steepness * axis;
    // The path is an ellipse round it, whose longer axis lies in the plane below that of the pipe.
    QELvector const level = perpendicular_part(ahead, flat_normal), longer = perpendicular_part(axis, flat_normal);
    double const lengthwise = longer.len() > QELresnor ? dot(level, normalise(longer)) : 0.0;
    double const crosswise_sq = std::max(level.len_sq() - lengthwise * lengthwise, 0.0);
    return dot(middle - to_centre * flat_normal - place, ahead) +
           from_axis * std::sqrt(lengthwise * lengthwise / (steepness * steepness) + crosswise_sq);
  }
};

// Follows the smooth edge on which a face ends beside the wall out through that, to where the ball would come to it.
std::optional<near_wall> near_wall_at(EDGE const* edge, blend_side side, VERTEX const* vertex, FACE const* wall) {
  // The ball goes on a little on the next face, and not right along the sides of what it rests on.
  constexpr double margin = 0.1, spare = 0.4;
  ATTRIB_CONST_ROUND const* const round = find<ATTRIB_CONST_ROUND>(edge);
  COEDGE const *const own = side_coedge(edge, side), *const other = side_coedge(edge, opposite(side));
  if (!round || !own->face()->geometry() || !is_cylinder(&own->face()->geometry()->equation()) ||
      !is_PLANE(other->face()->geometry()))
    return std::nullopt;
  bool const by_next = own->end() == vertex;
  COEDGE const* const wing = by_next ? own->next() : own->previous();
  COEDGE const* const seam = by_next ? wing->next() : wing->previous();
  if (face_across(wing) != wall || seam == own || !is_linear_edge(seam->edge()) ||
      blend_edge_convexity(seam->edge()) != smooth_edge_class)
    return std::nullopt;

  double const radius = round->radius();
  rolling_ball const ball{as<cone>(own->face()->geometry()->equation()), edge_mid_pos(edge), coedge_mid_norm(other),
                          blend_edge_convexity(edge) == convex_edge_class ? -radius : radius};
  QELposition const corner = (by_next ? seam->start() : seam->end())->position();
  QELunit_vector const onwards = by_next ? -coedge_start_dir(seam) : coedge_end_dir(seam);
  QELunit_vector const normal = sg_get_face_normal(wall, corner);
  QELunit_vector const ahead = dot(normal, onwards) > 0.0 ? normal : -normal;
  QELposition const centre = corner + ball.to_centre * sg_get_face_normal(own->face(), corner);
  double const from_axis = perpendicular_part(centre - ball.pipe.base.centre, ball.pipe.base.normal).len();
  double const approach = dot(onwards, ball.flat_normal);
  if (std::fabs(approach) < QELresnor || ball.most_ahead(corner, ahead, from_axis) > margin * radius)
    return std::nullopt;
  double const along = (ball.to_centre - dot(centre - ball.on_flat, ball.flat_normal)) / approach;
  if (along < -margin * radius) return std::nullopt;
  QELposition const rest = corner + along * onwards;
  QELposition const other_rest = centre + along * onwards - ball.to_centre * ball.flat_normal;
  QELposition const end = vertex->position();
  return near_wall{end, ahead, std::max(along, 0.0) * dot(onwards, ahead) + margin * radius,
                   std::max(distance(end, rest), distance(end, other_rest)) + spare * radius};
}

std::vector<near_wall> near_walls_of(ENTITY_LIST const& blended) {
  std::vector<near_wall> found;
  for (ENTITY* entity : blended) {
    EDGE const* const edge = entity_cast<EDGE>(entity);
    if (!edge || edge->start() == edge->end()) continue;
    for (VERTEX const* vertex : {edge->start(), edge->end()}) {
      FACE* const wall = wall_ending(edge, vertex);
      if (!wall || std::ranges::any_of(edges_of(wall), [&](EDGE* each) { return blended.contains(each); })) continue;
      for (blend_side const side : {left_side, right_side}) {
        if (auto const near = near_wall_at(edge, side, vertex, wall)) found.push_back(*near);
      }
    }
  }
  return found;
}

BODY* make_box(QELposition const& centre, QELunit_vector const& up, double height, double width, BODY const* body) {
  QELunit_vector const across = any_perpendicular(up), along = normalise(cross(up, across));
  std::vector<QELposition> corners;
  for (double const x : {-width, width}) {
    for (double const y : {-width, width}) {
      for (double const z : {-height, height}) corners.push_back(centre + x * across + y * along + z * up);
    }
  }
  BODY* const box = make_hull(corners);
  place_like(box, body);
  return box;
}

// Carries the faces round the corner on through the wall.
void carry_on_past(near_wall const& wall, BODY* copy, bool convex) {
  BODY* const whole = copy_without_marks(copy);
  BODY* const piece = make_box(wall.corner, wall.ahead, wall.way, wall.reach, copy);
  check_outcome(convex ? api_intersect(whole, piece) : api_subtract(whole, piece));
  for (FACE* face : faces_of(piece)) {
    if (is_PLANE(face->geometry()) && parallel(coedge_mid_norm(face->loop()->start()), wall.ahead) &&
        std::fabs(as<plane>(face->geometry()->equation()).signed_distance(wall.corner)) < QELresabs)
      move_wall(face, wall.way * wall.ahead);
  }
  check_outcome(convex ? api_unite(piece, copy) : api_subtract(piece, copy));
}

}  // namespace

void move_wall(FACE* wall, QELvector const& way) {
  plane shape = as<plane>(wall->geometry()->equation());
  shape.root_point += way;
  wall->set_geometry(make_surface(shape));
  ENTITY_LIST faces{wall};
  for (COEDGE* coedge : coedges_of(wall)) {
    faces.add(face_across(coedge));
    intersect_faces_of(coedge->edge());
  }
  for (VERTEX const* vertex : vertices_of(wall)) {
    for (EDGE* edge : edges_around(vertex)) edge->set_param_range(NULL_REF);
  }
  settle_boundaries(faces);
}

bool come_to_near_end_walls(ENTITY_LIST const& blended) { return !near_walls_of(blended).empty(); }

void blend_past_near_end_walls(BODY* body, ENTITY_LIST const& blended, fix_all const& blend) {
  std::vector<near_wall> const walls = near_walls_of(blended);
  auto const is_convex = [](ENTITY* entity) {
    return is_EDGE(entity) && blend_edge_convexity(static_cast<EDGE*>(entity)) == convex_edge_class;
  };
  bool const convex = std::ranges::any_of(blended, is_convex);
  auto const carry_on = [&](BODY* copy) {
    for (near_wall const& wall : walls) carry_on_past(wall, copy, convex);
  };
  if (convex) return fix_on_reshaped_copy(body, blended, blend, carry_on);
  fill_on_reshaped_copy(body, blended, blend, carry_on, [](BODY*) {});
}

}  // namespace qel
