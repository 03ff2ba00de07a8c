// What constant-radius blending needs to know of variable-radius surfaces. No kind of them can be made yet.
#pragma once

#include "kernel/blend_surfaces/blend_spl_sur.hpp"
#include "kernel/blend_surfaces/var_radius.hpp"

namespace qel {

class var_blend_spl_sur : public blend_spl_sur {
 public:
  // Whether the sections are the characteristic circles of the balls, rather than arcs in the plane of the contacts.
  virtual bool envelope() const = 0;
  virtual var_radius const& radius_law() const = 0;
  virtual double radius(double v, blend_surface_side side) const = 0;
  virtual double minimum_radius(QELinterval const& range, blend_surface_side side) const = 0;
  virtual double maximum_radius(QELinterval const& range, blend_surface_side side) const = 0;
  virtual void calibrate_radius(double start, double end) = 0;
  virtual void uncalibrate_radius() = 0;

  // A slice that could not be made has a negative level.
  v_bl_contacts get_slice(double v, int level) const { return eval_section(v, level); }
  // Whether the ball is too large for the curvature of a support.
  virtual bool blend_too_big(v_bl_contacts const& slice) const = 0;
  // The section of a slice, from left to right, or null.
  virtual bs3_curve_ptr make_cross_curve(v_bl_contacts const& slice) const = 0;

 protected:
  using blend_spl_sur::blend_spl_sur;
};

// Between two faces.
class srf_srf_v_bl_spl_sur : public var_blend_spl_sur {
 protected:
  using var_blend_spl_sur::var_blend_spl_sur;
};

inline bool SUR_is_var_blend(surface const& s) { return spl_sur_of<var_blend_spl_sur>(s) != nullptr; }

}  // namespace qel
