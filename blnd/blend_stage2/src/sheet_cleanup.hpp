// Clears away what the earlier stages have left on the sheet, and the blend attributes that have done their work.
#pragma once

#include "kernel/base/opt_ref.hpp"

namespace qel {

class BODY;
class ENTITY_LIST;

// The sheet's edges keep their markers. The list is emptied.
void cleanup_blend_sheet(BODY* sheet, opt_ref<ENTITY_LIST> attributes);
void cleanup_sheet_edges(BODY* sheet);

// Loses the attributes that the fix made for itself, and empties the list.
void cleanup_implicit_attrib_list(ENTITY_LIST& attributes);

}  // namespace qel
