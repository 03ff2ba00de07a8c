/*
 * Steps along a blend with a holdline from one known slice, in one direction, and adds the slices
 * it finds to the caller's list. Each pass of the loop chooses a step from the last slice, moves
 * the parameter, evaluates there, judges the outcome and decides whether to go on. The last slice
 * is also handed to the next evaluation, so each pass depends on the one before. The legal and
 * soft ranges of the surface tell where to stop and must be set before the walk is built.
 */
#include "blnd/blend_stage1_geom_var/holdline_march.hpp"

#include <algorithm>
#include <cmath>
#include <optional>

#include "blnd/blend_stage1_geom_var/marching_step.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/base/errors.hpp"
#include "kernel/blend_surfaces/var_blend_spl_sur.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/splines/bs3_curve.hpp"
#include "kernel/topology/containment.hpp"

namespace qel {

namespace {

constexpr double longest_step = 0.125;  // of the range
constexpr int max_retreats = 21;
constexpr int slices_beyond_end = 2;  // after which an end that nothing stops is reached
constexpr int max_slices = 5000;      // A holdline at right angles to the blend would take ever smaller steps.
constexpr double knot_share = 0.1;    // of the tolerance on knots

// The parameter of a contact in which its support has discontinuities.
struct crossing_watch {
  double param(v_bl_contacts const& slice) const { return slice.svec[side].uv()[direction]; }

  blend_surface_side side;
  int direction;
  std::vector<double> values;
};

class holdline_walk {
 public:
  holdline_walk(held_blend const& blend, v_bl_contacts const& start, list_of_contacts& slices, bool forward)
      : blend_(blend),
        swept_(*blend.swept),
        start_(start),
        slices_(slices),
        sign_(forward ? 1.0 : -1.0),
        max_step_(longest_step * swept_.radius_law().param_range().length()),
        last_step_(max_step_) {
    QELinterval const& legal = swept_.legal_range();
    bounded_ = forward ? legal.bounded_above() : legal.bounded_below();
    // Marched forward, a legal range bounded only below gives bounded_ false and open_ true. An
    // infinite one gives false for both: then no limit applies, and the march ends by the state of
    // its slices, a tiny step or the count.
    open_ = !bounded_ && !legal.infinite();
    QELinterval const& reach = swept_.soft_range();
    limit_ = forward ? reach.end_pt() : reach.start_pt();
  }

  void watch_discontinuities() {
    constexpr int order = 3;
    for (blend_surface_side const side : both_blend_sides) {
      surface const& support = blend_.face(side)->geometry()->equation();
      for (int const direction : {u_direction, v_direction}) {
        watched_.push_back({side, direction, support.discontinuities(direction, order)});
      }
    }
  }

  holdline_result run() {
    v_bl_contacts previous = start_;
    double v = start_.v;
    for (int count = 0; count < max_slices; ++count) {
      ORVOExceptionCheck();
      double step = next_step(previous);
      if (step < QELresnor) break;
      v += sign_ * step;
      bool const last = reaches_end(v);
      if (v_bl_contacts const* const known = slices_.locate(v, QELresnor)) {
        previous = *known;
        if (last) break;
        continue;
      }
      v_bl_contacts const slice = reach(v, step, previous);
      slice_status const status = judge(slice, previous);
      if (status == slice_status::closed) {
        close_ring();
        break;
      }
      if (status == slice_status::usable || status == slice_status::off_face || last) slices_.add(slice);
      if (status == slice_status::usable) refine(previous, slice);
      if (last || !goes_on(status, slice)) break;
      previous = slice;
    }
    result_.marched = true;
    return std::move(result_);
  }

 private:
  enum class slice_status { usable, off_face, missing, turned_over, closed };

  double next_step(v_bl_contacts const& slice) {
    if (slice.level < 1) return last_step_;
    // The cosine of the angle between the two directions scales the step: at 60 degrees it is half
    // of what marching_step allows.
    double const tilt = std::fabs(dot(normalise(slice.along), slice.normal));
    return last_step_ = tilt * marching_step(slice, QELresfit, max_step_);
  }

  // Whether the march ends with this slice; a bound moves it.
  bool reaches_end(double& v) const {
    // The tolerance also catches a v just short of the limit, which would otherwise leave a sliver
    // of a step. Forward with a limit of 10, a v of 10.3 becomes 10.
    if (bounded_ && sign_ * (v - limit_) > -QELresnor) {
      v = limit_;
      return true;
    }
    if (!open_ || !off_face_) return false;
    // goes_on counts the slices that are off the faces at or past the limit; once it has counted
    // two, the next slice is the last.
    if (march_goes_on_off_the_faces()) return beyond_end_ >= slices_beyond_end;
    v = limit_;
    return true;
  }

  static bool too_far(v_bl_contacts const& slice) {
    return !slice.made() || std::min(slice.radius[blend_left], slice.radius[blend_right]) < 0.0;
  }

  // Steps back by halves from a slice that cannot be.
  v_bl_contacts reach(double& v, double& step, v_bl_contacts const& previous) const {
    // Both v and step belong to the caller, so the march resumes from where the retreat ended.
    // From 2.0 with a step of 0.8, v goes 2.8, 2.4, 2.2 while the step goes 0.8, 0.4, 0.2.
    v_bl_contacts slice = swept_.eval_springs(v, 1, &previous);
    if (!march_steps_back_from_bad_slices()) return slice;
    for (int i = 0; i < max_retreats && too_far(slice); ++i) {
      step *= 0.5;
      v -= sign_ * step;
      slice = swept_.eval_springs(v, 1, &previous);
    }
    return too_far(slice) ? v_bl_contacts() : slice;
  }

