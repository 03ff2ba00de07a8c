// A ball that turns on the spot, as it does at a corner that has a round of its own size.
#include <cmath>
#include <numbers>

#include "blnd/blend_attrib_concurrent/march_record.hpp"
#include "blnd/blend_util_geom/support_entity.hpp"
#include "kernel/geometry/analytic_curves.hpp"
#include "kernel/intersect/curve_curve.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/topology.hpp"

namespace qel {

// Moves the contact on one side while the centre stays where it is. The derivatives belong to the
// old contact, so they are cleared before the spine is placed again at the same position.
bool blend_slice::relocate_spring_pos(int side, QELposition const& point) {
  if (!svec[side] || !svec[side]->relax(point)) return false;
  for (slice_derivs& from : derivs) from = {};
  place_spine(spine_pos);
  return true;
}

march_step march_record::turn_to_boundary(blend_slice* previous) {
  // One of the two springs must be analytic, and an ellipse; the first side is taken if it has
  // one.
  int const side = analytic_spring[0] ? 0 : 1;
  auto const& path = as<ellipse>(*analytic_spring[side]);
  constexpr double full_turn = 2.0 * std::numbers::pi;
  QELposition const& from = previous->get_spring_pos(side);
  double const start = path.param(from);

  // The nearest crossing ahead.
  spring_intercept found;
  // Also the limit for a crossing: only one short of a full turn is taken, and without any this
  // value stays for the closed case below.
  double turn = full_turn;
  for (COEDGE* coedge : coedges_of(support(side)->entity)) {
    if (!coedge->edge()->geometry()) continue;
    std::unique_ptr<curve> const boundary = coedge->oriented_curve();
    curve_curve_list const hits =
        d3_cu_cu_int(path, QELinterval(start, start + full_turn), *boundary, coedge->param_range());
    for (curve_curve_int const& hit : records_of(hits)) {
      // The contact may already lie on a boundary, and that point would otherwise count as a
      // crossing.
      if (same_point(hit.int_point, from)) continue;
      // The hits lie within one turn above start, so going backwards is measured from the far end.
      // With start 1 and a hit at 2.5, the turn is 1.5 forwards and 4.78 backwards.
      double const angle = direction() > 0.0 ? hit.param1 - start : start + full_turn - hit.param1;
      if (angle >= turn) continue;
      turn = angle;
      found.kind = spring_intercept::on_face_beside_face;
      found.coedge = coedge;
      found.coedge_par = hit.param2;
      found.pos = hit.int_point;
    }
  }
  std::unique_ptr<blend_slice> slice = previous->copy();
  if (!found.coedge) {
    // It comes back to where it started.
    closed_loop = true;
    // The slice is a copy and already has the v of the previous one. A full turn with a major axis
    // length of 3 changes it by 18.85.
    slice->v += direction() * turn * path.major_axis_length();
    for (blend_slice const* end : {previous, slice.get()}) record_intercepts(*end, {}, {true, true});
    return {link(previous, std::move(slice))};
  }
  // Gives up before anything is recorded or linked.
  if (!slice->relocate_spring_pos(side, found.pos)) return {};
  slice->v = previous->v + direction() * turn * path.major_axis_length();
  spring_ints[side].push_back(found);
  march_step step;
  step.slice = link(previous, std::move(slice));
  // Points to the stored record, since the local one ends with this call.
  step.crossed[side] = &spring_ints[side].back();
  return step;
}

}  // namespace qel
