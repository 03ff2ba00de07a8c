// What part a loop plays in bounding its face.
#pragma once

namespace qel {

class LOOP;

// Whether it encloses a region that is not the face's: it is neither the outer boundary nor runs round the surface.
bool is_hole_loop(LOOP const* loop);

}  // namespace qel
