// The point where a chamfer meets a support: in the plane of a cross-section, at a straight distance from the edge.
#pragma once

#include <memory>

#include "kernel/base/vector.hpp"
#include "kernel/blend_surfaces/sides_and_ends.hpp"

namespace qel {

class FACE;
class surface;

struct chamfer_point {
  QELposition position;
  QELunit_vector normal;
  QELunit_vector across;  // in the surface and the section, away from the edge
};

// `surf` is the face's surface with the face's normal. With `cross_edges` the search goes on over smooth edges, and
// both are replaced. When it fails, `found` is a first-order estimate.
bool iterate_to_chamfer_point(FACE*& face, std::unique_ptr<surface>& surf, QELposition const& root,
                              QELunit_vector const& dir, double range, blend_side side, chamfer_point& found,
                              bool cross_edges);

}  // namespace qel
