/*
 * Finds cross-section slices of a variable blend, each fixed by one parameter v on the defining
 * curve. One path starts from a recorded section: a one-unknown relaxation moves v until a
 * spring's contact is level with the section's end, and if that is not enabled or fails, v is
 * worked out from the section's own geometry. The other path walks the coedges round a support's
 * loop and returns the first slice where the spring crosses an edge or a neighbouring blend's
 * spring. Both evaluate slices on the blend surface and pass a known slice along as the starting
 * point where there is one.
 */
#include "blnd/blend_stage1_geom_var/section_slices.hpp"

#include <algorithm>

#include "blnd/blend_attrib/var_blend.hpp"
#include "blnd/blend_stage1_geom_var/cross_section_relaxation.hpp"
#include "blnd/blend_util_geom/sections.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/blend_surfaces/var_blend_spl_sur.hpp"
#include "kernel/geometry/pcurve.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

constexpr double greatest_tangent_change = 20.0;  // in QELresnor, of edges that continue each other
// Compared with the cosine of an angle, so the way to the intercept may stray about 32 degrees
// from the curve's direction.
constexpr double least_alignment = 0.85;          // of the way to an intercept with the defining curve
constexpr double tolerances_beyond = 5.0;         // from a tolerant edge to the slice that clears it

// Starts an evaluator from the intercept's coedge, and moves it to the section's end.
bool seek_contact(SVEC& contact, segend const& section, blend_side side, blend_end end, ATTRIB_VAR_BLEND& att) {
  COEDGE const* const coedge = section.side_intercept(side).coedge();
  // Giving up here makes the whole exact search fail, so that the caller falls back on
  // v_param_from_segend.
  if (coedge && is_TCOEDGE(coedge)) return false;
  if (coedge && coedge->geometry() && coedge->face() == att.side_face(side)) {
    double const t = section.side_intercept(side).edge_par;
    // The curve's equation runs in its own direction, so the parameter changes sign on a reversed
    // coedge: 3 is evaluated at -3.
    contact.overwrite(coedge->geometry()->equation().eval_position(coedge->sense() == REVERSED ? -t : t));
  }
  return contact.estimate_and_relax(section.side_pos(side, end));
}

// The v of a cross pcurve that runs straight across the blend.
std::optional<double> constant_v(pcurve const* across) {
  if (!across) return std::nullopt;
  QELinterval const range = across->param_range();
  double const first = across->eval_position(range.start_pt()).v, last = across->eval_position(range.end_pt()).v;
  double const middle = across->eval_position(range.mid_pt()).v;
  // Only the start, middle and end are sampled. Both others must agree with the first in v, or the
  // pcurve gives no answer.
  bool const straight = std::fabs(middle - first) < QELresabs && std::fabs(last - first) < QELresabs;
  return straight ? std::optional(0.5 * (first + last)) : std::nullopt;
}

// The absolute value accepts slices both ahead of and behind the reference. Without a reference,
// or when the slice coincides with it, there is no direction to judge and the slice passes.
bool lies_along(v_bl_contacts const& slice, v_bl_contacts const* reference) {
  if (!reference) return true;
  QELvector const way = slice.reference - reference->reference;
  return way.len() < QELresabs || std::fabs(dot(normalise(way), normalise(reference->along))) > least_alignment;
}

}  // namespace

// The length of the cross product ignores which way each tangent points, so edges may meet start
// to end, start to start or end to end.
bool edges_run_on(EDGE const* a, blend_end a_end, EDGE const* b, blend_end b_end, double tolerance) {
  if (!a || !b || !a->geometry() || !b->geometry()) return false;
  auto const point = [](EDGE const* edge, blend_end end) {
    return end == at_start ? edge->start_pos() : edge->end_pos();
  };
  auto const tangent = [](EDGE const* edge, blend_end end) {
    return end == at_start ? edge_start_dir(edge) : edge_end_dir(edge);
  };
  return same_point(point(a, a_end), point(b, b_end)) && cross(tangent(a, a_end), tangent(b, b_end)).len() <= tolerance;
}

// ---- The relaxation onto a spring's foot

