// Marks that capping leaves on entities: where they were copied from, and that they are to go. No field is saved.
#pragma once

#include <vector>

#include "kernel/model/attrib.hpp"
#include "kernel/model/entity_list.hpp"

namespace qel {

// Finds an entity's image in a copy of its body: the owner of the marker's latest duplicate.
class ATT_COPY_MARKER : public ATTRIB_SYS {
  QEL_ENTITY_CLASS(ATT_COPY_MARKER, ATTRIB_SYS, "copy_marker");

 public:
  explicit ATT_COPY_MARKER(ENTITY* owner = nullptr) : ATTRIB_SYS(owner) {}

  ATT_COPY_MARKER* original() const { return original_; }
  ATT_COPY_MARKER* get_latest_duplicate() const { return duplicates_.empty() ? nullptr : duplicates_.back(); }
  // Makes the owner, which was copied by hand, the copy of that marker's owner.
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

// Entities that are to go when a run concludes. Marks may outlive it, on a copy, on a piece that was split off, or
// after a roll-back has brought them back. So each knows its list by number too, and asks whether it is still there.
class deletion_list : public ENTITY_LIST {
 public:
  deletion_list();
  deletion_list(deletion_list const&) = delete;
  deletion_list& operator=(deletion_list const&) = delete;
  ~deletion_list();

  // The number of the copying that the list belongs to; 0 once that has ended.
  static long number_of(ENTITY_LIST const* list);
};

// Keeps its owner, and the pieces split from it, in a deletion_list for as long as there is one.
class ATTRIB_DEL : public ATTRIB_SYS {
  QEL_ENTITY_CLASS(ATTRIB_DEL, ATTRIB_SYS, "delete");

 public:
  explicit ATTRIB_DEL(ENTITY* owner = nullptr, ENTITY_LIST* del_list = nullptr);

  // Null once the list has ended.
  ENTITY_LIST* del_list() const;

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
  long list_number_;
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
