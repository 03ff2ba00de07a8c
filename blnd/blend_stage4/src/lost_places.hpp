// Where a body has lost vertices and edges since the innermost board was opened, beside those of a request.
#pragma once

#include <utility>
#include <vector>

#include "blnd/blend_stage4/src/asked_section.hpp"

namespace qel {

class EDGE;
class ENTITY;
class VERTEX;

// What the edges of a request and their ends lie on. Most blends take nothing else away.
class own_geometry {
 public:
  explicit own_geometry(std::vector<asked_blend> const& request);

  bool has(VERTEX const* vertex) const;
  // Another edge may lie on the same curve. But one within the range is what an earlier blend has left of it.
  bool has(EDGE const* edge) const;

 private:
  using part = std::pair<ENTITY const*, QELinterval>;
  bool has(ENTITY const* geometry, double t) const;

  std::vector<part> parts_;
};

struct lost_place {
  QELposition point;
  bool tolerant;
};

std::vector<lost_place> places_lost_beside(own_geometry const& own);

// A feature that stands in the strip that a blend replaces goes with it, however far it reaches. What it stands on does
// not, and so the edges of that are looked at from end to end.
std::vector<lost_place> places_lost_beside_features(own_geometry const& own);

}  // namespace qel
