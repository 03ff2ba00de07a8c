// Where a curve meets a surface.
//
// Hits come in increasing curve parameter, and a tangency comes once. "Outside" is the side the surface's normal points
// to. A stretch of the curve that lies in the surface is two records, the first with `high_rel` and the second with
// `low_rel` coincident. Where only the bounds or the box end the stretch, its record there is coincident on both sides;
// where nothing does (an unbounded line, a whole closed curve) there is one record, coincident on both sides.
#pragma once

#include <memory>

#include "kernel/base/values.hpp"
#include "kernel/intersect/record_list.hpp"

namespace qel {

class curve;
class ellipse;
class plane;
class surface;

enum curve_surf_rel {
  curve_unknown = 0,
  curve_in = 1,
  curve_out = 2,
  curve_in_tangent = 3,
  curve_out_tangent = 4,
  curve_coin = 5,
  curve_dummy_coin = 6  // Coincident, beyond an artificial end. The intersectors here never give it.
};
constexpr bool is_coincident(curve_surf_rel relation) { return relation == curve_coin || relation == curve_dummy_coin; }

class curve_surf_int : public linked_record<curve_surf_int> {
 public:
  curve_surf_int(std::unique_ptr<curve_surf_int> rest, QELposition const& point, double curve_param,
                 curve_surf_rel before = curve_unknown, curve_surf_rel after = curve_unknown)
      : linked_record(std::move(rest)),
        int_point(point),
        param(curve_param),
        low_rel(before),
        high_rel(after),
        low_param(curve_param),
        high_param(curve_param) {}

  QELposition int_point;
  double param;
  QELpar_pos surf_param;
  // Where the curve lies before and after the point, in increasing parameter.
  curve_surf_rel low_rel;
  curve_surf_rel high_rel;
  // The band of parameters over which the curve is within tolerance of the surface. `fuzzy` marks a band that is long
  // because the meeting is tangent or nearly so.
  double low_param;
  double high_param;
  bool fuzzy = false;
  double tolerance = QELresabs;
};

using curve_surf_list = std::unique_ptr<curve_surf_int>;

// The part of a curve to intersect, ends included. On a periodic curve it runs forwards from the start to the end, once
// round when they are the same, and hits are given parameters in that stretch. An end is QELnull when there is none.
class curve_bounds {
 public:
  curve_bounds() = default;
  explicit curve_bounds(QELinterval const& range)
      : start_param(range.bounded_below() ? range.start_pt() : QELnull),
        end_param(range.bounded_above() ? range.end_pt() : QELnull) {}
  curve_bounds(QELposition const& /*start*/, double start_value, QELposition const& /*end*/, double end_value)
      : start_param(start_value), end_param(end_value) {}
  curve_bounds(curve const& path, opt_ref<QELposition const> start, opt_ref<QELposition const> end);

  // The curve's own range stands in for a missing end.
  QELinterval range_on(curve const& path) const;

  double start_param = QELnull;
  double end_param = QELnull;
};

curve_surf_list int_cur_sur(curve const& path, surface const& target, curve_bounds const& bounds = {},
                            QELbox const& box = QELbox::everywhere());

// Over a range of the curve and a parameter box of the surface, which may be unbounded. Tolerance 0 stands for
// QELresabs.
curve_surf_list d3_cu_sf_int(curve const& path, QELinterval const& range, surface const& target,
                             QELpar_box const& target_range, double tolerance = 0.0);

curve_surf_list int_ell_pla(ellipse const& arc, plane const& target, curve_bounds const& bounds = {},
                            QELbox const& box = QELbox::everywhere());

// A curve on a face against the `cross_surface` of another curve on that face.
curve_surf_list ccs_int_cur_sur(curve const& path, surface const& crossing, curve_bounds const& bounds = {},
                                QELbox const& box = QELbox::everywhere());

}  // namespace qel
