/*
 * Settles where a blend ends and carries its geometry past that. settle_ends gathers slices for
 * the ends into the blend's list of contacts, may add trial slices beyond them, and copies the
 * outermost into kept. It then empties the list, lengthens the defining curve and the supports,
 * and evaluates the kept slices again, since their parameters may differ on the longer curve.
 * These steps share the list and the swept surface, so their order matters: slices are gathered
 * before the curve changes, and calibrated both before and after.
 */
#include "blnd/blend_stage1_geom_var/end_extension.hpp"

#include <algorithm>
#include <cmath>
#include <memory>

#include "blnd/blend_attrib/blend_kinds.hpp"
#include "blnd/blend_attrib/var_blend.hpp"
#include "blnd/blend_stage1_geom/approx_geometry_output.hpp"
#include "blnd/blend_stage1_geom_var/cross_section_relaxation.hpp"
#include "blnd/blend_stage1_geom_var/slice_checks.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/sections.hpp"
#include "blnd/blend_util_init/blend_options.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/base/messages/blend_surface.hpp"
#include "kernel/blend_surfaces/list_of_contacts.hpp"
#include "kernel/blend_surfaces/var_blend_spl_sur.hpp"
#include "kernel/blend_surfaces/vbl_surf.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/geometry/extend.hpp"
#include "kernel/geometry/intcurve.hpp"
#include "kernel/model/entity_list.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/model/topology.hpp"

namespace qel {

namespace {

constexpr double shortest_probe = 1.0 / 40000.0;  // the lengths of probes are shares of the blend's
constexpr double first_probe = 0.074, first_probe_without_look_ahead = 0.075;
constexpr double envelope_factor = 3.0;
constexpr double look_ahead = 4.0;
constexpr double radius_tolerance = 0.25;  // in QELresabs
constexpr int max_probes = 200;
constexpr double natural_extension = 0.1;

// The trial slice beyond one end of the blend.
class end_probe {
 public:
  // Copies the first and last slice, so the list must already hold them but may change afterwards.
  // Multiplied by outwards_, a move away from the blend is positive at either end, though v falls
  // at the start.
  end_probe(ATTRIB_VAR_BLEND& att, blend_end end)
      : att_(att),
        swept_(*att.blend_splsur()),
        which_end_(end),
        outwards_(end == at_start ? -1.0 : 1.0),
        end_(end == at_start ? *att.contacts().first() : *att.contacts().end()),
        other_(end == at_start ? *att.contacts().end() : *att.contacts().first()),
        length_(std::fabs(other_.v - end_.v)) {}

  // Nothing is sought past a closing slice, an illegal v or, under zero_radii_are_not_extended, an
  // end whose radius has come down to zero. The nearer starting place is tried first, and the
  // wanted one only if it differs and the nearer gave nothing.
  std::optional<v_bl_contacts> find() const {
    bool const closed_off = att_.contacts().closing_slice(which_end_) ||
                            !swept_.legal_v_param(end_.v + 0.5 * outwards_ * shortest_probe * length_) ||
                            (zero_radii_are_not_extended() && end_.radius[blend_left] < QELresabs);
    if (closed_off) return std::nullopt;
    double const wanted = held_in_curve(end_.v + outwards_ * first_step()), nearer = clear_of_other_end(wanted);
    std::optional<v_bl_contacts> const found = search(nearer);
    return found || nearer == wanted ? found : search(wanted);
  }

 private:
  double first_step() const {
    double step = (extension_stops_before_negative_radii() ? first_probe : first_probe_without_look_ahead) * length_;
    double const least_slope = level_radii_are_not_falling() ? QELresabs : 0.0;
    // Positive when the radius shrinks going out: at the far end outwards_ is 1 and a slope of
    // -0.2 gives 0.2; at the start a slope of 0.2 does the same.
    if (swept_.envelope() && -outwards_ * att_.eval_end_rad_slope(which_end_ == at_start) > least_slope)
      step *= envelope_factor;
    // Others do so beyond straight edges only: a section that turns with its edge may run into itself there.
    bool const goes_on = !swept_.cross_section()->is_circular() && CUR_is_straight(swept_.def_curve());
    if (att_.radius_form() == fixed_distance || (goes_on && meets_plain_chamfer())) {
      step = std::max(step, reach_of_mitre());
    }
    if (!extension_stops_before_negative_radii()) return step;
    // A start where the radius is already negative gives search both sides of the place where it
    // vanishes, so it can close in on that. A shorter step might return a slice well before it.
    v_bl_contacts const ahead = swept_.eval_springs(end_.v + outwards_ * look_ahead * step, 1);
    return ahead.made() && ahead.radius[blend_left] < 0.0 ? look_ahead * step : step;
  }

