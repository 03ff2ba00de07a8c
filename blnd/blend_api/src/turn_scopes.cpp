/*
 * Two nested scopes that keep their state in statics, so that contain can be asked without an
 * object at hand. One holds the serial number above which a face counts as new, the other the
 * innermost set of solid bodies; each destructor puts back the state of the outer scope.
 */
#include "blnd/blend_api/src/turn_scopes.hpp"

#include <algorithm>

#include "blnd/blend_attrib/blend_attribute.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/model/topology.hpp"

namespace qel {

// A mark is newer than any face that it was made beside.
faces_made_in_turn::faces_made_in_turn(ENTITY_LIST const& marked) {
  std::uint64_t newest = 0;
  for (ENTITY const* entity : marked) {
    if (ATTRIB_BLEND const* const mark = find<ATTRIB_BLEND>(entity)) newest = std::max(newest, mark->serial_number());
  }
  // An inner scope can only lower the threshold: 50 outside and marks 60 and 70 leave it at 50.
  // Without any mark it stays as it was.
  if (newest > 0) newest_mark_ = std::min(newest_mark_, newest);
}

bool faces_made_in_turn::contain(FACE const* face) { return face->serial_number() > newest_mark_; }

solids_blended_in_turn::solids_blended_in_turn(ENTITY_LIST const& marked) {
  ENTITY_LIST owners;
  for (ENTITY const* entity : marked) owners.add(get_owner(entity));
  for (ENTITY* owner : owners) {
    if (is_solid_body(owner)) bodies_.add(owner);
  }
  innermost_ = this;
}

bool solids_blended_in_turn::contain(BODY const* body) { return innermost_ && innermost_->bodies_.contains(body); }

}  // namespace qel
