// Lists that are entities themselves, and so roll back.
#pragma once

#include "kernel/model/entity.hpp"
#include "kernel/model/entity_list.hpp"

namespace qel {

// A plain list. It does not own its entries or watch them.
class EE_LIST : public ENTITY {
  QEL_ENTITY_CLASS(EE_LIST, ENTITY, "entity_list");

 public:
  EE_LIST() = default;

  ENTITY_LIST const& list() const { return list_; }
  int add(ENTITY* entity);
  int remove(ENTITY const* entity);
  void copy_scan(ENTITY_LIST& list, SCAN_TYPE reason) const override;

 protected:
  void save_common() const override;
  void restore_common() override;
  void copy_common(EE_LIST const& source, entity_map const& copies);

 private:
  using ENTITY::add;
  using ENTITY::remove;
  ENTITY_LIST list_;
};
QEL_ENTITY_NAMES(EE_LIST);

// A list that watches its members: a lost one becomes a tombstone, the new piece of a split one joins, and so does the
// survivor of a merge. It is working data, neither saved nor copied.
class QELCOLLECTION : public ENTITY {
  QEL_ENTITY_CLASS(QELCOLLECTION, ENTITY, "collection");

 public:
  QELCOLLECTION() = default;

  ENTITY_LIST const& list() const { return members_; }
  int add_ent(ENTITY* entity);
  void add_ent(ENTITY_LIST const& entities);
  void remove_ent(ENTITY* entity);

  void lose() override;
  bool copyable() const override { return false; }
  bool savable() const override { return false; }

 private:
  friend class ATTRIB_COLLECTED;

  ENTITY_LIST members_;
};
QEL_ENTITY_NAMES(QELCOLLECTION);

// A collection for the time of a scope: `scoped_entity<LOP_PROTECTED_LIST> faces(new LOP_PROTECTED_LIST);`
class LOP_PROTECTED_LIST : public QELCOLLECTION {
  QEL_ENTITY_CLASS(LOP_PROTECTED_LIST, QELCOLLECTION, "protected_list");

 public:
  LOP_PROTECTED_LIST() = default;
};
QEL_ENTITY_NAMES(LOP_PROTECTED_LIST);

}  // namespace qel
