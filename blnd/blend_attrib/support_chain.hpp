// ATTRIB_BLEND_SUPPORT: points from a support back to the blend face that rests on it.
//
// It keeps the blend's reference good while the support is split, merged or lost. The records on the pieces of one
// support form a chain, whose head lies on the piece that the blend names.
#pragma once

#include "blnd/blend_attrib/blend_attribute.hpp"

namespace qel {

class ATTRIB_BLEND_SUPPORT : public ATTRIB_BLEND {
  QEL_ENTITY_CLASS(ATTRIB_BLEND_SUPPORT, ATTRIB_BLEND, "bl_support");

 public:
  explicit ATTRIB_BLEND_SUPPORT(ENTITY* owner = nullptr, ATTRIB_BLEND* blend = nullptr,
                                int support_index = left_support_index);

  ATTRIB_BLEND* blend_att() const { return blend_; }
  ATTRIB_BLEND_SUPPORT* previous_supp() const { return previous_; }
  ATTRIB_BLEND_SUPPORT* next_supp() const { return next_; }
  int support_index() const { return support_index_; }

  void set_blend_att(ATTRIB_BLEND* blend) { set_field(blend_, blend); }
  void set_previous_supp(ATTRIB_BLEND_SUPPORT* record) { set_field(previous_, record); }
  void set_next_supp(ATTRIB_BLEND_SUPPORT* record) { set_field(next_, record); }
  void set_support_index(int index) { set_field(support_index_, index); }

  virtual char const* label() const { return nullptr; }

  // Carries the support index only.
  ATTRIB_BLEND_SUPPORT* copy() const override;
  void split_owner(ENTITY* piece) override;
  void merge_owner(ENTITY* other, bool delete_owner) override;
  void trans_owner(QELtransf const& transform) override;
  // Losing the head passes the blend's reference on to the next piece.
  void lose() override;
  void debug_ent(FILE* file) const override;
  bool pattern_compatible() const override;

 protected:
  void save_common() const override;
  void restore_common() override;
  void copy_common(ATTRIB_BLEND_SUPPORT const& source, entity_map const& copies);
  void fix_common() override;

 private:
  int support_index_;
  ATTRIB_BLEND* blend_;
  ATTRIB_BLEND_SUPPORT* previous_ = nullptr;
  ATTRIB_BLEND_SUPPORT* next_ = nullptr;
};
QEL_ENTITY_NAMES(ATTRIB_BLEND_SUPPORT);

// The entity's record of that blend, or null.
ATTRIB_BLEND_SUPPORT* find_support_attrib(ENTITY const* entity, ATTRIB_BLEND const* blend);

// Whether all records of the chain name the same blend.
bool check_chain(ATTRIB_BLEND_SUPPORT const* start);

// What an attribute on a blend face does with its chains when the face is split, merged away, combined or lost.
void copy_support_chains(ATTRIB_BLEND const* source, ATTRIB_BLEND* twin);
void merge_support_chains(ATTRIB_BLEND const* going, ATTRIB_BLEND* kept, char const* trace_own,
                          char const* trace_other);
void normalise_support_chains(ATTRIB_BLEND* blend);
void lose_support_chains(ATTRIB_BLEND const* blend);

}  // namespace qel
