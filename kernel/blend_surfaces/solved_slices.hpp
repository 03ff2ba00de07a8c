#pragma once

namespace qel {

// How many slices of variable-radius blends have been solved for since the program started: what
// `solved_curve_points` is to marched ones. Those that were interpolated count as far less.
long solved_slices();

}  // namespace qel
