/*
 * Turns a finished march, a list of slices in order of v, into the surface of the blend and the
 * curves where it touches its supports. assemble_surface picks the way: an analytic surface held
 * by the march is taken over with its springs and spine, otherwise curves fitted through the
 * slices go to the round or chamfer maker. Curves and surface are moved out of the march_record,
 * so a second run would not find them. ffblend_geom_of comes afterwards, since it reads the
 * point_curve of both supports and the spine of the result.
 */
#include "blnd/blend_attrib_concurrent/face_assembly.hpp"

#include <utility>

#include "blnd/blend_attrib/blend_attribute.hpp"
#include "blnd/blend_attrib_concurrent/blend_definition.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/support_entity.hpp"
#include "kernel/base/tolerances.hpp"
#include "kernel/geometry/analytic_curves.hpp"

namespace qel {

namespace {

// The pointers are borrowed: the slices stay in the march's list, and dropping slices there can
// leave these ends stale.
struct march_ends {
  blend_slice* first;
  blend_slice* last;
  QELinterval range() const { return {first->v, last->v}; }
};

march_ends ends_of(march_record const& march) {
  blend_slice* last = march.first_slice;
  while (last && last->next) last = last->next;
  // An empty march and one with a single slice both raise here, so callers can count on two
  // different slices.
  if (last == march.first_slice) sys_error(BL_INTERNAL_ERR);
  return {march.first_slice, last};
}

bool goes_right_round(march_record const& march) {
  if (march.closed_loop || !is_ellipse(march.analytic_spine.get())) return false;
  // v is length along the spine, so a full turn is the period times the radius, about 31.4 for a
  // circle of radius 5.
  double const turn =
      march.analytic_spine->param_period() * static_cast<ellipse const&>(*march.analytic_spine).major_axis_length();
  return ends_of(march).range().length() > turn - QELresabs;
}

// The march may end beyond its last contacts, but a spring that is not closed must be less than a whole circle.
void drop_slices_beyond_contacts(march_record& march) {
  QELinterval used;
  for (int const side : {0, 1}) {
    for (blend_int const* contact : march.support(side)->contacts()) used |= contact->param();
  }
  // The slices kept still enclose the contacts: with slices at 0, 1, 2, 3 and 4 and contacts from
  // 1.5 to 3.2, the first one kept is at 1 and the last at 4.
  blend_slice* first = march.first_slice;
  while (first->next && first->next->v <= used.start_pt() + QELresnor) first = first->next;
  first->trunc_slice_list(march.first_slice);
  march.first_slice = first;
  blend_slice* last = first;
  while (last->next && last->v < used.end_pt() - QELresnor) last = last->next;
  last->trunc_slice_list();
}

// A contact keeps its relative place: 3 in a range from 2 to 6 is a quarter of the way and becomes
// 0.25 in a range from 0 to 1.
void move_contacts(march_record const& march, QELinterval const& from, QELinterval const& to) {
  for (int const side : {0, 1}) {
    for (blend_int* const contact : march.support(side)->contacts()) {
      contact->set_param(to.interpolate((contact->param() - from.start_pt()) / from.length()));
    }
  }
}

// The parameters of a line or circle that runs with the blend, at both ends of the march. A line is moved so that they
// are those of the slices. Without a spine, v is along the circle itself.
QELinterval fit_to_march(curve& path, QELposition const& first, QELposition const& last, QELinterval const& march,
                         curve const* spine) {
  if (auto* const line = as<straight>(&path)) {
    *line = straight(first - march.start_pt() * line->direction, line->direction);
    return march;
  }
  // Spring and spine turn through the same angle but may differ in radius, so the march length is
  // divided by the radius of the spine: 10 along a circle of radius 5 is 2 radians. The last point
  // alone cannot tell a full turn from none, hence the expected parameter passed with it.
  auto const* const turning = as<ellipse>(spine ? spine : &path);
  if (!turning) sys_error(BL_INTERNAL_ERR);
  double const start = path.param(first);
  return {start, path.param(last, start + march.length() / turning->major_axis_length())};
}

// Takes the spring over. Where the ball turns on the spot there is none on one side, but a point with the same range.
std::unique_ptr<bl_point_curve> analytic_spring(march_record& march, march_ends const& ends, int side,
                                                QELinterval const& stretch, surface const& shape) {
  for (blend_int* const contact : march.support(side)->contacts()) {
    contact->set_param(stretch.interpolate((contact->param() - ends.first->v) / ends.range().length()));
  }
  std::unique_ptr<curve> spring = std::move(march.analytic_spring[side]);
  if (!spring) {
    QELposition const& point = ends.first->get_spring_pos(side);
    return std::make_unique<bl_point_curve>(point, stretch, march.closed_loop, QELresabs);
  }
  // A closed spring keeps its whole period; an open one is cut to the part the march ran over.
  if (!march.closed_loop) spring->limit(stretch);
  return std::make_unique<bl_point_curve>(std::move(spring), nullptr, &shape, QELresabs);
}

marched_surface assemble_analytic(march_record& march, march_ends const& ends) {
  marched_surface made{std::move(march.analytic_surface), nullptr};
  QELinterval stretches[2];
  for (int const side : {0, 1}) {
    if (!march.analytic_spring[side]) continue;
    QELinterval const stretch = fit_to_march(*march.analytic_spring[side], ends.first->get_spring_pos(side),
                                             ends.last->get_spring_pos(side), ends.range(), march.analytic_spine.get());
    stretches[side] = stretch;
    if (!march.analytic_spring[1 - side]) stretches[1 - side] = stretch;
  }
  // This must be a second loop: a point on side 0 takes its range from the spring of side 1, and
  // analytic_spring empties the pointers that the first loop tests.
  for (int const side : {0, 1}) {
    march.support(side)->point_curve = analytic_spring(march, ends, side, stretches[side], *made.shape);
  }
  if (march.analytic_spine) {
    made.spine = march.analytic_spine->make_copy();
    QELinterval const along = fit_to_march(*made.spine, ends.first->spine_pos, ends.last->spine_pos, ends.range(),
                                           march.analytic_spine.get());
    if (!march.closed_loop) made.spine->limit(along);
  }
  return made;
}

}  // namespace

marched_surface assemble_surface(march_record& march) {
  march.check_radius_is_constant();
  // Has to come before ends_of, because it may remove the very slices that were the ends.
  if (march.analytic_kind > 0 && goes_right_round(march)) drop_slices_beyond_contacts(march);
  march_ends const ends = ends_of(march);
  if (march.analytic_kind > 0 && march.analytic_surface) return assemble_analytic(march, ends);

  marched_curves curves = std::move(march.fitted);
  bool const is_round = march.definition->kind() == blend_definition::is_round;
  // Gives null when fewer than two slices are far enough apart; the fit of all three curves is
  // then tried instead.
  if (!curves.spine && is_round) curves.spine = spine_through_slices(ends.first);
  if (!curves.spine) {
    std::optional<marched_curves> fitted = fit_marched_curves(ends.first, ends.last);
    if (!fitted) bl_sys_error(BL_UNFIN_SHEET, march.support(0)->blend->owner());
    curves = std::move(*fitted);
  }
  if (is_round) return make_marched_round(march, std::move(curves));
  marched_surface made = make_marched_chamfer(march, std::move(curves));
  // A round has returned by now. The contacts of a chamfer leave the slice parameters for the
  // range 0 to 1.
  move_contacts(march, ends.range(), QELinterval(0.0, 1.0));
  return made;
}

ffblend_geom_ptr ffblend_geom_of(march_record const& march, marched_surface const& made) {
  point_cur springs[2];
  for (int const side : {0, 1}) {
    bl_point_curve const& contact = *march.support(side)->point_curve;
    QELinterval const range = contact.param_range();
    if (!contact.cur()) {
      springs[side] = point_cur(contact.point(), range.start_pt());
      continue;
    }
    std::unique_ptr<curve> const spring = contact.cur()->make_copy();
    // The left spring is handed over backwards. Negating a curve mirrors its parameters too, so a
    // range from 2 to 5 becomes -5 to -2. Working on a copy leaves the support's own curve as it
    // was.
    if (side == 0) spring->negate();
    springs[side] = point_cur(*spring, side == 0 ? -range : range);
  }
  point_cur const spine = made.spine ? point_cur(*made.spine, made.spine->param_range())
                                     : point_cur(march.first_slice->spine_pos, march.first_slice->v);
  return make_handle<ffblend_geom>(springs[0], springs[1], spine, made.shape.get());
}

}  // namespace qel
