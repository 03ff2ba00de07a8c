// The blend attributes that still wait for their sheet faces, and the rule for when to stop retrying them.
#pragma once

#include "kernel/model/entity_list.hpp"

namespace qel {

class ATTRIB_BLEND;
class ENTITY;

// Owns none of the attributes, nor the run's list, which it keeps in step with its own.
class graph_impl_atts {
 public:
  // Takes those of `atts` that are blend attributes.
  graph_impl_atts(ENTITY_LIST& all, ENTITY_LIST const& atts, int limit);

  ENTITY_LIST pending;
  int n_initial = 0;
  int repeat_limit;
  ENTITY_LIST* all_atts;

  void add_imp_att(ATTRIB_BLEND* att);
  void remove_imp_att(ATTRIB_BLEND* att);
  void clear_atts();

  bool tried_all_atts() const;
  bool none_succeeded() const;
  // By the attempts made on a blend attribute; for any other list entry (null, deleted) by the passes over the set.
  bool too_many_repeats(ENTITY const* att, int passes) const;
};

// Puts the blend off until the others have been tried, and answers its new index among the pending ones. `new_owner`
// may be null.
int move_bl_attrib_to_list_end(ATTRIB_BLEND* att, graph_impl_atts& set, ENTITY* new_owner);

}  // namespace qel
