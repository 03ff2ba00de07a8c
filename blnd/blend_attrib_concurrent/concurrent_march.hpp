// What the slices of one concurrent blend share: its supports, its radii, and how far its march has come.
//
// Side 0 is the left, and end 0 the start of the blend. An attribute holds one, which its slices point to.
#pragma once

#include <memory>

#include "kernel/numerics/bounded_geometry.hpp"

namespace qel {

class blend_definition;
class blend_slice;
class curve;
class support_entity;

enum march_states {
  march_put_off = -3,  // A vertex blend that waits for the edges around it.
  march_done = -1,
  march_not_begun = 0,
  march_started = 1,              // The first slice is known.
  march_carries_on_forwards = 2,  // A blend has rolled onto these supports.
  march_carries_on_backwards = 3,
  march_forwards = 4,
  march_backwards = 5
};

// On a convex blend the ball is behind the faces, and on a concave one in front of them.
enum blend_convexity { convexity_unknown = 0, blend_is_concave = 1, blend_is_convex = 2 };

class concurrent_march {
 public:
  concurrent_march();
  concurrent_march(concurrent_march const&) = delete;
  concurrent_march& operator=(concurrent_march const&) = delete;
  ~concurrent_march();

  int march_state = march_not_begun;
  int convexity = convexity_unknown;
  bool may_roll_onto_edges = false;  // as `blend_how` asked
  int analytic_kind = 0;             // 0 while the surface has no known analytic form.
  blend_definition* definition = nullptr;
  // The left one, which owns the right one. A single support serves both sides.
  std::unique_ptr<support_entity> supports;
  // What the evaluators of each side work on: a surface beside a face, a curve beside an edge. The slices must not
  // outlive them.
  std::unique_ptr<BOUNDED_SURFACE> support_surface[2];
  std::unique_ptr<BOUNDED_CURVE> support_curve[2];
  std::unique_ptr<curve> analytic_spine;
  // The chain of slices by rising v, which this owns.
  blend_slice* first_slice = nullptr;

  bool forwards() const { return march_state == march_carries_on_forwards || march_state == march_forwards; }
  support_entity* support(int side) const;
  // -1, so that a face is offset backwards, on a convex blend.
  int offset_sign() const { return convexity == blend_is_convex ? -1 : 1; }
  double radius(double v, int side) const;
  // Raises BL_INTERNAL_ERR unless the radius is constant.
  void check_radius_is_constant() const;
  void delete_slices();
};

}  // namespace qel
