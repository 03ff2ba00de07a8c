// Stepping round the vertices of cap sheets, whose fans may be open or broken.
#pragma once

#include "blnd/blend_util_error/blend_messages.hpp"
#include "kernel/base/errors.hpp"
#include "kernel/blend_surfaces/sides_and_ends.hpp"
#include "kernel/model/topology.hpp"

namespace qel {

namespace cap_walks {

// Counts the steps of a walk round one vertex or loop, and fails one that never comes back.
class step_limit {
 public:
  void step() {
    if (++steps_ > max_steps) sys_error(BL_CAP_COMPLEX);
  }

 private:
  static constexpr int max_steps = 10000;
  int steps_ = 0;
};

inline COEDGE* along_loop(COEDGE const* coedge, bool forwards) {
  return forwards ? coedge->next() : coedge->previous();
}
inline VERTEX* vertex_at(COEDGE const* coedge, blend_end end) {
  return end == at_start ? coedge->start() : coedge->end();
}

}  // namespace cap_walks

}  // namespace qel
