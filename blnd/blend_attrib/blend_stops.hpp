// Stops: ends at which a blend is cut off at an angle, at its setback, instead of running into the faces beyond.
#pragma once

#include "blnd/blend_attrib/face_face_blend.hpp"

namespace qel {

// The angle of the stop at an end, or 0 without one. A closed edge has no ends to stop at.
double stop_angle_at(ATTRIB_FFBLEND const& blend, blend_end end);

// Only the blend's own edge can give it its stops. An entity-entity blend in its place would run on past them.
inline bool has_stop(ATTRIB_FFBLEND const& blend) {
  return stop_angle_at(blend, at_start) > 0.0 || stop_angle_at(blend, at_end) > 0.0;
}

// The parameter at which a setback from the end of an edge leaves off. It may lie beyond the other end.
double end_of_setback(EDGE const* edge, blend_end end, double setback);
// The same from any parameter of a curve; a negative setback runs against it.
double end_of_setback(curve const& path, double from, double setback);

}  // namespace qel
