// The test of a cross-section that a caller hands in.
#pragma once

namespace qel {

class var_cross_section;

// Raises API_OUT_OF_RANGE for a section that could not be saved, or has a negative weight and would leave its faces
// backwards. Null will do.
void check_cross_section(var_cross_section const* section);

}  // namespace qel
