// Cutting back a blend surface whose spine crosses itself after extension, and finding creases in its supports.
#pragma once

#include <vector>

#include "kernel/base/interval.hpp"
#include "kernel/base/vector.hpp"

namespace qel {

class blend_spl_sur;
class spline;
class surface;

class blend_repair_spine_self_int {
 public:
  // A place where the spine meets itself appears once for each of its parameters.
  struct crossing {
    QELposition point;
    double param = 0.0;
  };

  explicit blend_repair_spine_self_int(blend_spl_sur& blend);

  // Narrows the v range, and the legal range with it, to a stretch round the original one that has no loop.
  void repair(QELinterval const& before_extension);

  // The places within the v range where the spine crosses itself, by increasing parameter.
  std::vector<crossing> find_self_intersections() const;
  // From the first crossing in the range to the last; empty with fewer than two.
  QELinterval find_seed_interval(QELinterval const& range) const;
  std::vector<crossing> find_partner_intersections(crossing const& one) const;
  // Grows the seed over the crossings on one side, stopping short of the first that would close a loop.
  void do_one_pass(bool downwards, QELinterval& seed) const;

 private:
  blend_spl_sur& blend_;
  std::vector<crossing> crossings_;
};

// Whether the normal jumps anywhere across a knot line.
bool any_non_G1_disc(spline const& sf);
// Whether it jumps across the line u = t, or else v = t.
bool test_sf_discontinuity(surface const& sf, bool in_u, double t);

}  // namespace qel
