// Taking the waves out of an n-sided patch.
#pragma once

#include <optional>
#include <vector>

#include "kernel/blend_surfaces/src/vbl_patch.hpp"
#include "kernel/numerics/linear_solve.hpp"

namespace qel {

// A plate is bent as little as may be, but the ribbons along the sides then add bends of their own. Here they are taken
// into account. Whatever is added to the plate, the ribbons make up for on the sides; the bends that are left depend on
// the number of sides alone.
class vbl_fairing {
 public:
  static vbl_fairing const& with_sides(int sides);

  // The plate with which the whole patch would bend least.
  vbl_plate improved(vbl_plate const& plate, vbl_patch const& patch) const;

 private:
  vbl_fairing(int sides, bool favours_no_side);
  // The second derivatives at all the points, weighted for an integral of their squares.
  std::vector<QELvector> bends_of(vbl_patch const& patch) const;

  struct station {
    QELpar_pos uv;
    double weight;
  };
  std::vector<station> stations_;
  std::vector<std::array<double, vbl_plate::term_count>> bends_;  // Of each term, in the order of `bends_of`.
  std::optional<factored_matrix> matrix_;
};

}  // namespace qel
