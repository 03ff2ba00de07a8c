// Making the blend sheet one attribute at a time.
//
//   blend1_data run(attributes);
//   api_init_blend_ss(run, sheet);
//   for (int i = 0; api_do_one_blend_ss(run, i, sheet).ok(); ++i) {}
//   api_concl_blend_ss(run, sheet);
//
// The sheet then goes to `api_make_blend_wire`. Between the calls other bodies may be worked on. Once the blank or its
// marks have changed, the run can only be given up: the next call fails with BL_WRONG_INPUT.
#pragma once

#include "blnd/blend_stage1/stage_one_record.hpp"
#include "kernel/base/errors.hpp"

namespace qel {

class OrvoOptions;

// Starts a run with an empty sheet. Fails with BL_EMPTY_SEQUENCE, and for an edge that cannot be blended with
// BL_ON_SH_BNDRY, BL_NON_MAN_EDVERT or BL_SMOOTH_EDGE.
outcome api_init_blend_ss(blend1_data& data, BODY*& sheet, OrvoOptions* options = nullptr);

// Deals with one position of the record's list, which may grow as blends are put off. Fails with API_FAILED past the
// end and for a blend that cannot be made, and with BL_NO_INIT outside a run.
outcome api_do_one_blend_ss(blend1_data& data, int index, BODY* sheet, OrvoOptions* options = nullptr);

// Finishes the sheet and, whatever the outcome, clears the record. Fails with BL_EMPTY_SHEET or BL_NO_INIT.
outcome api_concl_blend_ss(blend1_data& data, BODY* sheet, OrvoOptions* options = nullptr);

}  // namespace qel
