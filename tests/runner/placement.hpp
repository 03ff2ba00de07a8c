// Where the bodies of a scenario lie in space, for `--place` and `--mirror`.
//
// The bodies keep the coordinates of the scenario and carry the placement as their transform. So entities are picked in
// those coordinates, while the operations are given lengths, positions and sides in space.
#pragma once

#include "kernel/base/transf.hpp"
#include "tests/support/scenario.hpp"

namespace qel {

namespace scenarios {

// The arguments of a blend statement as the operation is to be given them.
statement expressed_in_space(statement step, QELtransf const& placement);

// Versions before 11 take all lengths in the body's coordinates, so their scenarios cannot be placed.
bool can_be_placed(scenario const& script);

}  // namespace scenarios

}  // namespace qel
