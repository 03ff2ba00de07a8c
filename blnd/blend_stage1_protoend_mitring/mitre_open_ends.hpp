// The open end of one of the two blends at a mitre, which may run across several faces of the sheet.
//
// Left and right are those of the passage through the vertex (biblend_supports.hpp).
#pragma once

#include <vector>

#include "blnd/blend_stage1_graph/biblend_supports.hpp"
#include "blnd/blend_stage1_protoend_capping/cap_states.hpp"
#include "kernel/blend_surfaces/sides_and_ends.hpp"

namespace qel {

class ATT_BL_SEG;
class blend_node;
class support_entity;

class mitre_open_end {
 public:
  mitre_open_end(bl_bi_supports const& blends, int index);

  // The cross coedges of the end, the one at the vertex first.
  int ncross() const { return static_cast<int>(crosses_.size()); }
  COEDGE* cross(int i) const { return i >= 0 && i < ncross() ? crosses_[i] : nullptr; }
  bool multiple_mitre() const { return ncross() > 1; }
  bool defined() const { return ncross() > 0 && sides_.left.segment && sides_.right.segment; }

  blend_seq* seq() const;
  blend_node* node() const;
  cap_open_faces open_faces() const { return cap_open_faces(cross(0)); }
  // A support of the blend that made the face of cross coedge i; may be null.
  support_entity* sup(bool left, int i = 0) const;

  // The segment from whose start or end the cap of that side sets out, and its coedge. Both may be null.
  ATT_BL_SEG* cap_att(bool left, opt_ref<bool> at_start = NULL_REF) const;
  COEDGE* find_open_coedge(bool left, opt_ref<bool> at_start = NULL_REF) const;
  bool cap_wanted(blend_side side) const { return sides_[side].wanted; }
  void set_cap_wanted(blend_side side, bool wanted) { sides_[side].wanted = wanted; }

  // Where that cap starts. If that is on a shadow coedge, `secondary` gets the place on the contact's own.
  bool make_incpt(bool left, intercept& primary, opt_ref<intercept> secondary = NULL_REF) const;
  bool make_incpts(intercept& left, intercept& right) const {
    return make_incpt(/*left=*/true, left) && make_incpt(/*left=*/false, right);
  }

  // After the other end has been capped: moves each side on to a contact that the cap has shadowed.
  void update();

 private:
  struct side_cap {
    ATT_BL_SEG* segment = nullptr;
    bool at_start = true;
    bool wanted = true;
  };

  void update_cross();
  ATT_BL_SEG* find_cap_att(bool left, bool& at_start) const;
  ATT_BL_SEG* find_shadowed_segment(side_cap const& side) const;

  int index_;
  bl_bi_supports blends_;
  left_and_right<side_cap> sides_;
  std::vector<COEDGE*> crosses_;
};

}  // namespace qel
