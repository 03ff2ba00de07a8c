// Mouths of holes that lie across an edge, such as that where the rounded corner of a boss begins, or that between a
// floor and the side of its plate, on which a slot leads out.
//
// Such a mouth is a notch in two faces, and no hole in either. It becomes one when the edge is led on over it. A wider
// one may take up a whole rounded corner, so that it lies in the faces on both sides of that, too.
#pragma once

#include <functional>
#include <memory>
#include <vector>

namespace qel {

class COEDGE;
class ENTITY_LIST;
class LOOP;
class surface;

// The rims of such a mouth in a face beside a blended edge, and the others.
struct split_mouth {
  std::vector<COEDGE*> part, other_part;
  bool leads_out = false;  // over a sharp edge to a side where nothing is blended, as that of a slot does
};

// Which edges are cut by the mouths: all that are not concave, or the concave ones that lead away from a corner where
// two blends meet.
enum class cut_edges { outer, inner_at_corners };

// Whether there is such a mouth that passes the test.
using mouth_test = std::function<bool(split_mouth const& mouth)>;
bool have_split_mouths(ENTITY_LIST const& blended, mouth_test const& test, cut_edges kind = cut_edges::outer);

// Such a mouth, made a loop of one of its faces. It does not lie in that all round, and so has to be filled.
struct joined_mouth {
  LOOP* loop;
  std::vector<std::unique_ptr<surface>> other_faces;
  bool leads_out;
};
std::vector<joined_mouth> join_split_mouths(ENTITY_LIST const& blended, mouth_test const& test,
                                            cut_edges kind = cut_edges::outer);

// A hole may come out across an edge at its other end, however far from the blends. Behind a mouth that is a loop, such
// ones have to be joined, too. But one that cuts a blended edge stays as it is, for the edge would be led on without
// its blend. Answers those that were joined.
bool has_split_end(LOOP const* mouth, ENTITY_LIST const& blended);
std::vector<joined_mouth> join_split_ends(LOOP const* mouth, ENTITY_LIST const& blended);

}  // namespace qel
