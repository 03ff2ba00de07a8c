/*
 * Looks beside the requested edges for the cylinder of an earlier blend that runs smoothly into a
 * flat floor, with the wall of a shaft or bore across the edge. Each one found gives a frame at
 * its foot, in which a lip and a collar are built. These reshape a copy of the body so that the
 * earlier blend runs on through the floor to the wall, and the caller's `blend` works there. The
 * resulting change is kept to the blends' side of the floor.
 */
#include "blnd/blend_api/src/rounded_flats.hpp"

#include <algorithm>
#include <array>
#include <vector>

#include "blnd/blend_api/src/crossing_blends.hpp"
#include "blnd/blend_api/src/walled_ends.hpp"
#include "blnd/blend_attrib/const_round.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "kernel/boolean/boolean_api.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/model/copy.hpp"
#include "kernel/model/entity_list.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/boxes.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/primitives.hpp"

namespace qel {

namespace {

// Between the ends of two blends, on the wall of one shaft, or in one bore.
struct fillet_on_shaft {
  cone shaft;
  double radius;
  QELposition foot;                   // in the middle of its line on the floor
  QELunit_vector up, along, onwards;  // from the floor to the blends, along that line, and on the floor off the fillet
};

cone const* cylinder_beside(COEDGE const* side) {
  surface const& shape = side->face()->geometry()->equation();
  return is_cylinder(&shape) ? &as<cone>(shape) : nullptr;
}

// Compares the face normal with the direction away from the axis: against it in a fillet or bore,
// along it on a shaft or round. The side must lie on a cylinder.
bool is_hollow(COEDGE const* side) {
  QELposition const point = coedge_mid_pos(side);
  return dot(coedge_mid_norm(side),
             perpendicular_part(point - cylinder_beside(side)->base.centre, cylinder_beside(side)->base.normal)) < 0.0;
}

void add_fillets_beside(EDGE const* edge, ENTITY_LIST const& blended, bool convex,
                        std::vector<fillet_on_shaft>& fillets) {
  for (COEDGE const* side : coedges_of(edge)) {
    COEDGE const* const other = side->partner();
    // Convex edges need a hollow blend on this side and a full shaft on the other, concave ones
    // the reverse. The cylinder tests come first because is_hollow relies on them.
    if (!other || !cylinder_beside(side) || !cylinder_beside(other) || is_hollow(side) != convex ||
        is_hollow(other) == convex)
      continue;
    for (COEDGE const* line : {side->previous(), side->next()}) {
      COEDGE const* const floor = line->partner();
      // The blends go on past the fillet's other line.
      auto const ends_there = [&](VERTEX const* vertex) {
        return std::ranges::count_if(edges_around(vertex), [&](EDGE* each) { return blended.contains(each); }) == 1;
      };
      if (!floor || !is_PLANE(floor->face()->geometry()) || !is_linear_edge(line->edge()) ||
          !ends_there(line->start()) || !ends_there(line->end()) ||
          blend_edge_convexity(line->edge()) != smooth_edge_class)
        continue;
      QELposition const foot = coedge_mid_pos(floor);
      // The edges at both ends of one fillet lead to the same line, which must count once.
      if (std::ranges::find(fillets, foot, &fillet_on_shaft::foot) != fillets.end()) continue;
      QELunit_vector const off = coedge_mid_norm(floor), along = coedge_mid_dir(floor);
      // `up` points to where the blend's axis lies: out of the material for a fillet, into it for
      // a round.
      fillets.push_back({*cylinder_beside(other), cylinder_beside(side)->base.major_axis_length(), foot,
                         convex ? off : -off, along, normalise(cross(off, along))});
    }
  }
}

// A block along the floor, from one height to another.
BODY* make_layer(fillet_on_shaft const& fillet, double from, double to, std::array<double, 2> const& ahead,
                 double breadth) {
  std::vector<QELposition> corners;
  for (double const onwards : ahead) {
    for (double const height : {from, to}) {
      for (double const aside : {-breadth, breadth})
        corners.push_back(fillet.foot + onwards * fillet.onwards + height * fillet.up + aside * fillet.along);
    }
  }
  return make_hull(corners);
}

// What lies between the floor and the fillet, if that goes on below it and up again.
BODY* make_lip(fillet_on_shaft const& fillet, double reach, BODY const* body) {
  BODY* const lip = make_layer(fillet, -fillet.radius, fillet.radius, {0.0, reach}, reach);
  QELposition const axis = fillet.foot + fillet.radius * fillet.up;
  // The cylinder is twice as long as the block is broad, so its ends stay clear of the block.
  QELvector const length = 2.0 * reach * fillet.along;
  check_outcome(api_subtract(make_cylinder(axis - length, axis + length, fillet.radius), lip));
  place_like(lip, body);
  check_outcome(api_intersect(make_core(fillet.shaft, body), lip));
  return lip;
}

// What is round the shaft behind the floor.
BODY* make_collar(fillet_on_shaft const& fillet, double reach, BODY const* body) {
  // Its top is level with the floor, so taking away the shaft's core leaves just what is outside
  // the wall below that level.
  BODY* const collar = make_layer(fillet, -reach, 0.0, {-2.0 * reach, reach}, reach);
  place_like(collar, body);
  check_outcome(api_subtract(make_core(fillet.shaft, body), collar));
  return collar;
}

}  // namespace

void blend_edges_below_fillet(BODY* body, ENTITY_LIST const& blended,
                              std::function<void(BODY*, ENTITY_LIST const&)> const& blend) {
  std::vector<fillet_on_shaft> fillets;
  bool convex = false;
  for (ENTITY const* entity : blended) {
    EDGE const* const edge = entity_cast<EDGE>(entity);
    if (!edge) continue;
    // The last edge decides for the whole request, hence the need for a single convexity.
    convex = blend_edge_convexity(edge) == convex_edge_class;
    add_fillets_beside(edge, blended, convex, fillets);
  }
  if (fillets.empty() || !is_solid_body(body)) bl_sys_error(BL_UNFIN_SHEET);
  cone const shaft = fillets.front().shaft;
  double const radius = shaft.base.major_axis_length(), reach = 2.0 * radius;
  auto const goes_on_to_wall = [&](fillet_on_shaft const& fillet) {
    // The wall must be met before the blend's cylinder stands upright, one radius past the foot.
    // With a shaft of radius 10 and a foot 4 beyond its axis, the wall is 6 ahead: a fillet of
    // radius 8 suits, one of 5 does not.
    return same_surfaces(fillet.shaft, /*first_reversed=*/false, shaft, /*second_reversed=*/false) &&
           dot(shaft.base.centre - fillet.foot, fillet.onwards) + radius < fillet.radius + QELresabs;
  };
  // The copy may lack others.
  auto const is_on_shaft = [&](ENTITY const* entity) {
    return std::ranges::all_of(vertices_of(entity), [&](VERTEX const* vertex) {
      return perpendicular_part(vertex->position() - shaft.base.centre, shaft.base.normal).len() < radius + QELresabs;
    });
  };
  if (!std::ranges::all_of(fillets, goes_on_to_wall) || !std::ranges::all_of(blended, is_on_shaft))
    bl_sys_error(BL_UNFIN_SHEET);
  // The marked edges at the ends of each fillet become one.
  auto const go_on_past_floors = [&](BODY* copy) {
    for (fillet_on_shaft const& fillet : fillets) {
      BODY *const lip = make_lip(fillet, reach, body), *const collar = make_collar(fillet, reach, body);
      // On a shaft the lip adds material and the collar takes it away; in a bore both are turned
      // round.
      check_outcome(convex ? api_unite(lip, copy) : api_subtract(lip, copy));
      check_outcome(convex ? api_subtract(collar, copy) : api_unite(collar, copy));
    }
  };
  auto const keep_to_this_side = [&](BODY* change) {
    for (fillet_on_shaft const& fillet : fillets)
      check_outcome(api_intersect(make_space_before(fillet.foot, fillet.up, body), change));
  };
  // Convex edges lose material and concave ones gain it, so the change is cut from the body or
  // filled in.
  convex ? fix_on_reshaped_copy(body, blended, blend, go_on_past_floors, keep_to_this_side)
         : fill_on_reshaped_copy(body, blended, blend, go_on_past_floors, keep_to_this_side);
}

}  // namespace qel
