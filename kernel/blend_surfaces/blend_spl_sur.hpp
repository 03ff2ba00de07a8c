// The base of surfaces swept by a cross-section between two supports.
//
// v is the parameter of the defining curve. u runs across the section, in proportion to the angle, from 0 on the left
// support to 1 on the right; those two lines are the springs. A subclass supplies the slice at v. The surface is exact,
// and can be evaluated and inverted well outside its ranges.
//
// Three ranges of v are kept apart: the defining curve's; the surface's own, which "approximating" settles by walking
// along it; and the legal range, which no walk or extension leaves. The B-spline itself is only fitted when something
// asks for it, so test the result with `approximated`, not with `sur_present`.
#pragma once

#include <array>
#include <limits>
#include <map>
#include <memory>
#include <optional>
#include <vector>

#include "kernel/base/turned_box.hpp"
#include "kernel/blend_surfaces/blend_section.hpp"
#include "kernel/blend_surfaces/section_arc.hpp"
#include "kernel/blend_surfaces/section_curve.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/geometry/evaluation_memory.hpp"
#include "kernel/geometry/spline.hpp"

namespace qel {

class slice_table;
class var_cross_section;

class blend_spl_sur : public spl_sur {
 public:
  // ---- Definition

  curve const& def_curve() const { return defining_->cu(); }
  void set_def_curve(curve const& defining);
  // The path of the section's centre; for a rolling ball, the defining curve.
  virtual curve const& spine() const { return def_curve(); }
  QELinterval const& spine_range() const { return defining_->range(); }
  // A new evaluator on the defining curve over `spine_range`, without a parameter.
  CVEC spine_cvec() const { return CVEC(defining_.get()); }

  blend_support const& support(blend_surface_side side) const { return supports_[side]; }
  blend_support const& left_support() const { return supports_[blend_left]; }
  blend_support const& right_support() const { return supports_[blend_right]; }
  // Null for a plain rolling ball.
  virtual var_cross_section const* cross_section() const { return nullptr; }

  // The slice at v, with up to two derivatives of the contacts; with two, the spine has three.
  virtual v_bl_contacts eval_section(double v, int level = 0, int side = 0) const;

  // ---- Ranges

  closed_forms v_closure() const { return form(v_direction); }
  using spl_sur::set_v_range;
  // A range of less than a whole turn makes the surface open.
  void set_v_range(double from, double to);
  // Starts a periodic surface, and its defining curve, at v. The parametrisation is kept.
  void move_seam(double v);

  QELinterval const& legal_range() const { return legal_range_; }
  bool legal_v_param(double v) const { return legal_range_ >> v; }
  void update_legal_range(double v, blend_end end);
  void set_legal_range(QELinterval const& range) { legal_range_ = range; }

  // Looks up or down from v for the first place where the contact with a curve support stops moving along the curve,
  // beyond which the blend would run back over itself. That place becomes the end of the legal range.
  bool find_stationary_pt(double v, bool upwards);

  // These walk until the target, the end of an open defining curve, the legal limit, a fold, a whole turn, or a section
  // that has left the region, and set the v range and closure to what was walked. On failure the range is left empty.
  // This one walks both ways from the start, within `range` if it is given.
  bool make_approximating_surface(opt_ref<QELinterval const> range = NULL_REF, opt_ref<double const> start = NULL_REF,
                                  opt_ref<turned_box const> region = NULL_REF);
  // This one walks one way, up or down, and adds to what an earlier walk found.
  bool extend_approx_sf_v(double from, double to, opt_ref<turned_box const> region = NULL_REF);
  bool approximated() const { return approximated_; }
  // Whether a contact leaps across a hollow of its support though the ball moves smoothly.
  bool leaps_within(QELinterval const& v_range) const;

  // Whether extension may widen the section beyond a spring. Both sides may at first; it is not saved.
  void set_may_extend(bool low_u, bool high_u) { may_extend_ = {low_u, high_u}; }

  // Whether extension goes on past a fold, for a face that will be cut off before it. Not at first; it is not saved.
  void set_may_fold(bool may_fold) { may_fold_ = may_fold; }

