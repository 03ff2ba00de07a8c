// Small dense linear systems.
#pragma once

#include <span>
#include <vector>

namespace qel {

// Solves the square system whose matrix is given by rows, overwriting both: `b` becomes the solution. False when the
// system is singular or not finite.
bool solve_linear_system(std::span<double> matrix, std::span<double> b);

// For many systems with one matrix. The solutions are those of `solve_linear_system`, to the last digit.
class factored_matrix {
 public:
  // The matrix is given by rows.
  factored_matrix(std::vector<double> matrix, int unknowns);

  bool solve(std::span<double> b) const;

 private:
  std::vector<double> upper_;
  std::vector<double> scales_;
  std::vector<int> pivots_;
  std::vector<double> factors_;  // In the order in which the rows are subtracted.
  bool regular_;
};

// The same for three unknowns, leaving the matrix as it is, and `b` too on failure.
bool LNS_3x3(std::span<double const, 9> matrix, std::span<double, 3> b);

}  // namespace qel
