// Fixing blends in three calls, and previewing them.
//
// The three calls make the blend sheet, find the wire along which it meets the blank (the body being blended), and
// unite the two. They leave out the tidying and nearly all the retries of `api_fix_blends`. A call that fails undoes
// only its own work.
#pragma once

#include "kernel/base/errors.hpp"

namespace qel {

class BODY;
class ENTITY_LIST;
class OrvoOptions;

// For marked edges and vertices; others are passed over. Fails with API_EMPTY_LIST, and as `api_fix_blends` does.
outcome api_make_blend_sheet(ENTITY_LIST const& entities, BODY*& sheet, OrvoOptions* options = nullptr);

// Fails with API_FAILED when there is no wire.
outcome api_make_blend_wire(BODY* sheet, BODY* blank, BODY*& wire, OrvoOptions* options = nullptr);

// Uses up the wire and the sheet. Fails with BL_EMPTY_INT_GRAPH for a wire without edges.
outcome api_complete_blends(BODY* wire, BODY* sheet, BODY* blank, OrvoOptions* options = nullptr);

// Adds an approximate, untrimmed face for each round or chamfer to `preview`, which is made if null. The list holds
// marked edges or their attributes. `failed` gets the attributes of blends that have no face at all, which is no error.
// A blend that is too big may still be shown: only a fix can tell.
outcome api_preview_blends(BODY* blank, BODY*& preview, ENTITY_LIST const& entities, ENTITY_LIST& failed,
                           OrvoOptions* options = nullptr);

}  // namespace qel