  bool meets_plain_chamfer() const {
    EDGE const* const edge = att_.blended_edge();
    if (!edge) return false;
    ENTITY_LIST around;
    for (VERTEX const* vertex : {edge->start(), edge->end()}) sg_q_edges_around_vertex(vertex, around);
    return std::ranges::any_of(around, [](ENTITY const* other) {
      ATTRIB_BLEND const* const blend = qel::find<ATTRIB_BLEND>(other);
      return blend && is_chamfer(blend);
    });
  }

  // Round a sharp corner, the springs of two chamfers meet far beyond its vertex.
  double reach_of_mitre() const {
    constexpr double sharpest_corner = 2.0;  // the tangent of half the turn
    // A width of 3 at speed 1.5 gives 2 * 3 / 1.5, so 4 in v. Zero speed gives 0, which leaves the
    // step as it was.
    double const width = std::max(distance(end_.reference, end_.left_pt()), distance(end_.reference, end_.right_pt()));
    double const speed = end_.along.len();
    return speed > QELresnor ? sharpest_corner * width / speed : 0.0;
  }

  // On what is nearly a ring, each end keeps to its own half of the gap, where the radius goes on from that end.
  double half_way_round(double turn) const {
    constexpr double share = 0.95;
    QELinterval const own = att_.rad_param_range();
    // With a turn of 10 and a blend from 0 to 6 the gap is 4 and the spare 1.9: the far end may go
    // to 7.9 and the start to -1.9, which is 8.1 on the ring, so 0.2 stays between them.
    double const spare = 0.5 * share * (turn - own.length());
    double const farthest = which_end_ == at_start ? own.start_pt() - spare : own.end_pt() + spare;
    return outwards_ * (farthest - end_.v) > 0.0 ? farthest : end_.v;
  }

  // A curve fitted to most of a ring does not know where it comes round to its start.
  double clear_of_other_end(double v) const {
    constexpr double nearly_closed = 0.25;  // of the length
    double const speed = end_.along.len(), gap = distance(end_.reference, other_.reference);
    // Speed times length estimates the arc. At speed 2 over 10, a gap of 4 is under the limit of
    // 5, and the middle lies 0.5 * 4 / 2 = 1 beyond the end. With zero speed the test fails, so
    // the division is not reached.
    if (swept_.def_curve().closed() || !(gap < nearly_closed * speed * length_)) return v;
    double const middle = end_.v + outwards_ * 0.5 * gap / speed;
    return outwards_ * (v - middle) > 0.0 ? middle : v;
  }

  // A curve that is closed but has no period is held to its own range; an open one without a
  // period sets no limit.
  double held_in_curve(double v) const {
    curve const& defining = swept_.def_curve();
    double const turn = defining.natural_period();
    if (!extension_stops_half_way_round() || (turn == 0.0 && !defining.closed())) return v;
    QELinterval const range = defining.param_range();
    double const farthest = turn > 0.0               ? half_way_round(turn)
                            : which_end_ == at_start ? range.start_pt()
                                                     : range.end_pt();
    return outwards_ * (v - farthest) > QELresnor ? farthest : v;
  }

  // The change of v that goes with the tolerance on the radius.
  static double resolution(v_bl_contacts const& slice) {
    // At a slope of 0.5 the tolerance on the radius is worth twice as much in v; on a level radius
    // it is used as it stands.
    double const slope = std::fabs(slice.radius_slope(blend_left)), tolerance = radius_tolerance * QELresabs;
    return slope > QELresnor ? tolerance / slope : tolerance;
  }

