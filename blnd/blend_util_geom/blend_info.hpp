// The recomputed geometry of a blend face, as it is handed to a local operation.
#pragma once

#include <cstdio>
#include <memory>
#include <vector>

#include "kernel/geometry/curve.hpp"
#include "kernel/geometry/surface.hpp"

namespace qel {

class ENTITY;

struct spring_curve_info {
  // Null when the spring is a point.
  std::unique_ptr<curve> spring_curve;
  QELposition spring_point;
  // The edge between the blend face and that support, if they have one.
  ENTITY* on_entity = nullptr;

  void debug(FILE* file) const;
};

class blend_info {
 public:
  std::unique_ptr<surface> blend_surface;
  // The springs: the left one, and then the right one.
  std::vector<spring_curve_info> spring_list;

  void debug(FILE* file) const;
};

}  // namespace qel
