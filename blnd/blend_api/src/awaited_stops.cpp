/*
 * Keeps the places in space where the blend on a marked edge was to stop, so that they can be set
 * again after earlier blends have moved the edge's ends. The constructor reads them from the blend
 * attribute and has to run before those blends. keep_in_place and keep_on then take the saved
 * setback, less the length lost at that end, and write it to the attribute. Only keep_in_place may
 * pass the blend to a neighbouring edge, by way of carry_on.
 */
#include "blnd/blend_api/src/awaited_stops.hpp"

#include <algorithm>
#include <cmath>

#include "blnd/blend_attrib/blend_stops.hpp"
#include "blnd/blend_stage1_graph/blend_networks.hpp"
#include "blnd/blend_stage1_graph/smooth_sequences.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/model/collection.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

double param_at(EDGE const* edge, blend_end end) {
  return end == at_start ? edge->param_range().start_pt() : edge->param_range().end_pt();
}

bool meets_other_convexity(EDGE const* edge, VERTEX const* vertex) {
  edge_convexity_class const own = blend_edge_convexity(edge);
  return std::ranges::any_of(edges_around(vertex), [&](EDGE const* other) {
    return find_ffblend_attrib(other) && blend_edge_convexity(other) != own;
  });
}

}  // namespace

// Both stops keep their defaults if the entity is not an edge, has no geometry or bears no
// face-face blend.
awaited_stops::awaited_stops(ENTITY const* marked) {
  auto const* const edge = is_EDGE(marked) ? static_cast<EDGE const*>(marked) : nullptr;
  ATTRIB_FFBLEND const* const blend = edge && edge->geometry() ? find_ffblend_attrib(edge) : nullptr;
  if (!blend) return;
  std::unique_ptr<curve> const path = edge->oriented_curve();
  for (blend_end const end : {at_start, at_end}) {
    ffblend_end const& asked = blend->end_data(end);
    if (stop_angle_at(*blend, end) <= 0.0) continue;
    // A setback counts into the edge, so it is negated at the end: 3 at the start is looked up at
    // length 3 from there, 3 at the end at length -3.
    double const t = param_at(edge, end), length = end == at_start ? asked.setback : -asked.setback;
    stops_[end] = {asked, path->eval_position(t), path->eval_position(path->length_param(t, length)),
                   meets_other_convexity(edge, end == at_start ? edge->start() : edge->end())};
  }
}

void awaited_stops::keep_in_place(EDGE* edge, ENTITY_LIST& part) const {
  ATTRIB_FFBLEND* const blend = edge->geometry() ? find_ffblend_attrib(edge) : nullptr;
  if (!blend) return;
  for (blend_end const end : {at_start, at_end}) {
    stop const& stop = stops_[end];
    ffblend_end left = stop.asked;
    // A blend that may not go on, and whose attribute no longer has a stop angle here, was ended
    // by something else. Its old stop is not brought back.
    bool const ended_by_another = !stop.may_go_on && blend->end_data(end).stop_angle <= 0.0;
    if (left.stop_angle <= 0.0 || ended_by_another) continue;
    left.setback -= length_lost(edge, end, stop);
    // A setback of 5 on an edge that lost 2 becomes 3. If it lost 7, the result is -2 and the stop
    // lies beyond the edge: carry_on is tried where allowed, otherwise the blend stops right at
    // the end, with setback 0.
    if (left.setback < 0.0 && stop.may_go_on && carry_on(blend, end, stop, part)) continue;
    left.setback = std::max(0.0, left.setback);
    blend->set_end_data(end, left);
  }
}

void awaited_stops::keep_on(EDGE* edge) const {
  ATTRIB_FFBLEND* const blend = edge->geometry() ? find_ffblend_attrib(edge) : nullptr;
  if (!blend) return;
  for (blend_end const end : {at_start, at_end}) {
    ffblend_end left = stops_[end].asked;
    if (left.stop_angle <= 0.0) continue;
    left.setback -= length_lost(edge, end, stops_[end]);
    if (left.setback >= 0.0) blend->set_end_data(end, left);
  }
}

// Negative where the edge has grown.
double awaited_stops::length_lost(EDGE const* edge, blend_end end, stop const& stop) {
  QELposition const now = end == at_start ? edge_start_pos(edge) : edge_end_pos(edge);
  if (same_point(now, stop.edge_end)) return 0.0;
  std::unique_ptr<curve> const path = edge->oriented_curve();
  // Measured from the old end to the present one. A start moved from 0 to 2 gives 2, an end moved
  // from 10 to 8 gives -2, hence the change of sign below.
  double const t = param_at(edge, end), length = path->length(path->param(stop.edge_end, t), t);
  return end == at_start ? length : -length;
}

// False where no smooth edge leads nearer to the stop.
bool awaited_stops::carry_on(ATTRIB_FFBLEND* blend, blend_end end, stop const& stop, ENTITY_LIST& part) {
  EDGE* const edge = blend->blended_edge();
  EDGE* const next = find_next_smooth_edge(edge, end == at_end);
  if (!next || next == edge || blended(next)) return false;
  blend_end const near = next->start() == (end == at_start ? edge->start() : edge->end()) ? at_start : at_end;
  double const t = closest_point_on_edge(next, stop.place).param;
  std::unique_ptr<curve> const path = next->oriented_curve();
  // The point nearest to the stop is then the shared vertex itself. This test comes before the
  // first change, so a refusal leaves the attribute as it was.
  if (std::abs(path->length(param_at(next, near), t)) < QELresabs) return false;

  ATTRIB_FFBLEND* const onwards = blend->copy();
  // Both edges start at the shared vertex or both end there, so they run in opposite senses and
  // the copy has to be turned round.
  if (near == end) onwards->reverse();
  ffblend_end last = stop.asked;
  // Counted from the far end: on an edge of length 10 with the stop 4 past the shared vertex, the
  // setback is 6.
  last.setback = std::abs(path->length(t, param_at(next, opposite(near))));
  onwards->set_end_data(near, {});
  onwards->set_end_data(opposite(near), last);
  onwards->move(next);
  blend->set_end_data(end, {});
  part.add(next);
  return true;
}

}  // namespace qel
