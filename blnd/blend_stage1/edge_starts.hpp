// While one lives, each of several balls that meet may set out on the far edge of a face, although that runs on into an
// older round.
//
// A ball that is past such a face mostly rolls on over the round, and rests on no edge.
#pragma once

#include "kernel/base/counted_scope.hpp"

namespace qel {

class edge_starts : public counted_scope<edge_starts> {};

}  // namespace qel
