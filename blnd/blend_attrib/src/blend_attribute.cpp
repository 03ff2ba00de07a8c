/*
 * Keeps what blend requests have in common: status, sheet faces, a signed count of attempts, an
 * error and the records on named entities. Changes go through set_field, or call backup before an
 * edit in place. Making sheet faces and recomputing geometry only have fallbacks here, for derived
 * kinds to override.
 */
#include "blnd/blend_attrib/blend_attribute.hpp"

#include <algorithm>

#include "blnd/blend_attrib/attribute_debug.hpp"
#include "blnd/blend_attrib/named_entities.hpp"
#include "blnd/blend_attrib/src/save_versions.hpp"
#include "blnd/blend_attrib/support_chain.hpp"
#include "blnd/blend_util_error/blend_messages.hpp"
#include "blnd/blend_util_geom/blend_info.hpp"
#include "kernel/base/size_accumulator.hpp"
#include "kernel/model/topology.hpp"

namespace qel {

QEL_ENTITY_DEFINE(ATTRIB_BLEND);

ATTRIB_BLEND::ATTRIB_BLEND(ENTITY* owner, blend_status status) : ATTRIB_SYS(owner), status_(status) {}

FACE* ATTRIB_BLEND::sheet_face(int index) const {
  return index >= 0 && index < n_sheet_faces() ? sheet_faces_[index] : nullptr;
}

void ATTRIB_BLEND::set_sheet_face_list(std::vector<FACE*> faces) { set_field(sheet_faces_, std::move(faces)); }

void ATTRIB_BLEND::set_sheet_face(FACE* face) { set_sheet_face_list(face ? std::vector{face} : std::vector<FACE*>{}); }

// Null, or a face that is not in the list, returns before backup. Erasing keeps the order, so the
// faces behind it move down one index in sheet_face.
void ATTRIB_BLEND::remove_blend_face(FACE* face) {
  auto const place = std::ranges::find(sheet_faces_, face);
  if (!face || place == sheet_faces_.end()) return;
  backup();
  sheet_faces_.erase(place);
}

// Positive counts are attempts, negative ones sightings. The first attempt wipes the sightings: -3
// gives max(-3, 0) + 1 = 1, and the next gives 2.
void ATTRIB_BLEND::note_attempt() { set_field(attempt_count_, std::max(attempt_count_, 0) + 1); }

// Counts down from 0 to -1, -2 and so on, and does nothing once an attempt has made the count
// positive.
void ATTRIB_BLEND::note_seen() {
  if (attempt_count_ <= 0) set_field(attempt_count_, attempt_count_ - 1);
}

bool ATTRIB_BLEND::set_primary(bool primary) {
  bool const previous = primary_;
  set_field(primary_, primary);
  return previous;
}

std::vector<ATTRIB_NAMED*> ATTRIB_BLEND::name_records() const {
  return name_records_ ? *name_records_ : std::vector<ATTRIB_NAMED*>();
}

void ATTRIB_BLEND::set_name_records(std::vector<ATTRIB_NAMED*> records) {
  // An empty list is stored as null, which name_records turns back into an empty vector.
  set_field(name_records_,
            records.empty() ? nullptr : std::make_shared<std::vector<ATTRIB_NAMED*>>(std::move(records)));
}

ATTRIB_BLEND* ATTRIB_BLEND::copy() const { return new ATTRIB_BLEND(); }

sheet_faces_result ATTRIB_BLEND::make_sheet_faces(blend1_data&, BODY*) {
  set_error_mess(BL_UNKNOWN_BLEND);
  return sheet_faces_failed;
}

std::unique_ptr<blend_info> ATTRIB_BLEND::recompute_blend_geom(std::span<FACE* const>) { return nullptr; }

void ATTRIB_BLEND::lose() {
  if (is_lost()) return;
  // Chains and name records are let go before the base class loses the attribute, while the owner
  // can still be asked for.
  if (is_FACE(owner())) lose_support_chains(this);
  stop_following_named_entities(this);
  TRACE_STEP("\nlosing blend att ", this);
  ATTRIB_SYS::lose();
}

void ATTRIB_BLEND::debug_ent(FILE* file) const {
  ATTRIB_SYS::debug_ent(file);
  if (status_ != bl_stat_unset) debug_string("Status", bl_status_map.string(status_), file);
  if (!no_out_of_body_ptrs_) debug_string("Out-of-body ptrs", "possible", file);
  if (attempt_count_ > 0) orvo_fprintf(file, "\nHas been attempted %d times", attempt_count_);
  if (attempt_count_ < 0) orvo_fprintf(file, "\nHas been seen %d times, but not attempted", -attempt_count_);
  if (suspended_) orvo_fprintf(file, "\nSuspended");
  char const* title = "Sheet faces";
  for (FACE const* face : sheet_faces_) debug_old_pointer(std::exchange(title, ""), face, file);
  if (error_mess_ != 0) debug_string("Error %s", find_err_ident(error_mess_), file);
}

void ATTRIB_BLEND::full_size(SizeAccumulator& total, bool count_self) const {
  ATTRIB_SYS::full_size(total, count_self);
  total += sheet_faces_.size() * sizeof(FACE*);
}

bool ATTRIB_BLEND::pattern_compatible() const { return std::ranges::none_of(sheet_faces_, is_pattern_member); }

void ATTRIB_BLEND::save_common() const {
  ATTRIB_SYS::save_common();
  // Formats before this version hold one unused integer here. restore_common must skip it under
  // the matching condition, or the fields that follow would be read out of step.
  if (!saves(version_without_blend_padding)) write_int(0);
}

void ATTRIB_BLEND::restore_common() {
  ATTRIB_SYS::restore_common();
  if (!restores(version_without_blend_padding)) read_int();
}

}  // namespace qel
