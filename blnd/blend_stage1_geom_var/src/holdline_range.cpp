/*
 * Decides how far a march along a holdline may go and stores the answer on the blend surface as
 * its legal and soft ranges. The edges round the face that carries the holdline are scanned for
 * those that run along the reference curve, and their stretches are merged into one. Each end of
 * the merged stretch is then asked whether it stops the march, which needs the scan to be
 * complete. A blend that shrinks to a point at an end of its range stops there whatever the
 * boundary says.
 */
#include <algorithm>
#include <cmath>
#include <optional>

#include "blnd/blend_attrib/face_face_blend.hpp"
#include "blnd/blend_stage1_geom_var/holdline_march.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/blend_surfaces/var_blend_spl_sur.hpp"
#include "kernel/geometry/analytic_curves.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

// How the march is to treat one end.
struct range_limit {
  bool known = false;
  bool stops = false;
  double v = 0.0;
};

// The part of a face's boundary that runs along the reference curve.
class boundary_along {
 public:
  boundary_along(held_blend const& blend, curve const& reference)
      : blend_(blend),
        reference_(reference),
        range_(reference.param_range()),
        turn_(held_blends_may_go_right_round() ? reference.natural_period() : reference.param_period()),
        middle_(blend.swept->v_range().mid_pt()) {}

  void scan(FACE const* face) {
    for (COEDGE* const coedge : coedges_of(face)) {
      // Edges that carry a blend of their own do not count as boundary. One that goes right round
      // covers the whole curve by itself, so the scan ends with it.
      if (!coedge->edge() || find_ffblend_attrib(coedge->edge())) continue;
      if (goes_right_round(coedge)) return;
      std::optional<QELinterval> const covered = stretch_along(coedge);
      if (covered) take(*covered, coedge);
    }
  }

  range_limit limit(bool low) const {
    range_limit found;
    found.v = low ? covered_.start_pt() : covered_.end_pt();
    if (ring_) return {true, true, found.v};
    EDGE* const beyond = beyond_[low];
    if (covered_.empty() || !beyond_[0] || !beyond_[1] || beyond_[0] == beyond_[1]) return found;
    found.stops = tangent(beyond);
    // An end where the boundary does not turn off smoothly is known only if the stretch reaches
    // the end of the curve. With a curve over 0 to 10 and a stretch from 2 to 10, neither end
    // tangent, the high end is known and the low one is not.
    found.known =
        found.stops || (low ? found.v < range_.start_pt() + QELresnor : found.v > range_.end_pt() - QELresnor);
    return found;
  }

 private:
  static bool tangent(EDGE* edge) {
    return edge->get_convexity() == edge_cvty_unknown ? bl_edge_mid_smooth(edge)
                                                      : is_tangent_cvty(edge->get_convexity());
  }

  // Sets t even when the point is off the curve; stretch_along relies on that for the middle of an
  // edge.
  bool on_reference(QELposition const& point, double& t) const {
    QELposition foot;
    t = reference_.point_perp(point, foot);
    return same_point(point, foot);
  }

  bool goes_right_round(COEDGE const* coedge) {
    double t = 0.0;
    if (!held_blends_may_go_right_round() || turn_ == 0.0 || !blend_.edge || !blend_.edge->closed() ||
        !coedge->edge()->closed() || !on_reference(coedge->start_pos(), t) ||
        !on_reference(coedge_mid_pos(coedge), t)) {
      return false;
    }
    // The test of the middle has overwritten t, so the start is projected again.
    on_reference(coedge->start_pos(), t);
    covered_ = QELinterval(t, t + turn_);
    ring_ = true;
    return true;
  }

  // On that side of the parameter, as the reference curve may have faint kinks between its edges.
  bool runs_along(QELunit_vector const& direction, double t, int side) const {
    return biparallel(direction, reference_.eval_direction(t, side), QELresnor);
  }