  // Steps back until a slice will do. Where the radius goes below zero, it seeks the place where it vanishes.
  std::optional<v_bl_contacts> search(double v) const {
    // While bracketed is set, good and bad lie on either side of the place sought. Say the radius
    // is 1 at v = 0 and vanishes at 4, and negative radii do not pass: a start at 6 sets the
    // bracket, 3 passes, 4.5 fails, 3.75 passes, and so on towards 4. Without a bracket the first
    // slice to pass is returned at once.
    double const tolerance = radius_tolerance * QELresabs;
    double good = end_.v, bad = v;
    bool bracketed = false;
    for (int probe = 0; probe < max_probes; ++probe) {
      v_bl_contacts const slice = swept_.eval_springs(v, 1, &end_);
      double const radius = slice.radius[blend_left];
      if (slice.made() && slice_check(slice, end_, &att_)) {
        if (!bracketed || radius <= tolerance || std::fabs(v - bad) <= resolution(slice)) return slice;
        good = v;
        v = 0.5 * (v + bad);
      } else if (bracketed) {
        bad = v;
        v = 0.5 * (v + good);
        // If a slice fails for some reason other than a negative radius, the bracket is given up
        // and the plain search goes on from the new v.
        bracketed = slice.made() && radius <= -tolerance && std::fabs(good - bad) >= resolution(slice);
      } else if (extension_stops_before_negative_radii() && slice.made() && radius < -tolerance) {
        bracketed = true;
        good = end_.v;
        bad = v;
        v = 0.5 * (v + good);
      } else {
        v = 0.5 * (v + end_.v);
        // From a step of 0.074 of the length, twelve failures in a row bring v within a 40000th of
        // the length from the end, and the search gives up.
        if (std::fabs(v - end_.v) < shortest_probe * length_) return std::nullopt;
      }
    }
    return std::nullopt;
  }

  ATTRIB_VAR_BLEND& att_;
  var_blend_spl_sur& swept_;
  blend_end which_end_;
  double outwards_;
  v_bl_contacts end_;
  v_bl_contacts other_;
  double length_;
};

class end_settler {
 public:
  end_settler(ATTRIB_VAR_BLEND& att, blend_end_sections const& sections, blend_terminators const& terminators)
      : att_(att), swept_(*att.blend_splsur()), sections_(sections), terminators_(terminators) {}

  // Returns 0 or an error code. The patches grow first, since slices are evaluated on them.
  // Parameters are calibrated before keep copies the slices, and again on the rebuilt list, which
  // is checked for two slices because one that cannot be made again is dropped.
  int run(kept_end_slices& kept) {
    grow_corner_patches();
    bool const bounded = swept_.radius_law().type() == VAR_RAD_HOLDLINE && held_blends_end_with_their_holdline();
    if (!(bounded && take_legal_bounds())) {
      if (!take_end_slices(at_start) || !take_end_slices(at_end)) return BL_BLEND_TOO_BIG;
      probe_beyond_ends();
    }
    if (!att_.calibrate_v_params()) return VRBLN_BAD_SLICE;
    keep(kept);
    extend_naturally(kept);
    return att_.contacts().count() >= 2 && att_.calibrate_v_params() ? 0 : VRBLN_BAD_SLICE;
  }

 private:
  std::optional<v_bl_contacts> const& terminator(blend_end end) const {
    return end == at_start ? terminators_.start : terminators_.end;
  }

  // A patch can be followed only so far beyond its range, and a spring that leaves it early may still have to go a long
  // way until the other one has left its face.
  void grow_corner_patches() {
    for (blend_surface_side const side : both_blend_sides) {
      surface const* const on = swept_.support(side).get_surface();
      if (on && SUR_is_vertex_blend(*on)) swept_.extend_blend_support(side, att_.base_v_range());
    }
  }

  // ---- The slices at the ends

  // False when the blend has no end there.
  bool take_end_slices(blend_end end) {
    interval_type const bounded_here = end == at_start ? interval_finite_below : interval_finite_above;
    std::vector<v_bl_contacts> chain;
    if (!legal_range_may_end_a_blend() || swept_.legal_range().type() != bounded_here) {
      chain = att_.get_extreme_slice(end, sections_.at(end));
    } else if (!terminator(end)) {
      if (v_bl_contacts const slice = legal_bound(end); slice.made()) chain.push_back(slice);
    }
    // A terminator stands in for the slice at a legal bound; extend_naturally adds it later, so
    // nothing goes into the list here. An empty chain is a failure only if neither a closing slice
    // nor a terminator marks the end.
    if (chain.empty() && !att_.contacts().closing_slice(end) && !terminator(end)) return false;
    for (v_bl_contacts const& slice : chain) att_.contacts().add(slice);
    return true;
  }

