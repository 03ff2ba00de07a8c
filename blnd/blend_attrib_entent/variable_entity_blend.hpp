// ATT_BL_VR: a ball that rolls between two faces or edges while its radius varies along a defining curve.
#pragma once

#include "blnd/blend_attrib_entent/entity_blend.hpp"
#include "kernel/blend_surfaces/sides_and_ends.hpp"
#include "kernel/blend_surfaces/var_blend_spl_sur.hpp"

namespace qel {

class curve;

class ATT_BL_VR : public ATT_BL_ENT_ENT {
  QEL_ENTITY_CLASS(ATT_BL_VR, ATT_BL_ENT_ENT, "bl_vr");

 public:
  // Copies the curve. Without a right radius the left one serves both sides. With an owner, the lengths are taken to be
  // in model space, but the curve is in the coordinates of the body.
  ATT_BL_VR(ENTITY* owner, bl_convexity convexity, opt_ref<QELposition const> help_pos, curve const& def_curve,
            std::unique_ptr<var_radius> left_radius, std::unique_ptr<var_radius> right_radius = nullptr,
            var_cross_section const& section = var_cross_section());
  ~ATT_BL_VR() override;

  curve const* def_curve() const { return def_curve_.get(); }
  var_radius const* left_radius() const { return left_radius_.get(); }
  var_radius const* right_radius() const { return right_radius_.get(); }
  var_cross_section const& cross_section() const { return section_; }
  // Null until the geometry is made.
  var_blend_spl_sur* blend_surface() const { return blend_surface_.get(); }
  // False when something else holds the surface too.
  bool remove_blend_surface();

  // On the left and the right of one who walks along the defining curve on the outside of the body. Null when that
  // cannot be told.
  support_entity* left_support() const;
  support_entity* right_support() const;
  void update_support_orientation();

  // False without two sides, or for a support that is neither a face nor an edge.
  bool make_blend_surf();
  void make_ent_ent_blend_geom() override;

  // The slices marched over the surface so far.
  list_of_contacts const& contacts() const { return contacts_; }
  // The slice at the earmark or the help point; not made when there is neither.
  v_bl_contacts get_start_slice() const;
  // Adds slices from one that is in the list already, with rising v or falling, until the ball leaves a support. True
  // when the blend has gone right round.
  bool march(v_bl_contacts const& start, bool forward);

  bl_continuity continuity(blend_side side) const override;
  std::unique_ptr<support_entity> make_support_entity(ENTITY* entity) override;
  bool mate(ATT_BL_ENT const* other, cross_seg* own, cross_seg* others) const override;

  // A copy on the same owner, without the supports.
  ATT_BL_VR* copy() const override;
  void trans_blend(blend_transform how) override;
  void trans_data(QELtransf const& transform) override;
  void debug_ent(FILE* file) const override;
  void full_size(SizeAccumulator& total, bool count_self = true) const override;

 protected:
  ATT_BL_VR();
  ATT_BL_VR(ATT_BL_VR const& source);
  void copy_request(ATT_BL_VR const& source);

  void save_common() const override;
  void restore_common() override;
  void copy_common(ATT_BL_VR const& source, entity_map const& copies);

 private:
  enum side_code { side_unknown = -1, side_undecided = 0, first_is_left = 1, second_is_left = 2 };

  enum slice_status { slice_good, slice_off_support, slice_missing, slice_turned_over, slice_closes_ring };

  side_code which_support_is_left() const;
  bool march_new(v_bl_contacts const& start, bool forward);
  bool march_old(v_bl_contacts const& start, bool forward);
  void start_marching() const;
  double march_step(v_bl_contacts const& slice, bool forward) const;
  slice_status march_status(v_bl_contacts& slice, v_bl_contacts const& previous, v_bl_contacts const& start) const;
  v_bl_contacts make_slice(double v, v_bl_contacts const* guess = nullptr) const;
  void add_final_slices(v_bl_contacts const& start);
  void settle_legal_range(double last, bool forward, bool ran_too_far);
  bool march_held(v_bl_contacts const& start);
  bool march_both_ways();
  void transform_sizes(QELtransf const& transform);

  std::shared_ptr<curve const> def_curve_;
  std::shared_ptr<var_radius const> left_radius_;
  std::shared_ptr<var_radius const> right_radius_;
  var_cross_section section_;
  use_handle<var_blend_spl_sur> blend_surface_;
  list_of_contacts contacts_;
  mutable side_code left_side_ = side_unknown;
};
QEL_ENTITY_NAMES(ATT_BL_VR);

// The same along one particular side of an edge. There is no surface for it, so that it can be asked for but not made.
class ATT_BL_TAN_ED final : public ATT_BL_VR {
  QEL_ENTITY_CLASS(ATT_BL_TAN_ED, ATT_BL_VR, "bl_taned");

 public:
  using ATT_BL_VR::ATT_BL_VR;

  std::unique_ptr<support_entity> make_support_entity(ENTITY* entity) override;
  bool mate(ATT_BL_ENT const* other, cross_seg* own, cross_seg* others) const override;
  ATT_BL_TAN_ED* copy() const override;

 private:
  friend struct entity_access;
  ATT_BL_TAN_ED() = default;
};
QEL_ENTITY_NAMES(ATT_BL_TAN_ED);

}  // namespace qel
