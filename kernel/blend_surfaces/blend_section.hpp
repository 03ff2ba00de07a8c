// What a blend surface rests on, and its cross-section at one parameter.
#pragma once

#include <cstddef>
#include <cstdio>
#include <memory>
#include <optional>

#include "kernel/base/param.hpp"
#include "kernel/base/vector.hpp"
#include "kernel/blend_surfaces/sides_and_ends.hpp"
#include "kernel/numerics/cvec.hpp"
#include "kernel/numerics/svec.hpp"

namespace qel {

class QELtransf;
class bs2_curve_def;

// A moving point with its derivatives by v.
struct pt_derivs {
  static constexpr int max_order = 3;

  QELvector const& deriv(int order) const { return d[order - 1]; }

  QELposition P;
  QELvector d[max_order];
};

// One slice. Its evaluators refer to the supports of the surface that made it, and are good until that changes.
struct v_bl_contacts {
  QELposition const& centre() const { return spine.P; }
  QELposition const& left_pt() const { return contact[blend_left].P; }
  QELposition const& right_pt() const { return contact[blend_right].P; }
  QELpar_pos const& left_uv() const { return svec[blend_left].uv(); }
  QELpar_pos const& right_uv() const { return svec[blend_right].uv(); }
  double radius_slope(blend_surface_side side) const { return radius_rate[side][0]; }
  bool made() const { return level >= 0; }

  double v = QELnull;
  int level = -1;         // How many derivatives the contacts have; negative when the slice could not be made.
  pt_derivs spine;        // The centre of the ball: the section's leading point.
  QELposition reference;  // On the defining curve; for a rolling ball, the centre.
  QELvector along;        // The first derivative of the defining curve.
  QELunit_vector normal;  // Of the section's plane, the way v grows. It needs level 1.
  pt_derivs contact[2];
  double radius[2] = {0.0, 0.0};
  double radius_rate[2][pt_derivs::max_order] = {};  // The derivatives of the radii.
  // From the centre towards each contact: a unit vector and its derivatives. Only variable blends fill it, for a ball
  // without size has no other directions.
  QELvector towards[2][3];
  SVEC svec[2];           // On a surface support, at the contact.
  QELpar_vec uv_rate[2];  // The derivative of its parameters.
  CVEC cvec[2];           // On a curve support.
};

enum blend_support_type { blend_support_surface = 1, blend_support_curve = 2, blend_support_point = 3 };

// A surface, curve or point that a ball touches. It is a value: copies share geometry that never changes.
class blend_support {
 public:
  blend_support() = default;
  // The geometry and the spring's parameter curve, which may be null, are copied.
  explicit blend_support(surface const& geometry, bs2_curve_def const* spring = nullptr);
  explicit blend_support(curve const& geometry);
  explicit blend_support(QELposition const& point) : point_(point) {}

  blend_support_type type() const {
    return surface_ ? blend_support_surface : curve_ ? blend_support_curve : blend_support_point;
  }
  // Null unless the support is of that type.
  surface const* get_surface() const { return surface_ ? &surface_->sf() : nullptr; }
  curve const* get_curve() const { return curve_ ? &curve_->cu() : nullptr; }
  // The spring on the support surface, parametrised by v, or null.
  bs2_curve_def const* get_bs2_curve() const { return spring_.get(); }
  void set_bs2_curve(std::unique_ptr<bs2_curve_def> spring);
  // Whether the ball is held to a given curve on this support.
  bool has_holdline() const { return has_holdline_; }
  void set_has_holdline(bool held) { has_holdline_ = held; }
  // New evaluators of the support, which stand at no parameters yet.
  SVEC svec() const { return SVEC(surface_.get()); }
  CVEC cvec() const { return CVEC(curve_.get()); }

  // Fills one side of a slice, given its v, level, spine and radius: the contact is the foot of the centre. A
  // neighbouring slice, and the parameters of the foot if they are known already, help to find it; both may be null.
  void touch(v_bl_contacts& slice, blend_surface_side side, v_bl_contacts const* neighbour,
             QELpar_pos const* known_foot = nullptr) const;

  void transform(QELtransf const& transf);
  std::size_t size() const;
  void save() const;
  static blend_support restore();
  void debug(char const* leader, FILE* file) const;

 private:
  void touch_surface(v_bl_contacts& slice, blend_surface_side side, v_bl_contacts const* neighbour,
                     QELpar_pos const* known_foot) const;
  void touch_at_spring(v_bl_contacts& slice, blend_surface_side side) const;
  void touch_curve(v_bl_contacts& slice, blend_surface_side side, v_bl_contacts const* neighbour) const;

  std::shared_ptr<BOUNDED_SURFACE const> surface_;
  std::shared_ptr<BOUNDED_CURVE const> curve_;
  QELposition point_;
  std::shared_ptr<bs2_curve_def const> spring_;
  bool has_holdline_ = false;
};

}  // namespace qel