  v_bl_contacts legal_bound(blend_end end) const {
    return swept_.eval_springs(end == at_start ? swept_.legal_range().start_pt() : swept_.legal_range().end_pt(), 1);
  }

  // The ends of a held blend are where its legal range has them.
  bool take_legal_bounds() {
    // On false, run turns to take_end_slices for both ends and then to the probes, which it leaves
    // out when the bounds serve.
    if (swept_.legal_range().infinite()) return false;
    for (blend_end const end : {at_start, at_end}) {
      bool const bounded =
          end == at_start ? swept_.legal_range().bounded_below() : swept_.legal_range().bounded_above();
      if (!bounded) continue;
      v_bl_contacts const slice = legal_bound(end);
      // On a ring the bound may lie so far round that no ball fits there.
      if (!slice.made() || slice.radius[blend_left] < -QELresabs) return false;
      att_.contacts().add(slice);
    }
    for (blend_end const end : {at_start, at_end}) {
      bool const bounded =
          end == at_start ? swept_.legal_range().bounded_below() : swept_.legal_range().bounded_above();
      if (!bounded && !take_end_slices(end)) return false;
    }
    return true;
  }

  void probe_beyond_ends() {
    list_of_contacts& slices = att_.contacts();
    // Chamfers by ranges need it too. Their slices may lie askew to a mitre or a cap, which then cuts past the last
    // one.
    if (swept_.v_closure() == PERIODIC || slices.count() < 2) return;
    std::optional<v_bl_contacts> const before = end_probe(att_, at_start).find();
    if (before) slices.add(*before);
    std::optional<v_bl_contacts> const beyond = end_probe(att_, at_end).find();
    if (beyond) slices.add(*beyond);
  }

  // ---- Extension

  void keep(kept_end_slices& kept) {
    // These have to be copies, because extend_naturally empties the list before it uses them.
    kept.first = *att_.contacts().first();
    kept.last = *att_.contacts().end();
    for (blend_end const end : {at_start, at_end}) {
      v_bl_contacts const* const closing = att_.contacts().closing_slice(end);
      if (!closing) continue;
      std::optional<v_bl_contacts> const at_patch = att_.get_vert_blend_slice(end == at_start);
      kept.closing[end] = at_patch ? *at_patch : *closing;
    }
  }

  void extend_naturally(kept_end_slices const& kept) {
    att_.contacts().remove_all();
    // Taken before the curve is replaced: made_again needs the old range to tell which slices lay
    // beyond it.
    QELinterval const before = swept_.def_curve().param_range();
    // Slices at 0 and 50 give a margin of 5 and a wanted range of -5 to 55. A terminator sets its
    // end at its own v, with no margin.
    double const margin = natural_extension * (kept.last.v - kept.first.v);
    QELinterval const wanted(terminators_.start ? terminators_.start->v : kept.first.v - margin,
                             terminators_.end ? terminators_.end->v : kept.last.v + margin);
    std::unique_ptr<curve> const defining = swept_.def_curve().make_copy();
    QELinterval const reached = extend_curve(*defining, wanted);
    swept_.set_def_curve(*defining);
    if (output_tvk_vr_blend_geom.on()) write_approx_geometry(&swept_.def_curve());
    // The curve may not reach as far as wanted, so the supports are extended only over the part it
    // does reach.
    for (blend_surface_side const side : both_blend_sides) swept_.extend_blend_support(side, wanted & reached);

    for (blend_end const end : {at_start, at_end}) {
      if (terminator(end)) {
        att_.contacts().add(*terminator(end));
      } else {
        v_bl_contacts const slice = made_again(end == at_start ? kept.first : kept.last, before, end);
        if (slice.made()) att_.contacts().add(slice);
      }
      if (!kept.closing[end]) continue;
      v_bl_contacts const closing = made_again(*kept.closing[end], before, end);
      if (closing.made()) end == at_start ? att_.contacts().set_first(closing) : att_.contacts().set_last(closing);
    }
  }

