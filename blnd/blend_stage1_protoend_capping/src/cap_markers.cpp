/*
 * Keeps two kinds of marks on entities in step with what they refer to. Copy markers are linked
 * both ways, from the original to its duplicates and back, so linking and losing have to change
 * both sides. Deletion marks enter their owner in a list and take it out again when they are lost.
 * Such a list may be gone before its marks, so a mark also keeps the list's number and checks it
 * against the lists in use before it touches the pointer.
 */
#include "blnd/blend_stage1_protoend_capping/cap_markers.hpp"

#include <algorithm>

#include "blnd/blend_util_init/blend_debug.hpp"
#include "kernel/model/entity_list.hpp"

namespace qel {

QEL_ENTITY_DEFINE(ATT_COPY_MARKER);

void ATT_COPY_MARKER::make_copy_of(ATT_COPY_MARKER* original) {
  if (original_) {
    QEL_TRACE(blending_module_header, 20, "Bad mk_copy (orig. side) for node : %d\n",
              static_cast<int>(serial_number()));
    // This also sets original_ to null, so the new link has to be set after it.
    original_->eliminate_matching_duplicates(this);
  }
  set_field(original_, original);
  original->add_duplicate(this);
}

void ATT_COPY_MARKER::add_duplicate(ATT_COPY_MARKER* duplicate) {
  backup();
  duplicates_.push_back(duplicate);
}

void ATT_COPY_MARKER::delete_dup_list() {
  backup();
  for (ATT_COPY_MARKER* duplicate : duplicates_) {
    // A duplicate that points to another original keeps that link.
    if (duplicate->original_ == this) {
      duplicate->set_field(duplicate->original_, nullptr);
    } else {
      QEL_TRACE(blending_module_header, 20, "Error : Original doesn't match.\n");
    }
  }
  duplicates_.clear();
}

void ATT_COPY_MARKER::eliminate_matching_duplicates(ATT_COPY_MARKER* duplicate) {
  backup();
  int const found = static_cast<int>(std::erase(duplicates_, duplicate));
  duplicate->set_field(duplicate->original_, nullptr);
  if (found != 1) QEL_TRACE(blending_module_header, 20, "Error: Found %d\n", found);
}

void ATT_COPY_MARKER::lose() {
  if (is_lost()) return;
  // Links in both directions are cut before the marker is lost, or its original and duplicates
  // would go on pointing to it.
  delete_dup_list();
  if (original_) original_->eliminate_matching_duplicates(this);
  ATTRIB_SYS::lose();
}

void ATT_COPY_MARKER::split_owner(ENTITY* piece) { new ATT_COPY_MARKER(piece); }

void ATT_COPY_MARKER::copy_common(ATT_COPY_MARKER const& source, entity_map const& copies) {
  ATTRIB_SYS::copy_common(source, copies);
  // The copy enters itself in its original's list, in which capping looks for copies.
  make_copy_of(const_cast<ATT_COPY_MARKER*>(&source));
}

void ATT_COPY_MARKER::debug_ent(FILE* file) const {
  ATTRIB_SYS::debug_ent(file);
  debug_old_pointer("Original", original_, file);
  for (auto latest = duplicates_.rbegin(); latest != duplicates_.rend(); ++latest)
    debug_old_pointer("Duplicate(s)", *latest, file);
}

namespace {

struct numbered_list {
  ENTITY_LIST const* list;
  long number;
};

std::vector<numbered_list> lists_in_use;
// Raised before use, so the first list gets 1, and 0 is left to mean a list not in use.
long latest_number = 0;

}  // namespace

deletion_list::deletion_list() { lists_in_use.push_back({this, ++latest_number}); }

deletion_list::~deletion_list() {
  std::erase_if(lists_in_use, [this](numbered_list const& each) { return each.list == this; });
}

// Compares addresses without looking into the list, so it may be asked about one that has been
// destroyed.
long deletion_list::number_of(ENTITY_LIST const* list) {
  auto const found = std::ranges::find(lists_in_use, list, &numbered_list::list);
  return found == lists_in_use.end() ? 0 : found->number;
}

QEL_ENTITY_DEFINE(ATTRIB_DEL);

// A list that is not in use gives number 0: the mark is made, but its owner is entered nowhere.
ATTRIB_DEL::ATTRIB_DEL(ENTITY* owner, ENTITY_LIST* del_list)
    : ATTRIB_SYS(owner), del_list_(del_list), list_number_(deletion_list::number_of(del_list)) {
  if (ENTITY_LIST* const list = this->del_list()) list->add(owner);
}

// A new list may lie at the address of an old one. If the old one was number 3 and the new one is
// 4, a mark holding 3 gets null.
ENTITY_LIST* ATTRIB_DEL::del_list() const {
  return list_number_ != 0 && deletion_list::number_of(del_list_) == list_number_ ? del_list_ : nullptr;
}

void ATTRIB_DEL::lose() {
  if (ENTITY_LIST* const list = is_lost() ? nullptr : del_list()) list->remove(owner());
  ATTRIB_SYS::lose();
}

void ATTRIB_DEL::roll_notify(BULLETIN_TYPE change, ENTITY*) {
  if (ENTITY_LIST* const list = change == CREATE_BULLETIN ? del_list() : nullptr) list->remove(owner());
}

void ATTRIB_DEL::split_owner(ENTITY* piece) { new ATTRIB_DEL(piece, del_list()); }

// Only if the owner goes does its mark pass to the other entity, which gets no second one for the
// same list.
void ATTRIB_DEL::merge_owner(ENTITY* other, bool delete_owner) {
  if (delete_owner) add_del_att(other, del_list());
}

// Takes over pointer and number as a pair, without adding the copied owner to the list.
void ATTRIB_DEL::copy_common(ATTRIB_DEL const& source, entity_map const& copies) {
  ATTRIB_SYS::copy_common(source, copies);
  del_list_ = source.del_list_;
  list_number_ = source.list_number_;
}

// A null list matches any mark, even one whose list is gone.
ATTRIB_DEL* find_del_att(ENTITY const* entity, ENTITY_LIST const* list) {
  ATTRIB_DEL* mark = find<ATTRIB_DEL>(entity);
  while (mark && list && mark->del_list() != list) mark = find_next<ATTRIB_DEL>(mark);
  return mark;
}

ATTRIB_DEL* add_del_att(ENTITY* entity, ENTITY_LIST* list) {
  ATTRIB_DEL* const mark = find_del_att(entity, list);
  return mark ? mark : new ATTRIB_DEL(entity, list);
}

bool remove_del_att(ENTITY* entity, ENTITY_LIST const* list) {
  ATTRIB_DEL* const mark = find_del_att(entity, list);
  if (mark) mark->lose();
  return mark != nullptr;
}

bool marked_for_deletion(ENTITY const* entity) { return find_del_att(entity) != nullptr; }

}  // namespace qel
