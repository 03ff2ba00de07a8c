// Rounds whose ball sweeps over a tip, such as a drill point, so tightly that its surface folds there.
//
// The ball comes to the places beside the tip from the rounds before and after, too, so the three surfaces cross. These
// rounds are to meet in a crease that leads away from the tip, until the ball that turns about it takes over.
#pragma once

namespace qel {

class ENTITY_LIST;

// Trims such faces, and those before and after, at the crease, and adds the new ones. What is not alike on both sides
// of the tip stays as it is.
void lay_creases_at_tips(ENTITY_LIST& blend_faces);

}  // namespace qel
