// Where a spring of a variable-radius blend meets that of the next blend round a vertex.
#include <cmath>

#include "blnd/blend_attrib/const_round.hpp"
#include "blnd/blend_attrib/var_blend.hpp"
#include "blnd/blend_stage1_geom_var/section_slices.hpp"
#include "kernel/blend_surfaces/var_blend_spl_sur.hpp"
#include "kernel/geometry/surface.hpp"
#include "kernel/intersect/linear.hpp"
#include "kernel/model/geometry_holders.hpp"
#include "kernel/model/topology.hpp"

namespace qel {

namespace {

// Finds where the spring of one variable-radius blend meets the spring of a neighbouring blend,
// and returns this blend's slice there, or nothing. The entry point,
// ATTRIB_VAR_BLEND::int_spring_crvs, picks the method by the kind of neighbour. Against another
// variable blend, two sliding springs move together by Newton steps until their contacts coincide.
// Against a constant round, this blend alone slides by the secant method until the ball resting at
// its contact touches the round's other face too. Both searches need the swept surface, so it is
// made first, and both hand each slice to the next evaluation as a guess.
constexpr double meeting_tolerance = 0.01;  // in QELresabs
constexpr int max_newton_steps = 41;
constexpr int max_secant_steps = 20;
constexpr double farthest_search = 1e5;  // from the middle of a blend's range, for its length

double meeting_distance() { return meeting_tolerance * QELresabs; }

double end_of(QELinterval const& range, blend_end end) { return end == at_start ? range.start_pt() : range.end_pt(); }

// One of two variable blends, and its slice as it slides along.
class sliding_spring {
 public:
  // Takes its end from the blend's base range, in the blend's own parameter, so no surface is
  // needed yet. The blend is held by reference and must outlive this object.
  sliding_spring(ATTRIB_VAR_BLEND& blend, blend_end end, blend_side side)
      : blend_(blend), which_end_(end), side_(index_of(side)), end_(end_of(blend.base_v_range(), end)) {}

  // Must succeed before any other call that uses the surface, since away() and move_to()
  // dereference it without a test.
  bool has_surface() const {
    blend_.make_blend_surf();
    return blend_.blend_splsur() != nullptr;
  }
  double end_radius() const { return blend_.eval_end_radius(which_end_ == at_start); }
  // Of the defining curve, away from the corner.
  QELvector away() const {
    QELvector const along = blend_.blend_splsur()->def_curve().eval_deriv(end_);
    // The derivative points towards growing v, which leads out of the blend at its far end, hence
    // the change of sign there.
    return which_end_ == at_start ? along : -along;
  }

  bool start_at(double distance) {
    // Turns a length into a parameter step by the curve's speed at the corner: a distance of 10 at
    // speed 2 is a step of 5, inwards from either end. It is a first guess, exact only if the
    // speed is constant.
    return move_to(end_ + (which_end_ == at_start ? distance : -distance) / away().len());
  }
  // The step is in v, added to where the last slice was really found.
  bool advance(double step) { return move_to(slice_.v + step); }

  pt_derivs const& contact() const { return slice_.contact[side_]; }
  // An uncalibrated blend's slice says nothing of derivatives.
  v_bl_contacts result() const {
    v_bl_contacts found = slice_;
    if (!blend_.calibrated()) found.level = 0;
    return found;
  }

 private:
  bool move_to(double v) {
    QELinterval const range = blend_.blend_splsur()->v_range();
    // Newton steps between nearly parallel springs can be huge. This stops a runaway before the
    // surface is evaluated there, and a range of no length has no scale to judge by.
    if (range.length() <= QELresabs || std::fabs(v - range.mid_pt()) >= farthest_search * range.length()) return false;
    slice_ = blend_.blend_splsur()->eval_springs(v, 1, slice_.level < 0 ? nullptr : &slice_);
    // Level 0 would give the contacts without the derivatives by v that the next Newton step
    // needs.
    return slice_.level > 0;
  }

