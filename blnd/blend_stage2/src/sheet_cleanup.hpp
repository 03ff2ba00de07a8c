// Clears away what the earlier stages have left on the sheet, and the blend attributes that have done their work.
#pragma once

#include "kernel/base/opt_ref.hpp"

namespace qel {

class BODY;
class ENTITY_LIST;

// Without `full`, the sheet's edges keep their markers. The list is emptied.
void cleanup_blend_sheet(BODY* sheet, bool full, opt_ref<ENTITY_LIST> attributes);

// Loses the attributes that the fix made for itself, and empties the list.
void cleanup_implicit_attrib_list(ENTITY_LIST& attributes);

}  // namespace qel
