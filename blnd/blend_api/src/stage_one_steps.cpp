#include "blnd/blend_api/stage_one_steps.hpp"

#include "blnd/blend_api/blend_journal.hpp"
#include "blnd/blend_stage1/stage_one.hpp"
#include "blnd/blend_stage1/stage_one_frame.hpp"
#include "kernel/base/messages/api.hpp"
#include "kernel/model/api_frame.hpp"

namespace qel {

outcome api_init_blend_ss(blend1_data& data, BODY*& sheet, OrvoOptions* options) {
  return api_frame("api_init_blend_ss", options, [&] {
    sheet = initialise_blend_one(data, true);
    return outcome(sheet ? 0 : API_FAILED);
  });
}

outcome api_do_one_blend_ss(blend1_data& data, int index, BODY* sheet, OrvoOptions* options) {
  return api_frame(
      api_trace{}, options, [&] { check_body(sheet); }, [&] { J_api_do_one_blend(data.att_list, options); },
      [&] { return outcome(sheet && do_one_blended_ent(data, index, sheet) == sheet_faces_handled ? 0 : API_FAILED); });
}

outcome api_concl_blend_ss(blend1_data& data, BODY* sheet, OrvoOptions* options) {
  return api_frame(
      "api_concl_blend_ss", options, [&] { check_body(sheet); },
      [&] {
        try {
          return outcome(sheet && conclude_blend_one(data, sheet) ? 0 : API_FAILED);
        } catch (...) {
          if (data.initialised) abandon_blend_one(data);
          throw;
        }
      });
}

}  // namespace qel