  // Normal to the section, turning from the right contact to the left. If it points against that
  // of the previous slice, judge takes the section as flipped. A radius of zero gives a zero
  // vector, which does not count as a flip.
  static QELvector turn_of(v_bl_contacts const& slice) {
    return cross(slice.right_pt() - slice.centre(), slice.left_pt() - slice.centre());
  }

  // The contact on the holdline is on its face by definition.
  bool leaves_faces(v_bl_contacts const& slice) const {
    return std::ranges::any_of(both_blend_sides, [&](blend_surface_side side) {
      return !swept_.support(side).has_holdline() && point_in_face(slice.contact[side].P, blend_.face(side), NULL_REF,
                                                                   slice.svec[side].uv()) == point_outside_face;
    });
  }

  slice_status judge(v_bl_contacts const& slice, v_bl_contacts const& previous) const {
    // The order of the tests matters: contacts are used only once the slice is known to be made,
    // and leaving the faces is reported before a flip, so that goes_on may still carry the march
    // further.
    if (!slice.made()) return slice_status::missing;
    curve const& defining = swept_.def_curve();
    bool const beyond_curve =
        march_goes_on_off_the_faces() && !defining.periodic() && !(defining.param_range() >> slice.v);
    if (beyond_curve || leaves_faces(slice)) return slice_status::off_face;
    if (dot(turn_of(slice), turn_of(previous)) < 0.0) return slice_status::turned_over;
    // A ring closes after a whole turn: from 1.0 over a range of length 6, once v reaches 7.0
    // going forward or -5.0 going backward.
    bool const right_round = swept_.v_closure() == PERIODIC && !slices_.empty() &&
                             std::fabs(start_.v - slice.v) >= swept_.v_range().length();
    return right_round ? slice_status::closed : slice_status::usable;
  }

  // An end that nothing stops may be passed a little way off the faces.
  bool goes_on(slice_status status, v_bl_contacts const& slice) {
    if (status != slice_status::off_face) return status == slice_status::usable;
    QELinterval const inside = enlarge_interval(swept_.v_range(), -QELresnor);
    // Within the range of the blend itself, a stretch off the faces is passed over, so that slices
    // beyond it can still be found.
    if (march_goes_on_off_the_faces() && blend_.edge && inside.contains(slice.v, 0.0)) return true;
    if (!open_) return false;
    off_face_ = true;
    if (sign_ * (slice.v - limit_) < 0.0) return true;
    ++beyond_end_;
    return march_goes_on_off_the_faces();
  }

  // The slice that completed the turn is not kept; two fresh ones exactly one range apart are
  // added instead.
  void close_ring() {
    slices_.add(swept_.eval_springs(start_.v, 1));
    slices_.add(swept_.eval_springs(start_.v + swept_.v_range().length(), 1));
    result_.closed = true;
  }

  // Adds a slice where a rising parameter of a contact crosses a discontinuity.
  void refine(v_bl_contacts const& from, v_bl_contacts const& to) {
    if (!march_adds_slices_at_discontinuities()) return;
    for (crossing_watch const& watch : watched_) {
      auto const value = std::ranges::find_if(
          watch.values, [&](double each) { return watch.param(from) < each && each < watch.param(to); });
      if (value == watch.values.end()) continue;
      if (std::optional<v_bl_contacts> const found = bisect(watch, *value, from, to)) {
        result_.disc_params.push_back(found->v);
        slices_.add(*found);
      }
    }
  }

  // Halves the stretch of v, keeping the watched parameter under the value at below and over it at
  // above. For a value of 1.0, a middle slice at 1.05 replaces above and one at 0.97 replaces
  // below. Gives up when a middle slice cannot be made, or when the stretch shrinks to QELresnor
  // without a hit, as where the contact jumps over the value.
  std::optional<v_bl_contacts> bisect(crossing_watch const& watch, double value, v_bl_contacts below,
                                      v_bl_contacts above) const {
    double const tolerance = knot_share * bs3_curve_knottol();
    while (std::fabs(above.v - below.v) > QELresnor) {
      v_bl_contacts const middle = swept_.eval_springs(0.5 * (above.v + below.v), 1, &below);
      if (!middle.made()) return std::nullopt;
      double const miss = watch.param(middle) - value;
      if (std::fabs(miss) < tolerance) return middle;
      (miss < 0.0 ? below : above) = middle;
    }
    return std::nullopt;
  }

  held_blend const& blend_;
  var_blend_spl_sur const& swept_;
  v_bl_contacts const start_;
  list_of_contacts& slices_;
  double sign_;
  double max_step_;
  double last_step_;
  bool bounded_ = false;  // The legal range stops the march.
  bool open_ = false;     // It only ends at the other side.
  double limit_ = 0.0;
  bool off_face_ = false;
  int beyond_end_ = 0;
  std::vector<crossing_watch> watched_;
  holdline_result result_;
};

}  // namespace

holdline_result holdline_march(held_blend const& blend, v_bl_contacts const& start, list_of_contacts& slices,
                               bool forward, bool find_discontinuities) {
  // The walk reads the surface as soon as it is constructed, so these pointers are tested first.
  if (!blend.swept || !blend.faces[0] || !blend.faces[1]) return {};
  holdline_walk walk(blend, start, slices, forward);
  if (find_discontinuities) walk.watch_discontinuities();
  return walk.run();
}

}  // namespace qel
