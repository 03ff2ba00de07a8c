// Attributes: entities that hang on another entity and are told when it splits, merges or moves.
//
// An owner lists its attributes newest first and loses them with itself. An attribute may have no owner, or be owned by
// another attribute. See entity.hpp for how to write a subclass.
#pragma once

#include <vector>

#include "kernel/model/entity.hpp"

namespace qel {

class ATTRIB : public ENTITY {
  QEL_ENTITY_CLASS(ATTRIB, ENTITY, "attrib");

 public:
  ~ATTRIB() override;

  // A lost attribute still names its last owner, and next() still leads on from it.
  ENTITY* owner() const override { return owner_; }
  ATTRIB* next() const { return next_; }

  // Makes this the first attribute of the new owner; null detaches it.
  virtual void move(ENTITY* new_owner);
  void unhook();
  void lose() override;
  void copy_scan(ENTITY_LIST& list, SCAN_TYPE reason) const override;
  void debug_ent(FILE* file) const override;

  // These may add, move and lose attributes, this one included.
  // The owner has been split and `piece` is its new part; the topology is complete.
  virtual void split_owner(ENTITY* /*piece*/) {}
  // The owner is about to be merged with `other`; delete_owner says that the owner is the one to go.
  virtual void merge_owner(ENTITY* /*other*/, bool /*delete_owner*/) {}
  // The owner's geometry has been transformed.
  virtual void trans_owner(QELtransf const&) {}
  // The owner's direction or side has been reversed.
  virtual void reverse_owner() {}

 protected:
  explicit ATTRIB(ENTITY* owner = nullptr);
  ATTRIB(ATTRIB const& source);

  void save_common() const override;
  void restore_common() override;

 private:
  friend class ENTITY;
  void relink(ENTITY* new_owner);

  ENTITY* owner_ = nullptr;
  ATTRIB* next_ = nullptr;
};
QEL_ENTITY_NAMES(ATTRIB);

// The root of the attributes of the kernel and its components.
class ATTRIB_SYS : public ATTRIB {
  QEL_ENTITY_CLASS(ATTRIB_SYS, ATTRIB, "sys");

 public:
  explicit ATTRIB_SYS(ENTITY* owner = nullptr) : ATTRIB(owner) {}
};
QEL_ENTITY_NAMES(ATTRIB_SYS);

// The next attribute of class T or a subclass on the same owner.
template <class T>
T* find_next(ATTRIB const* after) {
  ATTRIB* attrib = after ? after->next() : nullptr;
  while (attrib && !is_a<T>(attrib)) attrib = attrib->next();
  return static_cast<T*>(attrib);
}

// The first attribute of class T or a subclass. The owner may be null.
template <class T>
T* find(ENTITY const* owner) {
  ATTRIB* first = owner ? owner->attrib() : nullptr;
  return is_a<T>(first) ? static_cast<T*>(first) : find_next<T>(first);
}

// A snapshot, so the loop over it may move and lose attributes.
template <class T = ATTRIB>
std::vector<T*> attribs_of(ENTITY const* owner) {
  std::vector<T*> found;
  for (T* attrib = find<T>(owner); attrib; attrib = find_next<T>(attrib)) found.push_back(attrib);
  return found;
}

template <class T>
void lose_attribs(ENTITY const* owner) {
  for (T* attrib : attribs_of<T>(owner)) {
    if (!attrib->is_lost()) attrib->lose();
  }
}

// Every operation that splits, merges, moves or reverses an entity calls one of these.
void split_attrib(ENTITY* old_entity, ENTITY* piece);
// Tells the attributes of the entity that goes, then those that the kept one had before.
void merge_attrib(ENTITY* kept, ENTITY* removed);
void trans_attrib(ENTITY* entity, QELtransf const& transform);
void reverse_attrib(ENTITY* entity);
// Moves all attributes to an entity that takes the old one's place, keeping their order.
void replace_attrib(ENTITY* replacement, ENTITY* old_entity);

}  // namespace qel
