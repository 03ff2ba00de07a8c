#include "blnd/blend_stage1_protoend_capping/lost_springs.hpp"

#include <utility>

#include "blnd/blend_stage1_imprint/segment_attribute.hpp"
#include "blnd/blend_util_geom/blend_int.hpp"
#include "blnd/blend_util_geom/support_entity.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/containment.hpp"

namespace qel {

namespace {

// The middle of what the caps have left of the blend's spring on a support.
std::optional<double> middle_of_spring(std::vector<FACE*> const& made, support_entity const* support) {
  for (FACE const* face : made) {
    for (COEDGE* coedge : coedges_of(face)) {
      ATT_BL_SEG const* const segment = find_seg_attrib(coedge);
      if (!segment || !segment->spring() || segment->cap() || segment->support()->entity != support->entity) continue;
      return 0.5 * (segment->start()->param() + segment->end()->param());
    }
  }
  return std::nullopt;
}

}  // namespace

std::optional<lost_spring> find_lost_spring(std::vector<FACE*> const& made, support_entity* supports) {
  support_entity* lost = supports;
  support_entity* kept = lost->next();
  if (middle_of_spring(made, lost)) std::swap(lost, kept);
  std::optional<double> const v = middle_of_spring(made, kept);
  if (!v || !lost->point_curve || !lost->point_curve->cur() || middle_of_spring(made, lost)) return std::nullopt;
  return lost_spring{lost, lost->point_curve->eval_position(*v), kept->point_curve->eval_position(*v)};
}

bool rests_on_face(lost_spring const& lost) {
  FACE* const face = entity_cast<FACE>(lost.support->entity);
  return face && point_in_face(lost.contact, face) == point_inside_face;
}

}  // namespace qel
