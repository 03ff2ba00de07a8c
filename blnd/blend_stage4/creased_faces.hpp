// Rounds whose ball turns so tightly that the surface folds, as on the mouth of a hole where that comes round the
// corner beside it. The ball cannot reach into the bend from either side, so that a crease is left there.
#pragma once

namespace qel {

class ENTITY_LIST;

// Splits such faces across their bends, so that the pieces meet in the creases and leave out the folds, and adds the
// new ones. Where the ball does not turn alike on both sides of a bend, the face stays as it is.
void split_at_creases(ENTITY_LIST& blend_faces);

}  // namespace qel
