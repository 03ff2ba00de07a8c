/*
 * Fills a vertex blend with a spline patch bounded by the cross and spring curves of its sections.
 * The sides are counted first, because the patch is created with a fixed number of them and the
 * shortest spring must become side 0. The chain is then walked in the same order as in the count,
 * giving each side its curve and normal data and storing the matching pcurve in the section. The
 * surface is computed only when the whole ring is set, and a side lacking the data it needs
 * abandons the patch.
 */
#include "blnd/blend_stage1_geom/src/vertex_patch.hpp"

#include <vector>

#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/vertex_section_ends.hpp"
#include "blnd/blend_util_init/blend_debug.hpp"
#include "blnd/blend_util_init/blend_options.hpp"
#include "blnd/blend_util_init/trace_items.hpp"
#include "kernel/blend_surfaces/vbl_surf.hpp"
#include "kernel/geometry/analytic_curves.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/geometry/curve_fit.hpp"
#include "kernel/geometry/intcurve.hpp"
#include "kernel/geometry/pcurve.hpp"
#include "kernel/geometry/spline.hpp"
#include "kernel/splines/bs2_curve.hpp"

namespace qel {

namespace {

// from may be greater than to, in which case the side runs against its curve. The default 0 to 1
// serves sides that have no curve.
struct side_range {
  double from = 0.0;
  double to = 1.0;
};

bool tangent_across(vsegend const& end) {
  return end.continuity == slope_continuous || end.continuity == curvature_continuous;
}

QELunit_vector support_normal(vsegend const& end, QELposition const& point) {
  return end.spring_other_surf ? end.spring_other_surf->point_normal(point) : null_unitvec;
}

// On a periodic curve: the turn that the pcurve uses, or else the shorter arc.
side_range cross_range(vsegend const& end) {
  curve const& across = *end.cross_cur;
  if (end.cross_other_pcur && across.natural_period() > 0.0) {
    // The middle of the pcurve's range guides both lookups onto the same turn. With period 6.28
    // and a pcurve from 6 to 7, the end is then read near 6.5 as 7, not as 0.72.
    double const middle = end.cross_other_pcur->param_range().mid_pt();
    return {across.param(end.start_pos, middle), across.param(end.end_pos, middle)};
  }
  double const from = across.param(end.start_pos);
  return {from, across.periodic() ? across.param(end.end_pos, from) : across.param(end.end_pos)};
}

side_range spring_range(vsegend const& end, vsegend const& next) {
  if (end.spring_other_pcur) {
    QELinterval const range = end.spring_other_pcur->param_range();
    return {range.start_pt(), range.end_pt()};
  }
  double const from = end.spring_cur->param(end.end_pos);
  double const to = end.spring_cur->param(next.start_pos);
  // A spring runs forwards, so an end that falls before the start is moved on by one period: 5 to
  // 1 with period 6.28 becomes 5 to 7.28.
  return {from, to < from ? to + end.spring_cur->param_period() : to};
}

class patch_builder {
 public:
  // The linked chain is flattened for access by index. The pointers do not own the sections, so
  // the chain must outlive the builder.
  patch_builder(vsegend* chain, double fullness) : fullness_(fullness) {
    for (vsegend* end = chain; end; end = end->next.get()) ends_.push_back(end);
  }

  std::unique_ptr<surface> build() {
    auto const [sides, shortest] = count_sides();
    QEL_TRACE(vblend_module_header, 40, "\nvblend_surf: nsides %d shortest %d", sides, shortest);
    if (sides < 3 || sides > VBL_SURF::max_sides || is_speck()) return nullptr;
    patch_ = make_handle<VBL_SURF>(sides);
    // The spline wraps the patch before any side is set, because finish_side makes its pcurves on
    // that spline.
    surface_ = std::make_unique<spline>(patch_);
    // Starts the numbering so that the shortest spring lands on 0: with 5 sides and the shortest
    // at place 3, side_ starts at 2, and three steps later it wraps to 0.
    side_ = (sides - shortest) % sides;

    QEL_TRACE(vblend_module_header, 40, "\n\nsetting vbl boundaries: n %d fullness %g shortest %d\n", sides, fullness_,
              shortest);
    for (int i = 0; i < static_cast<int>(ends_.size()); ++i) {
      if (!set_cross_side(at(i - 1), at(i), at(i + 1))) return nullptr;
      if (at(i).spring_cur && !set_spring_side(at(i), at(i + 1))) return nullptr;
    }
    // make_sur needs the complete boundary, so it comes after the loop.
    if ((vbl_quick_check.on() && !patch_->self_check()) || !patch_->make_sur()) return nullptr;
    if (vbl_check.on() && !check_surface_ok(*surface_)) sys_error(BL_BAD_VBL_BNDRY);
    // The explicit move is needed since a member is not moved from implicitly on return.
    return std::move(surface_);
  }

 private:
  // Wraps at both ends: with four sections, -1 gives the last and 4 the first. The list must not
  // be empty.
  vsegend& at(int i) const { return *ends_[(i + ends_.size()) % ends_.size()]; }

  // With the place among them of the shortest spring, which becomes side 0. Rounding must not choose between
  // equal ones, or the patch would depend on the attitude of the body.
  std::pair<int, int> count_sides() const {
    int sides = 0;
    int shortest = 0;
    double least = d3_large_value;
    for (int i = 0; i < static_cast<int>(ends_.size()); ++i) {
      ++sides;
      if (!at(i).spring_cur) continue;
      double const chord = distance(at(i).end_pos, at(i + 1).start_pos);
      // shortest is taken before the spring itself is counted, so it is the spring's own place.
      // For three sections with a spring only after the second, the sides are cross, cross,
      // spring, cross and shortest is 2. With no springs it stays 0.
      if (chord < least - QELresabs) least = chord, shortest = sides;
      ++sides;
    }
    return {sides, shortest};
  }

