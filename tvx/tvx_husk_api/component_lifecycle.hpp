// The counted start and stop of the component "vornic_blending".
#pragma once

#include "kernel/base/context.hpp"

namespace qel {

// The first call starts standard blending and lets it make chamfers between any faces. Once a component has failed to
// start, always false.
bool initialize_vornic_blending();

// False when nothing was started. The chamfers stay as they are.
bool terminate_vornic_blending();

extern qel_component_data const QELtvx;

// What the component can do; other components may ask.
class tvx_feature {
 public:
  bool detect_bl_retry_success(int code) const;

  static tvx_feature const panel;
};

}  // namespace qel