  // Placed in the turn of the reference curve that the blend is on.
  std::optional<QELinterval> stretch_along(COEDGE const* coedge) const {
    double start, end, middle;
    if (!on_reference(coedge->start_pos(), start) || !on_reference(coedge->end_pos(), end)) return std::nullopt;
    on_reference(coedge_mid_pos(coedge), middle);
    // The middle tells which way the edge runs along the curve, and so on which side of each end
    // to take the direction. With a turn of 10, a start at 9 and a middle at 1, the start counts
    // as -1, which makes it a rising edge. If the blend's own middle is at 11, an end at 3 then
    // gives a stretch from 9 to 13.
    int const onward = nearest_periodic(start, turn_, middle) < middle ? 1 : -1;
    if (!runs_along(coedge_start_dir(coedge), start, onward) || !runs_along(coedge_end_dir(coedge), end, -onward)) {
      return std::nullopt;
    }
    middle = nearest_periodic(middle, turn_, middle_);
    QELinterval const covered(nearest_periodic(start, turn_, middle), nearest_periodic(end, turn_, middle));
    return turn_ > 0.0 || range_ >> covered ? std::optional(covered) : std::nullopt;
  }

  void take(QELinterval const& covered, COEDGE const* coedge) {
    double t;
    on_reference(coedge->start_pos(), t);
    bool const with_curve = dot(coedge_start_dir(coedge), reference_.eval_direction(t)) > 0.0;
    // Both comparisons need the stretch as it was, so the merge comes last. An edge that runs
    // against the curve has its low neighbour after it in the loop, not before.
    if (covered_.empty() || covered.start_pt() < covered_.start_pt()) {
      beyond_[true] = (with_curve ? coedge->previous() : coedge->next())->edge();
    }
    if (covered_.empty() || covered.end_pt() > covered_.end_pt()) {
      beyond_[false] = (with_curve ? coedge->next() : coedge->previous())->edge();
    }
    covered_ |= covered;
  }

  held_blend const& blend_;
  curve const& reference_;
  QELinterval range_;
  double turn_;
  double middle_;
  QELinterval covered_;
  EDGE* beyond_[2] = {nullptr, nullptr};  // Past the two ends, indexed by whether it is the low one.
  bool ring_ = false;
};

bool shrinks_to_point(var_blend_spl_sur const& swept, double v) {
  v_bl_contacts const slice = swept.eval_springs(v, 0);
  return slice.made() && std::fabs(slice.radius[blend_left]) < QELresabs &&
         std::fabs(slice.radius[blend_right]) < QELresabs && same_point(slice.left_pt(), slice.right_pt());
}

std::optional<blend_surface_side> held_side(var_blend_spl_sur const& swept) {
  for (blend_surface_side const side : both_blend_sides) {
    if (swept.support(side).type() == blend_support_surface && swept.support(side).has_holdline()) return side;
  }
  return std::nullopt;
}

}  // namespace

void set_legal_range_for_hl_marching(held_blend const& blend, curve const& reference) {
  if (!blend.swept || !blend.faces[0] || !blend.faces[1]) return;
  std::optional<blend_surface_side> const side = held_side(*blend.swept);
  if (!side) return;
  boundary_along boundary(blend, reference);
  boundary.scan(blend.face(*side));
  range_limit low = boundary.limit(true), high = boundary.limit(false);
  QELinterval const v_range = blend.swept->v_range();
  // The nearer of the two stops wins: a boundary that ends at -2 gives way to a point at 0.
  if (shrinks_to_point(*blend.swept, v_range.start_pt())) {
    low = {true, true, low.known ? std::max(low.v, v_range.start_pt()) : v_range.start_pt()};
  }
  if (shrinks_to_point(*blend.swept, v_range.end_pt())) {
    high = {true, true, high.known ? std::min(high.v, v_range.end_pt()) : v_range.end_pt()};
  }
  if (!low.known && !high.known) return;
  // Two known ends that both let the march through put no limit on it, so the surface keeps its
  // ranges.
  if (low.known && high.known && !low.stops && !high.stops) return;

  // An end that the boundary does not give is that of the reference curve.
  if (!low.known) low = {false, false, reference.param_range().start_pt()};
  if (!high.known) high = {false, false, reference.param_range().end_pt()};
  interval_type const kind = low.stops && high.stops ? interval_finite
                             : low.stops             ? interval_finite_below
                             : high.stops            ? interval_finite_above
                                                     : interval_infinite;
  // The legal range is bounded only where an end stops the march, while the soft range is finite
  // at both ends and so gives holdline_march a limit even at an open one. If 0 stops and 10 does
  // not, the legal range is bounded below at 0 and the soft one is 0 to 10.
  blend.swept->set_legal_range(QELinterval(kind, low.v, high.v));
  blend.swept->set_soft_range(QELinterval(interval_finite, low.v, high.v));
}

}  // namespace qel
