/*
 * Puts a ball into corners where three older rounds of equal radius meet in ridges.
 * `ridged_corner_at` checks a vertex strictly and works out the ball's centre from the outer ends
 * of the ridges; `ridged_corners_of` accepts the corners only if together they account for every
 * blend asked for. For each corner a sharp block less the ball is then cut from the body if the
 * ridges are convex, or united with it if they are concave.
 */
#include "blnd/blend_api/src/ridged_corners.hpp"

#include <algorithm>
#include <array>
#include <cmath>
#include <optional>
#include <vector>

#include "blnd/blend_attrib/blend_stops.hpp"
#include "blnd/blend_attrib/const_round.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "kernel/boolean/boolean_api.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/model/copy.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/primitives.hpp"

namespace qel {

namespace {

struct ridged_corner {
  VERTEX* tip;
  std::vector<EDGE*> ridges;
  QELposition centre;
  double radius;
  edge_convexity_class kind;
  // From the centre to the outer ends of the ridges, where the ball touches the faces beside the older rounds.
  std::array<QELunit_vector, 3> towards_faces;
};

bool is_round_of(FACE const* face, double radius) {
  // A cylinder is held as a cone here, and its base ellipse gives the radius.
  return face && is_cylinder(&face->geometry()->equation()) &&
         std::fabs(as<cone>(face->geometry()->equation()).base.major_axis_length() - radius) < QELresabs;
}

bool lies_on_axis(FACE const* face, QELposition const& point) {
  ellipse const& base = as<cone>(face->geometry()->equation()).base;
  // The normal of the base has length 1, so the length of this product is the distance from the
  // axis.
  return cross(base.normal, point - base.centre).len() < QELresabs;
}

std::optional<ridged_corner> ridged_corner_at(VERTEX* tip, ENTITY_LIST const& blended) {
  std::vector<EDGE*> const ridges = edges_around(tip);
  std::vector<FACE*> const rounds = faces_around(tip);
  if (ridges.size() != 3 || rounds.size() != 3) return std::nullopt;
  ATTRIB_CONST_ROUND const* const round = find<ATTRIB_CONST_ROUND>(ridges.front());
  if (!round) return std::nullopt;
  // The first ridge sets the radius and convexity that the other two have to match.
  ridged_corner corner{tip, ridges, {}, round->radius(), blend_edge_convexity(ridges.front()), {}};
  bool const is_sharp = corner.kind == convex_edge_class || corner.kind == concave_edge_class;
  if (!is_sharp || !std::ranges::all_of(rounds, [&](FACE const* face) { return is_round_of(face, corner.radius); }))
    return std::nullopt;

  for (std::size_t i = 0; i < 3; ++i) {
    EDGE const* const ridge = ridges[i];
    ATTRIB_CONST_ROUND const* const own = find<ATTRIB_CONST_ROUND>(ridge);
    std::vector<FACE*> const sides = faces_of(ridge);
    bool const is_alike = own && blended.contains(ridge) && std::fabs(own->radius() - corner.radius) < QELresabs &&
                          !has_stop(*own) && sides.size() == 2 && blend_edge_convexity(ridge) == corner.kind;
    if (!is_alike) return std::nullopt;
    // At its outer end the two rounds are tangent, and the normal there leads on to the centre.
    QELposition const foot = (ridge->start() == tip ? ridge->end() : ridge->start())->position();
    QELunit_vector const normal = sg_get_face_normal(sides[0], foot);
    // If the normals differ, the rounds are not tangent at this end and it is no place where the
    // ball touches.
    if (!parallel(normal, sg_get_face_normal(sides[1], foot), QELresnor)) return std::nullopt;
    corner.towards_faces[i] = corner.kind == convex_edge_class ? normal : -normal;
    // Take a block with its corner at (10, 10, 10) and rounds of radius 2. One ridge ends at (8,
    // 8, 10) with the normal (0, 0, 1), which leads to the centre (8, 8, 8). The other two ridges
    // must lead to the same point. In a concave corner the centre lies outside the material, hence
    // the turned normal.
    QELposition const centre = foot - corner.radius * corner.towards_faces[i];
    if (i == 0) corner.centre = centre;
    if (!same_point(centre, corner.centre)) return std::nullopt;
  }
  // The ball fits into all three rounds only if its centre is on each of their axes.
  auto const is_round_centre = [&](FACE const* face) { return lies_on_axis(face, corner.centre); };
  return std::ranges::all_of(rounds, is_round_centre) ? std::optional(corner) : std::nullopt;
}

// None unless they hold all the blends. A corner has one of its own if all its edges were listed.
std::vector<ridged_corner> ridged_corners_of(ENTITY_LIST const& blended) {
  std::vector<ridged_corner> corners;
  ENTITY_LIST left = blended, tips;
  for (ENTITY const* entity : blended) {
    if (is_EDGE(entity)) {
      for (VERTEX* end : vertices_of(entity)) tips.add(end);
    }
  }
  for (VERTEX* tip : tips.array<VERTEX>()) {
    std::optional<ridged_corner> const corner = ridged_corner_at(tip, blended);
    if (!corner) continue;
    for (EDGE* ridge : corner->ridges) left.remove(ridge);
    left.remove(tip);
    corners.push_back(*corner);
  }
  // One blend left over is enough to give up all the corners, since the caller is to treat the
  // whole list in one way.
  return left.empty() ? corners : std::vector<ridged_corner>();
}

// The corner as it was when it was sharp, from the ball's centre on.
BODY* make_sharp_corner(ridged_corner const& corner) {
  auto const& [a, b, c] = corner.towards_faces;
  // This is where the three planes meet that touch a ball of radius 1 at the ends of a, b and c.
  // For three directions at right angles it is their sum, so the centre (8, 8, 8) and radius 2
  // give the tip (10, 10, 10). The directions must not lie in one plane, or the divisor is 0.
  QELvector const to_tip = (cross(a, b) + cross(b, c) + cross(c, a)) / triple_product(a, b, c);
  std::vector<QELposition> corners{corner.centre, corner.centre + corner.radius * to_tip};
  for (std::size_t i = 0; i < 3; ++i) {
    QELunit_vector const &one = corner.towards_faces[i], &other = corner.towards_faces[(i + 1) % 3];
    corners.push_back(corner.centre + corner.radius * one);
    // The point lies in both touching planes, straight out from the ridge of the older round
    // between them. With directions at right angles the factor is the radius itself, and the
    // hull's eight corners are those of a cube with the radius as its side.
    corners.push_back(corner.centre + corner.radius / (1.0 + dot(one, other)) * (one + other));
  }
  return make_hull(corners);
}

}  // namespace

bool are_ridges_round_balls(ENTITY_LIST const& blended) { return !ridged_corners_of(blended).empty(); }

void put_balls_in_ridged_corners(BODY* body, ENTITY_LIST const& blended) {
  for (ridged_corner const& corner : ridged_corners_of(blended)) {
    BODY* const tool = make_sharp_corner(corner);
    // What remains of the tool is the part of the sharp corner outside the ball.
    check_outcome(api_subtract(make_sphere(corner.centre, corner.radius), tool));
    place_like(tool, body);
    // The marks have to go before the boolean, so that no blend is still asked for on the ridges
    // or the tip.
    lose_attribs<ATTRIB_BLEND>(corner.tip);
    for (EDGE* ridge : corner.ridges) lose_attribs<ATTRIB_BLEND>(ridge);
    check_outcome(corner.kind == convex_edge_class ? api_subtract(tool, body) : api_unite(tool, body));
  }
}

}  // namespace qel
