/*
 * Tries out a blending step with the widths cut to a tenth, and measures the edges of the body
 * that results. The narrowing, the step and the measuring share one bulletin block, which ends in
 * an error raised on purpose: the model is rolled back, while the length, held outside the block,
 * survives.
 */
#include "blnd/blend_api/src/narrow_blends.hpp"

#include <memory>
#include <optional>
#include <tuple>

#include "blnd/blend_attrib/const_chamfer.hpp"
#include "blnd/blend_attrib/const_round.hpp"
#include "blnd/blend_attrib/var_blend.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_init/retry_allowance.hpp"
#include "kernel/model/api_frame.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/model/ranges.hpp"

namespace qel {

ATTRIB_VAR_BLEND* find_extended_chamfer(ENTITY const* entity) {
  auto* const blend = find<ATTRIB_VAR_BLEND>(entity);
  return blend && blend->is_VOR_VAR_CHAMFER() ? blend : nullptr;
}

std::optional<double> edges_with_narrow_blends(ENTITY_LIST const& blended, api_step fix) {
  constexpr double share = 0.1;
  std::optional<double> length;
  BODY const* const body = get_owning_body(blended.first());
  retry_allowance::cost const before = retry_allowance::spent_so_far();
  std::ignore = bulletin_block([&] {
    for (ENTITY* entity : blended) {
      if (auto* const round = find<ATTRIB_CONST_ROUND>(entity)) round->set_radius(share * round->radius());
      if (auto* const chamfer = find<ATTRIB_CONST_CHAMFER>(entity)) {
        chamfer->set_left_range(share * chamfer->left_range());
        chamfer->set_right_range(share * chamfer->right_range());
      }
      if (ATTRIB_VAR_BLEND* const chamfer = find_extended_chamfer(entity)) {
        std::unique_ptr<var_radius> const left = chamfer->make_radius_object(blend_left),
                                          right = chamfer->make_radius_object(blend_right);
        for (var_radius* const law : {left.get(), right.get()}) {
          if (law) law->transform(scale_transf(share));
        }
        chamfer->set_radius(left.get(), right.get());
      }
    }
    fix();
    // Set only once the step has come through, so an error in it leaves the answer empty.
    length = 0.0;
    for (EDGE const* edge : edges_of(body)) *length += edge->length();
    bl_sys_error(BL_UNFIN_SHEET);  // to undo them
  });
  // The difference is negative, which gives back what the trial used: with 5 spent before and 8
  // now, this spends -3, and later retries lose nothing by it.
  retry_allowance::spend(before - retry_allowance::spent_so_far());
  return length;
}

}  // namespace qel
