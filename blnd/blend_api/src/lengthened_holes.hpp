// Holes that go on beyond their mouths, as through what a blend has added there.
#pragma once

#include <memory>
#include <vector>

#include "kernel/base/vector.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/geometry/surface.hpp"

namespace qel {

class BODY;
class FACE;
class solid_classifier;

// Where holes open: in these planes, and in these curved walls.
struct mouth_surfaces {
  std::vector<plane> planes;
  std::vector<std::unique_ptr<surface>> curved;

  void add(std::unique_ptr<surface> mouth) {
    if (is_plane(mouth.get()))
      planes.push_back(as<plane>(*mouth));
    else
      curved.push_back(std::move(mouth));
  }
  bool contain(FACE const* face) const;
  bool empty() const { return planes.empty() && curved.empty(); }
};

// Draws what has filled the holes out beyond their mouths, and answers places at its ends.
std::vector<QELposition> lengthen(BODY* plugs, mouth_surfaces const& mouths, double by, solid_classifier const& added);

}  // namespace qel
