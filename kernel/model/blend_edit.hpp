// The context of a local operation that is having blends recomputed on changed faces.
#pragma once

#include "kernel/base/box.hpp"
#include "kernel/base/vector.hpp"

namespace qel {

class COEDGE;
class SURFACE;

class BLEND_EDIT {
 public:
  virtual ~BLEND_EDIT() = default;
  // The surface that the coedge's face is about to get.
  virtual SURFACE* tool_surface(COEDGE const* coedge) const = 0;
  // The region that the operation works in.
  virtual QELbox box() const = 0;
  // Moves a help position for the coedge at a parameter; answers whether it did.
  virtual bool adjust_help_point(COEDGE const* coedge, QELposition& position, double param) const = 0;
};

}  // namespace qel
