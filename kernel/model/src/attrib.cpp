/*
 * Keeps the attributes of an entity in a singly linked list that starts at the owner's attrib_ and
 * has the newest in front. Attaching, moving and losing all go through relink, which backs up
 * every entity it will change. Splits, merges, transforms and the like are told to the attributes
 * over a vector taken beforehand, because a handler may change the list itself.
 */
#include "kernel/model/attrib.hpp"

#include "kernel/base/debug.hpp"
#include "kernel/model/entity_list.hpp"
#include "kernel/model/src/face_summaries.hpp"
#include "kernel/model/src/history.hpp"
#include "kernel/model/src/split_origins.hpp"

namespace qel {

QEL_ENTITY_DEFINE(ATTRIB);
QEL_ENTITY_DEFINE(ATTRIB_SYS);

namespace {

// One that an earlier handler has lost or moved away is not told.
template <class Tell>
void tell_each(std::vector<ATTRIB*> const& attribs, ENTITY const* owner, Tell tell) {
  for (ATTRIB* attrib : attribs) {
    if (!attrib->is_lost() && attrib->owner() == owner) tell(attrib);
  }
}

}  // namespace

ATTRIB::ATTRIB(ENTITY* owner) {
  if (owner) relink(owner);
}

ATTRIB::ATTRIB(ATTRIB const& source) : ENTITY(source) {
  // An ordinary copy starts without an owner; only a twin made for the history keeps the links.
  if (!history::is_twin(*this)) return;
  owner_ = source.owner_;
  next_ = source.next_;
}

// Only an attribute whose constructor threw, or a local variable, is still attached here.
ATTRIB::~ATTRIB() {
  if (!owner_ || is_lost() || history::is_twin(*this)) return;
  ATTRIB** link = &owner_->attrib_;
  while (*link && *link != this) link = &(*link)->next_;
  if (*link) *link = next_;
}

// Everything is backed up before anything changes, so the lists are whole even when a backup fails.
void ATTRIB::relink(ENTITY* new_owner) {
  // The holder is whatever points to this attribute: the owner or the attribute before it. In the
  // list A, B, C, relinking B stops with A as holder and link at A's next_, so A is backed up and
  // then points to C.
  ENTITY* holder = owner_;
  ATTRIB** link = owner_ ? &owner_->attrib_ : nullptr;
  while (link && *link && *link != this) {
    holder = *link;
    link = &(*link)->next_;
  }
  bool const listed = link && *link;
  backup();
  if (listed) holder->backup();
  if (new_owner) new_owner->backup();

  if (listed) *link = next_;
  if (owner_) face_summaries::forget(*owner_);
  owner_ = new_owner;
  next_ = new_owner ? std::exchange(new_owner->attrib_, this) : nullptr;
}

void ATTRIB::move(ENTITY* new_owner) {
  if (!is_lost() && !history::frozen()) relink(new_owner);
}

// Named with its class so that an override of move is not called.
void ATTRIB::unhook() { ATTRIB::move(nullptr); }

void ATTRIB::lose() {
  if (is_lost() || history::frozen() || history::is_twin(*this)) return;
  lose_attribs<ATTRIB>(this);
  ENTITY* const last_owner = owner_;
  ATTRIB* const last_next = next_;
  relink(nullptr);
  ENTITY::lose();
  // Put back after relink cleared them, so a lost attribute can still name its last owner although
  // no list leads to it.
  owner_ = last_owner;
  next_ = last_next;
}

void ATTRIB::copy_scan(ENTITY_LIST& list, SCAN_TYPE reason) const {
  ENTITY::copy_scan(list, reason);
  if (scans_upward(reason)) list.add(owner_);
}

// The owner's record does the linking; naming the owner here only brings it into the file.
void ATTRIB::save_common() const {
  ENTITY::save_common();
  write_ptr(owner_);
}

void ATTRIB::restore_common() {
  ENTITY::restore_common();
  // The value is dropped, but it must be read to stay in step with save_common.
  read_ptr();
}

void ATTRIB::debug_ent(FILE* file) const {
  ENTITY::debug_ent(file);
  debug_new_pointer("Next attribute", next_, file);
}

void split_attrib(ENTITY* old_entity, ENTITY* piece) {
  note_split(old_entity, piece);
  tell_each(attribs_of(old_entity), old_entity, [piece](ATTRIB* attrib) { attrib->split_owner(piece); });
}

void merge_attrib(ENTITY* kept, ENTITY* removed) {
  // Taken before the removed entity's attributes are told, so that those moving over to the kept
  // one are not told a second time.
  std::vector<ATTRIB*> const staying = attribs_of(kept);
  tell_each(attribs_of(removed), removed, [kept](ATTRIB* attrib) { attrib->merge_owner(kept, true); });
  tell_each(staying, kept, [removed](ATTRIB* attrib) { attrib->merge_owner(removed, false); });
}

void trans_attrib(ENTITY* entity, QELtransf const& transform) {
  tell_each(attribs_of(entity), entity, [&](ATTRIB* attrib) { attrib->trans_owner(transform); });
}

void reverse_attrib(ENTITY* entity) {
  tell_each(attribs_of(entity), entity, [](ATTRIB* attrib) { attrib->reverse_owner(); });
}

void replace_attrib(ENTITY* replacement, ENTITY* old_entity) {
  // Moving puts an attribute in front, so the oldest has to go first. C, B, A moved as A, B, C
  // arrives as C, B, A again.
  std::vector<ATTRIB*> const newest_first = attribs_of(old_entity);
  tell_each({newest_first.rbegin(), newest_first.rend()}, old_entity,
            [replacement](ATTRIB* attrib) { attrib->move(replacement); });
}

}  // namespace qel
