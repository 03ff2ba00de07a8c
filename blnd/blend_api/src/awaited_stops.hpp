// Where a blend that is made after others is to stop. That is measured from the ends of its edge, which these may move.
#pragma once

#include "blnd/blend_attrib/face_face_blend.hpp"
#include "kernel/base/vector.hpp"

namespace qel {

class awaited_stops {
 public:
  explicit awaited_stops(ENTITY const* marked);

  // Sets the stops anew on what is left of the edge. If its end lies short of one, the blend goes on to there along the
  // smooth edge that an earlier blend of the other convexity has left, and that edge joins the part that is to be made
  // now. One of the same convexity ends the blend instead.
  void keep_in_place(EDGE* edge, ENTITY_LIST& part) const;
  // The same, for those that still lie on the edge. The others stay with its ends.
  void keep_on(EDGE* edge) const;

 private:
  struct stop {
    ffblend_end asked;
    QELposition edge_end;
    QELposition place;
    bool may_go_on = false;  // past the end of the edge
  };

  static double length_lost(EDGE const* edge, blend_end end, stop const& stop);
  static bool carry_on(ATTRIB_FFBLEND* blend, blend_end end, stop const& stop, ENTITY_LIST& part);

  start_and_end<stop> stops_;
};

}  // namespace qel
