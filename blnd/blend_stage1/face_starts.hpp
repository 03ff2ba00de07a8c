// While one lives, a ball that would rest on two edges in the middle of its edge sets out anywhere along that where it
// touches a face.
//
// In the middle, a bore or slot may have taken that away, and the ball would rest on the rim.
#pragma once

#include "kernel/base/counted_scope.hpp"

namespace qel {

class face_starts : public counted_scope<face_starts> {};

}  // namespace qel