  // Whether a walk goes on past a fold that comes to neither spring, for a face that will be split along the crease
  // there. Not at first; it is not saved. The second tells whether there was such a fold in the way.
  void set_may_crease(bool may_crease) { may_crease_ = may_crease; }
  bool has_met_crease() const { return met_crease_; }
  // How fast the slowest point of a section advances, for the speed of the spine. Less than 0 where the surface folds.
  double slowest_pace_at(double v) const;

  // Past a fork, both contacts may come to one point, which extension does not quite reach. The surface then ends
  // there.
  void end_in_point(QELposition const& tip);

  // Evaluation is exact, so there are no curves to make: this only records that they were asked for.
  void make_approximating_curves() { approximating_curves_ = true; }
  bool has_approximating_curves() const { return approximating_curves_; }
  // Forgets that curves were asked for, and drops the B-spline and the slices.
  void reset_approximations();

  // ---- As a spl_sur

  std::vector<double> discontinuities(int direction, int order) const override;
  // A spring is a spring_int_cur.
  std::unique_ptr<curve> param_line(surface const& owner, int running_direction, double other_value) const override;
  void transform(QELtransf const& transf) override;
  // Extends the defining curve and spline supports too. It may make the surface periodic.
  void extend(QELpar_box const& wanted) override;
  void debug(char const* leader, FILE* file) const override;

 protected:
  blend_spl_sur() = default;
  // An empty range is settled later. The closure is kept only if the range is a whole turn of the defining curve.
  blend_spl_sur(blend_support left, blend_support right, curve const& defining, QELinterval const& v_range,
                closed_forms v_closure);

  // Fills a slice whose v and level are set, or makes the level negative. The neighbour is the nearest one made lately,
  // or null.
  virtual void make_slice(v_bl_contacts& slice, int side, v_bl_contacts const* neighbour) const = 0;
  // Where a support has come to its end the defining curve may still go on, and leave the contact behind.
  virtual bool keeps_contact(v_bl_contacts const&) const { return true; }
  // The same, but a search that has failed is not made again.
  void seek_slice(v_bl_contacts& slice, int side, v_bl_contacts const* neighbour) const;
  // The section of such a slice, or null if it has none. Not called where all are arcs about the centres.
  virtual std::unique_ptr<section_curve const> make_section(v_bl_contacts const&) const { return nullptr; }
  virtual bool has_plain_arcs() const { return false; }
  // Remembered for a while: good only until the next is asked for.
  v_bl_contacts const& slice_at(double v, int level, int side = 0) const;
  v_bl_contacts const* find_slice(double v, int level, int side = 0) const;  // Null where there is none.
  // Whether a part of the section runs backwards, or there is none.
  bool folded(double v) const;
  section_curve const& section_at(double v, int level, int side = 0) const;
  // The v of one of the last few, at about the guess, whose plane holds the point.
  std::optional<double> recent_slice_through(QELposition const& point, double guess) const;
  void forget_slices() { slices_.renew(); }
  // Whether slices were made on both sides of v.
  bool among_slices(double v) const { return reach().made.contains(v, 0.0); }
  // Lets a copy use the slices of its original, as long as neither is changed.
  void share_slices_with(blend_spl_sur const& other) { slices_ = other.slices_; }

  QELposition evaluate_exact(QELpar_pos const& uv, int order, QELvector* derivatives, int u_side,
                             int v_side) const override;
  std::unique_ptr<bs3_surf_def> make_approximation(double& achieved) const override;
  bs3_surf_def const& rough_approximation(double& achieved) const override;

  // A parameter curve over the v range for the spring on a spline support.
  virtual std::unique_ptr<bs2_curve_def> fit_spring(blend_surface_side side) const;
  // A foot on the defining curve stops at an end of that. Past a fork, this goes on from there to the slice in line
  // with the point.
  double past_defining_curve(QELposition const& point, double v) const;
  void set_support(blend_surface_side side, blend_support support);

  std::size_t blend_size() const;
  void save_blend() const;
  void restore_blend();

