// Radius functions: B-splines whose parameter is that of a defining curve, and whose first coordinate is the radius.
//
// The builders give C1 cubics through their samples, and null when the samples do not make a function.
#pragma once

#include <optional>
#include <span>
#include <vector>

#include "kernel/base/interval.hpp"
#include "kernel/base/opt_ref.hpp"
#include "kernel/base/vector.hpp"
#include "kernel/splines/bs_curve.hpp"

namespace qel {

class CURVE;
class curve;

struct radius_samples {
  std::vector<double> params;
  std::vector<double> radii;
};

// The slopes at the two ends, where they are given.
struct radius_end_slopes {
  std::optional<double> start;
  std::optional<double> end;
};

// The slope at a sample, from the differences of radius and parameter on either side: none at a turning point.
double set_mid_slope(double radius_before, double radius_after, double param_before, double param_after);

bs2_curve_ptr bs2_rad_from_hermite(double start_radius, double end_radius, radius_end_slopes const& slopes,
                                   QELinterval const& range);
// The samples may come in any order.
bs2_curve_ptr rad_fcn_from_params(radius_samples samples, radius_end_slopes const& slopes = {});
// The same, with a slope at every sample.
bs2_curve_ptr rad_fcn_from_params(radius_samples samples, std::vector<double> slopes);

// How radii that are given at positions are laid out on a calibration curve.
struct radius_layout {
  opt_ref<QELinterval const> range;  // The part of the curve to be covered; by default all of it.
  bool closes = false;  // A closed curve is to have one radius at its ends, even if it is not smooth there.
  std::span<double const> known_params;  // Parameters near these are moved onto them.
};
// Reports the samples that it used, if wanted. Null if two radii fall on one place.
bs2_curve_ptr rad_fcn_from_positions(CURVE const* calibration, std::span<QELposition const> positions,
                                     std::span<double const> radii, radius_end_slopes const& slopes = {},
                                     radius_layout const& layout = {}, radius_samples* used = nullptr);

// From a curve whose points hold the parameter and the radius. To make it periodic, its ends are given one tangent.
bs2_curve_ptr rad_fcn_from_bs3_curve(bs3_curve_def const& points, CURVE const* calibration, bool periodic);

// Whether a range covers a whole turn of the curve. An unbounded range does, unless only finite ones are looked at.
bool is_parameter_periodic(curve const& c, opt_ref<QELinterval const> range, bool finite_only = false);

bs2_curve_ptr bs2_radius_scale(bs2_curve_def const* function, double factor);

}  // namespace qel
