// What becomes of an extended variable blend when its edge is split, or merged with another.
#include <vector>

#include "blnd/blend_attrib/const_round.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/geometry/curve_fit.hpp"
#include "kernel/geometry/intcurve.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/splines/bs3_curve.hpp"
#include "tvx/tvx_husk_attrib/extended_blend.hpp"

namespace qel {

void ATTRIB_VOR_VAR_BLEND::split_owner(ENTITY* piece) {
  // Under this setting the base class handles the split. Otherwise the piece gets a full copy of
  // the blend with the same laws, and a piece that is not an edge gets nothing.
  if (radius_runs_on_over_a_divided_edge()) return ATTRIB_VAR_BLEND::split_owner(piece);
  if (!is_EDGE(piece)) return;
  backup();
  copy()->move(piece);
}

void ATTRIB_VOR_VAR_BLEND::merge_owner(ENTITY* other, bool delete_owner) {
  if (delete_owner) {
    // The owner is going away, so the blend moves to the survivor unless that already has a blend
    // of this kind.
    if (!find<ATTRIB_VOR_VAR_BLEND>(other)) move(other);
    return;
  }
  EDGE* const edge = blended_edge();
  auto const* const going = entity_cast<EDGE>(other);
  auto const* const round = entity_cast<ATTRIB_CONST_ROUND>(find_ffblend_attrib(other));
  // From here on the owner survives and takes in the other edge. Only a functional law can be
  // carried on, and only over a constant round.
  if (!variable_radii_take_in_merged_edges() || !edge || !going || !round || radius_form() != functional) return;
  std::optional<edge_joint> const joint = joint_of(edge, going);
  if (!joint) bl_sys_error(BL_INTERNAL_ERR, edge, going);

  backup();
  QELinterval const range = v_param_range();
  // The range grows in proportion to length. For a range of [0, 10], an edge of length 5 and a
  // neighbour of length 2, 4 is added: [0, 14] at the end, or [-4, 10] at the start.
  double const added = range.length() * going->length() / edge->length();
  carry_radius_over(going, round->radius(), joint->end);
  extend_def_curve_over(going, joint->end);
  uncalibrate_radius();
  set_v_range(joint->end == at_start ? QELinterval(range.start_pt() - added, range.end_pt())
                                     : QELinterval(range.start_pt(), range.end_pt() + added));
  // Deliberately goes past ATTRIB_VAR_BLEND to the class above it.
  ATTRIB_FFBLEND::merge_owner(other, false);
}

// When the blend's edge swallows a neighbour, its defining curve must cover that too. A curve that goes on along the
// neighbour by itself needs no piece added.
void ATTRIB_VOR_VAR_BLEND::extend_def_curve_over(EDGE const* going, blend_end end) {
  CURVE* const old = def_curve();
  if (!old || !CUR_is_intcurve(old->equation())) return;
  QELinterval const whole = old->equation().param_range();
  // A reversed blend runs against its curve, so its start lies at the curve's end.
  bool const at_curve_start = (end == at_start) != reversed();
  QELposition const& joint = end_vertex(end == at_start)->position();
  // If the curve does not stop at the joint, there is no end here to lengthen.
  if (!same_point(joint, old->equation().eval_position(at_curve_start ? whole.start_pt() : whole.end_pt()))) return;

  QELinterval const added = going->curve_range();
  bs3_curve_ptr path = bs3_curve_make_cur(old->equation(), whole.start_pt(), whole.end_pt(), QELresfit);
  bs3_curve_ptr piece = bs3_curve_make_cur(going->geometry()->equation(), added.start_pt(), added.end_pt(), QELresfit);
  bs3_curve_ptr joined = bs3_curve_connect(path, piece);
  if (!joined) bl_sys_error(BL_INTERNAL_ERR, blended_edge(), going);
  bs3_curve_set_form(joined.get());
  CURVE* const longer = make_curve(intcurve(std::move(joined)));
  // The list of users is copied because set_def_curve can change it during the loop.
  for (ENTITY* user : std::vector<ENTITY*>(old->owners())) {
    auto* const blend = entity_cast<ATTRIB_VAR_BLEND>(user);
    if (!blend || blend == this) continue;
    // Read before the switch and put back after it, so that the other blends on this curve keep
    // their ranges. This blend is skipped, as merge_owner sets its longer range afterwards.
    QELinterval const kept = blend->v_param_range();
    blend->set_def_curve(longer);
    blend->set_v_range(kept);
  }
  set_def_curve(longer);
}

}  // namespace qel