 private:
  struct remembered_slice {
    v_bl_contacts slice;
    std::optional<section_arc> arc;
  };
  // A fit for boxes alone. Copies start with none.
  struct rough_fit {
    rough_fit() = default;
    rough_fit(rough_fit const&) {}
    rough_fit& operator=(rough_fit const&) = delete;
    std::uint64_t slices = 0;
    QELpar_box range;
    double achieved = 0.0;
    std::shared_ptr<bs3_surf_def const> shape;
  };
  struct remembered_section {
    evaluation_key slice{};
    int level = 0;
    std::unique_ptr<section_curve const> shape;
  };
  struct failed_search {
    double from = 0.0;  // The neighbour's v.
    bool among_slices = false;
  };
  // All surfaces share these.
  static evaluation_memory<remembered_slice, 1024> memory_;
  static evaluation_memory<failed_search, 64> failures_;

  // Null where there is no slice; the second raises instead.
  remembered_slice* find_remembered(double v, int level, int side) const;
  remembered_slice* solve_remembered(double v, int level, int side) const;
  // Nothing unless the blend rests on others or supports one, and slices beside v tell that at v.
  std::optional<v_bl_contacts> interpolated_slice(double v, int level) const;
  bool rests_on_blends() const;
  std::optional<v_bl_contacts> nearest_recent(double v) const;
  bool needs_signposts() const;
  // A slice near v that does not depend on what was asked for before.
  std::optional<v_bl_contacts> signpost_near(double v) const;
  // Where the ball is certain, however far the surface has been extended since.
  virtual QELinterval signposted_range() const { return v_range(); }
  section_curve const* section_of(remembered_slice& entry, int side) const;
  remembered_slice& remembered_at(double v, int level, int side) const;

  // Whether a place outside the range has a slice that can be reached from there.
  bool reaches(double v, int order, int side) const;
  std::unique_ptr<bs3_surf_def> fit_within(double share_of_radius, double& achieved) const;
  QELposition continue_along_tangents(QELpar_pos const& end, double distance, int order, QELvector* derivatives) const;

  std::vector<double> walk(double from, double to, opt_ref<turned_box const> region, bool stop_at_folds) const;
  double reachable(double from, double to) const;
  struct station;
  station station_at(double v) const;
  double spring_pace(v_bl_contacts const& slice, section_curve const& section) const;
  bool folds_at(station const& section) const;
  double widest_angle(std::vector<double> const& stations) const;
  bool settle_range(QELinterval const& walked);
  void cover_with_springs();
  std::unique_ptr<curve> path_past_fork(blend_surface_side side, double v, QELpar_pos const& foot) const;
  void extend_across(QELinterval const& wanted);
  void extend_defining_curve(QELinterval const& wanted);

  blend_support supports_[2];
  std::shared_ptr<BOUNDED_CURVE const> defining_;
  QELinterval legal_range_{interval_infinite};
  std::array<bool, 2> may_extend_ = {true, true};
  bool may_fold_ = false;
  bool may_crease_ = false;
  mutable bool met_crease_ = false;
  mutable bool past_fork_ = false;  // whether a spring has been fitted past one
  bool approximated_ = false;
  bool approximating_curves_ = false;
  // Copies start with none, as they may go on to differ.
  struct slice_stamp : definition_stamp {
    slice_stamp() = default;
    slice_stamp(slice_stamp const&) : slice_stamp() {}
    slice_stamp& operator=(slice_stamp const&) = default;
  };
  struct section_memory : std::array<remembered_section, 4> {
    section_memory() = default;
    section_memory(section_memory const&) : section_memory() {}
    section_memory& operator=(section_memory const&) = delete;
  };
  slice_stamp slices_;
  mutable section_memory sections_;
  mutable rough_fit rough_;
  mutable std::size_t oldest_section_ = 0;
  struct known_reach {
    std::uint64_t of = 0;  // As `slices_` was.
    unsigned long since = 0;
    QELinterval made;  // Between the outermost slices that were made.
    // The nearest places outside the range without a slice.
    double gap_below = -std::numeric_limits<double>::infinity();
    double gap_above = std::numeric_limits<double>::infinity();
    std::shared_ptr<slice_table> table;
    // Slices at even steps from the middle of a range, each found from the one before it.
    QELinterval signposted;
    std::map<int, v_bl_contacts> signposts;
  };
  known_reach& reach() const;
  mutable known_reach reach_;
  // The last few that were asked for, the newest first.
  mutable std::array<evaluation_key, 4> recent_ = {};
};

}  // namespace qel
