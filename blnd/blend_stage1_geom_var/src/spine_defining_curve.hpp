// A defining curve along the path of the ball, rather than along the edges.
#pragma once

namespace qel {

class blend_seq;

// Samples the spine of every blend of the sequence, and lays its variable-radius blends and their radius functions out
// on a curve through the samples. Leaves them alone when there are too few, or when a blend needs reordering.
void spine_def_curve(blend_seq& seq);

}  // namespace qel
