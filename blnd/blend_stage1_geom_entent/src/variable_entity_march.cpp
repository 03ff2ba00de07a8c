// Walking along a variable-radius blend between two given entities, to find how far it runs.
#include <algorithm>
#include <cmath>
#include <optional>

#include "blnd/blend_attrib_entent/variable_entity_blend.hpp"
#include "blnd/blend_stage1_geom_entent/src/sound_slices.hpp"
#include "blnd/blend_stage1_geom_var/marching_step.hpp"
#include "blnd/blend_util_geom/earmark.hpp"
#include "blnd/blend_util_geom/support_entity.hpp"
#include "blnd/blend_util_init/blend_context.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/base/errors.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/model/topology.hpp"

namespace qel {

namespace {

// Caps each step, and serves as the step itself until a slice with derivatives gives another: on a
// range 4 long it is 0.5.
constexpr double longest_share = 0.125;  // of the defining curve's range
// Bounds the retries for one step, which by then is less than a millionth of its first length.
constexpr int max_halvings = 21;

// Either of the last two makes the march shorten its step, but only past_edge gives it a place to
// close in on.
enum edge_side { clear_of_face, unusable_slice, past_edge };

// Whether the ball has run past the edge that it rests on. Only a blend between an edge and a face can.
edge_side far_slice_ok_new(v_bl_contacts const& slice, v_bl_contacts const& previous, ATT_BL_VR const& blend) {
  if (!usable(slice) || !blend.blend_surface()->has_section(slice)) return unusable_slice;
  support_entity const* const first = blend.support_chain();
  support_entity const* const second = first->next();
  if (!(is_EDGE(first->entity) && is_FACE(second->entity)) && !(is_FACE(first->entity) && is_EDGE(second->entity)))
    return clear_of_face;
  // Without a curve on the left, the right is assumed to be the edge's side; the test below
  // confirms it.
  blend_surface_side const on_edge = slice.cvec[blend_left].bcu() ? blend_left : blend_right;
  blend_surface_side const on_face = on_edge == blend_left ? blend_right : blend_left;
  QELvector const moved = slice.contact[on_edge].P - previous.contact[on_edge].P;
  // A contact that has not moved gives no direction to normalise, so the slice passes.
  if (!slice.cvec[on_edge].bcu() || !slice.svec[on_edge].bsf() || moved.is_zero(QELresnor)) return clear_of_face;
  // There is no face to cut beside the end of the edge.
  bool const is_left = on_edge == blend_left;
  v_bl_contacts there = slice;
  support_entity* const edge = is_left ? blend.left_support() : blend.right_support();
  if (balls_pass_the_end_of_their_edge() && edge->on_support(&there, is_left) == point_outside_face)
    return clear_of_face;
  QELvector const inwards = slice.contact[on_face].P - slice.contact[on_edge].P;
  return centre_over_face(slice, on_edge, normalise(moved), inwards) ? past_edge : clear_of_face;
}

QELvector turn_of(v_bl_contacts const& slice) {
  return cross(slice.right_pt() - slice.centre(), slice.left_pt() - slice.centre());
}

}  // namespace

bool usable(v_bl_contacts const& slice) {
  return slice.made() && std::min(slice.radius[blend_left], slice.radius[blend_right]) >= 0.0;
}

// Tells whether the centre leans from the edge towards the face, seen along the direction of
// travel. With normal (0,0,1), travel (1,0,0) and the face towards (0,-1,0), `across` starts as
// (0,1,0) and is flipped. A centre at (5,-3,4) from the contact loses its 5 along the travel, and
// (0,-0.6,0.8) then gives 0.6, so it is over the face.
bool centre_over_face(v_bl_contacts const& slice, blend_surface_side on_edge, QELunit_vector const& along,
                      QELvector const& inwards) {
  QELunit_vector across = normalise(cross(slice.svec[on_edge].N(), along));
  if (dot(inwards, across) < 0.0) across = -across;
  QELvector const to_centre = slice.centre() - slice.contact[on_edge].P;
  return dot(across, normalise(to_centre - dot(to_centre, along) * along)) > QELresnor;
}

// An earmark takes precedence over the help position, which has to be brought to a parameter on
// the defining curve first.
v_bl_contacts ATT_BL_VR::get_start_slice() const {
  if (!blend_surface_ || (!earmark() && !help_pos())) return v_bl_contacts();
  return make_slice(earmark() ? earmark()->param : def_curve_->foot_param(*help_pos()));
}

// With parameters on the face beside an edge too, whose curvature and normal the march needs.
v_bl_contacts ATT_BL_VR::make_slice(double v, v_bl_contacts const* guess) const {
  v_bl_contacts slice = blend_surface_->eval_springs(v, 1, guess);
  if (!slice.made()) return slice;
  for (blend_surface_side const side : both_blend_sides) {
    if (slice.svec[side].bsf() && !slice.svec[side].has_params()) slice.svec[side].parametrise(slice.contact[side].P);
  }
  return slice;
}

void ATT_BL_VR::start_marching() const {
  bl_vr_ff_thread_ctx& walk = blend_context().bl_vr_ff;
  walk.max_step = walk.last_step = longest_share * blend_surface_->radius_law().param_range().length();
}

double ATT_BL_VR::march_step(v_bl_contacts const& slice, bool forward) const {
  bl_vr_ff_thread_ctx& walk = blend_context().bl_vr_ff;
  // A slice without derivatives can't be measured, so the previous step is used again. The stored
  // step has no sign; the direction is applied only on return.
  if (slice.level > 0) {
    double const tilt = std::fabs(dot(normalise(slice.along), slice.normal));
    walk.last_step = tilt * marching_step(slice, QELresfit, walk.max_step);
  }
  return forward ? walk.last_step : -walk.last_step;
}

ATT_BL_VR::slice_status ATT_BL_VR::march_status(v_bl_contacts& slice, v_bl_contacts const& previous,
                                                v_bl_contacts const& start) const {
  if (!slice.made()) return slice_missing;
  if (left_support()->on_support(&slice, /*left=*/true) == point_outside_face ||
      right_support()->on_support(&slice, /*left=*/false) == point_outside_face)
    return slice_off_support;
  // The two normals of the sections point against each other once the contacts have changed places
  // about the centre.
  if (dot(turn_of(slice), turn_of(previous)) < 0.0) return slice_turned_over;
  // From a start at v = 2 on a range 10 long, the ring closes at 12 going forward or at -8 going
  // back.
  bool const right_round = blend_surface_->v_closure() == PERIODIC && !contacts_.empty() &&
                           std::fabs(start.v - slice.v) >= blend_surface_->v_range().length();
  return right_round ? slice_closes_ring : slice_good;
}

void ATT_BL_VR::add_final_slices(v_bl_contacts const& start) {
  contacts_.add(make_slice(start.v));
  contacts_.add(make_slice(start.v + def_curve_->param_range().length()));
}

void ATT_BL_VR::settle_legal_range(double last, bool forward, bool ran_too_far) {
  QELinterval const marched = forward ? QELinterval(contacts_.first()->v, last) : QELinterval(last, contacts_.end()->v);
  QELinterval const& legal = blend_surface_->legal_range();
  // An unbounded legal range stays as it is unless the ball ran past its edge; then the marched
  // stretch replaces whatever was there.
  if (ran_too_far || (legal.finite() && !(legal >> marched))) blend_surface_->set_legal_range(marched);
}

bool ATT_BL_VR::march(v_bl_contacts const& start, bool forward) {
  backup();
  start_marching();
  return marches_home_in_on_their_end() ? march_new(start, forward) : march_old(start, forward);
}

// Where the ball runs past its edge, this homes in on the place by halving what is left.
bool ATT_BL_VR::march_new(v_bl_contacts const& start, bool forward) {
  v_bl_contacts current = start, last;
  std::optional<double> too_far;
  double v = start.v;
  bool moved = false;
  while (true) {
    ORVOExceptionCheck();
    // Once a bad v is known, each step covers half the way to it: from 3 with 4 too far, to 3.5
    // and then 3.75. The signs carry through, so this works in both directions.
    double step = too_far ? 0.5 * (*too_far - v) : march_step(current, forward);
    if (std::fabs(step) < QELresnor) break;
    v += step;
    // Slices already in the list are walked over, not made twice.
    if (v_bl_contacts const* const known = contacts_.locate(v, QELresnor)) {
      current = *known;
      moved = true;
      continue;
    }
    v_bl_contacts slice = make_slice(v, &current);
    edge_side where = far_slice_ok_new(slice, current, *this);
    // Pulls v back towards the current slice: a step of 0.4 from 1 tries 1.4, then 1.2, then 1.1.
    // The failed v must be noted before it is reduced.
    for (int i = 0; i < max_halvings && where != clear_of_face; ++i) {
      if (where == past_edge) too_far = v;
      step *= 0.5;
      v -= step;
      slice = make_slice(v, &current);
      where = far_slice_ok_new(slice, current, *this);
    }
    if (where != clear_of_face) break;
    slice_status const status = march_status(slice, current, start);
    if (status == slice_closes_ring) {
      add_final_slices(start);
      return true;
    }
    if (status != slice_good) {
      // Kept out of the list until the range is settled, since that reads the list's end slices.
      last = slice;
      break;
    }
    contacts_.add(slice);
    current = slice;
    moved = true;
  }
  // If the failing slice could not be made, the range stops at the last good one. Without any move
  // there is nothing to settle.
  if (moved) settle_legal_range(last.made() ? last.v : current.v, forward, too_far.has_value());
  contacts_.add(last);
  return false;
}

}  // namespace qel
