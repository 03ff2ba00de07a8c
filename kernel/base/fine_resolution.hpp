// What to try where points, edges and faces are so close that they cannot be told apart consistently.
//
// Where something has only just passed something else, edges run within the resolution of what they are clear of, and
// what is found at one place may contradict what is found at the next. The numbers of exact geometry are good enough to
// tell them apart a thousand times closer. The result still has to be valid at the caller's resolution.
//
// At any resolution there are sizes at which that happens, but not the same ones. So there are two to try: one for the
// parts of an operation, and one for the whole and for its Booleans.
#pragma once

#include <algorithm>

#include "kernel/base/tolerances.hpp"

namespace qel {

inline constexpr double fine_resolution = 1e-9;
inline constexpr double finest_resolution = 1e-10;

// Curvatures closer than this are one: over the length of the resolution, they turn by no more than `QELresnor`. A
// finer resolution than the usual one must not take curved faces for flat ones.
inline double curvature_tolerance() {
  constexpr double usual_resolution = 1e-6;
  return QELresnor / std::max(QELresabs, usual_resolution);
}

inline bool may_resolve_finer() { return QELresabs > fine_resolution; }

}  // namespace qel
