// Preparing a sequence so that neighbouring variable-radius blends share one defining curve and one radius function.
#pragma once

namespace qel {

class blend_seq;

// Leaves a sequence of constant blends alone.
void blend_pre_process_seq(blend_seq* seq);

}  // namespace qel
