// Blend surfaces whose radius varies: the base, and its kinds by what the two sides rest on.
//
// A slice lies in the plane through D(v) square to D'(v), D being the defining curve. Its centre is that of a ball
// which touches both supports there. The section runs from the left contact to the right one, on the side of the edge.
// On an envelope it is the arc of the circle where the ball touches the envelope of all the balls; otherwise it is the
// arc about the centre in the plane of the centre and the contacts. Both have the same springs, are tangent to the
// supports along them, and are one where the radius stands still. The unreversed normal points out of the material.
//
// Supports are oriented as their faces, with normals out of the material. Left and right are those of one who walks
// along D on the outside of the body. `convex` means that the ball is inside the material.
#pragma once

#include <functional>
#include <vector>

#include "kernel/blend_surfaces/blend_spl_sur.hpp"
#include "kernel/blend_surfaces/list_of_contacts.hpp"
#include "kernel/blend_surfaces/var_cross_section.hpp"
#include "kernel/blend_surfaces/var_radius.hpp"

namespace qel {

class var_blend_spl_sur : public blend_spl_sur {
 public:
  // ---- Definition

  bool convex() const { return convex_; }
  // Starts as the option env_srf says. Only a ball's section can be an envelope.
  bool envelope() const { return envelope_; }
  void set_envelope(bool envelope);

  // The radii as distances of the centre from either support. Both sides share one law unless there are two radii.
  var_radius const& radius_law() const { return *radii_[blend_left]; }
  var_radius const& radius_law(blend_surface_side side) const { return *radii_[side]; }
  bool two_radii() const { return radii_[blend_left] != radii_[blend_right]; }
  // A null right one means the same on both sides. Raises when a holdline lies on neither support.
  void set_radius(std::unique_ptr<var_radius> left, std::unique_ptr<var_radius> right = nullptr);
  // Notes the least and greatest radius met in marching.
  void set_radius_bounds(QELinterval const& bounds);
  var_cross_section const* cross_section() const override { return &section_; }

  // ---- Radii

  // Stretches the laws onto this range of v.
  void calibrate_radius(double start, double end);
  void uncalibrate_radius();
  // The part of v that belongs to this blend's own edge, whatever a march has covered since. At first the v range.
  QELinterval const& own_range() const { return own_range_; }
  void set_own_range(QELinterval const& range) { own_range_ = range; }

  // A law without a radius function is solved for; the answer is then 0 where there is no slice.
  double radius(double v, blend_surface_side side) const;
  double minimum_radius(QELinterval const& range, blend_surface_side side) const;
  double maximum_radius(QELinterval const& range, blend_surface_side side) const;
  double minimum_radius(QELinterval const& range) const;  // The smaller of the two sides.
  double maximum_radius(QELinterval const& range) const;  // The larger.
  // At the ends of the own range: the larger radius, and its slope by v.
  double end_radius(bool at_start) const;
  double end_rad_slope(bool at_start) const;
  bool zero_end_radius(bool at_start, double tol) const;
  bool zero_end_rad_slope(bool at_start, double tol) const;
  // Whether the section is that of a ball with one radius.
  bool is_circular() const;
  // Where a ridge of at least this angle runs across the surface, well within a range, in increasing order: a contact
  // crosses a line where the curvature of its support jumps, and turns there at once. The section of a ball hides that.
  std::vector<double> ridges(QELinterval const& within, double least_angle) const;
  // Leaves only this part of the surface, which may end at ridges. It then goes on smoothly where they were.
  void keep_between_ridges(QELinterval const& part);

  // Where a march along a holdline should end although nothing stops it there. Unbounded until set, and not saved.
  QELinterval const& soft_range() const { return soft_range_; }
  void set_soft_range(QELinterval const& range) { soft_range_ = range; }

  // ---- Slices. One that could not be made has a negative level. They work well outside the ranges, for zero and
  // negative radii, and without a guess. With a guess, which may be a slice of this surface from anywhere near, they
  // stay on its branch.

  v_bl_contacts eval_springs(double v, int level, v_bl_contacts const* guess = nullptr) const;
  v_bl_contacts get_slice(double v, int level, v_bl_contacts const* guess = nullptr) const {
    return eval_springs(v, level, guess);
  }
  // Makes a slice again at its v if it holds fewer derivatives. False, leaving the level negative, if that fails.
  bool raise_level(v_bl_contacts& slice, int level) const;
  using blend_spl_sur::forget_slices;

