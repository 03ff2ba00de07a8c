/*
 * Grows a region until it holds the blend around each given coedge that has a segment attribute.
 * Face-face blends get their box from another overload; for entity blends, cross sections at the
 * start, the end and, where the ends differ, the middle are each padded by a multiple of their
 * chord. Coedges without a segment and other kinds of blend add nothing, and the result is true
 * even then.
 */
#include "blnd/blend_stage1_protoend_capping/entity_capping_box.hpp"

#include <algorithm>

#include "blnd/blend_attrib/face_face_blend.hpp"
#include "blnd/blend_attrib/info_attributes.hpp"
#include "blnd/blend_attrib_entent/entity_blend.hpp"
#include "blnd/blend_stage1_imprint/segment_attribute.hpp"
#include "blnd/blend_stage1_protoend_capping/capping_box.hpp"
#include "blnd/blend_stage1_support/entity_blend_geometry.hpp"
#include "blnd/blend_util_geom/blend_int.hpp"
#include "blnd/blend_util_geom/support_entity.hpp"
#include "blnd/blend_util_init/blend_options.hpp"
#include "kernel/base/errors.hpp"
#include "kernel/model/entity_list.hpp"
#include "kernel/model/topology.hpp"

namespace qel {

namespace {

void amend_capping_box(ATT_BL_ENT const* att, blend_int* from, blend_int* to, cap_region& region) {
  QELvector const chord = to->point() - from->point();
  double const length = chord.len();
  region.add(to->point());
  // A chord this short has no direction to normalise, so its point alone is added.
  if (length < QELresnor) return;
  QELunit_vector along;
  att->geometry()->eval_xcrv_info(from, NULL_REF, NULL_REF, along);
  QELunit_vector const across = normalise(chord);
  region.turn_to(along, across);
  QELvector const up = normalise(cross(across, along));
  // A factor below 1 counts as 1. With a factor of 1.5 and a chord of 4 the reach is 6: 12 each
  // way along the blend, 6 across and 6 up.
  double const reach = std::max(1.0, bl_cap_box_factor.value()) * length;
  for (QELposition const& corner : {from->point(), to->point()}) {
    for (QELvector const& step : {2.0 * reach * along, reach * across, reach * up}) {
      region.add(corner + step);
      region.add(corner - step);
    }
  }
}

blend_int* opposite(blend_int const* contact, double t) { return contact->support()->first_other()->request_int(t); }

// Halfway from one contact to the other, the way the support runs.
double middle_param(blend_int const* start, blend_int const* end) {
  support_entity const* support = start->support();
  double const period = support->point_curve->param_period();
  double const from = start->param();
  double to = end->param();
  // With a range of 0 to 10 and that period, 8 to 4 on a forward support becomes 8 to 14, whose
  // middle 11 reduces to 1.
  if (period > 0.0 && !support->reversed && from > to) to += period;
  if (period > 0.0 && support->reversed && from < to) to -= period;
  return reduce_to_range(support->point_curve->param_range(), period, 0.5 * (from + to));
}

}  // namespace

bool compute_capping_box(ENTITY_LIST const& coedges, bool /*convex*/, cap_region& region) {
  for (COEDGE* coedge : coedges.array<COEDGE>()) {
    ATT_BL_SEG const* const segment = find_seg_attrib(coedge);
    if (!segment) continue;
    ATTRIB_BLEND* const blend = segment->support()->blend;
    blend_int* const start = segment->start();
    blend_int* const end = segment->end();
    if (auto* const face_face = entity_cast<ATTRIB_FFBLEND>(blend)) {
      region.add(compute_capping_box(face_face, coedge, !start->marked(), nullptr, nullptr));
    } else if (auto const* att = entity_cast<ATT_BL_ENT>(blend)) {
      amend_capping_box(att, start, opposite(start, start->param()), region);
      amend_capping_box(att, opposite(end, end->param()), end, region);
      // One contact serves for both ends, so there is no stretch to take a middle of.
      if (end == end->support()->request_int(start->param())) continue;
      double const middle = middle_param(start, end);
      amend_capping_box(att, start->support()->request_int(middle), opposite(start, middle), region);
    }
  }
  return true;
}

}  // namespace qel
