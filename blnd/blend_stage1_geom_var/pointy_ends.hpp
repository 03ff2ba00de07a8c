// Ends at which the supports of a variable-radius blend become tangent, so that its section shrinks to a point.
#pragma once

#include <optional>

#include "kernel/blend_surfaces/blend_section.hpp"

namespace qel {

class ATTRIB_VAR_BLEND;

struct blend_terminators {
  std::optional<v_bl_contacts> start;
  std::optional<v_bl_contacts> end;
};

// Ends the blend surface's legal range at each that it finds.
blend_terminators bl_find_terminator(ATTRIB_VAR_BLEND* att);

}  // namespace qel
