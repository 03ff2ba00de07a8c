// Fixing blends of different convexity that meet, one convexity after the other.
#pragma once

#include "kernel/base/counted_scope.hpp"

namespace qel {

class ENTITY_LIST;

// Failures are raised. `stage` is what the last pass of `fix_blends` left.
void fix_mix_blends(ENTITY_LIST const& ents, int& stage);

// Whether a blend with a varying radius comes to nothing at a corner where it meets one of the other convexity.
bool fade_out_at_corners(ENTITY_LIST const& blended);

// Whether equal rounds of different convexity meet at a corner of less than 30 degrees. The edge in which one of them
// ends bends more tightly there than a ball that would roll on along it.
bool meet_at_sharp_corners(ENTITY_LIST const& blended);

// While one of these lives, the convexity that would go last goes first. The later blends run on over the earlier ones,
// which may leave them too little room.
class other_convexity_first : public counted_scope<other_convexity_first> {};

// While one of these lives, too, that is only at the corners where the usual order serves at no size.
class other_corners_as_usual : public counted_scope<other_corners_as_usual> {};

// While one of these lives, the convexity that goes first may use up an edge that was to be blended after it, although
// the corner stays sharp.
class used_up_edges_allowed : public counted_scope<used_up_edges_allowed> {};

// While one of these lives, convex and concave blends are parted wherever they meet, also where a corner needs them
// all.
class all_corners_parted : public counted_scope<all_corners_parted> {};

// While one of these lives, a corner of equal rounds may get another shape than from a patch that joins them all.
class corners_may_change : public counted_scope<corners_may_change> {
 public:
  // How often blends were refused so far, since none did.
  static long times_refused() { return times_refused_; }
  static void note_refused() { ++times_refused_; }

 private:
  static inline long times_refused_ = 0;
};

// While one of these lives, blends of one convexity that meet in mitres are not parted.
class networks_kept_whole : public counted_scope<networks_kept_whole> {};

// While one of these lives, no round is made in two halves.
class rounds_kept_whole : public counted_scope<rounds_kept_whole> {};

// While one of these lives, the rounds that go first at the corner with the most room are made in halves, though some
// order of whole ones suits all corners.
class rounds_always_halved : public counted_scope<rounds_always_halved> {};

// While one of these lives, the blends are listed from the last to the first. The convexity that goes first is still
// that of the usual list.
class blends_listed_backwards : public counted_scope<blends_listed_backwards> {};

}  // namespace qel