  ATTRIB_VAR_BLEND& blend_;
  blend_end which_end_;
  blend_surface_side side_;
  double end_;
  v_bl_contacts slice_;
};

// Starts both where the two edges' offset lines cross.
bool start_near_crossing(sliding_spring& own, sliding_spring& other) {
  QELvector const a = own.away(), b = other.away();
  double const across = cross(a, b).len(), along = dot(a, b);
  double const own_radius = own.end_radius(), other_radius = other.end_radius();
  // Parallel edges have no crossing to aim at, so both start at the corner itself.
  if (across < QELresabs) return own.start_at(0.0) && other.start_at(0.0);
  if (std::fabs(along) < QELresabs) return own.start_at(other_radius) && other.start_at(own_radius);
  // The lengths of a and b cancel in the tangent but not in the sine, so only the sine divides by
  // them. With an angle of 60 degrees and both radii 1, each start is 1/0.866 + 1/1.732, about
  // 1.73 from the corner.
  double const sine = across / (a.len() * b.len()), tangent = across / along;
  return own.start_at(other_radius / sine + own_radius / tangent) &&
         other.start_at(own_radius / sine + other_radius / tangent);
}

std::optional<v_bl_contacts> meet_variable(sliding_spring own, sliding_spring other,
                                           std::optional<v_bl_contacts>* other_slice) {
  // The springs are taken by value, so the search moves copies and leaves the caller's pair alone.
  // The other slice is written only on success.
  if (!own.has_surface() || !other.has_surface() || !start_near_crossing(own, other)) return std::nullopt;
  for (int step = 0; step <= max_newton_steps; ++step) {
    pt_derivs const& p = own.contact();
    pt_derivs const& q = other.contact();
    if ((p.P - q.P).is_zero(meeting_distance())) {
      if (other_slice) *other_slice = other.result();
      return own.result();
    }
    double a = 0.0, b = 0.0;
    // Each contact's derivative is by v, so a and b, measured in those derivatives, are steps in v
    // for each blend.
    int_2_lines_3d(p.P, p.deriv(1), q.P, q.deriv(1), a, b);
    // Neither spring would move any more, yet the contacts are still apart: the springs pass each
    // other without meeting.
    if (std::fabs(a) < QELresmch && std::fabs(b) < QELresmch) return std::nullopt;
    // Both steps were worked out from the old contacts before either spring moves; p and q refer
    // to slices that change here.
    if (!own.advance(a) || !other.advance(b)) return std::nullopt;
  }
  return std::nullopt;
}

// How far the ball of a constant round that rests on `face`, at the spring's contact, is from resting on the round's
// other face too.
class round_residual {
 public:
  // Both surfaces are taken facing outwards, so the sign of the height alone says on which side
  // the ball lies: inside the material for a convex round, outside it otherwise.
  round_residual(ATTRIB_FFBLEND& round, blend_side round_side, bool round_at_start, blend_surface_side side)
      : own_(outward_surface(round.side_face(round_side))),
        other_(outward_surface(round.side_face(opposite(round_side)))),
        radius_(round.blend_size(round_at_start)),
        height_(round.convex() ? -radius_ : radius_),
        side_(side) {}

  double radius() const { return radius_; }

  double operator()(v_bl_contacts const& slice) {
    // The parameters come from the blend's own slice but are used on the round's face, so the two
    // must share one parametrisation.
    QELpar_pos const& uv = slice.svec[side_].uv();
    QELposition const centre = slice.contact[side_].P + height_ * own_->eval_normal(uv);
    // Starting from the last foot keeps successive calls on the same part of the surface, so the
    // result depends on the order of calls.
    surface_foot const foot = other_->find_foot(centre, last_foot_ ? opt_ref<QELpar_pos const>(*last_foot_) : NULL_REF);
    last_foot_ = foot.uv;
    // The sign makes the height over the other face positive on the ball's proper side. For a
    // radius of 5, a centre 7 away gives 2, and one 5 away gives 0.
    return (height_ < 0.0 ? -1.0 : 1.0) * dot(centre - foot.point, foot.normal) - radius_;
  }

