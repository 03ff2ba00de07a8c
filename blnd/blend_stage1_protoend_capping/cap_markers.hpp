// Marks that capping leaves on entities: where they were copied from, and that they are to go. No field is saved.
#pragma once

#include <vector>

#include "kernel/model/attrib.hpp"

namespace qel {

// Finds an entity's image in a copy of its body: the owner of the marker's latest duplicate.
class ATT_COPY_MARKER : public ATTRIB_SYS {
  QEL_ENTITY_CLASS(ATT_COPY_MARKER, ATTRIB_SYS, "copy_marker");

 public:
  explicit ATT_COPY_MARKER(ENTITY* owner = nullptr) : ATTRIB_SYS(owner) {}

  ATT_COPY_MARKER* original() const { return original_; }
  ATT_COPY_MARKER* get_latest_duplicate() const { return duplicates_.empty() ? nullptr : duplicates_.back(); }
  // For an entity that was copied by hand.
  void make_copy_of(ATT_COPY_MARKER* original);

  void lose() override;
  // The piece gets a marker without links.
  void split_owner(ENTITY* piece) override;
  bool is_deepcopyable() const override { return false; }
  bool pattern_compatible() const override { return true; }
  void debug_ent(FILE* file) const override;

 protected:
  void copy_common(ATT_COPY_MARKER const& source, entity_map const& copies);

 private:
  void add_duplicate(ATT_COPY_MARKER* duplicate);
  void delete_dup_list();
  void eliminate_matching_duplicates(ATT_COPY_MARKER* duplicate);

  std::vector<ATT_COPY_MARKER*> duplicates_;  // oldest first
  ATT_COPY_MARKER* original_ = nullptr;
};
QEL_ENTITY_NAMES(ATT_COPY_MARKER);

inline ATT_COPY_MARKER* find_copy_att(ENTITY const* entity) { return find<ATT_COPY_MARKER>(entity); }

// The image of a marked entity in the latest copy of its body, or null.
template <class T>
T* latest_copy_of(T const* entity) {
  ATT_COPY_MARKER const* marker = find_copy_att(entity);
  ATT_COPY_MARKER const* duplicate = marker ? marker->get_latest_duplicate() : nullptr;
  return duplicate ? static_cast<T*>(duplicate->owner()) : nullptr;
}

// Keeps its owner, and the pieces split from it, in a list of entities to delete. The list must outlive the mark.
class ATTRIB_DEL : public ATTRIB_SYS {
  QEL_ENTITY_CLASS(ATTRIB_DEL, ATTRIB_SYS, "delete");

 public:
  explicit ATTRIB_DEL(ENTITY* owner = nullptr, ENTITY_LIST* del_list = nullptr);

  ENTITY_LIST* del_list() const { return del_list_; }
  // For a list that ends before the mark does. It is not backed up, or a roll-back would bring the list back.
  void forget_del_list() { del_list_ = nullptr; }

  void lose() override;
  void roll_notify(BULLETIN_TYPE change, ENTITY* other) override;
  void split_owner(ENTITY* piece) override;
  void merge_owner(ENTITY* other, bool delete_owner) override;
  bool is_deepcopyable() const override { return false; }
  bool pattern_compatible() const override { return true; }

 protected:
  void copy_common(ATTRIB_DEL const& source, entity_map const& copies);

 private:
  ENTITY_LIST* del_list_;
};
QEL_ENTITY_NAMES(ATTRIB_DEL);

// A null list matches any mark.
ATTRIB_DEL* find_del_att(ENTITY const* entity, ENTITY_LIST const* list = nullptr);
ATTRIB_DEL* add_del_att(ENTITY* entity, ENTITY_LIST* list);
// False when there was none.
bool remove_del_att(ENTITY* entity, ENTITY_LIST const* list = nullptr);

// Whether it carries an ATTRIB_DEL.
bool marked_for_deletion(ENTITY const* entity);

}  // namespace qel
