#include "blnd/blend_attrib_concurrent/face_assembly.hpp"

#include <utility>

#include "blnd/blend_attrib_concurrent/blend_definition.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/support_entity.hpp"
#include "kernel/base/tolerances.hpp"
#include "kernel/geometry/analytic_curves.hpp"

namespace qel {

namespace {

struct march_ends {
  blend_slice* first;
  blend_slice* last;
  QELinterval range() const { return {first->v, last->v}; }
};

march_ends ends_of(march_record const& march) {
  blend_slice* last = march.first_slice;
  while (last && last->next) last = last->next;
  if (last == march.first_slice) sys_error(BL_INTERNAL_ERR);
  return {march.first_slice, last};
}

void move_contacts(march_record const& march, QELinterval const& from, QELinterval const& to) {
  for (int const side : {0, 1}) {
    for (blend_int* const contact : march.support(side)->contacts()) {
      contact->set_param(to.interpolate((contact->param() - from.start_pt()) / from.length()));
    }
  }
}

// The parameters of a line or circle that runs with the blend, at both ends of the march. A line is moved so that they
// are those of the slices.
QELinterval fit_to_march(curve& path, QELposition const& first, QELposition const& last, QELinterval const& march,
                         double spine_radius) {
  if (auto* const line = dynamic_cast<straight*>(&path)) {
    *line = straight(first - march.start_pt() * line->direction, line->direction);
    return march;
  }
  double const start = path.param(first);
  return {start, path.param(last, start + march.length() / spine_radius)};
}

marched_surface assemble_analytic(march_record& march, march_ends const& ends) {
  marched_surface made{std::move(march.analytic_surface), march.analytic_spine->make_copy()};
  QELinterval const range = ends.range();
  auto const* const circle = dynamic_cast<ellipse const*>(made.spine.get());
  double const radius = circle ? circle->major_axis_length() : 0.0;
  QELinterval const along = fit_to_march(*made.spine, ends.first->spine_pos, ends.last->spine_pos, range, radius);
  if (!march.closed_loop) made.spine->limit(along);
  for (int const side : {0, 1}) {
    std::unique_ptr<curve> spring = std::move(march.analytic_spring[side]);
    if (!spring) sys_error(BL_INTERNAL_ERR);
    QELinterval const stretch =
        fit_to_march(*spring, ends.first->get_spring_pos(side), ends.last->get_spring_pos(side), range, radius);
    if (!march.closed_loop) spring->limit(stretch);
    support_entity* const support = march.support(side);
    support->point_curve = std::make_unique<bl_point_curve>(std::move(spring), nullptr, made.shape.get(), QELresabs);
    support->reversed = side == 0;
    for (blend_int* const contact : support->contacts()) {
      double const share = (contact->param() - range.start_pt()) / range.length();
      contact->set_param(stretch.interpolate(share));
    }
  }
  return made;
}

}  // namespace

marched_surface assemble_surface(march_record& march) {
  march.check_radius_is_constant();
  march_ends const ends = ends_of(march);
  if (march.analytic_kind > 0 && march.analytic_surface) return assemble_analytic(march, ends);

  marched_curves curves = std::move(march.fitted);
  if (!curves.spine) {
    std::optional<marched_curves> fitted = fit_marched_curves(ends.first, ends.last);
    if (!fitted) sys_error(BL_INTERNAL_ERR);
    curves = std::move(*fitted);
  }
  if (march.definition->kind() == blend_definition::is_round) return make_marched_round(march, std::move(curves));
  marched_surface made = make_marched_chamfer(march, std::move(curves));
  move_contacts(march, ends.range(), QELinterval(0.0, 1.0));
  return made;
}

ffblend_geom_ptr ffblend_geom_of(march_record const& march, marched_surface const& made) {
  curve const* const springs[] = {march.support(0)->point_curve->cur(), march.support(1)->point_curve->cur()};
  if (!springs[0] || !springs[1]) sys_error(BL_INTERNAL_ERR);
  std::unique_ptr<curve> left = springs[0]->make_copy();
  left->negate();
  return make_handle<ffblend_geom>(point_cur(*left, left->param_range()),
                                   point_cur(*springs[1], springs[1]->param_range()),
                                   point_cur(*made.spine, made.spine->param_range()), made.shape.get());
}

}  // namespace qel
