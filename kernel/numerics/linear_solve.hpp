// Small dense linear systems.
#pragma once

#include <span>

namespace qel {

// Solves the square system whose matrix is given by rows, overwriting both: `b` becomes the solution. False when the
// system is singular or not finite.
bool solve_linear_system(std::span<double> matrix, std::span<double> b);

// The same for three unknowns, leaving the matrix as it is, and `b` too on failure.
bool LNS_3x3(std::span<double const, 9> matrix, std::span<double, 3> b);

}  // namespace qel
