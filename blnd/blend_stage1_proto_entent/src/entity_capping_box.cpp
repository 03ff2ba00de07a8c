/*
 * Gathers one box around the caps of the face-face blends that own the segments on the given
 * coedges.
 */
#include "blnd/blend_stage1_proto_entent/entity_capping_box.hpp"

#include "blnd/blend_attrib/face_face_blend.hpp"
#include "blnd/blend_attrib_entent/entity_blend.hpp"
#include "blnd/blend_stage1_imprint/blend_int.hpp"
#include "blnd/blend_stage1_imprint/segment_attribute.hpp"
#include "blnd/blend_stage1_protoend_capping/capping_box.hpp"
#include "blnd/blend_stage1_support/support_entity.hpp"
#include "kernel/base/errors.hpp"
#include "kernel/model/entity_list.hpp"
#include "kernel/model/topology.hpp"

namespace qel {

// The boxes are merged into box, so what it holds on entry stays in the result. The answer is true
// even if no coedge has a segment and box is left as it was.
bool compute_capping_box(ENTITY_LIST const& coedges, bool /*convex*/, QELbox& box) {
  for (COEDGE* coedge : coedges.array<COEDGE>()) {
    ATT_BL_SEG const* const segment = find_seg_attrib(coedge);
    if (!segment) continue;
    ATTRIB_BLEND* const blend = segment->support()->blend;
    if (auto* const face_face = entity_cast<ATTRIB_FFBLEND>(blend)) {
      box |= compute_capping_box(face_face, coedge, !segment->start()->marked(), nullptr, nullptr);
    } else if (is_a<ATT_BL_ENT>(blend)) {
      not_built_yet("the capping box of an entity-entity blend");
    }
  }
  return true;
}

}  // namespace qel
