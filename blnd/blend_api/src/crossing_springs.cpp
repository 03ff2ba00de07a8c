/*
 * Takes both edges as straight lines from their corner, offset into the face by their reaches, and
 * measures where these cross.
 */
#include "blnd/blend_api/src/crossing_springs.hpp"

#include <algorithm>

#include "blnd/blend_stage4/result_checks.hpp"
#include "kernel/base/tolerances.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

double length_up_to_crossing(COEDGE const* side, blend_end end) {
  COEDGE const* const next = end == at_start ? side->previous() : side->next();
  QELunit_vector const along = end == at_start ? coedge_start_dir(side) : -coedge_end_dir(side);
  QELunit_vector const next_way = end == at_start ? -coedge_end_dir(next) : coedge_start_dir(next);
  QELposition const corner = end == at_start ? coedge_start_pos(side) : coedge_end_pos(side);
  // The factors swap with the end, so that the sine is positive where the face's angle is below
  // 180 degrees.
  QELvector const turn = end == at_start ? cross(along, next_way) : cross(next_way, along);
  double const sine = dot(turn, sg_get_face_normal(side->face(), corner));
  if (sine < QELresnor) return 0.0;
  // With reaches of 3 for the next and 2 for this edge, 90 degrees give 3, and 60 degrees (3 + 1)
  // / 0.866 = 4.6.
  return std::max(0.0, (reach_of_blend(next->edge()) + reach_of_blend(side->edge()) * dot(along, next_way)) / sine);
}

}  // namespace qel
