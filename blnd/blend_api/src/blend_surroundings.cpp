/*
 * Joins the boxes of the listed entities and takes twice the largest blend size among them as a
 * margin, then finds the coedges of a body near the box so widened.
 */
#include "blnd/blend_api/src/blend_surroundings.hpp"

#include <algorithm>

#include "blnd/blend_attrib/face_face_blend.hpp"
#include "kernel/model/entity_list.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/boxes.hpp"

namespace qel {

blend_surroundings::blend_surroundings(ENTITY_LIST const& blended) {
  for (ENTITY const* entity : blended) {
    box_ |= get_entity_box(entity);
    // Sizes of 1 and 3 give a reach of 6; an entity without this attribute widens only the box.
    if (auto const* const blend = find<ATTRIB_FFBLEND>(entity))
      reach_ = std::max({reach_, 2.0 * blend->blend_size(true), 2.0 * blend->blend_size(false)});
  }
}

QELbox blend_surroundings::region() const { return enlarge_box(box_, reach_); }

std::vector<COEDGE*> blend_surroundings::coedges(BODY const* body) const {
  std::vector<COEDGE*> found;
  auto const is_near = [near = region()](QELbox const& each) { return each && near; };
  for (FACE const* face : faces_near(body, box_, reach_)) {
    for (COEDGE* coedge : coedges_near(face, is_near)) found.push_back(coedge);
  }
  return found;
}

}  // namespace qel
