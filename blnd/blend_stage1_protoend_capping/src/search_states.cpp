/*
 * Gives the external states of the cap search a sheet to work on, and decides which states are
 * solutions. A state with a parent copies that parent's sheet only when first asked for it, and
 * its destructor deletes the sheet again.
 */
#include "blnd/blend_stage1_protoend_capping/search_states.hpp"

#include "blnd/blend_stage1_protoend_capping/cap_markers.hpp"
#include "blnd/blend_stage1_protoend_capping/cap_topology.hpp"
#include "blnd/blend_stage1_protoend_capping/src/cap_cleanup.hpp"
#include "blnd/blend_stage1_protoend_capping/src/internal_step.hpp"
#include "kernel/model/copy.hpp"
#include "kernel/model/queries.hpp"

namespace qel {

external_cap_state::~external_cap_state() {
  if (sheet_) clean_up_model([this] { cap_delete_body(sheet_); });
}

bool external_cap_state::solution() {
  children();
  return marked_solution();
}

BODY* external_cap_state::cap_sheet() {
  for (external_cap_state* state = this; state; state = state->parent_state()) {
    if (!state->sheet_made_) {
      // Set before the copying, so a state whose sheet came out null does not copy again; later
      // calls go on to its parent.
      state->sheet_made_ = true;
      if (state->parent()) state->copy_parent_sheet();
      return state->sheet_;
    }
    if (state->sheet_) return state->sheet_;
  }
  return nullptr;
}

void external_cap_state::copy_parent_sheet() {
  // The marker is copied along with the sheet, so the owner of its duplicate is the coedge of the
  // copy that matches the parent's.
  auto* const marker = new ATT_COPY_MARKER(parent_state()->coedge());
  BODY* const original = parent_state()->cap_sheet();
  sheet_ = copy_body_from_body(original);
  if (ATT_COPY_MARKER* const duplicate = marker->get_latest_duplicate()) {
    start_coedge_ = static_cast<COEDGE*>(duplicate->owner());
    duplicate->lose();
  }
  marker->lose();
  if (original) cap_copy_int_attribs(original);
}

bool int_state::solution() {
  // The children are worked out first, because a state that has a coedge but leads no further
  // counts as a solution.
  bool const continued = children() != nullptr;
  return marked_solution() || (coedge() && !continued);
}

int_state_type int_state::type() const {
  if (!info()->active_faces.lookup(face2())) return int_state_univex;
  BODY const* const body = get_owning_body(face1());
  if (body == info()->blank) return int_state_on_blank;
  if (info()->open_faces->is_blend_face(face1())) return int_state_on_blend;
  return body && body == int_info()->cap_sheet ? int_state_on_cap : int_state_on_other;
}

std::vector<cap_state_ptr> int_state::get_children() { return take_internal_step(this); }

}  // namespace qel
