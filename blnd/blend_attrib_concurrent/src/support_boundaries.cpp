#include "blnd/blend_attrib_concurrent/blend_slice.hpp"
#include "kernel/base/errors.hpp"

namespace qel {

cb_edge_support_relation blend_slice::get_edge_support_relation(int) { not_built_yet("get_edge_support_relation"); }

bool blend_slice::continue_past_boundary(int, EDGE*, ENTITY*&) { not_built_yet("continue_past_boundary"); }

}  // namespace qel
