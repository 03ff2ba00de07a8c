// Where two curves meet.
//
// Hits come in increasing parameter of the first curve, and a tangency comes once. A stretch that the curves share is
// two records, the first with `high_rel` and the second with `low_rel` coincident.
#pragma once

#include <memory>

#include "kernel/base/values.hpp"
#include "kernel/intersect/record_list.hpp"

namespace qel {

class curve;
class pcurve;
class surface;

enum curve_curve_rel { cur_cur_unknown = 0, cur_cur_normal = 1, cur_cur_tangent = 2, cur_cur_coin = 3 };

class curve_curve_int : public linked_record<curve_curve_int> {
 public:
  curve_curve_int(std::unique_ptr<curve_curve_int> rest, QELposition const& point, double first_param,
                  double second_param)
      : linked_record(std::move(rest)), int_point(point), param1(first_param), param2(second_param) {}

  QELposition int_point;
  double param1;
  double param2;
  // How the curves lie to each other before and after the point, along the first one.
  curve_curve_rel low_rel = cur_cur_unknown;
  curve_curve_rel high_rel = cur_cur_unknown;
  // The point on the surface that both curves lie on. Only d3_cu_cu_on_sf_int knows one.
  QELpar_pos uv{QELnull, QELnull};
};

using curve_curve_list = std::unique_ptr<curve_curve_int>;

// Over the curves' own ranges, within the box. Curves meet where they come within the tolerance; 0 stands for
// QELresabs.
curve_curve_list int_cur_cur(curve const& first, curve const& second, QELbox const& box = QELbox::everywhere(),
                             double tolerance = 0.0);

// Over the given ranges, ends included. On a periodic curve the parameters are given in that range.
curve_curve_list d3_cu_cu_int(curve const& first, QELinterval const& first_range, curve const& second,
                              QELinterval const& second_range, double tolerance = 0.0);

// The same for two curves that lie on one surface; each hit has its (u, v). The pcurves may be null; they and the
// parameter box serve to choose among periodic values of (u, v).
curve_curve_list d3_cu_cu_on_sf_int(curve const& first, QELinterval const& first_range, pcurve const* first_pcurve,
                                    curve const& second, QELinterval const& second_range, pcurve const* second_pcurve,
                                    surface const& support, QELpar_box const& support_range, double tolerance = 0.0);

// Where a curve crosses itself within the range: two records for each crossing, in increasing `param1`.
curve_curve_list d3_cu_self_int(curve const& path, QELinterval const& range, double tolerance = 0.0);

}  // namespace qel
