// Fills and clears the hooks through which healing has blends recomputed.
#pragma once

namespace qel {

void init_reblend_function_pointers();
void term_reblend_function_pointers();

}  // namespace qel
