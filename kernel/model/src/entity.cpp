/*
 * Implements what all entities share: reports to the history when they are made, changed, lost or
 * destroyed, and the chain of attributes that hangs from each. The chain is singly linked through
 * next_, and each attribute points back to its one owner. Copying, saving and restoring rebuild it
 * in order, and losing an entity empties it first.
 */
#include "kernel/model/entity.hpp"

#include "kernel/base/debug.hpp"
#include "kernel/base/save_stream.hpp"
#include "kernel/base/size_accumulator.hpp"
#include "kernel/model/attrib.hpp"
#include "kernel/model/entity_list.hpp"
#include "kernel/model/src/history.hpp"

namespace qel {

// Constant initialisation makes the marker usable by lists that are built during static
// initialisation.
constinit ENTITY entity_access::tombstone{ENTITY::tombstone{}};
constinit ENTITY* const LIST_ENTRY_DELETED = &entity_access::tombstone;

ENTITY::ENTITY() { history::record_creation(*this); }

ENTITY::ENTITY(ENTITY const& source) : type_(source.type_) {
  // The history decides what a copy is. An ordinary copy is a new entity that takes only the type,
  // while a twin also takes over attributes, serial, stamp and lost state and is not recorded as a
  // creation.
  if (!history::makes_twin_of(source)) {
    history::record_creation(*this);
    return;
  }
  attrib_ = source.attrib_;
  serial_ = source.serial_;
  stamp_ = source.stamp_;
  lost_ = source.lost_;
  is_record_ = !rolling_back();
}

ENTITY::~ENTITY() { history::record_destruction(*this); }

void ENTITY::backup_for_cache() const { history::record_change(*this, true); }

BULLETIN_TYPE ENTITY::bulletin_type() const { return history::bulletin_type(*this); }

ENTITY* ENTITY::backup_copy() const { return history::backup_copy(*this); }

void ENTITY::lose() {
  if (lost_ || is_record_ || history::frozen()) return;
  while (ATTRIB* const first = attrib_) {
    first->lose();
    // An attribute that is still first after its loss is taken off here, or the loop would not
    // end.
    if (attrib_ == first) first->relink(nullptr);
  }
  // Asked again, since losing an attribute may have lost this entity in turn.
  if (!lost_) history::record_loss(*this);
}

void ENTITY::full_size(SizeAccumulator& total, bool count_self) const {
  if (count_self) total += size();
}

// Attributes are lost with their owner, so a deletion has no need to find them.
void ENTITY::copy_scan(ENTITY_LIST& list, SCAN_TYPE reason) const {
  if (reason == SCAN_DELETE) return;
  for (ATTRIB* attrib = attrib_; attrib; attrib = attrib->next()) {
    if (attrib->copyable()) list.add(attrib);
  }
}

void ENTITY::copy_common(ENTITY const& source, entity_map const& copies) {
  ATTRIB** link = &attrib_;
  while (*link) link = &(*link)->next_;
  for (ATTRIB* attrib = source.attrib_; attrib; attrib = attrib->next()) {
    ATTRIB* const copy = copies(attrib);
    // Skips attributes that were not copied and those already owned, so that none ends up in two
    // chains.
    if (!copy || copy->owner_) continue;
    copy->owner_ = this;
    *link = copy;
    link = &copy->next_;
  }
}

void ENTITY::save_common() const {
  for (ATTRIB* attrib = attrib_; attrib; attrib = attrib->next()) {
    if (attrib->savable()) write_ptr(attrib);
  }
  // The null ends the list, and restore_common reads until it meets one.
  write_ptr(nullptr);
}

void ENTITY::restore_common() {
  ATTRIB** link = &attrib_;
  while (*link) link = &(*link)->next_;
  while (ATTRIB* const attrib = read_ptr<ATTRIB>()) {
    if (attrib->owner_) restore_failed("an attribute has two owners");
    attrib->owner_ = this;
    *link = attrib;
    link = &attrib->next_;
  }
}

void ENTITY::debug_ent(FILE* file) const {
  debug_new_pointer(type_name(), this, file);
  debug_old_pointer("Owner", owner(), file);
  debug_new_pointer("Attribute list", attrib_, file);
}

ENTITY* entity_map::copy_of(ENTITY const* source) const { return copies_[sources_.lookup(source)]; }

}  // namespace qel
