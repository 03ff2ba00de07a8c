// ATT_BL_VR: a ball that rolls between two faces or edges while its radius varies along a defining curve.
#pragma once

#include "blnd/blend_attrib_entent/entity_blend.hpp"

namespace qel {

class curve;
class var_blend_spl_sur;
class var_cross_section;
class var_radius;

class ATT_BL_VR : public ATT_BL_ENT_ENT {
  QEL_ENTITY_CLASS(ATT_BL_VR, ATT_BL_ENT_ENT, "bl_vr");

 public:
  // Takes over the radii and the section, and copies the curve. Without a right radius the left one serves both sides,
  // as it does when the two are one object; without a section it is circular. With an owner, the lengths are taken to
  // be in model space.
  ATT_BL_VR(ENTITY* owner, bl_convexity convexity, opt_ref<QELposition const> help_pos, curve const& def_curve,
            var_radius* left_radius, var_radius* right_radius, var_cross_section* section);

  curve const* def_curve() const { return def_curve_.get(); }
  var_radius const* left_radius() const { return left_radius_.get(); }
  var_radius const* right_radius() const { return right_radius_.get(); }
  var_cross_section const* cross_section() const { return section_.get(); }
  var_blend_spl_sur* blend_surface() const;
  // False when something else holds the surface too.
  bool remove_blend_surface();

  // Which of the two supports is on the left of one who walks along the defining curve. Null when that is not known.
  support_entity* left_support() const;
  support_entity* right_support() const;
  void update_support_orientation();

  void make_ent_ent_blend_geom() override;
  bl_continuity continuity(blend_side side) const override;
  std::unique_ptr<support_entity> make_support_entity(ENTITY* entity) override;
  bool mate(ATT_BL_ENT const* other, cross_seg* own, cross_seg* others) const override;

  // On the same owner, and without supports.
  ATT_BL_VR* copy() const override;
  void trans_blend(bool inverse, bool with_base) override;
  void trans_data(QELtransf const& transform) override;
  void trans_owner(QELtransf const& transform) override;

 protected:
  ATT_BL_VR() = default;

  void save_common() const override;
  void restore_common() override;
  void copy_common(ATT_BL_VR const& source, entity_map const& copies);

 private:
  std::shared_ptr<curve const> def_curve_;
  std::shared_ptr<var_radius const> left_radius_;
  std::shared_ptr<var_radius const> right_radius_;
  std::shared_ptr<var_cross_section const> section_;
};
QEL_ENTITY_NAMES(ATT_BL_VR);

}  // namespace qel
