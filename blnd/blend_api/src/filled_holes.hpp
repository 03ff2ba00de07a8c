// Holes in the way of blends, which can be filled while those are made, and drilled again.
//
// A blend that is convex may come to a hole, and a concave one to a boss. To it, both are in the same way a part of the
// body that was made later. So "hole" stands for either here.
#pragma once

#include <memory>
#include <optional>
#include <utility>
#include <vector>

#include "kernel/base/vector.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/model/entity_list.hpp"

namespace qel {

class BODY;
class COEDGE;
class LOOP;

struct hole {
  ENTITY_LIST faces;
  std::vector<LOOP*> mouths;  // in the faces around it
};

// What lies beyond one of its mouths. None if that is too much for a hole, or if some of the blends lie there. Other
// mouths across an edge of the body, which are loops of one face by now, do not look like any.
std::optional<hole> hole_behind(LOOP* mouth, bool convex, ENTITY_LIST const& blended,
                                ENTITY_LIST const& across_edges = {});

// Takes its faces away and lets the faces around it go on in their place.
void fill_hole(hole const& gone);

// How far any of the blends reaches from its edge. Infinite where nothing tells. On an edge that bends too tightly for
// its ball, such as one round a corner, the round reaches about as far as on those beside it.
double farthest_reach(ENTITY_LIST const& blended);

// Whether none of the blends lies on its edge or at the vertex that it starts from. Else a face there must stay. Others
// may be marked there: they are made when the face is back.
bool is_free_of(ENTITY_LIST const& blended, COEDGE const* coedge);

// Whether any is within reach of the blended edges. The second looks for holes beside concave edges, too, and not for
// bosses.
bool holes_are_near(ENTITY_LIST const& blended);
bool drilled_holes_are_near(ENTITY_LIST const& blended);

// Where a hole was.
struct filled_hole {
  std::vector<std::vector<QELposition>> at_mouths;        // some places
  std::vector<std::vector<std::unique_ptr<curve>>> rims;  // of each mouth
  std::vector<std::unique_ptr<curve>> inside;             // its other edges
};

// Raises BL_UNFIN_SHEET if anything in a hole stands out of it, as a pin may, for that does not come back with the
// hole.
std::vector<filled_hole> fill_holes_near(ENTITY_LIST const& blended, bool convex);

// Raises BL_UNFIN_SHEET if a blend has not come to a hole at its mouth, but through its wall, or if its ball rests on
// nothing but what fills the hole.
void reject_broken_walls(std::vector<filled_hole> const& filled, BODY const* blended, bool convex);

// While it lives, blends that are made apart must each come to those holes at a mouth. What the others take away there
// would hide a broken wall.
class holes_left_filled {
 public:
  holes_left_filled(std::vector<filled_hole> const& filled, bool convex)
      : filled_(filled), convex_(convex), outer_(std::exchange(innermost, this)) {}
  holes_left_filled(holes_left_filled const&) = delete;
  holes_left_filled& operator=(holes_left_filled const&) = delete;
  ~holes_left_filled() { innermost = outer_; }

  static void reject_walls_broken_by(BODY const* blended, bool convex) {
    if (innermost && innermost->convex_ == convex) reject_broken_walls(innermost->filled_, blended, convex);
  }

 private:
  static inline holes_left_filled const* innermost = nullptr;

  std::vector<filled_hole> const& filled_;
  bool convex_;
  holes_left_filled const* outer_;
};

}  // namespace qel
