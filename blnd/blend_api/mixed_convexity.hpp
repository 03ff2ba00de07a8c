// Fixing blends of different convexity that meet, one convexity after the other.
#pragma once

namespace qel {

class ENTITY_LIST;

// Failures are raised. `stage` is what the last pass of `fix_blends` left.
void fix_mix_blends(ENTITY_LIST const& ents, int& stage);

}  // namespace qel
