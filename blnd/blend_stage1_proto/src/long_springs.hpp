// Springs along faces with very many edges, as the front of a comb.
#pragma once

namespace qel {

class EDGE;
class support_face;

// The spring of one tooth's edge crosses all the others, too, and each crossing would become a part of the proto face
// before that is cut down to the edge. So both springs are made no longer than a good way past the edge, to a place
// where they are clear of both faces, as if these ended there. Leaves curved ones as they are, and those on faces with
// few edges.
void shorten_long_springs(support_face& left, support_face& right, EDGE const* edge);

}  // namespace qel
