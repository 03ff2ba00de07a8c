// Cutting the sheet back to where a blend was to go on, when the geometry beyond cannot be made.
#pragma once

#include <vector>

#include "kernel/base/vector.hpp"
#include "kernel/blend_surfaces/sides_and_ends.hpp"

namespace qel {

class BODY;
class COEDGE;
class ENTITY_LIST;
class FACE;
class bl_earmark;
class blend_int;

class bl_trim_marker {
 public:
  // Only an earmark with a marked end leads anywhere.
  bl_trim_marker(BODY* sheet, bl_earmark const* mark);

  // Adds to `lost` the blends whose faces have gone. A failure leaves the sheet as the failed step left it.
  bool trim_and_cap_sheet(ENTITY_LIST& lost);

 private:
  // The cross coedge of the sheet at the marked end, and to which side of it the marked contact lies.
  struct marked_edge {
    COEDGE* cross = nullptr;
    blend_end end = at_start;
  };
  // A place from which the sheet is kept.
  struct stop_place {
    COEDGE* stop = nullptr;
    blend_int* first = nullptr;
    blend_int* second = nullptr;
    std::vector<FACE*> beyond;
  };

  marked_edge find_marked_earmark() const;
  marked_edge find_marked_earmark_in_face(FACE const* face) const;
  static stop_place propagate(marked_edge const& from);
  static COEDGE* trim(stop_place const& place, ENTITY_LIST& lost);
  static bool reconnect(COEDGE* cross);
  static bool cap(COEDGE* open);

  BODY* sheet_;
  bl_earmark const* mark_;
  QELposition position_;
};

}  // namespace qel
