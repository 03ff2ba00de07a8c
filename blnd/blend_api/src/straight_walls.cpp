/*
 * Finds the one direction that plane and cylinder walls share, and builds solids that fill the
 * space between them. The other functions take that way as given and compare edges and surfaces
 * with it. The filling covers a range along the way, measured from a root point, and consists of a
 * cylinder for each different round surface and one hull over the corners of the flat walls.
 */
#include "blnd/blend_api/src/straight_walls.hpp"

#include <algorithm>
#include <optional>
#include <vector>

#include "blnd/blend_stage1/mergeable_vertices.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "kernel/geometry/analytic_curves.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/model/entity_list.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/primitives.hpp"

namespace qel {

// Cylinders give the way by their axes. Without any, it is the cross product of the first plane's
// normal and the first other one not parallel to it: normals along x and y give z. Parallel planes
// alone leave it open, so nothing is returned, as for an empty list, a rim without partner or a
// wall of another shape.
std::optional<QELunit_vector> way_behind(std::vector<COEDGE*> const& rims) {
  std::vector<QELunit_vector> ways, normals;
  for (COEDGE const* rim : rims) {
    if (!rim->partner()) return std::nullopt;
    surface const& wall = rim->partner()->face()->geometry()->equation();
    if (is_cylinder(&wall))
      ways.push_back(as<cone>(wall).base.normal);
    else if (is_plane(&wall))
      normals.push_back(as<plane>(wall).normal);
    else
      return std::nullopt;
  }
  for (QELunit_vector const& normal : normals) {
    if (ways.empty() && !biparallel(normals.front(), normal)) ways.push_back(normalise(cross(normals.front(), normal)));
  }
  auto const is_followed = [&](QELunit_vector const& way) { return biparallel(way, ways.front()); };
  auto const contains_it = [&](QELunit_vector const& normal) { return perpendicular(normal, ways.front()); };
  // Emptiness has to be tested first, since both lambdas read the front of the list.
  if (ways.empty() || !std::ranges::all_of(ways, is_followed) || !std::ranges::all_of(normals, contains_it))
    return std::nullopt;
  return ways.front();
}

bool runs_along(EDGE const* edge, QELunit_vector const& way) {
  return is_linear_edge(edge) && biparallel(edge_mid_dir(edge), way);
}

bool contains_way(FACE const* wall, QELunit_vector const& way) {
  surface const& shape = wall->geometry()->equation();
  return is_cylinder(&shape) ? biparallel(as<cone>(shape).base.normal, way)
                             : is_plane(&shape) && perpendicular(as<plane>(shape).normal, way);
}

// One wall that is not a plane is enough. For planes, the corners are taken relative to the first
// and across the way, and two of these offsets must not be parallel: (4, 0) and (0, 3) have a
// cross product of 12 and bound an area, while (4, 0) and (8, 0) have 0 and bound a slit.
bool have_a_section(ENTITY_LIST const& walls, QELunit_vector const& way) {
  std::vector<QELposition> corners;
  for (FACE const* wall : walls.array<FACE>()) {
    if (!is_PLANE(wall->geometry())) return true;
    for (EDGE const* edge : edges_of(wall)) {
      if (runs_along(edge, way)) corners.push_back(edge_start_pos(edge));
    }
  }
  auto const aside = [&](QELposition const& corner) { return perpendicular_part(corner - corners.front(), way); };
  return !corners.empty() && std::ranges::any_of(corners, [&](QELposition const& one) {
    return std::ranges::any_of(corners, [&](QELposition const& other) {
      return cross(aside(one), aside(other)).len() > QELresfit * (aside(one).len() + aside(other).len());
    });
  });
}

bool have_one_surface(FACE const* one, FACE const* other) {
  return bl_same_surfs(one->geometry()->equation(), other->geometry()->equation());
}

std::vector<BODY*> fill_between(ENTITY_LIST const& walls, QELposition const& root, QELunit_vector const& way,
                                QELinterval const& range, bool are_hollow) {
  // Moves a place along the way until it is the given distance from the root, whatever its own
  // height was. With the way along z, the root at z = 2 and a distance of 5, a place at z = 9
  // comes to z = 7.
  auto const at = [&](double along, QELposition const& beside) {
    return beside + (along + dot(root - beside, way)) * way;
  };
  std::vector<BODY*> parts;
  std::vector<QELposition> corners;
  std::vector<FACE const*> rounds;
  for (FACE const* wall : walls.array<FACE>()) {
    if (is_PLANE(wall->geometry())) {
      for (EDGE const* edge : edges_of(wall)) {
        if (!runs_along(edge, way)) continue;
        corners.push_back(at(range.start_pt(), edge_start_pos(edge)));
        corners.push_back(at(range.end_pt(), edge_start_pos(edge)));
      }
    } else if (std::ranges::none_of(rounds, [&](FACE const* other) { return have_one_surface(wall, other); })) {
      // Two faces on the same cylinder count once, or its solid would be made twice.
      rounds.push_back(wall);
      ellipse const& round = as<cone>(wall->geometry()->equation()).base;
      parts.push_back(
          make_cylinder(at(range.start_pt(), round.centre), at(range.end_pt(), round.centre), round.major_axis.len()));
    }
  }
  if (corners.empty()) return parts;
  for (FACE const* wall : walls.array<FACE>()) {
    if (!is_PLANE(wall->geometry())) continue;
    COEDGE const* const side = wall->loop()->start();
    // Face normals point out of the material. Around a hole that is already towards the space to
    // be filled, while on a filling it is away from it.
    QELunit_vector const inward = are_hollow ? coedge_mid_norm(side) : -coedge_mid_norm(side);
    // True if a ball of that radius around the place reaches behind the wall by more than the
    // resolution. With radius 5, a centre 5 inside the wall only touches it and passes, as in a
    // slot, but one 3 inside comes through.
    auto const comes_through = [&](QELposition const& place, double radius = 0.0) {
      return dot(place - coedge_mid_pos(side), inward) < radius - QELresabs;
    };
    auto const is_cut_off = [&](FACE const* round) {
      ellipse const& section = as<cone>(round->geometry()->equation()).base;
      return comes_through(section.centre, section.major_axis.len());
    };
    // The hull spans all corners, so it keeps within the flat walls only if no corner lies behind
    // one of them.
    if (std::ranges::any_of(corners, [&](QELposition const& corner) { return comes_through(corner); }) ||
        std::ranges::any_of(rounds, is_cut_off))
      bl_sys_error(BL_UNFIN_SHEET, wall);
  }
  parts.push_back(make_hull(corners));
  return parts;
}

}  // namespace qel