VBL_SPRING_RELAX::VBL_SPRING_RELAX(ATTRIB_VAR_BLEND* att, int level)
    : RELAX(1), att_(att), swept_(att->blend_splsur()), level_(std::max(level, 2)) {}

bool VBL_SPRING_RELAX::initialize(segend const& section, bool at_start, v_bl_contacts const* previous,
                                  opt_ref<double const> guess) {
  // Cleared first, so that after a failure no slice of an earlier search is left and the
  // evaluation methods do nothing.
  slice_.reset();
  if (!swept_ || !section.spine_set) return false;
  // The previous slice's v wins over the guess, and the foot of the spine point is sought only
  // when neither is given.
  double const v = previous ? previous->v : guess ? *guess : swept_->def_curve().foot_param(section.spine_pos);
  // The previous slice may be of a surface that has gone, with the supports that it refers to.
  v_bl_contacts near = swept_->eval_springs(v, 0, previous);
  if (!near.made()) return false;
  for (blend_surface_side const side : both_blend_sides) {
    blend_side const which_side = side_at(side);
    if (!seek_contact(near.svec[side], section, which_side, end_from_flag(at_start), *att_)) return false;
    targets_[side] = section.side_pos(which_side, end_from_flag(at_start));
  }
  // Evaluated again at the full level, now starting from contacts that were already moved to the
  // section's ends.
  v_bl_contacts const slice = swept_->eval_springs(v, level_, &near);
  if (slice.level < level_) return false;
  slice_ = slice;
  // One unknown can satisfy one side only, so the side whose end lies on a coedge drives the
  // search. The right serves when the left has none, even if it has none either.
  side_ = section.left_intercept.coedge() ? blend_left : blend_right;
  return true;
}

// The slice must carry second derivatives, since eval_df reads them. The other target plays no
// part in the steps and is only compared in positions_equal.
void VBL_SPRING_RELAX::initialize(v_bl_contacts const& slice, blend_surface_side side, QELposition const& target,
                                  QELposition const& other_target) {
  slice_ = slice;
  side_ = side;
  targets_[side] = target;
  targets_[side == blend_left ? blend_right : blend_left] = other_target;
}

void VBL_SPRING_RELAX::initialize_params(double* x) {
  if (slice_) x[0] = slice_->v;
}

void VBL_SPRING_RELAX::overwrite(double const* x) {
  if (!slice_) return;
  v_bl_contacts const slice = swept_->eval_springs(x[0], level_, &*slice_);
  // Below level 2 there is no curvature for eval_df, so the slice is dropped. From then on f and
  // df stay as they are and positions_equal is false.
  if (slice.level > 1) {
    slice_ = slice;
  } else {
    slice_.reset();
  }
}

// The signed distance from contact to target along the spring's unit tangent. It is zero when the
// target lies in the plane square to the spring at the contact, even if it is off the spring.
void VBL_SPRING_RELAX::eval_f() {
  if (!slice_) return;
  pt_derivs const& contact = slice_->contact[side_];
  f[0] = dot(targets_[side_] - contact.P, normalise(contact.deriv(1)));
}

// The product rule on eval_f: the first term is the turning of the unit tangent, the second the
// contact's own motion. On a straight spring with derivative (2,0,0), a contact at the origin and
// a target at (3,1,0), f is 3 and df is -2, so a step of 1.5 in v brings f to zero.
void VBL_SPRING_RELAX::eval_df() {
  if (!slice_) return;
  pt_derivs const& contact = slice_->contact[side_];
  QELunit_vector const along = normalise(contact.deriv(1));
  QELvector const turn = perpendicular_part(contact.deriv(2), along) / contact.deriv(1).len();
  df[0][0] = dot(targets_[side_] - contact.P, turn) - dot(contact.deriv(1), along);
}

void VBL_SPRING_RELAX::eval_param_ranges(double* lengths) {
  QELinterval const range = swept_->def_curve().param_range();
  lengths[0] = range.finite() && !range.empty() ? range.length() : unbounded_length;
}

// Both sides must match, although only one was driven to its target. This rejects a foot whose
// opposite contact misses the section.
bool VBL_SPRING_RELAX::positions_equal() {
  return slice_ && slice_->left_pt() == targets_[blend_left] && slice_->right_pt() == targets_[blend_right];
}

