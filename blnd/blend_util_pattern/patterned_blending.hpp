// Blending the seed of a pattern once, in place of all its copies.
#pragma once

#include <vector>

#include "kernel/base/errors.hpp"
#include "kernel/base/void_list.hpp"
#include "kernel/model/entity_list.hpp"

namespace qel {

class BODY;

// Takes the body's patterns away and reduces `ents` to the seeds, if the blends repeat with the patterns.
bool pre_blend_pattern(BODY* body, ENTITY_LIST& ents, VOID_LIST& patterns, std::vector<ENTITY_LIST>& seed_lists);

// Applies the patterns again.
outcome post_blend_pattern(BODY* body, VOID_LIST const& patterns, std::vector<ENTITY_LIST> const& seed_lists);

// Frees what `pre_blend_pattern` has set aside. It has to be called whatever that answered.
void cleanup_blend_pattern(VOID_LIST& patterns, std::vector<ENTITY_LIST>& seed_lists);

// The patterns of a body, set aside while their seeds alone are blended.
struct suspended_patterns {
  suspended_patterns() = default;
  suspended_patterns(suspended_patterns const&) = delete;
  suspended_patterns& operator=(suspended_patterns const&) = delete;
  ~suspended_patterns();

  VOID_LIST patterns;
  std::vector<ENTITY_LIST> seeds;
};

}  // namespace qel
