/*
 * Works out the section at which the blend of an edge stops short of a blended vertex. Ready
 * answers come first: the simple method if its option is on, the end slice of a variable blend, or
 * a point section where the blend has shrunk to nothing. Otherwise section_chooser gathers
 * candidates on the spine, from the crossings of the springs and from setbacks, and settles on one
 * kind of section, which make_planned_section then builds. All candidates are compared by their
 * spine parameters, so those of a periodic spine must first be brought to the same turn.
 */
#include "blnd/blend_stage1/src/vertex_edge_geometry.hpp"

#include <algorithm>
#include <vector>

#include "blnd/blend_attrib/blend_stops.hpp"
#include "blnd/blend_attrib/var_blend.hpp"
#include "blnd/blend_attrib/vertex_blend.hpp"
#include "blnd/blend_stage1/rolling_ball_vertex.hpp"
#include "blnd/blend_stage1/vertex_sections.hpp"
#include "blnd/blend_stage1_protoend_vblend/edge_end_sections.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "blnd/blend_util_init/blend_debug.hpp"
#include "blnd/blend_util_init/blend_options.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/geometry/pcurve.hpp"
#include "kernel/geometry/surface.hpp"
#include "kernel/model/topology.hpp"

namespace qel {

namespace {

// Of the largest blend at the vertex, where nothing else says where to stop.
constexpr double invented_setback_ratio = 1.5;

// Indexed by the value of the choice, so the names must stand in the order of the enumerators.
char const* name_of(section_choice choice) {
  static char const* const names[] = {"none", "cc", "cw", "setback", "oblique", "rolling_ball_vbl"};
  return names[static_cast<int>(choice)];
}

// Its methods run in a fixed order: requested setbacks, then ensure_a_candidate, then choose. The
// last may only follow a true answer from the second, because mean_param divides by the number of
// candidates.
class section_chooser {
 public:
  section_chooser(leaving_blend const& blend, ffblend_geom const& geom, end_crossings const& crossings)
      : blend_(blend), geom_(geom), spine_(*geom.spine.cur()), end_(blend.end_data()) {
    for (bool const own : {true, false}) {
      section_candidates& side = plan_.side(own);
      std::optional<spring_crossing> const& crossing = own ? crossings.own : crossings.far;
      // Even a side without a crossing needs a parameter: if neither side is usable,
      // bring_to_one_turn draws the setbacks of a periodic spine towards this one.
      side.at_crossing.t = spine_.param_range().finite() ? spine_.param_range().mid_pt() : 0.0;
      if (!crossing) continue;
      side.crossing = crossing->point;
      side.usable = true;
      side.at_crossing = station_nearest(spine_, crossing->point, crossing->spine_guess);
    }
  }

  void take_requested_setback() {
    // A negative setback means that none was requested.
    if (end_.setback < 0.0) return;
    double const half_difference = 0.5 * end_.setback_diff;
    if (end_.setback_diff_set) {
      // The difference is shared evenly about the setback: 10 with a difference of 4 gives 8 on
      // the left and 12 on the right.
      set_back(end_.setback - half_difference, end_.setback + half_difference);
    } else {
      set_back(0.0, 0.0);
    }
  }

  // False when there is neither a crossing nor a setback, nor a blend large enough to make one up from.
  bool ensure_a_candidate() {
    if (plan_.own.crossing || plan_.far.crossing || has_setback_) return true;
    COEDGE const* const coedge = blend_.coedge();
    // The previous coedge runs into the vertex, so its blend is measured at its end, the other two
    // at their starts. A largest size of 4 puts both setbacks at 6.
    double const largest =
        std::max({size_of_blend(coedge, at_start), size_of_blend(clockwise_neighbour(coedge), at_start),
                  size_of_blend(coedge->previous(), at_end)});
    if (largest < QELresabs) return false;
    set_back(invented_setback_ratio * largest, invented_setback_ratio * largest);
    return true;
  }

  section_plan const& choose(bool distinguished) {
    // Turns the distance tolerance into one of the spine parameter: where the spine moves 2 units
    // per unit of parameter, it is halved.
    double const tol = QELresabs / spine_.eval_deriv_len(mean_param());
    if (spine_.periodic()) bring_to_one_turn(tol);
    // Asked again after ensure_a_candidate, because bring_to_one_turn may have dropped candidates
    // that lie outside the range of the spine.
    if (!plan_.own.usable && !plan_.far.usable && !has_setback_) {
      bl_sys_error(BL_NO_SPR_CUR_INT, blend_.coedge()->start());
    }
    plan_.crossings_differ = !both_usable() || std::fabs(plan_.own.at_crossing.t - plan_.far.at_crossing.t) > tol;
    plan_.choice = through_both_crossings(distinguished);
    if (plan_.choice == section_choice::none) plan_.choice = farthest_candidate();
    QEL_TRACE(blend1_module_header, 30, "\nFinal choice %s", name_of(plan_.choice));
    return plan_;
  }

