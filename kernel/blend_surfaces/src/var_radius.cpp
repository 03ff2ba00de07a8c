#include "kernel/blend_surfaces/var_radius.hpp"

#include "kernel/base/messages/spline.hpp"
#include "kernel/splines/bs2_curve.hpp"

namespace qel {

namespace {

bs2_curve_def taken_from(bs2_curve_ptr function) {
  if (!function) sys_error(SPLINE_MISSING);
  return std::move(*function);
}

}  // namespace

void var_radius::calibrate(QELinterval const& range) {
  set_param_range(range.start_pt(), range.end_pt());
  calibrated_ = true;
}

var_rad_functional::var_rad_functional(bs2_curve_ptr function) : function_(taken_from(std::move(function))) {}

std::unique_ptr<var_radius> var_rad_functional::copy() const { return std::make_unique<var_rad_functional>(*this); }

void var_rad_functional::reverse() {
  QELinterval const range = param_range();
  function_.reverse();
  function_.reparam(range.start_pt(), range.end_pt());
}

var_radius::halves var_rad_functional::split(double v) const {
  bs2_curve_ptr above = bs2_curve_copy(&function_);
  bs2_curve_ptr below = bs2_curve_split(above, v);
  if (!below || !above) return {};
  return {std::make_unique<var_rad_functional>(std::move(below)),
          std::make_unique<var_rad_functional>(std::move(above))};
}

section_continuity var_cross_section::continuity() const {
  switch (form_) {
    case XSECT_CHAMFER:
    case XSECT_ROUNDED_CHAMFER: return section_position_continuous;
    case XSECT_CURVATURE_CONTINUOUS: return section_curvature_continuous;
    default: return section_slope_continuous;
  }
}

}  // namespace qel
