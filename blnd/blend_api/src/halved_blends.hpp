// Constant rounds that are made in two halves, since the corners at their ends ask for different orders.
#pragma once

#include <vector>

#include "blnd/blend_api/src/awaited_entity.hpp"

namespace qel {

class ATTRIB_FFBLEND;
class EDGE;
class VERTEX;

// How often the reach of the edge's round goes into half of the edge; 0 if its blend cannot be made in halves.
double room_in_halves(EDGE const* edge);
// The same for a part that may reach nearly to the other end, since the blended chain goes on smoothly there; else 0.
double room_before_joint(EDGE* edge, VERTEX const* corner);

class halved_blends {
 public:
  // Splits the edge in its middle, or near the other end where only that leaves enough room. Answers the half at the
  // corner, whose round ends square there. The other half waits without its mark, or the round would run on over that.
  EDGE* begin(EDGE* edge, VERTEX const* corner);
  // Gives the other halves their marks back.
  void go_on();

  bool empty() const { return waiting_.empty(); }

 private:
  struct half {
    awaited_entity edge;
    ATTRIB_FFBLEND* mark;
  };
  std::vector<half> waiting_;
};

}  // namespace qel
