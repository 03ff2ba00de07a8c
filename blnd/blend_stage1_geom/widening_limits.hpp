// Where the blends under another one may be widened while that one is lengthened.
//
// A blend is centred on a curve between the surfaces of its supports. Past the end of a support that is itself a blend,
// this curve goes on along what the support is widened by. That would lead astray where the body does not follow it.
#pragma once

#include <vector>

#include "kernel/base/counted_scope.hpp"
#include "kernel/blend_surfaces/blend_spl_sur.hpp"

namespace qel {

class EDGE;

// The two sides of a blend's section.
struct extension_sides {
  bool low = true;
  bool high = true;
};

// Holds while it lives: a blend is shared with its face and with others that rest there, to which this does not apply.
class widening_limits {
 public:
  widening_limits() = default;
  widening_limits(widening_limits const&) = delete;
  widening_limits& operator=(widening_limits const&) = delete;
  ~widening_limits();

  // Null is let pass.
  void limit(blend_spl_sur* shape, extension_sides const& sides);

  // While one of these lives, there are none. A sheet may need what lies beyond them.
  class relaxation : public counted_scope<relaxation> {};

 private:
  std::vector<use_handle<blend_spl_sur>> limited_;
};

// Whether the faces beside the edge are tangent all along it.
bool is_smooth_throughout(EDGE* edge);

}  // namespace qel
