// Whether the sections at which two blends end fall together.
//
// A segment is given only to find the cross segment attribute at its section, and may be null.
#pragma once

#include "kernel/base/vector.hpp"

namespace qel {

class ATT_BL_SEG;
class ffsegment;
class intercept;
class segend;

// Given as the tolerance on the spine parameter, this has only the ends compared.
inline constexpr double ends_only = -1.0;

// Whether the ends of the sections coincide, or else their spine parameters.
bool segends_coincident(segend const* a, segend const* b, ffsegment* segment_of_a, ffsegment* segment_of_b,
                        double spine_par_tol = ends_only);
// They are apart, but by no more than nearly tangent or tolerant edges explain, so they may be joined as they are.
bool segends_near_tangent(segend const* a, segend const* b, ffsegment* segment_of_a, ffsegment* segment_of_b);

// Whether such a joint may be made at the intercept. Raises the two to the crease and the gap that are found there.
bool check_incpt(intercept const& icpt, double& largest_angle, double& largest_gap);
// The position of the intercept on the sheet.
QELposition get_incpt_pos(intercept const& icpt);

// The cross segment attribute that stands at the section, if any. Either argument may be null.
ATT_BL_SEG* bl_cross_from_segend(segend const* section, ffsegment* segment);

}  // namespace qel
