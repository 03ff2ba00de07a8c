// Messages of B-splines.
#pragma once

#include "kernel/base/errors.hpp"

namespace qel {

// Numbers the ways in which B-spline data can be rejected, in the block from 4000 to 4999. Degree,
// counts, knots, weights, finiteness and range have separate rows, so a caller can tell from the
// code alone which part of the data was refused: 4002 means the knots.
inline constexpr kernel_message_module qelorvo_spline_errmod(4);

QEL_MESSAGE(qelorvo_spline_errmod, 0, SPLINE_BAD_DEGREE, "B-spline degree or derivative order is out of range");
QEL_MESSAGE(qelorvo_spline_errmod, 1, SPLINE_BAD_COUNT, "numbers of B-spline knots, points and weights do not agree");
QEL_MESSAGE(qelorvo_spline_errmod, 2, SPLINE_BAD_KNOTS, "B-spline knots are out of order or repeated too often");
QEL_MESSAGE(qelorvo_spline_errmod, 3, SPLINE_BAD_WEIGHT, "B-spline weight is not positive");
QEL_MESSAGE(qelorvo_spline_errmod, 4, SPLINE_NOT_FINITE, "B-spline data is not finite");
QEL_MESSAGE(qelorvo_spline_errmod, 5, SPLINE_EMPTY_RANGE, "B-spline parameter range is empty or unbounded");
QEL_MESSAGE(qelorvo_spline_errmod, 6, SPLINE_MISSING, "no B-spline was given");

}  // namespace qel
