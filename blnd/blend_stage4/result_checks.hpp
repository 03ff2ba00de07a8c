// The last look at a blend before it counts as made.
//
// The Boolean takes the sheet's word for where it meets the blank, and the stages before it look only at the faces that
// a blend rests or ends on. So a blend can break through a thin wall, or leave a loop that crosses itself. Every blend
// gets a few cheap tests; the kernel's checker is kept for those that show signs of strain.
#pragma once

#include <vector>

#include "kernel/base/box.hpp"

namespace qel {

class BODY;
class ENTITY_LIST;
class VERTEX;

// Raises BL_BLEND_FACES_INTSECT for faces or edges that cross, and BL_UNFIN_SHEET for other faults. `strained` says
// that the blend could be made only at a coarser resolution.
void reject_invalid_blend(BODY const* blank, ENTITY_LIST const& blend_faces, bool strained);

// What stands round the entities that are about to be blended, to tell afterwards what else the blend has taken. It
// must be used within one bulletin board.
class blend_site {
 public:
  explicit blend_site(ENTITY_LIST const& blended);

  // Raises as above, and BOOL_INCONSISTENT_RELATIONS for a void in what was cut away or a lump in what was filled in.
  void reject_damage(BODY const* blank, ENTITY_LIST const& blend_faces) const;

 private:
  QELbox box_;
  std::vector<VERTEX const*> bystanders_;
};

}  // namespace qel
