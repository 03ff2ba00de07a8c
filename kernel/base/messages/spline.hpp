// Messages of B-splines.
#pragma once

#include "kernel/base/errors.hpp"

inline constexpr kernel_message_module qelorvo_spline_errmod(4);

KERNEL_MESSAGE(qelorvo_spline_errmod, 0, SPLINE_BAD_DEGREE, "B-spline degree or derivative order is out of range");
KERNEL_MESSAGE(qelorvo_spline_errmod, 1, SPLINE_BAD_COUNT,
               "numbers of B-spline knots, points and weights do not agree");
KERNEL_MESSAGE(qelorvo_spline_errmod, 2, SPLINE_BAD_KNOTS, "B-spline knots are out of order or repeated too often");
KERNEL_MESSAGE(qelorvo_spline_errmod, 3, SPLINE_BAD_WEIGHT, "B-spline weight is not positive");
KERNEL_MESSAGE(qelorvo_spline_errmod, 4, SPLINE_NOT_FINITE, "B-spline data is not finite");
KERNEL_MESSAGE(qelorvo_spline_errmod, 5, SPLINE_EMPTY_RANGE, "B-spline parameter range is empty or unbounded");
KERNEL_MESSAGE(qelorvo_spline_errmod, 6, SPLINE_MISSING, "no B-spline was given");
