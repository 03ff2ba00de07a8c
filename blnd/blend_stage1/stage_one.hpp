// Stage one: builds the blend sheet, a separate body with the faces of all the blends.
#pragma once

#include <utility>

#include "blnd/blend_attrib/blend_attribute.hpp"

namespace qel {

class BODY;
class ENTITY_LIST;
class blend1_data;
class blend_seq;

// Writes its working list of attributes back. `n_failed` gets 0, the number of blends left unmade, or minus the code of
// a failure that an entity-entity blend may overcome. Null when the faces of the blank cannot be oriented.
BODY* blend_stage_one(ENTITY_LIST& blend_atts, bool pre_process, int* n_failed);
// The code of the failure that `n_failed` stands for; 0 if it stands for none.
constexpr int failure_behind(int n_failed) { return n_failed < 0 ? -n_failed : 0; }

// While it lives, a cap that was not found is such a failure, too.
class one_ball_for_uncapped_chains {
 public:
  one_ball_for_uncapped_chains() : outer_(std::exchange(in_force_, true)) {}
  one_ball_for_uncapped_chains(one_ball_for_uncapped_chains const&) = delete;
  one_ball_for_uncapped_chains& operator=(one_ball_for_uncapped_chains const&) = delete;
  ~one_ball_for_uncapped_chains() { in_force_ = outer_; }

  static bool in_force() { return in_force_; }

 private:
  static inline bool in_force_ = false;

  bool outer_;
};

// Makes one entry of a list of attributes; null, past the end of the list, stops the walk. `seq` may be null.
sheet_faces_result process_one_blended_ent(ENTITY* att, blend_seq* seq, blend1_data& data, BODY* sheet, int index);
// The same for an entry of the record's own list. Raises BL_NO_INIT.
sheet_faces_result do_one_blended_ent(blend1_data& data, int index, BODY* sheet);

}  // namespace qel
