#include "blnd/blend_api/src/tight_corners.hpp"

#include <algorithm>
#include <cmath>
#include <optional>
#include <utility>
#include <vector>

#include "blnd/blend_api/src/filled_holes.hpp"
#include "blnd/blend_api/src/tight_ridges.hpp"
#include "blnd/blend_attrib/blend_stops.hpp"
#include "blnd/blend_attrib/const_chamfer.hpp"
#include "blnd/blend_attrib/const_round.hpp"
#include "blnd/blend_attrib/var_blend.hpp"
#include "blnd/blend_stage4/result_checks.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/base/kernel_options.hpp"
#include "kernel/boolean/boolean_api.hpp"
#include "kernel/geometry/analytic_curves.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/model/copy.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/adjacency.hpp"
#include "kernel/topology/containment.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/loop_kinds.hpp"
#include "kernel/topology/primitives.hpp"

namespace qel {

namespace {

// Of a chamfer beside a flat face; none without one.
struct chamfer_ranges {
  double flat = 0.0, wall = 0.0;

  chamfer_ranges(double on_flat, double on_wall) : flat(on_flat), wall(on_wall) {}
  explicit chamfer_ranges(COEDGE const* on_flat) {
    ATTRIB_FFBLEND const* const blend = find_ffblend_attrib(on_flat->edge());
    if (auto const* const by_offsets = entity_cast<ATTRIB_VAR_BLEND>(blend)) {
      bool const is_square = perpendicular(coedge_mid_norm(on_flat), coedge_mid_norm(on_flat->partner()), QELresnor);
      if (is_square) flat = wall = size_by_offsets(*by_offsets).value_or(0.0);
      return;
    }
    auto const* const chamfer = entity_cast<ATTRIB_CONST_CHAMFER>(blend);
    if (!chamfer) return;
    flat = chamfer->left_range(), wall = chamfer->right_range();
    if (chamfer->left_face() != on_flat->face()) std::swap(flat, wall);
  }
  bool operator==(chamfer_ranges const&) const = default;
};

// Along a leaning wall, away from the flat face.
QELunit_vector along_wall_beyond(COEDGE const* on_flat) {
  COEDGE const* const on_wall = on_flat->partner();
  QELunit_vector const axis = as<cone>(on_wall->face()->geometry()->equation()).base.normal;
  return dot(axis, cross(coedge_mid_norm(on_wall), coedge_mid_dir(on_wall))) > 0.0 ? axis : -axis;
}

struct tight_corner {
  EDGE* edge;
  COEDGE const* on_flat;  // in the flat face, which lies on the side of the axis
  double radius;
  chamfer_ranges ranges;
  bool is_convex;
  bool leans;
  double ball = 0.0;  // of a round

