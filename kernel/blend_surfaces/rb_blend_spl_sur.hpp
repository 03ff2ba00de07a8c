// The surface that a ball of constant radius sweeps between two supports as its centre follows a spine.
//
// The contacts are the feet of the centre on the supports. The normal is Su x Sv, which points at the spine when the
// supports are given as (left, right) for a concave blend and (right, left) for a convex one.
#pragma once

#include "kernel/blend_surfaces/blend_spl_sur.hpp"

namespace qel {

class rb_blend_spl_sur final : public blend_spl_sur {
 public:
  // An offset is the signed height of the spine above its support; only the size counts. An empty range is settled by
  // approximating, and CLOSURE_UNSET takes the closure from the spine.
  rb_blend_spl_sur(blend_support first, blend_support second, curve const& spine, QELinterval const& v_range,
                   double first_offset, double second_offset, closed_forms v_closure = CLOSURE_UNSET);
  // Between two surfaces. Everything is copied, and the springs' parameter curves may be null.
  rb_blend_spl_sur(surface const& first, surface const& second, bs2_curve_def const* first_spring,
                   bs2_curve_def const* second_spring, curve const& spine, QELinterval const& v_range,
                   double first_offset, double second_offset, closed_forms v_closure = CLOSURE_UNSET);

  double radius() const;  // Positive.
  double offset(blend_surface_side side) const { return offsets_[side]; }
  // The slice at v, sought from another one and not from the nearest that was made lately.
  v_bl_contacts slice_beside(v_bl_contacts const& other, double v) const;
  // The side flag: whether Su x Sv points away from the spine, as it does after a reflection.
  bool faces_outwards() const;

  char const* type_name() const override { return "rbblnsur"; }
  std::size_t size() const override { return sizeof(*this) + blend_size(); }
  use_handle<spl_sur> copy() const override;
  QELpar_pos relax_to_foot(QELposition const& point, QELpar_pos const& guess, QELpar_box const& bounds) const override;
  QELpar_pos estimate_param(QELposition const& point, QELpar_box const& within) const override;
  // Where the ball turns about a point, that of the ball.
  QELvector known_normal(QELpar_pos const& uv) const override;
  void transform(QELtransf const& transf) override;
  void save_data() const override;
  static use_handle<subtype_object> restore();
  void debug(char const* leader, FILE* file) const override;

 private:
  rb_blend_spl_sur() = default;
  void make_slice(v_bl_contacts& slice, int side, v_bl_contacts const* neighbour) const override;
  void settle_within_ring(v_bl_contacts& slice, blend_surface_side which) const;
  bool keeps_contact(v_bl_contacts const& slice) const override;
  QELpar_pos const* foot_of_spine(blend_surface_side which, double v, int side) const;
  bool has_plain_arcs() const override { return true; }
  double u_towards(QELposition const& point, double v, double fallback) const;
  bool spine_is_vague_at(double v) const;
  bool is_foot_of(QELposition const& point, QELpar_pos const& uv) const;

  double offsets_[2] = {0.0, 0.0};
};

inline bool SUR_is_rb_blend(surface const& s) { return spl_sur_of<rb_blend_spl_sur>(s) != nullptr; }

}  // namespace qel
