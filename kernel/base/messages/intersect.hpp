// Messages of the intersectors.
#pragma once

#include "kernel/base/errors.hpp"

namespace qel {

// Numbers the failures of intersections in the block from 8000 to 8999. Rows start at 1, so the
// first code in use is 8001 and 8000 has no text here.
inline constexpr kernel_message_module qelorvo_makeint_errmod(8);

QEL_MESSAGE(qelorvo_makeint_errmod, 1, INTERSECT_CURVE_FAILED, "intersection curve could not be made");
QEL_MESSAGE(qelorvo_makeint_errmod, 2, INTERSECT_UNBOUNDED, "intersection of unbounded geometry needs a finite region");
QEL_MESSAGE(qelorvo_makeint_errmod, 3, INTERSECT_BAD_GEOMETRY, "geometry to intersect is undefined or not finite");
QEL_MESSAGE(qelorvo_makeint_errmod, 4, INTERSECT_NO_CONVERGENCE, "intersection did not converge");

}  // namespace qel