// ---- From a section record

std::optional<v_bl_contacts> vbl_slice_from_segend(segend const* section, int level, bool at_start,
                                                   ATTRIB_VAR_BLEND* att, opt_ref<double const> guess,
                                                   v_bl_contacts const* previous, opt_ref<COEDGE*> coedge) {
  if (!section || !att || !att->blend_splsur()) return std::nullopt;
  if (sections_are_met_exactly()) {
    VBL_SPRING_RELAX search(att, level);
    if (search.initialize(*section, at_start, previous, guess) && search.relax()) {
      COEDGE* const matched = section->side_intercept(side_at(search.side())).coedge();
      // The caller's coedge is written only here. It keeps its old value when the side has no
      // coedge or the fallback below is used.
      if (matched) coedge.set(matched);
      return search.slice();
    }
  }
  double const v = v_param_from_segend(*section, end_from_flag(at_start), *att->blend_splsur(), guess);
  v_bl_contacts const slice = att->blend_splsur()->eval_springs(v, level, previous);
  return slice.made() ? std::optional(slice) : std::nullopt;
}

double v_param_from_segend(segend const& section, blend_end which_end, blend_spl_sur& swept,
                           opt_ref<double const> guess) {
  QELposition const ends[] = {section.left_pos(which_end == at_start), section.right_pos(which_end == at_start)};
  // Ends that are out of the plane through the spine point do not share one v, which rules out
  // both shortcuts below.
  bool const skewed = section.spine_set && std::ranges::any_of(ends, [&](QELposition const& end) {
                        return dot(end - section.spine_pos, section.spine_dir) > QELresabs;
                      });
  std::optional<double> const across = skewed ? std::nullopt : constant_v(section.cross_pcurve.get());
  if (across) return *across;

  // A slice is square to the defining curve at its ball's centre, whatever slope the radius still has there. Its
  // contacts move with that slope.
  bool const of_ball =
      section.spine_set && !skewed &&
      std::fabs(distance(ends[0], section.spine_pos) - distance(ends[1], section.spine_pos)) < QELresabs;
  if (of_ball) return swept.def_curve().foot_param(section.spine_pos, guess);

  // Without a guess, the foot of the point midway between the two ends starts both searches.
  double const start = guess ? *guess : swept.def_curve().foot_param(interpolate(0.5, ends[0], ends[1]));
  QELinterval const anywhere(interval_infinite);
  double found[2];
  for (blend_surface_side const side : both_blend_sides) {
    // The left spring is at u = 0 and the right at u = 1.
    QELpar_pos const near(side == blend_left ? 0.0 : 1.0, start);
    found[side] = swept.relax_to_foot(ends[side], near, QELpar_box(anywhere, anywhere)).v;
  }
  if (!skewed) return 0.5 * (found[0] + found[1]);
  // A skewed section spans a range of v, and the outer value is taken so that the blend reaches
  // both ends. With 2.0 and 2.6 found, the start gives 2.0 and the end 2.6, where an unskewed
  // section would give 2.3.
  return which_end == at_start ? std::min(found[0], found[1]) : std::max(found[0], found[1]);
}

// ---- Where a spring leaves its support

namespace {

// The walk round a support's loop.
class boundary_walk {
 public:
  // The search and the surface are held by reference and must outlive the walk. If the starting
  // edge has no variable blend, blend_ is null and each coedge is then treated as a plain edge.
  boundary_walk(v_bl_contacts const* reference, intercept_search const& search, var_blend_spl_sur& swept)
      : reference_(reference), search_(search), swept_(swept), blend_(find_var_ffblend_attrib(search.start->edge())) {}

  std::vector<COEDGE*> coedges() const {
    std::vector<COEDGE*> ring = ring_of(search_.start);
    // The starting coedge stays in front and the others are turned round: A B C D becomes A D C B.
    // Starting from the next then leaves D C B.
    if (!search_.forward) std::reverse(ring.begin() + 1, ring.end());
    if (search_.from_next) ring.erase(ring.begin());
    return ring;
  }

