/*
 * Keeps a blend mark up to date while the entities it names are moved, split, merged or lost. Each
 * such entity carries a record, which the mark lists too, and changes to the entity reach the mark
 * through it. Pieces of a split entity share an index, so one can stand in when another is lost.
 */
#include "blnd/blend_attrib/named_entities.hpp"

#include <algorithm>

#include "blnd/blend_attrib/blend_attribute.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "kernel/model/entity_list.hpp"

namespace qel {

QEL_ENTITY_DEFINE(ATTRIB_NAMED);

ATTRIB_NAMED::ATTRIB_NAMED(ENTITY* owner, ATTRIB_BLEND* mark, int index)
    : ATTRIB_SYS(owner), mark_(mark), index_(index) {
  if (!mark_) return;
  std::vector<ATTRIB_NAMED*> records = mark_->name_records();
  records.push_back(this);
  mark_->set_name_records(std::move(records));
}

void ATTRIB_NAMED::lose() {
  if (is_lost()) return;
  std::vector<ATTRIB_NAMED*> records = mark_->name_records();
  std::erase(records, this);
  // This record is already off the list, so the search finds only another piece of the same
  // entity. Without one the mark becomes incomplete.
  auto const successor = std::ranges::find(records, index_, &ATTRIB_NAMED::index);
  ENTITY* const left = successor != records.end() ? (*successor)->owner() : nullptr;
  mark_->set_name_records(std::move(records));
  mark_->replace_named(owner(), left);
  if (!left) mark_->set_incomplete();
  discard();
}

void ATTRIB_NAMED::move(ENTITY* new_owner) {
  // The mark is told first, while owner() still gives the old entity.
  if (new_owner && owner() && new_owner != owner()) mark_->replace_named(owner(), new_owner);
  ATTRIB_SYS::move(new_owner);
}

void ATTRIB_NAMED::split_owner(ENTITY* piece) { new ATTRIB_NAMED(piece, mark_, index_); }

void ATTRIB_NAMED::merge_owner(ENTITY* other, bool delete_owner) {
  if (delete_owner) move(other);
}

void follow_named_entities(ATTRIB_BLEND* mark) {
  // Dropping earlier records first keeps a repeated call from doubling them.
  stop_following_named_entities(mark);
  ENTITY_LIST named(mark->named_entities());
  named.remove(mark->owner());
  for (ENTITY* entity : named) new ATTRIB_NAMED(entity, mark, named.lookup(entity));
}

void stop_following_named_entities(ATTRIB_BLEND* mark) {
  // Discarded rather than lost, since lose() would change what the mark names.
  for (ATTRIB_NAMED* record : mark->name_records()) record->discard();
  mark->set_name_records({});
}

void reject_incomplete_marks(ENTITY_LIST const& request) {
  for (ENTITY* entity : request) {
    auto const* const mark = is_ATTRIB_BLEND(entity) ? static_cast<ATTRIB_BLEND*>(entity) : find<ATTRIB_BLEND>(entity);
    if (mark && mark->incomplete()) bl_sys_error(BL_WRONG_INPUT, mark->owner());
  }
}

}  // namespace qel
