// Rounds that come out of a straight stretch into a bend tighter than their ball, as where that has rolled on over an
// older round and comes to the end of a wall. The surface beyond the joint folds back over the straight one there.
#pragma once

namespace qel {

class ENTITY_LIST;

// Lets the two meet in a crease in place of the fold.
void lay_creases_at_joints(ENTITY_LIST const& blend_faces);

}  // namespace qel