  // Where a spring meets a curve: the slice whose contact is nearest to it. Found near the guess, if there is one.
  v_bl_contacts int_spring_curve(blend_surface_side side, curve const& other,
                                 v_bl_contacts const* guess = nullptr) const;
  // Whether the ball is too large for the curvature of a support, or the surface folds at the slice.
  bool blend_too_big(v_bl_contacts const& slice) const;

  // Whether the slice has a section of the blend's kind: a chamfer may leave no room to round its corners.
  bool has_section(v_bl_contacts const& slice) const { return slice.made() && make_section(slice) != nullptr; }
  // A point of a slice's section. Raises if there is none.
  section_point eval_across(v_bl_contacts const& slice, double u) const;
  // The section of a slice, from left to right, or null.
  bs3_curve_ptr make_cross_curve(v_bl_contacts const& slice) const;
  // Its derivatives are good for a slice of level 1.
  ratBez_section get_section(v_bl_contacts const& slice) const;

  // ---- Supports

  // Grows a spline support, so that the spring over this range stays on it.
  void extend_blend_support(blend_surface_side side, QELinterval const& along);
  // Fits the springs' parameter curves on spline supports through the slices.
  void calculate_support_pcurves(list_of_contacts const& slices);
  // Takes one from the caller instead; null drops it.
  void set_support_pcurve(blend_surface_side side, std::unique_ptr<bs2_curve_def> spring);

  // Whether the surface is to fit its own B-spline; otherwise the caller is to supply it with set_sur.
  bool fits_itself() const { return fits_itself_; }
  void set_fits_itself(bool fits) { fits_itself_ = fits; }
  void instantiate_3_curve_evaluator() { make_approximating_curves(); }

  // ---- As a spl_sur

  v_bl_contacts eval_section(double v, int level = 0, int side = 0) const override;
  std::size_t size() const override;
  std::vector<double> discontinuities(int direction, int order) const override;
  QELpar_pos relax_to_foot(QELposition const& point, QELpar_pos const& guess, QELpar_box const& bounds) const override;
  QELpar_pos estimate_param(QELposition const& point, QELpar_box const& within) const override;
  void transform(QELtransf const& transf) override;
  void save_data() const override;
  void debug(char const* leader, FILE* file) const override;

 protected:
  var_blend_spl_sur() = default;
  // An empty range is settled later. A null section is circular.
  var_blend_spl_sur(blend_support left, blend_support right, bool convex, curve const& defining,
                    QELinterval const& v_range, std::unique_ptr<var_radius> left_radius,
                    std::unique_ptr<var_radius> right_radius, var_cross_section const* section, curve const* loft);

  void restore_var_blend();
  // The face beside an edge that is a support.
  void set_beside(blend_surface_side side, surface const& face);
  // Holds the ball to a curve on the support of that side.
  void hold_to(blend_surface_side side, curve const* held);

 private:
  // Where the law is given, which on a ring may be another turn.
  double law_param(blend_surface_side side, double v) const;
  radius_derivs end_law(bool at_start) const;
  void change_radii(std::function<void(var_radius&)> const& change);
  double extreme_radius(QELinterval const& range, blend_surface_side side, double sign) const;
  std::optional<blend_surface_side> side_with(curve const* line) const;
  std::vector<double> section_discontinuities(int order) const;
  std::optional<double> v_of_ball_under(QELposition const& point, double guess, QELinterval const& within) const;

  int exact_order() const override;
  QELinterval signposted_range() const override { return own_range_.empty() ? v_range() : own_range_; }
  std::optional<double> last_before_ridge(double v) const;
  void make_slice(v_bl_contacts& slice, int side, v_bl_contacts const* neighbour) const override;
  std::unique_ptr<section_curve const> make_section(v_bl_contacts const& slice) const override;
  std::unique_ptr<bs2_curve_def> fit_spring(blend_surface_side side) const override;

