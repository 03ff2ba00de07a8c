#include "blnd/blend_attrib_entent/entity_blend.hpp"

#include "blnd/blend_attrib_entent/earmark.hpp"
#include "blnd/blend_stage1_graph/blend_graph.hpp"
#include "kernel/base/errors.hpp"
#include "kernel/model/topology.hpp"

namespace qel {

QEL_ENTITY_DEFINE(ATT_BL_ENT);
QEL_ENTITY_DEFINE(ATT_BL_ENT_ENT);
QEL_ENTITY_DEFINE(ATT_BL_CR);
QEL_ENTITY_DEFINE(ATT_BL_VR);

namespace {

[[noreturn]] void no_entity_blends() { not_built_yet("entity-entity blends"); }

// Only restoring and copying make one without an owner. This raises before any part of the attribute is made.
ENTITY* required(ENTITY* owner) {
  if (!owner) no_entity_blends();
  return owner;
}

bool can_support(ENTITY const* entity) {
  return is_FACE(entity) || is_EDGE(entity) || is_COEDGE(entity) || is_VERTEX(entity);
}

}  // namespace

ATT_BL_ENT::ATT_BL_ENT(ENTITY* owner) : ATTRIB_BLEND(required(owner)) {}
support_entity* ATT_BL_ENT::support_chain() const { no_entity_blends(); }
void ATT_BL_ENT::set_earmark(bl_earmark const& earmark) { set_field(earmark_, std::make_shared<bl_earmark>(earmark)); }
sheet_faces_result ATT_BL_ENT::make_sheet_faces(blend1_data&, BODY*) { no_entity_blends(); }
bool ATT_BL_ENT::attach_ints(BODY*, BODY*) { no_entity_blends(); }

ATT_BL_ENT_ENT::ATT_BL_ENT_ENT(ENTITY* owner, bl_convexity convexity, opt_ref<QELposition const> help_pos)
    : ATT_BL_ENT(owner), convexity_(convexity) {
  if (help_pos) help_pos_ = *help_pos;
}
bool ATT_BL_ENT_ENT::set_entities(ENTITY* first, ENTITY* second) { return can_support(first) && can_support(second); }
void ATT_BL_ENT_ENT::set_parent_seq(bl_parent_seq_info const& info) {
  set_field(parent_seq_, std::make_shared<bl_parent_seq_info>(info));
}
ENTITY* ATT_BL_ENT_ENT::blended_ent() const {
  return parent_seq_ && parent_seq_->seq_edge ? parent_seq_->seq_edge->edge : nullptr;
}
void ATT_BL_ENT_ENT::trans_fixup() { no_entity_blends(); }
// A request that is dropped unmade has no use for its sizes.
void ATT_BL_ENT_ENT::trans_blend(bool, bool) {}

ATT_BL_VR::ATT_BL_VR(ENTITY* owner, bl_convexity convexity, opt_ref<QELposition const> help_pos, curve const&,
                     var_radius*, var_radius*, var_cross_section*)
    : ATT_BL_ENT_ENT(owner, convexity, help_pos) {}
support_entity* ATT_BL_VR::left_support() const { no_entity_blends(); }
support_entity* ATT_BL_VR::right_support() const { no_entity_blends(); }
void ATT_BL_VR::update_support_orientation() { no_entity_blends(); }

}  // namespace qel