 private:
  bool both_usable() const { return plan_.own.usable && plan_.far.usable; }
  // Own is the left side when the blend leaves from the start of the edge, and the right side when
  // it leaves from the end.
  section_candidates& side(blend_side side) { return plan_.side((side == left_side) == blend_.from_start()); }

  void set_back(double left_distance, double right_distance) {
    EDGE const* const edge = blend_.coedge()->edge();
    std::unique_ptr<curve> const along = edge->oriented_curve();
    if (!along) raise_missing_geometry(*edge);
    // Only then is the edge parameter handed on as a first guess for the nearest place on the
    // spine.
    bool const follows_edge = !CUR_is_ellipse(spine_) && !rb_surf(geom_.blend_surf.get());
    for (blend_side const which_side : {left_side, right_side}) {
      double const t = end_of_setback(edge, blend_.from_start() ? at_start : at_end,
                                      which_side == left_side ? left_distance : right_distance);
      side(which_side).at_setback =
          station_nearest(spine_, along->eval_position(t), follows_edge ? opt_ref<double const>(t) : NULL_REF);
    }
    has_setback_ = true;
  }

  double mean_param() const {
    double sum = 0.0;
    int count = 0;
    bool const any_crossing = plan_.own.crossing || plan_.far.crossing;
    for (section_candidates const* side : {&plan_.own, &plan_.far}) {
      if (side->crossing) sum += side->at_crossing.t, ++count;
      // Where only one side has a crossing, the setback of the other is left out of the mean.
      if (has_setback_ && (side->crossing || !any_crossing)) sum += side->at_setback.t, ++count;
    }
    return sum / count;
  }

  void bring_to_one_turn(double tol) {
    for (section_candidates* side : {&plan_.own, &plan_.far}) {
      if (side->crossing) side->usable = adjust_spine_param(geom_.spine, tol, side->at_crossing.t);
    }
    // The setbacks stand or fall together: if either is out of range, neither is used.
    has_setback_ = has_setback_ && adjust_spine_param(geom_.spine, tol, side(left_side).at_setback.t) &&
                   adjust_spine_param(geom_.spine, tol, side(right_side).at_setback.t);
    if (!has_setback_) return;

    // The side whose setback has a crossing to go by leads the other.
    section_candidates& leader = side(side(left_side).usable ? left_side : right_side);
    section_candidates& follower = side(side(left_side).usable ? right_side : left_side);
    double const period = spine_.param_period();
    make_params_close(leader.at_setback.t, leader.at_crossing.t, period);
    // Must follow the line above, since a follower without a usable crossing goes by the setback
    // of the leader, which has just been moved.
    make_params_close(follower.at_setback.t, follower.usable ? follower.at_crossing.t : leader.at_setback.t, period);
  }

  section_choice through_both_crossings(bool distinguished) const {
    COEDGE const* const coedge = blend_.coedge();
    // A setback in force, unless it is zero, rules out a section through both crossings, and so
    // does a cusp at the vertex.
    if (!both_usable() || (has_setback_ && end_.setback != 0.0) || cuspate(coedge->start())) {
      return section_choice::none;
    }
    // An oblique section also needs the edges on either side to be alike in convexity, and no
    // difference between the setbacks to have been set.
    if (plan_.crossings_differ && !end_.setback_diff_set &&
        bl_edge_mid_cvx(coedge->previous()->edge()) == bl_edge_mid_cvx(clockwise_neighbour(coedge)->edge())) {
      return section_choice::oblique;
    }
    return distinguished && v_blend_opt_rb.on() ? section_choice::rolling_ball_vbl : section_choice::none;
  }

  bool straddles_seam() const {
    QELinterval spread;
    for (section_candidates const* side : {&plan_.own, &plan_.far}) {
      if (side->usable) spread |= side->at_crossing.t;
      if (has_setback_) spread |= side->at_setback.t;
    }
    // Candidates at 1 and 9 on a period of 10 are 8 apart, more than half a turn, so the short way
    // between them leads over the seam.
    return spine_.periodic() && spread.length() > 0.5 * spine_.param_period();
  }

