// The change of topology by which two edges become one.
#pragma once

namespace qel {

class COEDGE;

// Both coedges start at the vertex between the edges. The edge of `kept` is stretched over that of `going`, which is
// lost with the vertex. Geometry is the caller's business.
void absorb_edge(COEDGE* kept, COEDGE* going);

}  // namespace qel
