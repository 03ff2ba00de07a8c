#include "blnd/blend_attrib_entent/entity_blend.hpp"

#include "kernel/base/errors.hpp"

ENTITY_DEFINE(ATT_BL_ENT);
ENTITY_DEFINE(ATT_BL_ENT_ENT);
ENTITY_DEFINE(ATT_BL_CR);
ENTITY_DEFINE(ATT_BL_VR);

namespace {

[[noreturn]] void no_entity_blends() { not_built_yet("entity-entity blends"); }

// Raises before any part of the attribute is made.
ENTITY* refused(ENTITY*) { no_entity_blends(); }

}  // namespace

ATT_BL_ENT::ATT_BL_ENT(ENTITY* owner) : ATTRIB_BLEND(refused(owner)) {}
support_entity* ATT_BL_ENT::support_chain() const { no_entity_blends(); }
bl_earmark* ATT_BL_ENT::earmark() const { no_entity_blends(); }
void ATT_BL_ENT::set_earmark(bl_earmark const&) { no_entity_blends(); }
sheet_faces_result ATT_BL_ENT::make_sheet_faces(blend1_data&, BODY*) { no_entity_blends(); }
bool ATT_BL_ENT::attach_ints(BODY*, BODY*) { no_entity_blends(); }

ATT_BL_ENT_ENT::ATT_BL_ENT_ENT(ENTITY* owner, bl_convexity convexity, opt_ref<QELposition const> help_pos)
    : ATT_BL_ENT(owner), convexity_(convexity) {
  if (help_pos) help_pos_ = *help_pos;
}
bool ATT_BL_ENT_ENT::set_entities(ENTITY*, ENTITY*) { no_entity_blends(); }
void ATT_BL_ENT_ENT::set_parent_seq(bl_parent_seq_info const&) { no_entity_blends(); }
bl_parent_seq_info* ATT_BL_ENT_ENT::parent_seq() const { no_entity_blends(); }
ENTITY* ATT_BL_ENT_ENT::blended_ent() const { no_entity_blends(); }
void ATT_BL_ENT_ENT::trans_fixup() { no_entity_blends(); }
void ATT_BL_ENT_ENT::trans_blend(bool, bool) { no_entity_blends(); }

ATT_BL_VR::ATT_BL_VR(ENTITY* owner, bl_convexity convexity, opt_ref<QELposition const> help_pos, curve const&,
                     var_radius*, var_radius*, var_cross_section*)
    : ATT_BL_ENT_ENT(owner, convexity, help_pos) {}
support_entity* ATT_BL_VR::left_support() const { no_entity_blends(); }
support_entity* ATT_BL_VR::right_support() const { no_entity_blends(); }
void ATT_BL_VR::update_support_orientation() { no_entity_blends(); }
