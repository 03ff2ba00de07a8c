// Frames that turn with an edge. A box whose sides run with one holds the same whatever the attitude of the body.
#pragma once

#include "kernel/base/turned_box.hpp"

namespace qel {

class EDGE;

// The turn to where the sides of a box run with the middle of the edge and with the normal there. Nothing is turned for
// a null edge or one without a direction.
QELtransf upright_along(EDGE const* edge);

}  // namespace qel