  QELposition centre() const { return as<ellipse>(edge->geometry()->equation()).centre; }
  FACE* wall() const { return on_flat->partner()->face(); }
  QELunit_vector along_wall() const { return along_wall_beyond(on_flat); }
};

// The same for a cylinder that leans by as much towards either of the plane walls that it joins, as on a drafted part.
COEDGE const* coedge_beside_leaning_wall(EDGE const* edge) {
  if (!leaning_corners_may_be_tight() || !edge->geometry() || edge->closed() || !is_manifold(edge->coedge()) ||
      !CUR_is_ellipse(edge->geometry()->equation()))
    return nullptr;
  // The coordinates of the body may be rounded.
  double const greatest_difference = 0.1 * QELresabs;
  auto const& rim = as<ellipse>(edge->geometry()->equation());
  for (COEDGE const* side : coedges_of(edge)) {
    FACE const *const flat = side->face(), *const wall = side->partner()->face();
    if (rim.circular() || !is_PLANE(flat->geometry()) || !is_cylinder(&wall->geometry()->equation())) continue;
    auto const lean_beside = [&](COEDGE const* next) -> std::optional<double> {
      if (!is_linear_edge(next->edge()) || !next->partner() || !is_PLANE(next->partner()->face()->geometry()))
        return std::nullopt;
      return dot(coedge_mid_norm(next->partner()), rim.normal);
    };
    auto const before = lean_beside(side->previous()), after = lean_beside(side->next());
    QELvector const into_flat = cross(coedge_mid_norm(side), coedge_mid_dir(side));
    if (before && after && std::abs(*before - *after) < greatest_difference &&
        dot(into_flat, rim.centre - coedge_mid_pos(side)) > 0.0)
      return side;
  }
  return nullptr;
}

// The flat face's coedge of an arc at the top or the foot of a wall that stands upright, or leans evenly all round.
// Where the coordinates of the body are rounded, it may lean to one side by less than the resolution within reach of
// the blend.
COEDGE const* coedge_on_flat(EDGE const* edge) {
  if (!edge->geometry() || edge->closed() || !is_manifold(edge->coedge())) return nullptr;
  if (!CUR_is_ellipse(edge->geometry()->equation())) return nullptr;
  auto const& circle = as<ellipse>(edge->geometry()->equation());
  double const slack = std::max(QELresnor, QELresabs / reach_of_blend(edge));
  for (COEDGE const* side : coedges_of(edge)) {
    FACE const *const flat = side->face(), *const wall = side->partner()->face();
    if (!is_PLANE(flat->geometry()) || !is_CONE(wall->geometry())) continue;
    bool const is_even = 1.0 - circle.radius_ratio < slack * slack &&
                         biparallel(coedge_mid_norm(side), circle.normal, slack) &&
                         biparallel(as<cone>(wall->geometry()->equation()).base.normal, circle.normal, slack);
    QELvector const into_flat = cross(coedge_mid_norm(side), coedge_mid_dir(side));
    if (is_even && dot(into_flat, circle.centre - coedge_mid_pos(side)) > 0.0) return side;
  }
  return nullptr;
}

bool stops_before(VERTEX const* corner, EDGE const* edge) {
  ATTRIB_FFBLEND const* const blend = find_ffblend_attrib(edge);
  return blend && stop_angle_at(*blend, edge->start() == corner ? at_start : at_end) > 0.0;
}

std::vector<tight_corner> tight_corners_in(ENTITY_LIST const& blended, corner_radii radii) {
  std::vector<tight_corner> found;
  for (ENTITY* entity : blended) {
    EDGE* const edge = entity_cast<EDGE>(entity);
    COEDGE const* const upright = edge ? coedge_on_flat(edge) : nullptr;
    COEDGE const* const flat = upright || !edge ? upright : coedge_beside_leaning_wall(edge);
    if (!flat) continue;
    curve const& rim = edge->geometry()->equation();
    double const radius = upright ? as<ellipse>(rim).major_axis_length()
                                  : as<cone>(flat->partner()->face()->geometry()->equation()).base.major_axis_length();
    chamfer_ranges const ranges(flat);
    // An arc that meets its neighbours at an angle, as that of a hub beside an arm, rounds no corner.
    auto const goes_on = [&](COEDGE const* before, COEDGE const* after) {
      COEDGE const* const beside = before == flat ? after : before;
      return blended.contains(beside->edge()) && chamfer_ranges(beside) == ranges &&
             !stops_before(before->end(), before->edge()) && !stops_before(before->end(), after->edge()) &&
             parallel(coedge_end_dir(before), coedge_start_dir(after), res_near_tangent.value());
    };
    // Where the wall leans, the chamfers on both sides run on beside the corner.
    double const run_on = upright ? 0.0 : ranges.wall * std::abs(dot(along_wall_beyond(flat), coedge_start_dir(flat)));
    bool const is_tight = ranges.flat + run_on > radius - QELresabs;
    if ((is_tight || radii == corner_radii::any) && goes_on(flat->previous(), flat) && goes_on(flat, flat->next()))
      found.push_back({edge, flat, radius, ranges, blend_edge_convexity(edge) == convex_edge_class, !upright});
  }
  return found;
}

// How high an upright wall is, if it ends level with the flat face, at edges that can carry a ball.
std::optional<double> height_of_wall(FACE const* wall, tight_corner const& corner) {
  double height = 0.0;
  for (EDGE const* edge : edges_of(wall)) {
    if (!is_linear_edge(edge) && blend_edge_convexity(edge) == smooth_edge_class) return std::nullopt;
  }
  for (VERTEX const* vertex : vertices_of(wall)) {
    double const below = std::abs(dot(vertex->position() - corner.centre(), coedge_mid_norm(corner.on_flat)));
    if (below < QELresabs) continue;
    if (height > 0.0 && std::abs(below - height) > QELresabs) return std::nullopt;
    height = below;
  }
  return height > 0.0 ? std::optional(height) : std::nullopt;
}

// Corners of low walls, on whose far edges the ball rests, and which are rounded by less than its distance from those.
std::vector<tight_corner> low_corners_in(ENTITY_LIST const& blended) {
  std::vector<tight_corner> found;
  for (ENTITY* entity : blended) {
    EDGE* const edge = entity_cast<EDGE>(entity);
    ATTRIB_CONST_ROUND const* const round = edge ? find<ATTRIB_CONST_ROUND>(edge) : nullptr;
    COEDGE const* const flat = round ? coedge_on_flat(edge) : nullptr;
    if (!flat || !is_cylinder(&flat->partner()->face()->geometry()->equation())) continue;
    double const ball = round->radius();
    tight_corner corner{edge,
                        flat,
                        as<ellipse>(edge->geometry()->equation()).major_axis_length(),
                        {0.0, 0.0},
                        blend_edge_convexity(edge) == convex_edge_class,
                        /*leans=*/false,
                        ball};
    std::optional<double> const height = height_of_wall(corner.wall(), corner);
    if (!height || *height > ball - QELresabs) continue;
    corner.ranges = {std::sqrt(*height * (2.0 * ball - *height)), *height};
    auto const goes_on = [&](COEDGE const* before, COEDGE const* after) {
      COEDGE const* const beside = before == flat ? after : before;
      ATTRIB_CONST_ROUND const* const next = find<ATTRIB_CONST_ROUND>(beside->edge());
      return next && blended.contains(beside->edge()) && next->radius() == ball &&
             !stops_before(before->end(), before->edge()) && !stops_before(before->end(), after->edge()) &&
             parallel(coedge_end_dir(before), coedge_start_dir(after), res_near_tangent.value());
    };
    if (corner.ranges.flat > corner.radius - QELresabs && goes_on(flat->previous(), flat) &&
        goes_on(flat, flat->next()))
      found.push_back(corner);
  }
  return found;
}

// What lies outside the cone of a corner that leans, in the sector of the corner. It touches the chamfers on both sides
// along lines that lead from its tip to where these end on the wall. In between, its border comes as near to the range
// as the lean allows.
BODY* make_surroundings_of_leaning_cone(tight_corner const& corner) {
  COEDGE const* const rim = corner.on_flat;
  QELunit_vector const along_wall = corner.along_wall();
  QELposition const joints[] = {rim->start()->position(), rim->end()->position()};
  QELunit_vector const along[] = {coedge_start_dir(rim), coedge_end_dir(rim)};
  QELposition on_wall[2], on_flat[2];
  QELunit_vector normals[2];  // of the chamfers on both sides
  for (int const i : {0, 1}) {
    QELunit_vector const into_wall = normalise(perpendicular_part(along_wall, along[i]));
    QELunit_vector const into_flat = normalise(cross(coedge_mid_norm(rim), along[i]));
    on_wall[i] = joints[i] + corner.ranges.wall / dot(along_wall, into_wall) * along_wall;
    on_flat[i] = joints[i] + corner.ranges.flat * into_flat;
    normals[i] = normalise(cross(along[i], corner.ranges.wall * into_wall - corner.ranges.flat * into_flat));
  }

  // The chamfers meet in a ridge, and where that comes to the axis of the wall, they are as far from it as the wall is.
  QELvector const ridge = cross(normals[0], normals[1]);
  QELposition const on_ridge =
      on_flat[0] + dot(on_flat[1] - on_flat[0], normals[1]) / dot(along[0], normals[1]) * along[0];
  QELvector const askew = cross(ridge, along_wall);
  QELposition const tip = on_ridge + dot(cross(corner.centre() - on_ridge, along_wall), askew) / askew.len_sq() * ridge;
  QELvector const touching[] = {on_wall[0] - tip, on_wall[1] - tip};
  QELunit_vector axis = normalise(cross(cross(normals[0], touching[0]), cross(normals[1], touching[1])));
  if (dot(axis, along_wall) < 0.0) axis = -axis;

  double const beside = 0.01 * corner.radius;
  QELvector from = perpendicular_part(touching[0], axis), to = perpendicular_part(touching[1], axis);
  double const slope = dot(touching[0], axis) / from.len();
  double outer = 0.0;
  QELposition const middle = coedge_mid_pos(rim);
  for (QELposition const& point : {on_wall[0], on_wall[1], middle, middle + corner.ranges.wall * along_wall})
    outer = std::max(outer, cross(point - tip, axis).len() + beside);
  double const tilt = cross(axis, coedge_mid_norm(rim)).len();
  double const top = dot(tip - corner.centre(), axis) + 2.0 * tilt * outer + beside;
  std::vector<profile_corner> profile{{{outer, -slope * outer}}, {{outer, top}}};
  if (top > 0.0) {
    profile.push_back({{0.0, top}});
    profile.push_back({{0.0, 0.0}});
  } else {
    profile.push_back({{-top / slope, top}});
  }
  if (triple_product(from, to, axis) > 0.0) std::swap(from, to);
  BODY* const tool = make_revolved(profile, std::atan2(cross(from, to).len(), dot(from, to)));
  move_body(tool, coordinate_transf(tip, from, to));
  place_like(tool, get_owning_body(corner.edge));
  return tool;
}

// What lies outside the path of a ball that rests on the far edge of the wall, up to where it comes to the axis of
// that.
std::vector<profile_corner> profile_round_ball(tight_corner const& corner, double beside) {
  double const ball = corner.ball, outer = corner.radius, depth = corner.ranges.wall;
  double const beyond_axis = corner.ranges.flat - outer;
  profile_point const centre{-beyond_axis, -ball};
  double const at_axis = std::acos(beyond_axis / ball), at_edge = std::acos(corner.ranges.flat / ball);
  auto const on_ball = [&](double angle) {
    return profile_point{centre.a + ball * std::cos(angle), centre.b + ball * std::sin(angle)};
  };
  return {{{outer, -depth}},
          {{outer + beside, -depth}},
          {{outer + beside, beside}},
          {{0.0, beside}},
          {{0.0, on_ball(at_axis).b}, on_ball(0.5 * (at_axis + at_edge))}};
}

// What lies outside the cone, in the sector of the corner.
BODY* make_surroundings_of_cone(tight_corner const& corner) {
  if (corner.leans) return make_surroundings_of_leaning_cone(corner);
  constexpr double margin = 0.01;
  double const beside = margin * corner.radius;
  COEDGE const* const on_wall = corner.on_flat->partner();
  QELunit_vector const into_wall = normalise(cross(coedge_mid_norm(on_wall), coedge_mid_dir(on_wall)));
  double const fall = std::abs(dot(into_wall, coedge_mid_norm(corner.on_flat)));
  double const lean = dot(into_wall, normalise(coedge_mid_pos(on_wall) - corner.centre()));
  double const inner = corner.radius - corner.ranges.flat, outer = corner.radius + lean * corner.ranges.wall;
  double const slope = fall * corner.ranges.wall / (outer - inner);
  auto const cone_at = [&](double radius) { return slope * (inner - radius); };
  std::vector<profile_corner> profile{{{outer + beside, cone_at(outer + beside)}}, {{outer + beside, beside}}};
  if (cone_at(0.0) < beside) {
    profile.push_back({{0.0, beside}});
    profile.push_back({{0.0, cone_at(0.0)}});
  } else {
    profile.push_back({{inner - beside / slope, beside}});
  }
  if (corner.ball > 0.0) profile = profile_round_ball(corner, beside);
  BODY* const tool = make_revolved(profile, corner.edge->param_range().length());
  QELposition const centre = corner.centre();
  QELunit_vector const normal = coedge_mid_norm(corner.on_flat);
  QELunit_vector const outwards = corner.is_convex ? normal : -normal;
  VERTEX const* const first = corner.is_convex ? corner.on_flat->start() : corner.on_flat->end();
  QELvector const towards_start = first->position() - centre;
  move_body(tool, coordinate_transf(centre, towards_start, cross(outwards, towards_start)));
  place_like(tool, get_owning_body(corner.edge));
  return tool;
}

std::vector<QELposition> places_on(std::vector<COEDGE*> const& rims) {
  constexpr int samples = 16;
  std::vector<QELposition> places;
  for (COEDGE const* rim : rims) {
    if (!rim->edge()->geometry()) continue;
    for (int i = 0; i < samples; ++i)
      places.push_back(edge_param_pos(rim->edge(), rim->edge()->param_range().interpolate(1.0 * i / samples)));
  }
  return places;
}

// On a straight part of a rim, where it may come to the corner.
std::vector<QELposition> places_near_ends(COEDGE const* rim, tight_corner const& corner) {
  constexpr int samples = 8;
  QELposition const start = rim->start()->position(), end = rim->end()->position();
  QELvector const along = std::min(1.0, corner.radius / distance(start, end)) * (end - start);
  std::vector<QELposition> places;
  for (int i = 0; i <= samples; ++i) {
    places.push_back(start + 1.0 * i / samples * along);
    places.push_back(end - 1.0 * i / samples * along);
  }
  return places;
}

// Whether a hole in the flat face stays open below the chamfers, or a boss stays there: if it leads on through the
// body, or lies beside them in part.
bool outlasts_chamfers(LOOP* mouth, tight_corner const& corner, ENTITY_LIST const& blended) {
  std::optional<hole> const behind = hole_behind(mouth, /*convex=*/!corner.is_convex, blended);
  if (behind && behind->mouths.size() > 1) return true;
  auto const stays = [&](QELposition const& place) {
    return std::ranges::none_of(blended, [&](ENTITY const* entity) {
      EDGE const* const edge = entity_cast<EDGE>(entity);
      return edge && closest_point_on_edge(edge, place).distance < corner.ranges.flat + QELresabs;
    });
  };
  // Of a spigot that leaves but a narrow ledge, only the middle may do so.
  std::vector<QELposition> places = places_on(ring_of(mouth->start()));
  std::size_t const half = places.size() / 2;
  for (std::size_t i = 0; i < half; ++i) places.push_back(interpolate(0.5, places[i], places[i + half]));
  return std::ranges::any_of(places, stays);
}

// What stands on the flat face, or is sunk in it, behind a straight part of its rim, up to as far as a chamfer may
// reach.
BODY* make_part_behind(COEDGE const* rim, std::vector<COEDGE*> const& rims, tight_corner const& corner, double height) {
  QELunit_vector const normal = coedge_mid_norm(corner.on_flat);
  QELvector const behind = corner.ranges.flat * normalise(cross(coedge_mid_dir(rim), normal));
  std::vector<QELposition> corners;
  for (VERTEX const* end : {rim->start(), rim->end()}) {
    for (QELposition const& foot : {end->position(), end->position() + behind}) {
      corners.push_back(foot - height * normal);
      corners.push_back(foot + height * normal);
    }
  }
  BODY* const part = make_hull(corners);
  solid_classifier const taken(faces_of(part));
  bool const is_thinner = std::ranges::any_of(
      places_on(rims), [&](QELposition const& place) { return taken.classify(place) == point_inside; });
  if (is_thinner) bl_sys_error(BL_BLEND_TOO_BIG, corner.edge);
  return part;
}

// What fills the corner would close a hole in its wall or its flat face, and what is cut off it would take away what
// stands there. A round one goes on through the tool.
void leave_out_features(BODY* tool, tight_corner const& corner, ENTITY_LIST const& blended) {
  constexpr int samples = 8;
  QELunit_vector const upright = coedge_mid_norm(corner.on_flat);
  edge_convexity_class const kind = corner.is_convex ? concave_edge_class : convex_edge_class;
  double const reach = 2.0 * (corner.radius + corner.ranges.flat + corner.ranges.wall);
  ENTITY_LIST features;
  std::vector<BODY*> parts;
  {
    solid_classifier const taken(faces_of(tool));
    for (COEDGE const* side : coedges_of(corner.wall())) {
      EDGE const* const edge = side->edge();
      if (edge == corner.edge || !edge->geometry() || !is_manifold(side) || blend_edge_convexity(side->edge()) != kind)
        continue;
      for (int i = 1; i < samples; ++i) {
        double const t = edge->param_range().interpolate(1.0 * i / samples);
        if (!perpendicular(edge_param_dir(edge, t), upright, QELresnor) &&
            taken.classify(edge_param_pos(edge, t)) == point_inside)
          features.add(side->partner()->face());
      }
    }
    for (LOOP* mouth : loops_of(corner.on_flat->face())) {
      std::vector<COEDGE*> const rims = ring_of(mouth->start());
      auto const is_of_kind = [&](COEDGE const* rim) { return blend_edge_convexity(rim->edge()) == kind; };
      auto const is_taken = [&](QELposition const& place) { return taken.classify(place) == point_inside; };
      if (!is_hole_loop(mouth) || !std::ranges::all_of(rims, is_of_kind) ||
          std::ranges::none_of(places_on(rims), is_taken) || !outlasts_chamfers(mouth, corner, blended))
        continue;
      for (COEDGE* rim : rims) {
        bool const is_flat =
            is_linear_edge(rim->edge()) && perpendicular(coedge_mid_norm(rim->partner()), upright, QELresnor);
        if (std::ranges::none_of(is_flat ? places_near_ends(rim, corner) : places_on({rim}), is_taken)) continue;
        if (is_flat) {
          parts.push_back(make_part_behind(rim, rims, corner, reach));
        } else {
          features.add(rim->partner()->face());
        }
      }
    }
  }
  for (FACE const* face : features.array<FACE>()) {
    surface const& shape = face->geometry()->equation();
    if (!is_cylinder(&shape)) bl_sys_error(BL_BLEND_TOO_BIG, corner.edge);
    auto const& round = as<cone>(shape).base;
    QELposition const middle = round.centre + dot(corner.centre() - round.centre, round.normal) * round.normal;
    BODY* const feature =
        make_cylinder(middle - reach * round.normal, middle + reach * round.normal, round.major_axis.len());
    parts.push_back(feature);
  }
  for (BODY* part : parts) {
    place_like(part, get_owning_body(corner.edge));
    check_outcome(api_subtract(part, tool));
  }
}

// Where the walls beside the corner would meet without it.
std::optional<QELposition> tip_of(tight_corner const& corner) {
  auto const is_straight = [](COEDGE const* side) {
    return is_linear_edge(side->edge()) && is_PLANE(side->partner()->face()->geometry());
  };
  // Walls that are all but parallel meet far away.
  constexpr double least_cosine = 0.2;
  QELvector const outwards = coedge_mid_pos(corner.on_flat) - corner.centre();
  double const cosine = dot(outwards, corner.on_flat->start()->position() - corner.centre()) / outwards.len_sq();
  if (!is_straight(corner.on_flat->previous()) || !is_straight(corner.on_flat->next()) || cosine < least_cosine)
    return std::nullopt;
  if (corner.leans) {
    COEDGE const* const rim = corner.on_flat;
    QELunit_vector const from = coedge_start_dir(rim);
    QELvector const across = cross(coedge_mid_norm(rim), coedge_end_dir(rim));
    QELposition const start = rim->start()->position();
    return start + dot(rim->end()->position() - start, across) / dot(from, across) * from;
  }
  return corner.centre() + outwards / cosine;
}

// What the corner lacks, as high as its wall.
BODY* make_tip(tight_corner const& corner) {
  QELposition const centre = corner.centre();
  QELunit_vector const normal = coedge_mid_norm(corner.on_flat);
  double height = 0.0, growth = 1.0;
  for (VERTEX const* vertex : vertices_of(corner.wall())) {
    QELvector const offset = vertex->position() - centre;
    double const each = dot(offset, normal);
    if (std::abs(each) <= std::abs(height)) continue;
    height = each;
    growth = cross(offset, normal).len() / corner.radius;
  }
  std::vector<QELposition> corners;
  for (QELposition const& point :
       {corner.on_flat->start()->position(), *tip_of(corner), corner.on_flat->end()->position()}) {
    corners.push_back(point);
    corners.push_back(is_cylinder(&corner.wall()->geometry()->equation())
                          ? point + height / dot(corner.along_wall(), normal) * corner.along_wall()
                          : centre + growth * (point - centre) + height * normal);
  }
  BODY* const missing = make_hull(corners);
  place_like(missing, get_owning_body(corner.edge));
  return missing;
}

// Chamfers with mitres in place of the corners. The marked edges beside them grow as they are filled.
void chamfer_sharp_corners(BODY* body, ENTITY_LIST const& blended, std::vector<tight_corner> const& corners,
                           fix_all const& fix) {
  std::vector<BODY*> tips;
  ENTITY_LIST walls;
  for (tight_corner const& corner : corners) {
    if (!walls.contains(corner.wall())) tips.push_back(make_tip(corner));
    walls.add(corner.wall());
  }
  bool const are_convex = corners.front().is_convex;
  auto const reshape = [&](BODY* copy) {
    for (BODY* tip : tips) check_outcome(are_convex ? api_unite(tip, copy) : api_subtract(tip, copy));
  };
  if (are_convex) return fix_on_reshaped_copy(body, blended, fix, reshape);
  fill_on_reshaped_copy(body, blended, fix, reshape, [](BODY*) {});
}

// Both need blends of one convexity.
bool may_be_sharpened(ENTITY_LIST const& blended, std::vector<tight_corner> const& corners) {
  return std::ranges::all_of(corners, [](tight_corner const& corner) { return tip_of(corner).has_value(); }) &&
         std::ranges::all_of(blended, [&](ENTITY* entity) {
           EDGE const* const edge = entity_cast<EDGE>(entity);
           return !edge || (blend_edge_convexity(edge) == convex_edge_class) == corners.front().is_convex;
         });
}

void blend_tight_corners(BODY* body, ENTITY_LIST const& blended, std::vector<tight_corner> const& corners,
                         fix_all const& fix) {
  bool const become_sharp = may_be_sharpened(blended, corners);
  struct change {
    BODY* tool;
    bool cuts;
  };
  std::vector<change> cones;
  ENTITY_LIST others = blended;
  for (tight_corner const& corner : corners) {
    cones.push_back({make_surroundings_of_cone(corner), corner.is_convex});
    leave_out_features(cones.back().tool, corner, blended);
    lose_attribs<ATTRIB_BLEND>(corner.edge);
    others.remove(corner.edge);
  }
  become_sharp ? chamfer_sharp_corners(body, others, corners, fix) : fix(body, others);
  for (auto const& [tool, cuts] : cones) check_outcome(cuts ? api_subtract(tool, body) : api_unite(tool, body));
}

}  // namespace

bool has_tight_corners(ENTITY_LIST const& blended) {
  return !tight_corners_in(blended, corner_radii::less_than_the_chamfer).empty();
}

bool has_leaning_tight_corners(ENTITY_LIST const& blended) {
  return std::ranges::any_of(tight_corners_in(blended, corner_radii::less_than_the_chamfer), &tight_corner::leans);
}

bool has_corners_to_sharpen(ENTITY_LIST const& blended) {
  std::vector<tight_corner> const corners = tight_corners_in(blended, corner_radii::any);
  return !corners.empty() && may_be_sharpened(blended, corners);
}

void chamfer_tight_corners(BODY* body, ENTITY_LIST const& blended, corner_radii radii, fix_all const& fix) {
  blend_tight_corners(body, blended, tight_corners_in(blended, radii), fix);
}

bool has_tight_corners_of_low_walls(ENTITY_LIST const& blended) {
  std::vector<tight_corner> const corners = low_corners_in(blended);
  return !corners.empty() && may_be_sharpened(blended, corners);
}

void round_tight_corners_of_low_walls(BODY* body, ENTITY_LIST const& blended, fix_all const& fix) {
  blend_tight_corners(body, blended, low_corners_in(blended), fix);
}

}  // namespace qel
