// A rim that notches have cut into several arcs, all of which are to be blended alike.
//
// A blend that is wider than the notches are deep runs on below them from arc to arc. But where a slot runs right
// across the end of a shaft, each arc has an end face of its own, on which no ball can follow the rim. So the blend is
// made on a copy whose notches are filled at the rim, and what it takes away there is cut off the body.
#pragma once

#include <functional>

namespace qel {

class BODY;
class ENTITY_LIST;

bool rim_is_notched(ENTITY_LIST const& blended);
void blend_notched_rim(BODY* body, ENTITY_LIST const& blended,
                       std::function<void(BODY*, ENTITY_LIST const&)> const& blend);

}  // namespace qel
