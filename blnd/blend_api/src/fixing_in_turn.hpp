// Making the blends of a request network by network, where they cannot be made together.
//
// Blends that run into each other can often be made where the first is a part of the body that the next one meets.
#pragma once

#include "blnd/blend_api/src/failed_request.hpp"
#include "kernel/base/errors.hpp"

namespace qel {

// Tries other orders after a failure. Where blends of one convexity use up the face between them, it has them meet in a
// ridge, and if that fails too, the outcome is BL_BLEND_TOO_BIG.
outcome fix_by_networks(failed_request const& request);

}  // namespace qel