  section_choice farthest_candidate() const {
    // Half a turn takes the seam out from between the candidates.
    double const shift = straddles_seam() ? 0.5 * spine_.param_period() : 0.0;
    double const middle = geom_.spine.range().finite() ? geom_.spine.range().mid_pt() : spine_.param_range().mid_pt();
    auto const reach = [&](spine_station const& station) {
      // With period 10 and middle 5, candidates at 1 and 9 become 6 and 4, which puts the one at 1
      // beyond the other, as it is across the seam. At the end of the edge the sign is turned, so
      // that a greater reach still means farther from the vertex.
      double const t = station.t + (station.t < middle ? shift : -shift);
      return blend_.from_start() ? t : -t;
    };
    auto const beats_setback = [&](section_candidates const& side) {
      // A crossing is held only against the setback of its own side, and loses a tie.
      return side.usable && (!has_setback_ || reach(side.at_crossing) > reach(side.at_setback));
    };

    // If the crossings are level, the far one leads. An own crossing that leads but falls short of
    // its setback still leaves the far one its chance.
    bool const own_leads = !plan_.far.usable || reach(plan_.own.at_crossing) > reach(plan_.far.at_crossing);
    if (own_leads && beats_setback(plan_.own)) return section_choice::cc;
    return beats_setback(plan_.far) ? section_choice::cw : section_choice::setback;
  }

  // The blend and its geometry are held by reference and must outlive the chooser, as the chooser
  // must outlive the plan that choose returns by reference.
  leaving_blend const& blend_;
  ffblend_geom const& geom_;
  curve const& spine_;
  ffblend_end const end_;
  section_plan plan_;
  bool has_setback_ = false;
};

}  // namespace

std::unique_ptr<segend> bl_vertedge_geom(ATTRIB_VBLEND* att, ENTITY_LIST const& atts, COEDGE* coedge) {
  if (vtx_blnd_simple.on()) {
    // If the simple method yields nothing, the general one below takes over.
    if (std::unique_ptr<segend> section = bl_vertedge_geom_new(att, atts, coedge)) return section;
  }

  leaving_blend const blend(coedge);
  ffblend_geom_ptr geom = blend.geometry(atts);
  if (!geom) return nullptr;
  if (blend.variable()) {
    v_bl_contacts const* const slice = static_cast<ATTRIB_VAR_BLEND*>(blend.face_face())->end_slice(blend.end());
    if (slice) return make_end_slice_section(blend, geom.get(), *slice);
  }

  double const setback = blend.end_data().setback;
  if (setback >= 0.0 && blend.shrunk_to_point(*geom)) {
    // A blend without size at this end has no springs to go by, so only a positive setback can
    // place the section.
    if (setback == 0.0) bl_sys_error(BL_SETBACK_MISSING, coedge->edge());
    return blend.make_point_section(*geom);
  }

  end_crossings const crossings = find_end_crossings(coedge, atts, geom);
  section_chooser chooser(blend, *geom, crossings);
  bool distinguished = false;
  // The requested setback is passed over only if both conditions hold, but distinguished goes to
  // the chooser either way.
  if (rb_vtx_blnd_possible(coedge->start(), coedge, atts, distinguished) && att->bl_v_auto() == bl_v_auto_linear) {
    QEL_TRACE(blend1_module_header, 30, "\nRolling ball vb will be made regardless of setbacks");
  } else {
    chooser.take_requested_setback();
  }
  if (!chooser.ensure_a_candidate()) return nullptr;
  return make_planned_section(blend, geom.get(), chooser.choose(distinguished));
}

double size_of_blend(COEDGE const* coedge, blend_end end) {
  if (ATTRIB_FFBLEND const* att = find_ffblend_attrib(coedge->edge())) {
    // The flag is true where this end of the coedge is the start of the edge, as at the end of a
    // reversed coedge.
    return att->blend_size((coedge->sense() == FORWARD) == (end == at_start));
  }
  QEL_TRACE(blend1_module_header, 30, "\nERROR: No ffblend att here: should not happen");
  return 0.0;
}

void make_params_close(QELparameter& t, QELparameter reference, double period) {
  // With period 10, a parameter of 1 becomes 11 beside a reference of 9.
  t = nearest_periodic(t, period, reference);
}

bool adjust_spine_param(point_cur const& spine, double tol, QELparameter& t) {
  QELinterval const range = spine.range();
  if (range.empty()) return false;
  double const period = spine.cur()->param_period();
  // On a range from 2 to 5 with period 10, a parameter of 13 becomes 3 and is accepted. The
  // parameter may be changed even when the answer is false.
  if (period > 0.0 && range.finite()) t = reduce_to_range(enlarge_interval(range, tol), period, t);
  return range.contains(t, tol);
}

}  // namespace qel
