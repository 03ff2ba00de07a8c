// Outlines of one flat face that touch, as that of a hole and the border of a chamfer, or the foot of a boss and the
// rim of its plate: the face comes to the vertex twice, and the edges of either outline lie in between. Each outline
// goes on by itself there, since version 17. As there is no land between them, convex blends cross.
//
// So do the two sides of a bore's wall, where the bore ends flush with the far side of another one: the wall comes down
// to nothing in between.
//
// Feet count only where they are tangent to the rims on both sides of them, as that of a round boss that is as wide as
// its bar.
#pragma once

#include <vector>

#include "kernel/base/counted_scope.hpp"
#include "kernel/model/entity_list.hpp"

namespace qel {

class EDGE;
class VERTEX;

// The edges at the vertex that belong to the same outline as this one; none where no other touches it.
std::vector<EDGE*> edges_of_touching_outline(VERTEX const* vertex, EDGE const* edge);

// While one of these lives, a patch joins the blends of a foot to those of the rim that it touches, and they are one
// network. The patch is no more than a makeshift where the land runs out.
class touching_feet_joined : public counted_scope<touching_feet_joined> {
 public:
  // How often a foot has been parted from such a rim so far.
  static long times_parted() { return times_parted_; }
  static void note_parted() { ++times_parted_; }

 private:
  static inline long times_parted_ = 0;
};

// While one of these lives, the blend of a foot that an edge touches ends there, if the other half of the foot has a
// blend that is made apart. Otherwise it goes on along that, as if the edge was not there.
class feet_end_where_touched : public counted_scope<feet_end_where_touched> {
 public:
  // How often a blend has gone on so.
  static long times_passed() { return times_passed_; }
  static void note_passed() { ++times_passed_; }

 private:
  static inline long times_passed_ = 0;
};

// Whether two edges have a common end at which their outlines touch.
bool lie_on_touching_outlines(EDGE const* first, EDGE const* second);

// Whether the list has edges of two outlines that touch.
bool touch_each_other(ENTITY_LIST const& blended);

// Whether a curved wall comes to nothing between edges of both convexities in the list, as that of a hole between its
// floor and a cross bore that is flush with it.
bool fade_into_each_other(ENTITY_LIST const& blended);

// Whether an outline in the list touches another one, which may be in it or not.
bool touch_other_outlines(ENTITY_LIST const& blended);

}  // namespace qel
