// Mouths of holes that lie across an edge, such as that where the rounded corner of a boss begins.
//
// Such a mouth is a notch in two faces, and no hole in either. It becomes one when the edge is led on over it.
#pragma once

#include <functional>
#include <memory>
#include <vector>

namespace qel {

class COEDGE;
class ENTITY_LIST;
class LOOP;
class surface;

// Whether there is such a mouth in the faces beside the blended edges, whose rims pass the test.
using mouth_test = std::function<bool(std::vector<COEDGE*> const& rims)>;
bool have_split_mouths(ENTITY_LIST const& blended, mouth_test const& test);

// Such a mouth, made a loop of one of its faces. It does not lie in that all round, and so has to be filled.
struct joined_mouth {
  LOOP* loop;
  std::unique_ptr<surface> other_face;
};
std::vector<joined_mouth> join_split_mouths(ENTITY_LIST const& blended, mouth_test const& test);

}  // namespace qel
