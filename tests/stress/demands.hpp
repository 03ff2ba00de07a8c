// What must hold of a body after its edges have been blended, whatever the methods: the blends that were asked for are
// there, and nothing has changed beyond their reach.
//
// Where blends cover each other, or are wider than their faces, two faces alone do not say what comes out. Nothing is
// demanded there.
#pragma once

#include <vector>

#include "kernel/base/interval.hpp"
#include "tests/stress/sections.hpp"

namespace qel {

class BODY;

namespace stress {

struct edge_request {
  sized_blend blend;
  // Where the blend is to stop short of both ends of the edge, if it is. The angle is that of its closing face.
  double stop = 0;
  double stop_angle = 0;
};

// A point that must lie on some face of the result, as trimmed.
struct demand {
  QELposition point;
  double within;
  char const* why;
};

struct demands {
  std::vector<demand> points;
  QELinterval volume;  // Empty for a sheet.
};

demands demands_on(BODY const* body, std::vector<edge_request> const& requests);

}  // namespace stress

}  // namespace qel
