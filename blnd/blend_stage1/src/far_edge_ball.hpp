// One ball for a smooth chain of convex edges, beside one of which a face is too narrow for it.
#pragma once

#include <cstddef>
#include <vector>

namespace qel {

class ATT_BL_ENT_ENT;
class blend_seq;
class EDGE;

// Where the ball is past its face all along one edge, as beside a thin wall, it may still touch that face beside the
// others. By their own blends, the wall beyond would then cut the first edge's off. The ball that is answered rests on
// the far edge instead, and goes on from there along the whole chain. Null where there is no such edge. The sequence
// keeps all such edges, so that the ball comes to rest on the others, too.
ATT_BL_ENT_ENT* ball_on_far_edge(blend_seq& seq);

// Has the sequence keep those beside its bends, where a land may be too narrow in some places only.
void add_far_edges_beside_bends(blend_seq& seq);

// What the sequence keeps, each edge once.
std::vector<EDGE const*> different_far_edges(blend_seq const& seq);
// That one of them, or the last.
EDGE const* far_edge_at(blend_seq const& seq, std::size_t which);

}  // namespace qel
