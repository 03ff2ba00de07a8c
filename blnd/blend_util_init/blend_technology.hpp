// Which of the two methods cuts edge blends into sheet faces.
#pragma once

#include "blnd/blend_util_init/blend_options.hpp"

namespace qel {

// Otherwise the segment method does, whose sheet has markers but no ATT_BL_SEG.
inline bool uses_proto_faces() { return bl_new_technology.count() == 1 || bl_new_technology.count() > 2; }

}  // namespace qel
