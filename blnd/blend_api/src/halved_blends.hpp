// Constant rounds that are made in two halves, since the corners at their ends ask for different orders.
#pragma once

#include <vector>

#include "blnd/blend_api/src/awaited_entity.hpp"

namespace qel {

class ATTRIB_FFBLEND;
class EDGE;
class VERTEX;

// How often what the blends at both ends take of the edge goes into that; 0 if its round cannot be made in halves.
double room_in_halves(EDGE const* edge);
// The same with what they take at the corner alone, if the blended chain goes on smoothly at the other end; else 0.
double room_before_joint(EDGE* edge, VERTEX const* corner);

class halved_blends {
 public:
  // Splits the edge in the middle of what the blends at its ends leave. Answers the half at the corner, whose round
  // ends square there. The other half waits without its mark, or the round would run on over that.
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
