// Sheets swept by curves.
#pragma once

#include "kernel/base/vector.hpp"

namespace qel {

class BODY;
class EDGE;

// A new double-sided sheet of one face, swept by an edge as it moves along a vector. Its normal is the edge's direction
// x the vector. An application may put another method in its place, or null for none.
using edge_sweep = BODY* (*)(EDGE const* swept, QELvector const& along);
extern edge_sweep sweep_chain_vec_func;

}  // namespace qel
