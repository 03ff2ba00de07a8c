// Relaxation onto the curve in which two offset surfaces meet, up to and at a tangency. Private to this module.
#pragma once

#include <optional>
#include <span>

#include "kernel/geometry/counted_search.hpp"
#include "kernel/geometry/surf_int_cur.hpp"

namespace qel {

// Inversion needs a guess on these.
inline bool needs_guess(surface const& on) { return on.parametric() || on.type() == stripc_type; }

struct pair_point {
  QELposition point;
  surface_foot feet[2];
  double error = 0.0;  // The greater of the distances from the two offset surfaces.

  QELvector crossing() const { return cross(feet[0].normal, feet[1].normal); }
};

struct surface_pair {
  // How much is wanted of the feet: they may lag a step behind the point, be exact, or have their curvatures too.
  enum class detail { point, normals, curvatures };

  // One that lives round several relaxations bounds them together. On blends of blends a few hundred places are usual,
  // and 4400 the most seen.
  using search = counted_search<surface_pair, 10000>;

  surface const* surfaces[2];
  double offsets[2];
  std::span<tangent_end const> ends = {};

  // Moves a point within the plane that has this normal. The guesses are read on splines only. Where the surfaces touch
  // or just miss each other it goes to their closest approach; if all fails, to the best point that it met.
  // The feet have all their parameters only if asked; else they may lack those that need no guess.
  pair_point relax(QELposition const& start, QELunit_vector const& plane_normal, QELpar_pos const (&guesses)[2],
                   detail wanted, bool with_params = false) const;
  // The direction of the curve that is nearest to an estimate. At a tangency the point must have its curvatures.
  QELunit_vector direction(pair_point const& at, QELunit_vector const& estimate) const;
  // The second derivative of the distance from one surface, along two vectors. It needs the curvatures.
  double bending(pair_point const& at, int side, QELvector const& a, QELvector const& b) const;

  // The surface, if either, that comes to a point here: its normal and its curvatures then mean nothing.
  std::optional<int> apex_side(pair_point const& at) const;

  // Below this sine of the angle between the surfaces, their normals say too little of the direction.
  static constexpr double tangent_sine = 2e-5;
  // Below this one, a relaxed point always has its curvatures.
  static constexpr double shallow_sine = 1e-2;

 private:
  // How closely the gap between the surfaces can be known there.
  double gap_noise(QELposition const& point) const;
  QELunit_vector direction_at_apex(pair_point const& at, int side, QELunit_vector const& estimate) const;
  // Of one surface, near a tangent end: the offset with what is added to it, and how fast that grows.
  struct easing {
    double height;
    QELvector slope;
  };
  easing eased(int side, QELposition const& point) const;
  std::optional<pair_point> slide_over(int side, QELposition const& start, QELunit_vector const& plane_normal,
                                       QELpar_pos uv, detail wanted, bool with_params) const;
  QELvector shallow_step(pair_point const& at, QELunit_vector const& plane_normal, double const (&gaps)[2]) const;
};

}  // namespace qel
