// ATTRIB_NAMED: sits on an entity that a mark names besides its owner, such as a support or the end of its chain.
//
// Other operations may split, merge or lose that entity before the mark is fixed. The mark then goes on to name the
// first piece that is left, or the survivor. Where nothing is left the mark is incomplete, and can neither be fixed nor
// saved. Marks see to their records when they are made, restored and lost, so the records themselves are not kept.
#pragma once

#include "kernel/model/attrib.hpp"

namespace qel {

class ATTRIB_BLEND;
class ENTITY_LIST;

class ATTRIB_NAMED : public ATTRIB_SYS {
  QEL_ENTITY_CLASS(ATTRIB_NAMED, ATTRIB_SYS, "named_by_blend");

 public:
  // Names the owner as the entity of that index in the mark. Pieces of one entity share its index.
  explicit ATTRIB_NAMED(ENTITY* owner = nullptr, ATTRIB_BLEND* mark = nullptr, int index = 0);

  int index() const { return index_; }
  // Loses the record alone.
  void discard() { ATTRIB_SYS::lose(); }

  void lose() override;
  void move(ENTITY* new_owner) override;
  void split_owner(ENTITY* piece) override;
  void merge_owner(ENTITY* other, bool delete_owner) override;
  bool copyable() const override { return false; }
  bool savable() const override { return false; }
  bool pattern_compatible() const override { return true; }

 private:
  ATTRIB_BLEND* mark_;
  int index_;
};
QEL_ENTITY_NAMES(ATTRIB_NAMED);

// For a mark that has been made, restored or copied.
void follow_named_entities(ATTRIB_BLEND* mark);
void stop_following_named_entities(ATTRIB_BLEND* mark);

// Raises BL_WRONG_INPUT at the first owner whose mark is incomplete. The list may hold owners or marks. This is asked
// when a request begins: later, its own blends may use up the end of a sequence whose radii are known by then.
void reject_incomplete_marks(ENTITY_LIST const& request);

}  // namespace qel
