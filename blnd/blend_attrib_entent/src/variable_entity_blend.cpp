#include "blnd/blend_attrib_entent/variable_entity_blend.hpp"

#include "blnd/blend_util_geom/support_entity.hpp"
#include "kernel/base/errors.hpp"
#include "kernel/blend_surfaces/var_cross_section.hpp"
#include "kernel/blend_surfaces/var_radius.hpp"
#include "kernel/geometry/curve.hpp"

namespace qel {

QEL_ENTITY_DEFINE(ATT_BL_VR);

namespace {

[[noreturn]] void no_variable_radius() { not_built_yet("entity-entity blends of variable radius"); }

}  // namespace

ATT_BL_VR::ATT_BL_VR(ENTITY* owner, bl_convexity convexity, opt_ref<QELposition const> help_pos, curve const& def_curve,
                     var_radius* left_radius, var_radius* right_radius, var_cross_section* section)
    : ATT_BL_ENT_ENT(owner, convexity, help_pos),
      def_curve_(def_curve.make_copy()),
      left_radius_(left_radius),
      right_radius_(left_radius_),
      section_(section ? section : new var_cross_section()) {
  if (right_radius && right_radius != left_radius) right_radius_.reset(right_radius);
}

var_blend_spl_sur* ATT_BL_VR::blend_surface() const { return nullptr; }
bool ATT_BL_VR::remove_blend_surface() { return true; }
support_entity* ATT_BL_VR::left_support() const { no_variable_radius(); }
support_entity* ATT_BL_VR::right_support() const { no_variable_radius(); }
void ATT_BL_VR::update_support_orientation() { no_variable_radius(); }
void ATT_BL_VR::make_ent_ent_blend_geom() { no_variable_radius(); }
bl_continuity ATT_BL_VR::continuity(blend_side) const { no_variable_radius(); }
std::unique_ptr<support_entity> ATT_BL_VR::make_support_entity(ENTITY* entity) {
  return ATT_BL_ENT::make_support_entity(entity);
}
bool ATT_BL_VR::mate(ATT_BL_ENT const*, cross_seg*, cross_seg*) const { no_variable_radius(); }
ATT_BL_VR* ATT_BL_VR::copy() const { no_variable_radius(); }
void ATT_BL_VR::trans_blend(bool, bool) {}
void ATT_BL_VR::trans_data(QELtransf const&) { no_variable_radius(); }
void ATT_BL_VR::trans_owner(QELtransf const&) { no_variable_radius(); }
void ATT_BL_VR::save_common() const { no_variable_radius(); }
void ATT_BL_VR::restore_common() { no_variable_radius(); }
void ATT_BL_VR::copy_common(ATT_BL_VR const&, entity_map const&) { no_variable_radius(); }

}  // namespace qel