  // Within a few resolutions, neither the sides of a patch nor its normals can be told apart.
  bool is_speck() const {
    constexpr double least_size = 30.0;  // in QELresabs
    QELbox corners;
    for (vsegend const* end : ends_) corners |= QELbox(end->start_pos, end->end_pos);
    return corners.diagonal() < least_size * QELresabs;
  }

  // Must be called exactly once for each side, after its geometry is set, as it also moves side_
  // on to the next.
  std::unique_ptr<pcurve> finish_side(side_range const& range) {
    std::unique_ptr<pcurve> on_patch = make_vbl_pcurve(side_, *patch_, *surface_, range.from, range.to);
    side_ = (side_ + 1) % patch_->n();
    return on_patch;
  }

  bool set_cross_side(vsegend const& before, vsegend& end, vsegend const& after) {
    // A cross side is tangent at an end only if the section itself is smooth and its neighbour
    // there is a spring or another smooth section.
    vbl_side_style const style{
        fullness_, vbl_cross_side, tangent_across(end) && (before.spring_cur || tangent_across(before)),
        tangent_across(end) && (end.spring_cur || tangent_across(after)), support_normal(end, end.end_pos)};
    side_range range;
    if (end.cross_cur) {
      range = cross_range(end);
      if (!set_cross_curve(end, range, style)) return false;
    } else {
      // Without a cross curve the side shrinks to the point start_pos, so the supports on either
      // side must both supply a normal there.
      if (!before.spring_other_surf || !end.spring_other_surf) return false;
      patch_->set_geometry(side_, end.start_pos, before.spring_other_surf->point_normal(end.start_pos),
                           end.spring_other_surf->point_normal(end.start_pos), style);
    }
    end.cross_bl_pcur = finish_side(range);
    QEL_TRACE_ITEMS(vblend_module_header, 40, "\nsetting cross bl pcurve ", *end.cross_bl_pcur);
    return true;
  }

  bool set_cross_curve(vsegend const& end, side_range const& range, vbl_side_style const& style) {
    curve const& across = *end.cross_cur;
    surface const* const neighbour = end.cross_other_surf.get();
    // A pcurve gives the most complete data and is preferred. An ellipse otherwise needs a cone or
    // torus beside it, and a straight line uses one normal, taken midway between its ends, for its
    // whole length. Other curves are set without normal data, so no style is passed.
    if (end.cross_other_pcur) {
      patch_->set_geometry(side_, across, range.from, range.to, *end.cross_other_pcur, style);
    } else if (CUR_is_ellipse(across)) {
      if (!is_cone(neighbour) && !is_torus(neighbour)) return false;
      patch_->set_geometry(side_, across, range.from, range.to, *neighbour, style);
    } else if (CUR_is_straight(across)) {
      if (!neighbour) return false;
      QELunit_vector const normal = neighbour->point_normal(interpolate(0.5, end.start_pos, end.end_pos));
      patch_->set_geometry(side_, across, normal, range.from, range.to, style);
    } else {
      patch_->set_geometry(side_, across, range.from, range.to, fullness_);
    }
    return true;
  }

  // Tangency at the two ends follows the sections before and after the spring. A spring with
  // neither pcurve nor support surface cannot be set.
  bool set_spring_side(vsegend& end, vsegend const& after) {
    curve const& spring = *end.spring_cur;
    if (vbl_check.on() && !check_curve_ok(spring)) sys_error(BL_BAD_VBL_BNDRY);
    vbl_side_style const style{fullness_, vbl_spring_side, end.continuity != position_continuous,
                               after.continuity != position_continuous, support_normal(end, after.start_pos)};
    side_range const range = spring_range(end, after);
    if (end.spring_other_pcur) {
      patch_->set_geometry(side_, spring, range.from, range.to, *end.spring_other_pcur, style);
    } else if (end.spring_other_surf) {
      patch_->set_geometry(side_, spring, range.from, range.to, *end.spring_other_surf, style);
    } else {
      return false;
    }
    end.spring_bl_pcur = finish_side(range);
    QEL_TRACE_ITEMS(vblend_module_header, 40, "\nsetting spring bl pcurve ", *end.spring_bl_pcur);
    return true;
  }

  double const fullness_;
  std::vector<vsegend*> ends_;
  use_handle<VBL_SURF> patch_;
  std::unique_ptr<spline> surface_;
  int side_ = 0;
};

}  // namespace

// Pcurves already written to the sections stay there even if a later side fails and null is
// returned.
std::unique_ptr<surface> make_vertex_spline_surface(vsegend* chain, double fullness) {
  return patch_builder(chain, fullness).build();
}

std::unique_ptr<pcurve> make_vbl_pcurve(int side, VBL_SURF const& patch, spline const& sf, double t0, double t1) {
  QEL_TRACE(vblend_module_header, 40, "\n\n\tabout to make pcurve for i=%d", side);
  // An interval must ascend, so a reversed side uses negated parameters: 5 to 2 becomes -5 to -2.
  // The line still runs from this corner to the next, and the last side returns to corner 0.
  QELinterval const range = t1 < t0 ? QELinterval(-t0, -t1) : QELinterval(t0, t1);
  return std::make_unique<pcurve>(bs2_curve_make_line(patch.corner(side), patch.corner((side + 1) % patch.n()), range),
                                  0.0, sf);
}

}  // namespace qel
