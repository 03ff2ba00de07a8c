/*
 * Tells whether blends made in the meantime have left a later blend its support. The constructor
 * notes a point on each face beside the edge, and `are_taken` measures later how far these points
 * are from the faces that the remaining pieces have on the same sides. The points are plain
 * positions, so they outlast any change to the body.
 */
#include "blnd/blend_api/src/resting_places.hpp"

#include <algorithm>
#include <array>
#include <optional>

#include "blnd/blend_attrib/blend_kinds.hpp"
#include "blnd/blend_attrib/face_face_blend.hpp"
#include "blnd/blend_stage4/result_checks.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/geometry/surface.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/containment.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

QELposition foot_on(FACE const* face, QELposition const& point) {
  QELposition foot;
  face->geometry()->equation().point_perp(point, foot);
  return foot;
}

}  // namespace

resting_places::resting_places(ENTITY const* blended) {
  auto const* const edge = entity_cast<EDGE>(blended);
  ATTRIB_FFBLEND const* const blend = edge ? find_ffblend_attrib(edge) : nullptr;
  // The size stays 0 on this way out, and `are_taken` then answers false.
  if (!blend || !edge->geometry() || !side_coedge(edge, left_side) || !side_coedge(edge, right_side)) return;
  // Near enough to lie beside the edge, and far enough for a blend that is tangent to the face to have left it.
  constexpr double share = 0.25;
  size_ = blend->blend_size(/*at_start=*/true);
  convex_ = blend_edge_convexity(edge) == convex_edge_class;
  is_chamfer_ = is_chamfer(blend);
  for (blend_side const side : {left_side, right_side}) {
    COEDGE const* const coedge = side_coedge(edge, side);
    QELvector const into_face = cross(coedge_mid_norm(coedge), coedge_mid_dir(coedge));
    // A blend of size 8 has its point 2 away from the middle of the edge. The step is straight, so
    // on a curved face the point has to be dropped back onto the surface.
    beside_[side] = foot_on(coedge->face(), edge_mid_pos(edge) + share * size_ * into_face);
  }
}

bool resting_places::are_taken(EDGE const* piece) const {
  constexpr double clear_of_the_face = 1e-3;
  return std::ranges::any_of(std::array{left_side, right_side}, [&](blend_side side) {
    COEDGE const* const coedge = side_coedge(piece, side);
    if (!coedge) return false;
    QELvector const above = beside_[side] - foot_on(coedge->face(), beside_[side]);
    double const height = dot(above, sg_get_face_normal(coedge->face(), beside_[side]));
    bool const needs_the_face = is_chamfer_ && later_networks_stay_whole();
    // On an untouched face the height is 0. A convex blend that has cut the face away leaves the
    // point above the new one, and a concave one that has filled it in leaves the point below. For
    // a size of 8 anything up to 0.008 is taken as no change.
    return (needs_the_face ? std::fabs(height) : convex_ ? height : -height) > clear_of_the_face * size_;
  });
}

bool resting_places::are_taken(ENTITY_LIST const& pieces) const {
  // Without the test for no pieces, `all_of` would call the faces taken when nothing is left of
  // the edge.
  if (size_ <= 0.0 || pieces.empty()) return false;
  std::vector<EDGE*> const edges = pieces.array<EDGE>();
  return std::ranges::all_of(edges, [&](EDGE const* piece) { return piece->geometry() && are_taken(piece); });
}

bool outgrows_a_face(EDGE const* edge) {
  // Only the contacts at the middle of the edge are tried. A contact on the border of its face
  // still counts as on it, and a blend without contacts outgrows nothing.
  std::optional<left_and_right<QELposition>> const contacts = contacts_of_blend(edge, edge->curve_range().mid_pt());
  return contacts && std::ranges::any_of(std::array{left_side, right_side}, [&](blend_side side) {
           return point_in_face((*contacts)[side], side_coedge(edge, side)->face()) == point_outside_face;
         });
}

}  // namespace qel