  v_bl_contacts made_again(v_bl_contacts const& slice, QELinterval const& before, blend_end end) const {
    double const v = slices_are_found_again_on_extended_curves()
                         ? adjust_for_natural_extension(&swept_, before, slice, sections_.at(end))
                         : slice.v;
    return swept_.eval_springs(v, 1, &slice);
  }

  ATTRIB_VAR_BLEND& att_;
  var_blend_spl_sur& swept_;
  blend_end_sections const& sections_;
  blend_terminators const& terminators_;
};

// The side whose contact is on an edge, when the other's is in a face.
std::optional<blend_surface_side> edge_side(segend const* end) {
  if (!end) return std::nullopt;
  if (end->left_intercept.coedge() && end->right_intercept.face()) return blend_left;
  if (end->left_intercept.face() && end->right_intercept.coedge()) return blend_right;
  return std::nullopt;
}

// Where the section that touches the intercept's edge meets the defining curve.
std::optional<double> section_on_edge(var_blend_spl_sur const& swept, v_bl_contacts const& slice, intercept const& at,
                                      blend_surface_side side) {
  constexpr double reach = 30.0;  // lengths of the surface
  EDGE const* const edge = at.coedge()->edge();
  if (!edge->geometry()) return std::nullopt;
  BOUNDED_CURVE const crossed(edge->oriented_curve().get(), edge->param_range());
  BOUNDED_CURVE const defining(&swept.def_curve(), enlarge_interval(swept.v_range(), reach * swept.v_range().length()));
  CVEC contact(&crossed, at.edge_par), along(&defining, slice.v);
  blend_surface_side const free_side = side == blend_left ? blend_right : blend_left;
  // The slice may be older than the extension of the supports.
  auto const on_support = [&](blend_surface_side each) {
    SVEC const present = swept.support(each).svec();
    return present.bsf() ? SVEC(present.bsf(), slice.svec[each].uv()) : slice.svec[each];
  };
  SVEC held = on_support(side), free = on_support(free_side);
  // VB_RELAX starts from the constrained point as it stands, so held must first be brought to the
  // contact.
  held.relax(contact.P());
  VB_RELAX relaxation(held, free, contact, along, swept.radius_law(side), swept.radius_law(free_side), swept.convex());
  return relaxation.relax() ? std::optional(relaxation.param()) : std::nullopt;
}

}  // namespace

// kept is filled as soon as the first calibration has passed, so it can hold slices even when the
// result is an error.
int settle_ends(ATTRIB_VAR_BLEND& att, blend_end_sections const& sections, blend_terminators const& terminators,
                kept_end_slices& kept) {
  return end_settler(att, sections, terminators).run(kept);
}

// A slice within the old range, give or take QELresnor, keeps its v, as does one on a curve that
// is not an intcurve. Otherwise the edge's section is tried first, where it applies, and then the
// feet of the two contacts.
double adjust_for_natural_extension(var_blend_spl_sur const* swept, QELinterval const& range,
                                    v_bl_contacts const& slice, segend const* end) {
  // A ring was not extended, and keeps its parameters on every turn.
  if (!swept || !CUR_is_intcurve(swept->def_curve()) || swept->def_curve().periodic() ||
      enlarge_interval(range, QELresnor).contains(slice.v, 0.0)) {
    return slice.v;
  }
  std::optional<blend_surface_side> const side = edge_side(end);
  if (extended_contacts_stay_on_their_edge() && side && swept->radius_law().has_radius_function() &&
      swept->cross_section()->continuity() == section_slope_continuous) {
    std::optional<double> const v = section_on_edge(*swept, slice, end->side_intercept(side_at(*side)), *side);
    if (v) return *v;
  }
  QELinterval const anywhere(interval_infinite);
  double sum = 0.0;
  // Each contact is relaxed to the surface from the old v, starting at u = 0 for the left and 1
  // for the right, and the box sets no bounds on where the foot may lie. Feet at v = 10.2 and 10.4
  // give 10.3.
  for (blend_surface_side const spring : both_blend_sides) {
    QELpar_pos const near(spring == blend_left ? 0.0 : 1.0, slice.v);
    sum += swept->relax_to_foot(slice.contact[spring].P, near, QELpar_box(anywhere, anywhere)).v;
  }
  return 0.5 * sum;
}

}  // namespace qel
