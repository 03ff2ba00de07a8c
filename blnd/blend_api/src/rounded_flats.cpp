#include "blnd/blend_api/src/rounded_flats.hpp"

#include <algorithm>
#include <array>
#include <vector>

#include "blnd/blend_api/edge_utilities.hpp"
#include "blnd/blend_api/src/crossing_blends.hpp"
#include "blnd/blend_api/src/walled_ends.hpp"
#include "blnd/blend_attrib/const_round.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "kernel/boolean/boolean_api.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/model/copy.hpp"
#include "kernel/model/entity_list.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/boxes.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/primitives.hpp"

namespace qel {

namespace {

// Between the ends of two rounds, on the wall of one shaft.
struct fillet_on_shaft {
  cone shaft;
  double radius;
  QELposition foot;                   // in the middle of its line on the floor
  QELunit_vector up, along, onwards;  // off the floor, along that line, and on the floor away from the fillet
};

cone const* cylinder_beside(COEDGE const* side) {
  surface const& shape = side->face()->geometry()->equation();
  return is_cylinder(&shape) ? &as<cone>(shape) : nullptr;
}

bool is_hollow(COEDGE const* side) {
  QELposition const point = coedge_mid_pos(side);
  return dot(coedge_mid_norm(side),
             perpendicular_part(point - cylinder_beside(side)->base.centre, cylinder_beside(side)->base.normal)) < 0.0;
}

void add_fillets_beside(EDGE const* rounded, ENTITY_LIST const& blended, std::vector<fillet_on_shaft>& fillets) {
  for (COEDGE const* side : coedges_of(rounded)) {
    COEDGE const* const other = side->partner();
    if (!other || !cylinder_beside(side) || !cylinder_beside(other) || !is_hollow(side) || is_hollow(other)) continue;
    for (COEDGE const* line : {side->previous(), side->next()}) {
      COEDGE const* const floor = line->partner();
      // The rounds go on past the fillet's other line.
      auto const ends_there = [&](VERTEX const* vertex) {
        return std::ranges::count_if(edges_around(vertex), [&](EDGE* edge) { return blended.contains(edge); }) == 1;
      };
      if (!floor || !is_PLANE(floor->face()->geometry()) || !is_linear_edge(line->edge()) ||
          !ends_there(line->start()) || !ends_there(line->end()) ||
          blend_edge_convexity(line->edge()) != smooth_edge_class)
        continue;
      QELposition const foot = coedge_mid_pos(floor);
      if (std::ranges::find(fillets, foot, &fillet_on_shaft::foot) != fillets.end()) continue;
      QELunit_vector const up = coedge_mid_norm(floor), along = coedge_mid_dir(floor);
      fillets.push_back({*cylinder_beside(other), cylinder_beside(side)->base.major_axis_length(), foot, up, along,
                         normalise(cross(up, along))});
    }
  }
}

// What fills the corner between the floor and the shaft's wall up to the fillet, which goes on below it.
BODY* make_lip(fillet_on_shaft const& fillet, double reach, BODY const* body) {
  std::vector<QELposition> corners;
  for (double const ahead : {0.0, reach}) {
    for (double const height : {-fillet.radius, fillet.radius}) {
      for (double const aside : {-reach, reach})
        corners.push_back(fillet.foot + ahead * fillet.onwards + height * fillet.up + aside * fillet.along);
    }
  }
  BODY* const lip = make_hull(corners);
  QELposition const axis = fillet.foot + fillet.radius * fillet.up;
  check_outcome(api_subtract(
      make_cylinder(axis - 2.0 * reach * fillet.along, axis + 2.0 * reach * fillet.along, fillet.radius), lip));
  place_like(lip, body);
  return lip;
}

}  // namespace

void round_edges_below_fillet(BODY* body, ENTITY_LIST const& blended,
                              std::function<void(BODY*, ENTITY_LIST const&)> const& blend) {
  std::vector<fillet_on_shaft> fillets;
  for (ENTITY const* entity : blended) {
    if (EDGE const* const edge = entity_cast<EDGE>(entity)) add_fillets_beside(edge, blended, fillets);
  }
  if (fillets.empty()) bl_sys_error(BL_UNFIN_SHEET);
  cone const shaft = fillets.front().shaft;
  double const radius = shaft.base.major_axis_length();
  auto const goes_on_to_wall = [&](fillet_on_shaft const& fillet) {
    return same_surfaces(fillet.shaft, /*first_reversed=*/false, shaft, /*second_reversed=*/false) &&
           dot(shaft.base.centre - fillet.foot, fillet.onwards) + radius < fillet.radius + QELresabs;
  };
  // The copy holds no others.
  auto const is_on_shaft = [&](ENTITY const* entity) {
    return std::ranges::all_of(vertices_of(entity), [&](VERTEX const* vertex) {
      return perpendicular_part(vertex->position() - shaft.base.centre, shaft.base.normal).len() < radius + QELresabs;
    });
  };
  if (!std::ranges::all_of(fillets, goes_on_to_wall) || !std::ranges::all_of(blended, is_on_shaft))
    bl_sys_error(BL_UNFIN_SHEET);
  auto const go_on_past_floor = [&](BODY* copy) {
    for (fillet_on_shaft const& fillet : fillets) check_outcome(api_unite(make_lip(fillet, 2.0 * radius, body), copy));
    check_outcome(api_intersect(make_core(shaft, body), copy));
    for (EDGE* edge : edges_of(copy)) {
      ENTITY_LIST chain;
      if (find<ATTRIB_CONST_ROUND>(edge)) propogate_round_attribute(edge, chain);
    }
  };
  auto const keep_what_is_above_floor = [&](BODY* taken) {
    for (fillet_on_shaft const& fillet : fillets)
      check_outcome(api_intersect(make_space_before(fillet.foot, fillet.up, body), taken));
  };
  fix_on_reshaped_copy(body, blended, blend, go_on_past_floor, keep_what_is_above_floor);
}

}  // namespace qel
