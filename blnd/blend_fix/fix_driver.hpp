// The fix driver: takes marked edges and vertices through the four stages, and tries again when that fails.
//
// Stage one builds the blend sheet, stage two finds where it meets the blank (the body being blended), stage three
// unites the two, and stage four tidies up. Failures are raised. `stage` tells the furthest one that any run entered.
#pragma once

namespace qel {

class BODY;
class ENTITY_LIST;

// Each failed run is rolled back, except the one run of `no_retry`. `pre_process` lets stage one prepare the sequences
// of variable-radius blends.
void fix_blends(ENTITY_LIST const& ents, int& stage, bool no_retry = false, bool pre_process = true);

// One run. `tol` is the resolution that the caller asked for, which a retry may have raised QELresabs above.
void fix_blends_internal(ENTITY_LIST const& ents, int& stage, bool pre_process, double tol);

// After work on the body at a coarser resolution: whatever misses that of the caller becomes tolerant.
void make_misfits_tolerant(BODY* body);

// The first three stages, one at a time.
BODY* make_blend_sheet(ENTITY_LIST& attribs);
BODY* make_blend_wire(BODY* sheet, BODY* blank);
// False when it was stopped at a debug prompt.
bool complete_blends(BODY* wire, BODY* sheet, BODY* blank);

}  // namespace qel
