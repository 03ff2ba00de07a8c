// How far the blends of a request can change a body.
//
// They change it along their edges, and on past the ends of these, as a blend does that is wider than the step there.
#pragma once

#include <optional>
#include <vector>

#include "blnd/blend_stage4/src/asked_section.hpp"
#include "kernel/topology/box_tree.hpp"

namespace qel {

class blend_reaches {
 public:
  explicit blend_reaches(std::vector<asked_blend> const& request);

  // Where a vertex or an edge has gone since the innermost board was opened that no blend can reach. None where the
  // size of a blend is not known.
  std::optional<QELposition> place_lost_beyond() const;

 private:
  struct reach {
    asked_blend const* blend;
    double distance;
  };

  bool include_beside(QELposition const& point) const;
  bool include_past_an_end(QELposition const& point) const;

  std::vector<reach> reaches_;
  box_tree near_edges_;
  bool known_ = true;
};

}  // namespace qel
