// Holes that a concave blend covers from rim to rim, such as a bolt hole beside a wall.
//
// A hole that leads on through the body stays open, as one does that is covered in part. So it is filled in a copy of
// the body while the blend is made there, and goes on through what that adds.
#pragma once

#include <functional>

namespace qel {

class BODY;
class ENTITY_LIST;

bool covers_open_holes(ENTITY_LIST const& blended);
void blend_over_holes(BODY* body, ENTITY_LIST const& blended,
                      std::function<void(BODY*, ENTITY_LIST const&)> const& blend);

}  // namespace qel
