// Which entities are blended, and taking their blends off.
#pragma once

#include "blnd/blend_stage1_graph/blend_graph.hpp"
#include "kernel/base/opt_ref.hpp"
#include "kernel/model/entity_list.hpp"

namespace qel {

// The entity's first blend attribute, if that is an edge or vertex blend in `atts` (any, without a list) or a
// concurrent blend.
ATTRIB_BLEND* blended_in_list(ENTITY const* entity, opt_ref<ENTITY_LIST const> atts = NULL_REF);
void delete_blends(ENTITY_LIST const& entities);
// Loses the blend markers of the faces in the list.
void delete_exp_blends(ENTITY_LIST const& entities);

// Whether any edge of the sequence has a variable-radius blend.
bool var_blend_sequence(blend_seq const* seq, opt_ref<bool> none_variable = NULL_REF,
                        opt_ref<bool> all_variable = NULL_REF);

class bl_search_var_blend : public blend_sequence_visitor {
 public:
  // Without `full_answer` the walk stops at the first variable blend.
  explicit bl_search_var_blend(bool full_answer) : full_answer_(full_answer) {}
  bool visit_blend_edge(blend_edge const* edge) override;

  bool none_variable = true;
  bool all_variable = true;

 private:
  bool full_answer_;
};

}  // namespace qel