  bool convex_ = false;
  bool envelope_ = false;
  bool mirrored_ = false;  // Left and right have been exchanged by a reflection.
  bool fits_itself_ = true;
  std::shared_ptr<var_radius const> radii_[2];
  var_cross_section section_;
  std::shared_ptr<curve const> loft_;
  std::shared_ptr<curve const> held_to_[2];  // A tangent edge that holds the ball.
  std::vector<blend_support> outgrown_;      // Slices made before a support was extended still lie on the old one.
  std::shared_ptr<BOUNDED_SURFACE const> beside_[2];  // An edge that is a support.
  QELinterval own_range_;
  QELinterval soft_range_{interval_infinite};
};

// A blend between two faces.
class srf_srf_v_bl_spl_sur final : public var_blend_spl_sur {
 public:
  srf_srf_v_bl_spl_sur(surface const& left, surface const& right, bool convex, curve const& defining,
                       QELinterval const& v_range, std::unique_ptr<var_radius> left_radius,
                       std::unique_ptr<var_radius> right_radius = nullptr, var_cross_section const* section = nullptr,
                       curve const* loft = nullptr);

  char const* type_name() const override { return "srfsrfblndsur"; }
  use_handle<spl_sur> copy() const override;
  static use_handle<subtype_object> restore();

 private:
  srf_srf_v_bl_spl_sur() = default;
};

// The ball touches a sharp edge on one side or both, whose curve is given with a face beside it; another curve is null.
// That side's SVEC is on the face, without parameters until a caller asks for them.
class edge_v_bl_spl_sur : public var_blend_spl_sur {
 public:
  edge_v_bl_spl_sur(surface const& left, curve const* left_edge, surface const& right, curve const* right_edge,
                    bool convex, curve const& defining, QELinterval const& v_range,
                    std::unique_ptr<var_radius> left_radius, std::unique_ptr<var_radius> right_radius = nullptr,
                    var_cross_section const* section = nullptr, curve const* loft = nullptr);

 protected:
  edge_v_bl_spl_sur() = default;
};

// The ball touches a sharp edge on one side.
class crv_srf_v_bl_spl_sur final : public edge_v_bl_spl_sur {
 public:
  using edge_v_bl_spl_sur::edge_v_bl_spl_sur;

  char const* type_name() const override { return "curve_surface_blend"; }
  use_handle<spl_sur> copy() const override;
  static use_handle<subtype_object> restore();

 private:
  crv_srf_v_bl_spl_sur() = default;
};

// The ball touches a sharp edge on both sides.
class crv_crv_v_bl_spl_sur final : public edge_v_bl_spl_sur {
 public:
  using edge_v_bl_spl_sur::edge_v_bl_spl_sur;

  char const* type_name() const override { return "curve_curve_blend"; }
  use_handle<spl_sur> copy() const override;
  static use_handle<subtype_object> restore();

 private:
  crv_crv_v_bl_spl_sur() = default;
};

// Tangent to a face along one of its edges, which holds the ball as a holdline does. The radius only gives a first
// guess. One of the curves is null.
class sfcv_free_bl_spl_sur final : public var_blend_spl_sur {
 public:
  sfcv_free_bl_spl_sur(surface const& left, curve const* left_edge, surface const& right, curve const* right_edge,
                       bool convex, curve const& defining, QELinterval const& v_range,
                       std::unique_ptr<var_radius> left_radius, std::unique_ptr<var_radius> right_radius = nullptr,
                       var_cross_section const* section = nullptr, curve const* loft = nullptr);

  char const* type_name() const override { return "free_edge_blend"; }
  use_handle<spl_sur> copy() const override;
  static use_handle<subtype_object> restore();

 private:
  sfcv_free_bl_spl_sur() = default;
};

inline bool SUR_is_var_blend(surface const& s) { return spl_sur_of<var_blend_spl_sur>(s) != nullptr; }

// Fills a list that holds the end slices, and perhaps some between, so that cubics through the springs and the
// middle of the section keep to the tolerance. False if a slice on the way cannot be made, or if there are fewer than
// two to begin with.
bool march(var_blend_spl_sur const& blend, double tol, list_of_contacts& slices);

// A surface through sections at increasing v: one rational Bezier span across, and cubic along. Null if the sections do
// not match.
std::unique_ptr<bs3_surf_def> cubic_bspline_srf(std::span<ratBez_section const> sections,
                                                std::span<double const> params);

}  // namespace qel
