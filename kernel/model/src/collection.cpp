/*
 * Two entities that hold lists of others: EE_LIST is a plain list that is saved and copied, while
 * QELCOLLECTION follows its members through modelling changes. Adding to a collection puts an
 * attribute on the member, and that attribute reacts when the member is split, merged, moved or
 * lost. Membership thus ends by losing the attribute, never by editing the list directly.
 */
#include "kernel/model/collection.hpp"

#include "kernel/base/save_stream.hpp"
#include "kernel/model/attrib.hpp"

namespace qel {

// Sits on each member of a collection, and keeps the collection up to date. When it goes, the collection is not backed
// up: a large one would have to be copied for each member that an operation loses. Undoing the loss puts it back.
class ATTRIB_COLLECTED : public ATTRIB_SYS {
  QEL_ENTITY_CLASS(ATTRIB_COLLECTED, ATTRIB_SYS, "collected");

 public:
  explicit ATTRIB_COLLECTED(ENTITY* member = nullptr, QELCOLLECTION* collection = nullptr, int index = 0)
      : ATTRIB_SYS(member), collection_(collection), index_(index) {}

  QELCOLLECTION* collection() const { return collection_; }

  void lose() override {
    if (is_lost()) return;
    ATTRIB_SYS::lose();
    // Losing can be refused, and then the member has to stay.
    if (is_lost()) collection_->members_.remove(index_);
  }
  void roll_notify(BULLETIN_TYPE change, ENTITY*) override {
    // Rolling back the loss returns the member to its old index, so indexes must not shift when
    // other members go.
    if (change == DELETE_BULLETIN) collection_->members_.put_back(index_, owner());
  }
  void move(ENTITY* new_owner) override {
    if (new_owner == owner()) return;
    // The new owner gets an attribute of its own, and this one is lost instead of being relinked.
    // A null owner simply ends the membership.
    collection_->add_ent(new_owner);
    lose();
  }
  void split_owner(ENTITY* piece) override { collection_->add_ent(piece); }
  void merge_owner(ENTITY* other, bool delete_owner) override {
    // If the owner stays, its membership is unaffected; if it goes, the entity that absorbs it
    // joins.
    if (delete_owner) collection_->add_ent(other);
  }

  bool copyable() const override { return false; }
  bool savable() const override { return false; }
  bool pattern_compatible() const override { return true; }

 private:
  QELCOLLECTION* collection_;
  int index_;
};

QEL_ENTITY_DEFINE(EE_LIST);
QEL_ENTITY_DEFINE(QELCOLLECTION);
QEL_ENTITY_DEFINE(LOP_PROTECTED_LIST);
QEL_ENTITY_DEFINE(ATTRIB_COLLECTED);

// ---- EE_LIST

int EE_LIST::add(ENTITY* entity) {
  backup();
  return list_.add(entity);
}

int EE_LIST::remove(ENTITY const* entity) {
  backup();
  return list_.remove(entity);
}

void EE_LIST::copy_scan(ENTITY_LIST& list, SCAN_TYPE reason) const {
  ENTITY::copy_scan(list, reason);
  if (reason != SCAN_DELETE) list.add(list_);
}

void EE_LIST::save_common() const {
  ENTITY::save_common();
  // Must equal the number of pointers written next, because restore_common reads exactly that
  // many.
  write_int(list_.iteration_count());
  for (ENTITY const* entry : list_) write_ptr(entry);
}

void EE_LIST::restore_common() {
  ENTITY::restore_common();
  for (int left = read_count(); left > 0; --left) list_.add(read_ptr());
}

void EE_LIST::copy_common(EE_LIST const& source, entity_map const& copies) {
  ENTITY::copy_common(source, copies);
  for (ENTITY* entry : source.list_) list_.add(copies(entry));
}

// ---- QELCOLLECTION

int QELCOLLECTION::add_ent(ENTITY* entity) {
  if (!entity || entity->is_lost() || members_.contains(entity)) return members_.lookup(entity);
  backup();
  // The attribute is told the index before the member is added, which holds only while add uses
  // the next free one.
  new ATTRIB_COLLECTED(entity, this, members_.count());
  return members_.add(entity);
}

void QELCOLLECTION::add_ent(ENTITY_LIST const& entities) {
  for (ENTITY* entity : entities) add_ent(entity);
}

void QELCOLLECTION::remove_ent(ENTITY* entity) {
  auto* link = find<ATTRIB_COLLECTED>(entity);
  while (link && link->collection() != this) link = find_next<ATTRIB_COLLECTED>(link);
  if (link) link->lose();
}

void QELCOLLECTION::lose() {
  if (is_lost()) return;
  for (ENTITY* member : members_) remove_ent(member);
  ENTITY::lose();
}

}  // namespace qel
