// Whether an edge runs with its curve, a coedge with its edge, or a face's outward normal with its surface's.
#pragma once

namespace qel {

// A bool, so that senses combine with != and pass as "reversed" flags.
using relative_sense = bool;
inline constexpr relative_sense FORWARD = false;
inline constexpr relative_sense REVERSED = true;

}  // namespace qel
