// Whether an exact curve is in one piece.
//
// Each of its points is solved for by itself. Where the surfaces that define it are nearly tangent, or one of them
// folds over, neighbouring points may come out on different branches.
#pragma once

#include <optional>

#include "kernel/base/interval.hpp"
#include "kernel/base/vector.hpp"

namespace qel {

class int_cur;

// How far a point may be from that of an approximation with this fit tolerance. One that is farther away is of another
// branch. The tolerance was measured at some points only, so it may be exceeded a few times.
double most_departure(double fitol);

// Where the points part while the tangents do not: at a leap, or where the curve only seems to run on. The range is
// within the definition's own. A kink is no leap.
std::optional<QELposition> find_leap(int_cur const& shape, QELinterval const& range);

}  // namespace qel