 private:
  std::unique_ptr<surface> own_;
  std::unique_ptr<surface> other_;
  double radius_;
  double height_;
  blend_surface_side side_;
  std::optional<QELpar_pos> last_foot_;
};

// The secant method along this blend alone.
std::optional<v_bl_contacts> meet_constant(ATTRIB_VAR_BLEND& blend, blend_end which_end, round_residual residual) {
  struct trial {
    v_bl_contacts slice;
    double miss = 0.0;
  };
  blend.make_blend_surf();
  if (!blend.blend_splsur()) return std::nullopt;
  auto const at = [&](double v, v_bl_contacts const* guess) {
    trial made{blend.blend_splsur()->eval_springs(v, 0, guess)};
    // A failed slice keeps a miss of 0, which looks like success, so the level has to be tested
    // before the miss.
    if (made.slice.level >= 0) made.miss = residual(made.slice);
    return made;
  };

  QELinterval const range = blend.v_param_range();
  double const inwards = which_end == at_start ? 1.0 : -1.0, end = end_of(range, which_end);
  // On a reversed blend v is minus the curve's own parameter.
  double const speed = blend.def_curve()->equation().eval_deriv_len(blend.reversed() ? -end : end);
  // The step in v that covers the round's radius at the end's speed; a curve that stands still
  // there gives no such step.
  double const reach = speed > QELresabs ? residual.radius() / speed : 0.0;

  trial last = at(end + inwards * reach, nullptr);
  if (last.slice.level < 0 || std::fabs(last.miss) < meeting_distance()) {
    return last.slice.level < 0 ? std::nullopt : std::optional(last.slice);
  }
  // The secant needs two trials. The second lies a tenth of the reach further in, or a tenth of
  // the range if there was no reach.
  trial next = at(last.slice.v + inwards * 0.1 * (reach > QELresnor ? reach : range.length()), &last.slice);
  for (int step = 0; step <= max_secant_steps && next.slice.level >= 0; ++step) {
    if (std::fabs(next.miss) <= meeting_distance()) {
      if (!blend.calibrated()) next.slice.level = 0;
      return next.slice;
    }
    double const change = next.miss - last.miss;
    // Equal misses give no slope to divide by.
    if (std::fabs(change) < QELresnor) return std::nullopt;
    // If v = 1.0 misses by 0.5 and v = 1.1 by 0.3, the change is -0.2 and the next trial is at 1.1
    // + 0.3 * 0.1 / 0.2 = 1.25.
    double const v = next.slice.v - next.miss * (next.slice.v - last.slice.v) / change;
    last = next;
    next = at(v, &last.slice);
  }
  return std::nullopt;
}

}  // namespace

std::optional<v_bl_contacts> ATTRIB_VAR_BLEND::int_spring_crvs(blend_end end, blend_side side, ATTRIB_FFBLEND* other,
                                                               blend_end other_end, blend_side other_side,
                                                               std::optional<v_bl_contacts>* other_slice) {
  // Cleared first, so that every failure leaves it empty. It stays empty for a constant round too,
  // which has no slice of this kind.
  if (other_slice) other_slice->reset();
  if (!other || edges_run_on(blended_edge(), end, other->blended_edge(), other_end, QELresnor)) {
    return std::nullopt;
  }
  if (auto* const variable = entity_cast<ATTRIB_VAR_BLEND>(other)) {
    return meet_variable({*this, end, side}, {*variable, other_end, other_side}, other_slice);
  }
  if (!is_ATTRIB_CONST_ROUND(other)) return std::nullopt;
  return meet_constant(*this, end, round_residual(*other, other_side, other_end == at_start, index_of(side)));
}

}  // namespace qel
