#include "blnd/blend_util_pattern/patterned_blending.hpp"

#include "kernel/model/pattern.hpp"

outcome post_blend_pattern(BODY* body, VOID_LIST const& patterns, std::vector<ENTITY_LIST> const& seed_lists) {
  return process_pat_holder_attribs_on_body(body, patterns, seed_lists);
}

void cleanup_blend_pattern(VOID_LIST& patterns, std::vector<ENTITY_LIST>& seed_lists) {
  patterns.init();
  while (void* entry = patterns.next()) static_cast<pattern*>(entry)->remove();
  seed_lists.clear();
}
