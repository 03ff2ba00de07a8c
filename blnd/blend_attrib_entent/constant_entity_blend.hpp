// ATT_BL_CR: a ball of constant radius that rolls between two faces, edges or vertices.
#pragma once

#include "blnd/blend_attrib_entent/entity_blend.hpp"
#include "kernel/blend_surfaces/sides_and_ends.hpp"

namespace qel {

class curve;
struct shared_spine;

class ATT_BL_CR final : public ATT_BL_ENT_ENT {
  QEL_ENTITY_CLASS(ATT_BL_CR, ATT_BL_ENT_ENT, "bl_cr");

 public:
  // With an owner, the radius is taken to be in model space.
  explicit ATT_BL_CR(ENTITY* owner = nullptr, bl_convexity convexity = bl_convexity_unknown,
                     opt_ref<QELposition const> help_pos = NULL_REF, double radius = 0.0);

  double radius() const { return radius_; }

  // The path of the ball, once it has been found by intersection. Kept for the blends that go on from this one.
  curve const* spine_cache() const { return spine_cache_.get(); }
  void cache_spine(curve const& spine);
  // The spine of a blend of the same sequence between the same entities, when it passes through this one's earmark.
  std::optional<shared_spine> cached_spine() const;

  // The geometry for each pair of supports. They raise when there is none.
  void make_ent_ent_blend_geom() override;
  std::unique_ptr<blend_geom> make_blend_geom_ff(support_entity* first, support_entity* second);
  std::unique_ptr<blend_geom> make_blend_geom_ef(support_entity* on_edge, support_entity* on_face);
  std::unique_ptr<blend_geom> make_blend_geom_ee(support_entity* first, support_entity* second);
  std::unique_ptr<blend_geom> make_blend_geom_vf(support_entity* at_vertex, support_entity* on_face);
  std::unique_ptr<blend_geom> make_blend_geom_ve(support_entity* on_edge, support_entity* at_vertex);
  std::unique_ptr<blend_geom> make_blend_geom_spline_ff(support_entity* first, support_entity* second);
  std::unique_ptr<blend_geom> make_blend_geom_spline_ef(support_entity* on_edge, support_entity* on_face);
  std::unique_ptr<blend_geom> make_blend_geom_spline_ee(support_entity* first, support_entity* second);
  std::unique_ptr<blend_geom> make_blend_geom_spline_vf(support_entity* at_vertex, support_entity* on_face);

  bl_continuity continuity(blend_side side) const override;
  std::unique_ptr<support_entity> make_support_entity(ENTITY* entity) override;
  bool mate(ATT_BL_ENT const* other, cross_seg* own, cross_seg* others) const override;

  // A copy on the same owner, without the supports.
  ATT_BL_CR* copy() const override;
  void trans_blend(blend_transform how) override;
  void trans_data(QELtransf const& transform) override;
  void debug_ent(FILE* file) const override;
  void full_size(SizeAccumulator& total, bool count_self = true) const override;

 private:
  void save_common() const override;
  void restore_common() override;
  void copy_common(ATT_BL_CR const& source, entity_map const& copies);

  double radius_;
  std::shared_ptr<curve const> spine_cache_;
};
QEL_ENTITY_NAMES(ATT_BL_CR);

}  // namespace qel
