/*
 * Fails a mitre at its vertex, and limits curves to a stretch between two parameters.
 */
#include "blnd/blend_stage1_protoend_mitring/src/mitre_site.hpp"

#include "blnd/blend_util_error/blend_errors.hpp"
#include "kernel/geometry/curve.hpp"

namespace qel {

void mitre_site::fail(int code) const { bl_sys_error(code, blended_edge(), vertex); }

QELinterval limit_between(curve& path, double from, double to) {
  if (double const period = path.natural_period(); period > 0.0) {
    // With period 10, a stretch from 8 to 3 gives a floor of -1, so it runs from -2 to 3.
    from += period * std::floor((to - from) / period);
  }
  path.limit({from, to});
  return {from, to};
}

}  // namespace qel
