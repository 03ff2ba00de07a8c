#include "blnd/blend_api/src/crossing_blends.hpp"

#include "blnd/blend_attrib/blend_attribute.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "kernel/boolean/boolean_api.hpp"
#include "kernel/model/collection.hpp"
#include "kernel/model/copy.hpp"
#include "kernel/model/deletion.hpp"
#include "kernel/model/ranges.hpp"

namespace qel {

void keep_marks_of(ENTITY_LIST const& blended, BODY const* body) {
  for (EDGE const* edge : edges_of(body)) {
    if (!blended.contains(edge)) lose_attribs<ATTRIB_BLEND>(edge);
  }
  for (VERTEX const* vertex : vertices_of(body)) {
    if (!blended.contains(vertex)) lose_attribs<ATTRIB_BLEND>(vertex);
  }
}

void fix_crossing_blends(BODY* body, ENTITY_LIST const& entities, bool convex, fix_some const& fix) {
  ENTITY_LIST originals{body}, copies;
  copy_entities(originals, copies);
  auto* const untouched = static_cast<BODY*>(copies.first());
  scoped_entity<LOP_PROTECTED_LIST> const pieces(new LOP_PROTECTED_LIST);
  pieces->add_ent(entities);
  ENTITY_LIST left;
  for (ENTITY const* entity : fix(body, entities)) left.add(copies[originals.lookup(entity)]);
  if (left.empty()) return delete_body(untouched);

  for (ENTITY* entity : pieces->list()) lose_attribs<ATTRIB_BLEND>(entity);
  // The marks of the others stay in the body itself.
  keep_marks_of(left, untouched);
  fix_crossing_blends(untouched, left, convex, fix);
  check_outcome(convex ? api_intersect(untouched, body) : api_unite(untouched, body));
  if (!body->lump()) bl_sys_error(BL_BLEND_TOO_BIG);
}

}  // namespace qel
