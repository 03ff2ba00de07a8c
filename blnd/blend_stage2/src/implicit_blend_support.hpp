// Which blends stage two makes the intersection records for. The others attach their own.
#pragma once

namespace qel {

class ATTRIB_BLEND;

// Face-face blends, vertex blends, and concurrent blends that rest on faces. False for null.
bool supported_impl_attrib(ATTRIB_BLEND const* blend);

}  // namespace qel
