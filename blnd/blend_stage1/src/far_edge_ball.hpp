// One ball for a smooth chain of convex edges, beside one of which a face is too narrow for it.
#pragma once

namespace qel {

class ATT_BL_ENT_ENT;
class blend_seq;

// Where the ball is past its face all along one edge, as beside a thin wall, it may still touch that face beside the
// others. By their own blends, the wall beyond would then cut the first edge's off. The ball that is answered rests on
// the far edge instead, and goes on from there along the whole chain. Null where there is no such edge. The sequence
// keeps all such edges, so that the ball comes to rest on the others, too.
ATT_BL_ENT_ENT* ball_on_far_edge(blend_seq& seq);

}  // namespace qel
