#include "blnd/blend_stage1_proto/spring_edge_map.hpp"

#include "kernel/base/errors.hpp"

namespace qel {

bool bl_suggest_rollon_entity_search_param(FACE*, QELinterval const&, double&) {
  not_built_yet("bl_suggest_rollon_entity_search_param");
}

}  // namespace qel
