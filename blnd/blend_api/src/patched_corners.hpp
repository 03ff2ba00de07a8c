// Corners where blends of both convexities meet, which one patch is to join. If that fails, the convexities may be
// parted there.
#pragma once

namespace qel {

class VERTEX;

// Whether a setback was asked for at a corner.
bool is_set_back(VERTEX const* corner);

// Whether there can be no patch, since an older blend has left too little of a face there, or a ball has to rest beyond
// one.
bool has_to_be_parted(VERTEX const* corner);

// Whether three equal rounds meet there, with no other blend or bend in the way of any. The ball of their patch rolls
// round the one that differs in convexity. So does that of the others where that one is made first, and leaves the same
// corner. One of the three may run alongside a blend that this call has made since it asked for them, as the foot of an
// arm does beside the rim of its hub.
bool joins_equal_rounds_alone(VERTEX const* corner);

}  // namespace qel
