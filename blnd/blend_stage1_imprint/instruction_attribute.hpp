// The user's wish for what a blend should do where it runs into the owner. It is saved with the body.
#pragma once

#include "blnd/blend_attrib/info_attributes.hpp"
#include "blnd/blend_util_geom/blend_transition.hpp"
#include "kernel/base/opt_ref.hpp"
#include "kernel/base/vector.hpp"

namespace qel {

class ATT_BL_INST : public ATTRIB_BLINFO {
  QEL_ENTITY_CLASS(ATT_BL_INST, ATTRIB_BLINFO, "bl_inst");

 public:
  explicit ATT_BL_INST(ENTITY* owner = nullptr, blend_transition transition = blend_unknown,
                       opt_ref<QELposition const> position = NULL_REF)
      : ATTRIB_BLINFO(owner),
        transition_(transition),
        position_(position.value_or(QELposition())),
        position_set_(position.has_value()) {}

  blend_transition transition() const { return transition_; }
  QELposition const& position() const { return position_; }
  bool position_set() const { return position_set_; }

  char const* label() const override;
  void split_owner(ENTITY* piece) override;
  bool pattern_compatible() const override { return true; }
  void debug_ent(FILE* file) const override;

 protected:
  void save_common() const override;
  void restore_common() override;
  void copy_common(ATT_BL_INST const& source, entity_map const& copies);

 private:
  blend_transition transition_;
  QELposition position_;
  bool position_set_;
};
QEL_ENTITY_NAMES(ATT_BL_INST);

// The entity's instruction nearest the position; one without a position only when none has any.
ATT_BL_INST* find_inst_attrib(ENTITY const* entity, QELposition const& position);
// That instruction, if it asks to roll on, or for a cap.
ATT_BL_INST* find_rollon_inst_attrib(ENTITY const* entity, QELposition const& position);
ATT_BL_INST* find_cap_inst_attrib(ENTITY const* entity, QELposition const& position);

}  // namespace qel
