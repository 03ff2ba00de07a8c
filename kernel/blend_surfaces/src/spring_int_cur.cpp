/*
 * Builds, extends, saves and restores the curve along one side of a blend surface, held as a
 * straight line in that blend's parameters. The constructor makes the line and then attaches the
 * support's surface, with the support's own parameter curve where that one fits; extending the
 * curve repeats the second step. Saving adds the side to what the base class writes, and restoring
 * reads back in the same order.
 */
#include "kernel/blend_surfaces/spring_int_cur.hpp"

#include "kernel/base/messages/blend_surface.hpp"
#include "kernel/base/save_stream.hpp"
#include "kernel/blend_surfaces/blend_spl_sur.hpp"
#include "kernel/splines/bs2_curve.hpp"

namespace qel {

namespace {

subtype_registration const registration("spring_curve", &spring_int_cur::restore);

constexpr int on_blend = 0;
constexpr int on_support = 1;

// Raises an error for a null surface, for one that no blend defines and for a blend without a
// finite v range, so that spring_line can use both ends of that range untested.
blend_spl_sur const& definition_of(surface const* blend) {
  blend_spl_sur const* const definition = blend ? spl_sur_of<blend_spl_sur>(*blend) : nullptr;
  if (!definition || definition->v_range().empty() || !definition->v_range().finite()) {
    sys_error(BLEND_SURFACE_UNDEFINED);
  }
  return *definition;
}

bs2_curve_ptr spring_line(blend_spl_sur const& blend, blend_surface_side side) {
  double const u = side == blend_left ? 0.0 : 1.0;
  QELinterval const& along = blend.v_range();
  bs2_curve_ptr line = bs2_curve_make_line({u, along.start_pt()}, {u, along.end_pt()}, along);
  line->set_form(blend.v_closure());
  return line;
}

}  // namespace

spring_int_cur::spring_int_cur(surface const& blend, blend_surface_side side)
    : blend_int_cur(blend, spring_line(definition_of(&blend), side)), side_(side) {
  set_form(definition_of(&blend).v_closure());
  take_support();
}

// Without the support's own parameter curve, one is fitted when it is needed.
void spring_int_cur::take_support() {
  blend_support const& support = definition_of(surf(on_blend)).support(side_);
  if (!support.get_surface()) return;
  bs2_curve_def const& line = *given_pcur(on_blend);
  // The support's curve is matched to this one by v, so it serves just where v equals the curve's
  // own parameter. A line whose v goes from 10 to 20 while the curve runs over 0 to 10 fails this.
  bool const runs_in_v = QELinterval(line.position(range().start_pt()).v, line.position(range().end_pt()).v) == range();
  bs2_curve_def const* const spring = support.get_bs2_curve();
  bs2_curve_ptr path;
  if (spring && runs_in_v && spring->range() >> range()) {
    path = spring->range() == range() ? bs2_curve_copy(spring) : bs2_curve_subset(spring, range());
  }
  set_surface(on_support, *support.get_surface(), std::move(path));
}

use_handle<int_cur> spring_int_cur::copy() const { return new spring_int_cur(*this); }

void spring_int_cur::extend(QELinterval const& wanted) {
  par_int_cur::extend(wanted);
  // What was attached was cut to the old range, so it is chosen anew for the longer one.
  take_support();
}

void spring_int_cur::save_data() const {
  par_int_cur::save_data();
  write_int(side_);
}

use_handle<subtype_object> spring_int_cur::restore() {
  use_handle<spring_int_cur> const restored(new spring_int_cur);
  restored->restore_data();
  restored->side_ = static_cast<blend_surface_side>(read_int(blend_left, blend_right));
  surface const* const blend = restored->surf(on_blend);
  // take_support dereferences the line on the blend without a test, so a record that lacks it must
  // fail here.
  if (!blend || !spl_sur_of<blend_spl_sur>(*blend) || !restored->given_pcur(on_blend)) {
    restore_failed("a spring curve is not on a blend surface");
  }
  return restored;
}

}  // namespace qel
