#include "blnd/blend_api/curve_helpers.hpp"

#include "blnd/blend_api/blend_journal.hpp"
#include "blnd/blend_attrib/blend_attribute.hpp"
#include "blnd/blend_fix/blend_cross_curve.hpp"
#include "blnd/blend_util_error/blend_messages.hpp"
#include "kernel/model/api_frame.hpp"

namespace qel {

outcome api_make_blend_cross_curve(ATTRIB_BLEND const* blend, double param, std::unique_ptr<curve>& cross,
                                   OrvoOptions* options) {
  return api_frame(
      {.name = "api_make_blend_cross_curve", .opening = "entering"}, options, [&] { check_entity(blend); },
      [&] { J_api_make_blend_cross_curve(blend, param, options); },
      [&] { return outcome(make_blend_cross_curve(blend, param, cross) == cross_curve_done ? 0 : BL_BLEND_TOO_BIG); });
}

}  // namespace qel
