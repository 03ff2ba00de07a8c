// Deciding which joint, if any, is to be built on a rail.
#pragma once

#include "blnd/blend_stage1_proto/incidences.hpp"

namespace qel {

class blend_incidence_rationaliser {
 public:
  // The edge may be null.
  blend_incidence_rationaliser(blend_rail const& rail, bl_end_condition end, blend_edge const* edge, bool seq_flag)
      : rail_(rail), end_(end), edge_(edge), seq_flag_(seq_flag) {}
  virtual ~blend_incidence_rationaliser() = default;

  // Writes the transition only when there is to be a joint.
  virtual blend_joint::type rationalise(cross_transition& transition) const = 0;

 protected:
  blend_rail rail_;
  bl_end_condition end_;
  blend_edge const* edge_;
  bool seq_flag_;
};

// Lets the one contact that is present roll on to a face, or along a ring of edges, when that is safe.
class blend_single_rationaliser final : public blend_incidence_rationaliser {
 public:
  using blend_incidence_rationaliser::blend_incidence_rationaliser;

  blend_joint::type rationalise(cross_transition& transition) const override;
};

// Lets the missing contact roll on from an edge to the face beside it, while nothing happens to the one that is
// present.
class blend_missing_rationaliser final : public blend_incidence_rationaliser {
 public:
  using blend_incidence_rationaliser::blend_incidence_rationaliser;

  blend_joint::type rationalise(cross_transition& transition) const override;
};

}  // namespace qel
