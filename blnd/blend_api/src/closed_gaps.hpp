// Blends on a sheet that lacks plane faces, as on the closed body.
//
// Where a blend reaches the free boundary, it is cut off as the missing face would cut it: by that face prolonged, if
// need be. So faces are put into the gaps while the blends are made.
#pragma once

#include <functional>

namespace qel {

class BODY;

// Whether the body is a sheet that plane faces would close. It may be null.
bool lacks_plane_faces(BODY const* body);

// Raises unless `blend` can be carried out on the closed body.
void blend_with_gaps_closed(BODY* body, std::function<void()> const& blend);

}  // namespace qel
