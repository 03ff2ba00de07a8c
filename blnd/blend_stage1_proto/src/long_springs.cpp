/*
 * Cuts two straight springs down to one common interval around an edge, with both ends where the
 * two are clear of their faces. shorten_long_springs first rules out the cases not worth cutting,
 * then has gaps_along list the clear stretches of each spring and place_clear_of_both choose a
 * place in a gap common to both, once below the edge and once above. The same parameters are used
 * on both curves throughout. The springs are limited only at the very end, so an early return
 * leaves them as they were.
 */
#include "blnd/blend_stage1_proto/src/long_springs.hpp"

#include <algorithm>
#include <array>
#include <optional>
#include <vector>

#include "blnd/blend_stage1_support/support_face.hpp"
#include "kernel/boolean/face_crossings.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/boxes.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

bool has_many_edges(FACE const* face) {
  // The box itself is not used; the call has to come before loop_bounds() is read.
  get_face_box(face);
  return face->loop_bounds() != nullptr;
}

// Where the spring is clear of its face, from one end of the range to the other. None if it never crosses the boundary.
std::vector<QELinterval> gaps_along(support_face const& support, QELinterval const& range) {
  // A copy is limited here, so the spring keeps its full length until both ends have been chosen.
  surf_surf_int line(support.point_curve->cur()->make_copy());
  line.cur->limit(range);
  std::vector<QELinterval> gaps;
  double from = range.start_pt();
  bool is_out = true;
  face_face_list const crossings = trim_line_to_face(support.face(), line);
  // For a range of 0 to 10 with the spring entering the face at 3 and leaving it at 7, the first
  // crossing closes the gap 0 to 3, and the one from 7 to 10 is added after the loop.
  for (face_face_int const& crossing : records_of(crossings)) {
    if (is_out && crossing.before == cont_out && crossing.param > from) gaps.emplace_back(from, crossing.param);
    is_out = crossing.after == cont_out;
    from = crossing.param;
  }
  if (crossings && is_out && range.end_pt() > from) gaps.emplace_back(from, range.end_pt());
  return gaps;
}

// The middle of the common gap that is nearest to the end of the range, and past `least`.
std::optional<double> place_clear_of_both(std::vector<QELinterval> const& left, std::vector<QELinterval> const& right,
                                          double least, bool at_high) {
  std::optional<double> found;
  for (QELinterval const& one : left) {
    for (QELinterval const& other : right) {
      QELinterval const common = one & other;
      if (common.empty() || common.length() < QELresfit) continue;
      // The middle keeps the cut away from both boundaries: gaps of 0 to 3 and 1 to 5 share 1 to
      // 3, which gives 2.
      double const middle = common.mid_pt();
      if (at_high ? middle < least : middle > least) continue;
      if (!found || (at_high ? middle > *found : middle < *found)) found = middle;
    }
  }
  return found;
}

}  // namespace

void shorten_long_springs(support_face& left, support_face& right, EDGE const* edge) {
  constexpr double reach_in_lengths = 16.0, least_share = 0.25;
  std::array const supports{&left, &right};
  auto const is_straight_spring = [](support_face const* support) { return is_straight(support->point_curve->cur()); };
  if (!edge || !edge->geometry() || !CUR_is_straight(edge->geometry()->equation()) ||
      !std::ranges::all_of(supports, is_straight_spring) ||
      std::ranges::none_of(supports, [](support_face const* support) { return has_many_edges(support->face()); }))
    return;

  QELinterval whole = left.point_curve->cur()->param_range(), beside;
  for (support_face const* support : supports) {
    curve const& spring = *support->point_curve->cur();
    whole &= spring.param_range();
    for (QELposition const& end : {edge->start_pos(), edge->end_pos()}) beside |= QELinterval(spring.foot_param(end));
  }
  // If the edge covers 0 to 1, the reach is 16, so the low end must lie at -8 or below and the
  // high end at 9 or above. If the interval searched is 33 long, the springs must have at least
  // 132 in common for the cut to be made.
  double const reach = reach_in_lengths * beside.length();
  QELinterval const near = enlarge_interval(beside, reach) & whole;
  if (!whole.finite() || near.length() > least_share * whole.length()) return;

  std::vector<QELinterval> const on_left = gaps_along(left, near), on_right = gaps_along(right, near);
  std::optional<double> const low = place_clear_of_both(on_left, on_right, beside.start_pt() - 0.5 * reach, false);
  std::optional<double> const high = place_clear_of_both(on_left, on_right, beside.end_pt() + 0.5 * reach, true);
  if (!low || !high) return;
  for (support_face const* support : supports) support->point_curve->cur()->limit({*low, *high});
}

}  // namespace qel