  // Whether the search is over because the blended edge goes on smoothly there.
  bool runs_on(COEDGE const* coedge) const {
    ATTRIB_FFBLEND const* const met = neighbour(coedge);
    return met && edges_run_on(blend_->blended_edge(), search_.end, met->blended_edge(),
                               met_at_start(coedge) ? at_start : at_end, greatest_tangent_change * QELresnor);
  }

  std::optional<v_bl_contacts> slice_at(COEDGE const* coedge) const {
    return neighbour(coedge) ? spring_crossing(coedge) : edge_crossing(coedge);
  }

 private:
  ATTRIB_FFBLEND* neighbour(COEDGE const* coedge) const {
    return blend_ ? find_ffblend_attrib(coedge->edge()) : nullptr;
  }
  // Walking forward, a forward coedge is entered at its edge's start and a reversed one at its
  // end. Walking backward swaps the two.
  bool met_at_start(COEDGE const* coedge) const { return search_.forward != (coedge->sense() == REVERSED); }

  // Reached only when neighbour found a blend, which also means that blend_ is not null.
  std::optional<v_bl_contacts> spring_crossing(COEDGE const* coedge) const {
    ATTRIB_FFBLEND* const met = neighbour(coedge);
    blend_->calibrate_radius(nullptr, nullptr);
    if (auto* const variable = entity_cast<ATTRIB_VAR_BLEND>(met)) variable->calibrate_radius(nullptr, nullptr);
    return blend_->int_spring_crvs(search_.end, side_at(search_.side), met, met_at_start(coedge) ? at_start : at_end,
                                   coedge->sense() == FORWARD ? left_side : right_side);
  }

  std::optional<v_bl_contacts> edge_crossing(COEDGE const* coedge) const {
    EDGE const* const edge = coedge->edge();
    if (!edge->geometry()) return std::nullopt;
    // Trimmed to the edge's range, so that crossings with the curve beyond the edge's ends are not
    // taken.
    std::unique_ptr<curve> const bounded = edge->geometry()->equation().subset(edge->curve_range());
    v_bl_contacts met = swept_.int_spring_curve(search_.side, *bounded, reference_);
    if (!met.made()) return std::nullopt;
    // A slice out of line is left unmoved, as vbl_find_intercept is going to pass over it anyway.
    if (lies_along(met, reference_) && edge->get_tolerance() > 0.0 && slices_clear_tolerant_edges()) {
      clear_tolerant_edge(met, edge->get_tolerance());
    }
    return met;
  }

  void clear_tolerant_edge(v_bl_contacts& slice, double tolerance) const {
    double const speed = slice.contact[search_.side].deriv(1).len();
    // Dividing by the spring's speed turns a distance into a change of v: a tolerance of 0.01 and
    // a speed of 2 give 0.05 / 2 = 0.025. A vanishing speed counts as 1.
    double const step = tolerances_beyond * tolerance / (speed > QELresnor ? speed : 1.0);
    v_bl_contacts const beyond = swept_.eval_springs(slice.v + (search_.end == at_end ? step : -step), 1, &slice);
    // If the surface cannot be evaluated that far, the slice on the edge itself is kept.
    if (beyond.made()) slice = beyond;
  }

  v_bl_contacts const* reference_;
  intercept_search const& search_;
  var_blend_spl_sur& swept_;
  ATTRIB_VAR_BLEND* blend_;
};

}  // namespace

// The result is the first acceptable crossing in the order of the walk, which need not be the
// nearest to the reference. The coedge found is null whenever no slice is returned.
std::optional<v_bl_contacts> vbl_find_intercept(v_bl_contacts const* reference, intercept_search const& search,
                                                var_blend_spl_sur& swept, opt_ref<COEDGE*> found) {
  found.set(nullptr);
  if (!search.start || search.start->next() == search.start) return std::nullopt;
  boundary_walk const walk(reference, search, swept);
  for (COEDGE* const coedge : walk.coedges()) {
    // Tested before any crossing is sought, because a smooth continuation ends the whole search,
    // while an unsuitable crossing only moves it on to the next coedge.
    if (walk.runs_on(coedge)) return std::nullopt;
    std::optional<v_bl_contacts> const slice = walk.slice_at(coedge);
    if (!slice || !lies_along(*slice, reference)) continue;
    found.set(coedge);
    return slice;
  }
  return std::nullopt;
}

}  // namespace qel
