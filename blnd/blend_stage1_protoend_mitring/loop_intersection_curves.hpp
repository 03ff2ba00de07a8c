// Fitting the curve in which two capped blend faces cross into the boundary of one of them.
#pragma once

#include <optional>

#include "kernel/base/values.hpp"

namespace qel {

class EDGE;
class ENTITY_LIST;
class FACE;

// Moves corners and splits cross edges of the face until a chain of its coedges, the tools, runs between the two
// points. `edge_starts_here` says, if known, whether the blended edge starts at the mitre. False when there is none.
bool process_matches(QELposition const& start, QELposition const& end, FACE* face, std::optional<bool> edge_starts_here,
                     ENTITY_LIST& tools);

// Both raise BL_MITRE_AWRY for an edge without a curve.
bool position_on_edge(QELposition const& position, EDGE const* edge);
// Whether the foot of the position is on the edge, give or take a fiftieth of its range.
bool position_on_rel(QELposition const& position, EDGE const* edge);

}  // namespace qel
