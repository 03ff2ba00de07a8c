// How far to go from one slice to the next, and where a support or the blend itself says to stop on the way.
#include <algorithm>
#include <cmath>
#include <numbers>
#include <optional>
#include <utility>

#include "blnd/blend_attrib_concurrent/march_record.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/support_entity.hpp"
#include "kernel/geometry/analytic_curves.hpp"
#include "kernel/model/topology.hpp"

namespace qel {

namespace {

constexpr int disc_order = 3;
// A value this close to either slice counts as reached, not crossed, so a slice already placed on
// a discontinuity does not find it again.
constexpr double param_tolerance = 1.0e-7;

// An edge has a single parameter, so in_u makes no difference there.
double support_param(blend_slice const& slice, int side, bool in_u) {
  if (slice.support_type[side] == support_is_edge) return slice.get_esupp_t(side);
  QELpar_pos const uv = slice.get_fsupp_uv(side);
  return in_u ? uv.u : uv.v;
}

// The cosine falls as the angle grows, so a result below the limit means too sharp a turn.
bool turns_too_far(blend_slice const& from, blend_slice const& to) {
  return normalise(from.get_spine_dir()) % normalise(to.get_spine_dir()) < min_step_cosine;
}

}  // namespace

void march_record::estimate_step_size(blend_slice* slice, bool first) {
  if (turns_on_the_spot()) return;
  if (first) {
    // A negative value switches off the growth limit below, as there is no earlier step to compare
    // with.
    prev_step = -1.0;
    max_step = 4.0 * radius(0.0, 0);
    if (analytic_kind != marched_blend && is_ellipse(analytic_spine.get())) {
      // The factors come to 75 degrees of arc: 0.8333 times a quarter turn, so a radius of 10
      // allows about 13.09.
      double const major = as<ellipse>(analytic_spine.get())->major_axis_length();
      if (major > QELresabs) max_step = major * 0.8333 * std::numbers::pi * 0.5;
    }
  }
  if (slice) step = slice->curvature_step_size(QELresfit);
  // Steps grow by at most 1.3 times, from 2 to 2.6 for instance, but may shrink at once.
  if (prev_step > 0.0) step = std::min(step, 1.3 * prev_step);
  // Stored before the cap is applied, so the next growth limit starts from the uncapped value.
  prev_step = step;
  if (step > max_step) step = step_override > 0.0 ? step_override : max_step;
}

// Fills four lists, indexed by twice the side plus the direction. The curve of an edge uses the
// first of its pair, which matches the test for u in stepped_over_discontinuity.
void march_record::load_support_discontinuity_lists() {
  for (int const side : {0, 1}) {
    std::vector<double>* const found = &disc_params[2 * side];
    if (support_surface[side]) {
      for (int const direction : {u_direction, v_direction}) {
        found[direction] = support_surface[side]->sf().discontinuities(direction, disc_order);
      }
    } else if (support_curve[side]) {
      found[0] = support_curve[side]->cu().discontinuities(disc_order);
    }
  }
}

std::optional<support_disc> march_record::stepped_over_discontinuity(blend_slice const& from,
                                                                     blend_slice const& to) const {
  // Index 3, for example, is side 1 in v. The first crossing in list order is returned, which need
  // not be the one nearest to `from`.
  for (int i = 0; i < 4; ++i) {
    if (disc_params[i].empty()) continue;
    double const here = support_param(from, i / 2, i % 2 == 0);
    double const there = support_param(to, i / 2, i % 2 == 0);
    auto const [low, high] = std::minmax(here, there);
    for (double const value : disc_params[i]) {
      if (low + param_tolerance < value && value < high - param_tolerance)
        return support_disc{i / 2, i % 2 == 0, value};
    }
  }
  return std::nullopt;
}

// As the crossing found first may not be the nearest, the test is repeated between `previous` and
// the slice just made until nothing lies between them. Null means that nothing was crossed or that
// no slice could be made there; if a later pass fails, the nearest slice so far is used.
std::unique_ptr<blend_slice> march_record::disc_slice_inbtw_slices(blend_slice* previous, blend_slice* stepped) {
  constexpr int most_passes = 10;
  std::unique_ptr<blend_slice> nearest;
  for (int pass = 0; pass < most_passes; ++pass) {
    std::optional<support_disc> const crossed = stepped_over_discontinuity(*previous, nearest ? *nearest : *stepped);
    if (!crossed) break;
    std::unique_ptr<blend_slice> made;
    previous->iterate_slice_to_surf_param(crossed->side, crossed->in_u, crossed->value, true, made);
    if (!made) break;
    nearest = std::move(made);
  }
  if (nearest) place_beyond(*previous, *nearest);
  return nearest;
}

void march_record::insert_discontinuity_slices(blend_slice* first, blend_slice const* last) {
  for (blend_slice* slice = first; slice && slice != last && slice->next;) {
    std::optional<support_disc> const crossed = stepped_over_discontinuity(*slice, *slice->next);
    std::unique_ptr<blend_slice> made;
    if (crossed) slice->iterate_slice_to_surf_param(crossed->side, crossed->in_u, crossed->value, true, made);
    if (!made) {
      slice = slice->next;
      continue;
    }
    // `slice` stays where it is, so the next round looks for another crossing before the new
    // slice. The list now owns that slice.
    made->next = slice->next;
    slice->next = made.release();
  }
}

void march_record::place_beyond(blend_slice& previous, blend_slice& slice) const {
  double const chord = distance(previous.spine_pos, slice.spine_pos);
  // The chord is a first value for v, set before the derivatives are evaluated; they are evaluated
  // before the section length is asked for. The length along the spine then replaces it: going
  // backwards from 4 over a length of 1.5 gives 2.5.
  slice.v = previous.v + direction() * chord;
  if (!slice.eval_derivs(2)) sys_error(BL_INTERNAL_ERR);
  double const length = chord > QELresnor ? previous.find_spine_section_length_to(&slice, chord) : chord;
  slice.v = previous.v + direction() * length;
}

// Keeps the list in rising v whichever way the march goes: a backward march puts its new slice in
// front and moves first_slice. Ownership passes to the list.
blend_slice* march_record::link(blend_slice* previous, std::unique_ptr<blend_slice> slice) {
  if (direction() > 0.0) return previous->next = slice.release();
  slice->next = previous;
  return first_slice = slice.release();
}

march_step march_record::get_next_valid_slice(blend_slice* previous) {
  if (turns_on_the_spot()) return turn_to_boundary(previous);
  constexpr int most_attempts = 300;
  // An attempt that yields no slice, or one that turns too far, halves the step. When the step
  // falls below QELresnor or the attempts run out, the result is empty.
  for (int attempt = 0; attempt < most_attempts && step >= QELresnor; ++attempt) {
    if (march_step const last = stop_at_pointy_end(previous, step); last.slice) return last;
    std::unique_ptr<blend_slice> stepped = previous->make_next_slice(direction() * step, nullptr, true);
    if (stepped && !turns_too_far(*previous, *stepped)) {
      if (analytic_kind == marched_blend) {
        if (auto on_disc = disc_slice_inbtw_slices(previous, stepped.get())) stepped = std::move(on_disc);
      }
      // The step tried is remembered before it is replaced by the distance really covered. If a
      // discontinuity cut a step of 2 down to 0.7, step_override is at least 2 and step becomes
      // 0.7.
      step_override = std::max(step_override, step);
      step = direction() * (stepped->v - previous->v);
      return stop_at_intercept(previous, std::move(stepped));
    }
    step *= 0.5;
    prev_step = step;
  }
  return {};
}

// ---- Closing on itself

void update_overlap_box(blend_slice const& first, blend_slice const& second, QELbox& box) {
  constexpr double margin = 0.1;
  QELvector const chord = second.spine_pos - first.spine_pos;
  // The slack keeps the box from being flat when the chord runs along an axis; a chord of 2 adds
  // 0.2 on each side.
  double const slack = margin * chord.len();
  QELvector const corner(slack, slack, slack);
  QELbox const tight(first.spine_pos, second.spine_pos);
  box = QELbox(tight.low() - corner, tight.high() + corner);
}

bool completed_loop(blend_slice const& slice, QELbox const& box, blend_slice const& reference, bool forwards) {
  if (!(box >> slice.spine_pos)) return false;
  QELvector const beyond = slice.spine_pos - reference.spine_pos;
  if (beyond.len() < QELresabs) return true;
  // Inside the box but away from the reference, the loop is complete only once the slice has
  // passed it in the direction of travel.
  double const along = slice.get_spine_dir() % beyond;
  return forwards ? along > 0.0 : along < 0.0;
}

blend_slice* march_record::snap_to_first_slice(blend_slice const& reference, blend_slice* previous, blend_slice* last) {
  std::unique_ptr<blend_slice> closing = reference.copy();
  place_beyond(*previous, *closing);
  for (point_face_containment& where : closing->containment) {
    if (where == point_unknown_face) where = point_inside_face;
  }
  closed_loop = true;
  // `last` must be the slice next to `previous` at the growing end. It is unlinked before it is
  // deleted, and the closing copy takes its place with v carried on from `previous`.
  if (direction() > 0.0) {
    previous->next = nullptr;
  } else {
    first_slice = previous;
  }
  delete last;
  return link(previous, std::move(closing));
}

}  // namespace qel
