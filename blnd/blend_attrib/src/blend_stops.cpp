/*
 * Works out where a blend stops near an end of its edge: the angle it stops at, and the curve
 * parameter that its setback reaches.
 */
#include "blnd/blend_attrib/blend_stops.hpp"

#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/model/topology.hpp"

namespace qel {

// An edge whose two ends are the same vertex gives zero, whatever angle is stored.
double stop_angle_at(ATTRIB_FFBLEND const& blend, blend_end end) {
  EDGE const* const edge = blend.blended_edge();
  return edge && edge->start() == edge->end() ? 0.0 : blend.end_data(end).stop_angle;
}

double end_of_setback(EDGE const* edge, blend_end end, double setback) {
  // A setback runs into the edge from either end, so from the end parameter it is measured
  // backwards.
  return end == at_start ? end_of_setback(*edge->oriented_curve(), edge->start_param(), setback)
                         : end_of_setback(*edge->oriented_curve(), edge->end_param(), -setback);
}

double end_of_setback(curve const& path, double from, double setback) {
  // The fallback divides by the curve's speed at `from`: at speed 4 a setback of 2 moves the
  // parameter by 0.5, which is exact only while the speed stays constant.
  return setbacks_are_measured_along_the_edge() ? path.length_param(from, setback)
                                                : from + setback / path.eval_deriv_len(from);
}

}  // namespace qel
