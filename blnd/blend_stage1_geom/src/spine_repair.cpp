/*
 * Limits the v range of a blend surface whose spine crosses itself, and tests surfaces for breaks
 * in their normal direction. Crossings are gathered once at construction. A repair then starts
 * from a seed interval between crossings and grows it, first downwards and then upwards, until
 * going further would close a loop. The interval reached becomes the legal range of the blend.
 */
#include "blnd/blend_stage1_geom/spine_repair.hpp"

#include "blnd/blend_stage1_geom/offset_intersection.hpp"
#include "blnd/blend_util_init/blend_debug.hpp"
#include "kernel/blend_surfaces/blend_spl_sur.hpp"
#include "kernel/intersect/curve_curve.hpp"

namespace qel {

// The search reads blend_, so blend_ must be declared before crossings_ in the class. The
// crossings reflect the v range at this moment and are not refreshed later.
blend_repair_spine_self_int::blend_repair_spine_self_int(blend_spl_sur& blend)
    : blend_(blend), crossings_(find_self_intersections()) {}

// With no usable seed the blend is left untouched. Legal limits change only where the trim exceeds
// QELresnor.
void blend_repair_spine_self_int::repair(QELinterval const& before_extension) {
  QELinterval kept = find_seed_interval(before_extension);
  if (kept.empty()) return;
  do_one_pass(true, kept);
  do_one_pass(false, kept);
  QELinterval const held = blend_.v_range();
  if (kept.start_pt() > held.start_pt() + QELresnor) blend_.update_legal_range(kept.start_pt(), at_start);
  if (kept.end_pt() < held.end_pt() - QELresnor) blend_.update_legal_range(kept.end_pt(), at_end);
  if (kept != held) blend_.set_v_range(kept.start_pt(), kept.end_pt());
}

auto blend_repair_spine_self_int::find_self_intersections() const -> std::vector<crossing> {
  curve_curve_list const hits = d3_cu_self_int(blend_.spine(), blend_.v_range());
  std::vector<crossing> found;
  // Only param1 is kept, so the two passages through one point must arrive as two hits for
  // partners to be found.
  for (curve_curve_int const& hit : records_of(hits)) found.push_back({hit.int_point, hit.param1});
  return found;
}

QELinterval blend_repair_spine_self_int::find_seed_interval(QELinterval const& range) const {
  QELinterval seed;
  for (crossing const& one : crossings_) {
    if (one.param >= range.start_pt() - QELresnor && one.param <= range.end_pt() - QELresnor) seed |= one.param;
  }
  // One crossing alone spans no length and therefore gives no seed.
  return seed.length() > 0.0 ? seed : QELinterval();
}

auto blend_repair_spine_self_int::find_partner_intersections(crossing const& one) const -> std::vector<crossing> {
  std::vector<crossing> partners;
  std::ranges::copy_if(crossings_, std::back_inserter(partners),
                       [&](crossing const& other) { return other.param != one.param && other.point == one.point; });
  return partners;
}

// Relies on crossings_ running in ascending parameter. Take pairs 1 and 4, and 6 and 9, with seed
// 4 to 6. Going down, 4 has its partner outside the seed, but 1 has partner 4 inside it, so the
// start stops just above 1. Going up, the end stops just below 9 in the same way.
void blend_repair_spine_self_int::do_one_pass(bool downwards, QELinterval& seed) const {
  for (std::size_t i = 0; i < crossings_.size(); ++i) {
    crossing const& one = crossings_[downwards ? crossings_.size() - 1 - i : i];
    if (downwards ? one.param > seed.start_pt() : one.param < seed.end_pt()) continue;
    std::vector<crossing> const partners = find_partner_intersections(one);
    if (partners.empty()) {
      QEL_TRACE(blending_module_header, 40, "\n\tPartner curve_curve_int missing at self-intersection point");
      return;
    }
    bool const closes_loop = std::ranges::any_of(partners, [&](crossing const& other) { return seed >> other.param; });
    double const margin = closes_loop ? QELresabs : 0.0;
    seed =
        downwards ? QELinterval(one.param + margin, seed.end_pt()) : QELinterval(seed.start_pt(), one.param - margin);
    if (closes_loop) return;
  }
}

bool test_sf_discontinuity(surface const& sf, bool in_u, double t) {
  BOUNDED_SURFACE const whole(&sf, sf.param_range());
  SVEC probe(&whole);
  return test_sf_discontinuity(probe, in_u, t, QELresnor);
}

// The stored discontinuities are only candidates: a derivative may jump in length while the normal
// stays continuous, so each is tested on the surface itself.
bool any_non_G1_disc(spline const& sf) {
  return std::ranges::any_of(std::array{u_direction, v_direction}, [&](int direction) {
    return std::ranges::any_of(sf.discontinuities(direction, 1),
                               [&](double t) { return test_sf_discontinuity(sf, direction == u_direction, t); });
  });
}

}  // namespace qel
