// The cross section at which an entity-entity blend takes over from a face-face blend.
#pragma once

#include "blnd/blend_util_geom/blend_int.hpp"
#include "blnd/blend_util_init/blend_enums.hpp"

namespace qel {

class bl_earmark {
 public:
  struct section_end {
    ENTITY* entity = nullptr;
    QELposition position;
    bl_par_info par;
    blend_int_marker marker;  // Marked where the blend must be trimmed.
  };

  // The ends of the section on the blend's first and second support.
  section_end first;
  section_end second;

  QELposition cross_ref_pos;
  QELposition cross_spine_pos;
  QELunit_vector cross_dir;
  double param = 0.0;
  int sense = 0;  // 1 or -1 once known.
  bl_end_condition end_condition = bl_end_unset;
};

}  // namespace qel
