/*
 * Remembers the middle of each edge to be blended in full, then looks after the fix for a sharp
 * edge that still passes through one. The object must therefore be built before blending and asked
 * afterwards.
 */
#include "blnd/blend_api/whole_edges.hpp"

#include <algorithm>
#include <array>

#include "blnd/blend_attrib/face_face_blend.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

// One stopped end is enough. A setback counts only above the tolerance, a stop angle as soon as it
// is not exactly zero.
bool is_stopped(ATTRIB_FFBLEND const& blend) {
  return std::ranges::any_of(std::array{at_start, at_end}, [&](blend_end which_end) {
    ffblend_end const& end = blend.end_data(which_end);
    return end.setback > QELresabs || end.stop_angle != 0.0;
  });
}

}  // namespace

whole_edges::whole_edges(ENTITY_LIST const& entities) : members_(new LOP_PROTECTED_LIST) {
  for (ENTITY const* entity : entities) {
    ATTRIB_FFBLEND const* const blend = is_EDGE(entity) ? find<ATTRIB_FFBLEND>(entity) : nullptr;
    if (!blend || blend->is_zero() || is_stopped(*blend)) continue;
    auto const* const edge = static_cast<EDGE const*>(entity);
    if (edge->geometry()) middles_.push_back(edge_mid_pos(edge));
  }
  // All the entities go in, even those that gave no middle.
  members_->add_ent(entities);
}

void whole_edges::reject_blends_cut_short() const {
  for (ENTITY* entity : members_->list()) {
    auto* left_over = entity_cast<EDGE>(entity);
    if (!left_over || !left_over->geometry() || bl_edge_mid_smooth(left_over)) continue;
    // Blends far too large for their edges can do away with each other, and with the middles.
    if (ATTRIB_FFBLEND const* const blend = find<ATTRIB_FFBLEND>(left_over); blend && !blend->is_zero())
      bl_sys_error(BL_UNFIN_SHEET, left_over, nullptr, edge_mid_pos(left_over));
    // On a straight edge from 0 to 10, a remainder from 4 to 10 contains the middle 5 and raises
    // the error; one from 6 to 10 is 1 away and passes.
    for (QELposition const& middle : middles_) {
      if (closest_point_on_edge(left_over, middle).distance < QELresabs)
        bl_sys_error(BL_UNFIN_SHEET, left_over, nullptr, middle);
    }
  }
}

}  // namespace qel
