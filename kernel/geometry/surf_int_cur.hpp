// The exact curve in which two surfaces meet, each of them offset along its normal by a distance that may be zero.
//
// The point at t is where the intersection crosses the normal plane of a guide spline at t, and its derivatives follow
// from the same three equations. Where the surfaces are tangent that has no answer, and the guide stands in.
#pragma once

#include <span>
#include <vector>

#include "kernel/geometry/intcurve.hpp"

namespace qel {

struct pair_point;

// A point on both offset surfaces, with the parameters of its feet. Those matter on splines only, where they must not
// jump at a seam.
struct intersection_sample {
  QELposition point;
  QELpar_pos uv[2];
  QELvector tangent;  // In the direction of travel. Needed only where the surfaces are tangent; may be zero there too.
};

// An end at which the surfaces are tangent, and only within tolerance of each other. Their true intersection passes it
// by, at about the square root of that tolerance, so within the reach the surfaces are eased onto the point, and kept
// together along the curve there.
struct tangent_end {
  QELposition point;
  double gaps[2] = {0.0, 0.0};
  double reach = 0.0;  // 0 at any other end.
  QELvector tilts[2];  // How fast the gaps grow along the curve; 0 where that would be noticeable.
};

class surf_int_cur : public int_cur {
 public:
  // The guide may be coarse. Missing parameter curves are fitted where they are needed. An empty safe range is all.
  surf_int_cur(bs3_curve_ptr guide, double fitol, surface const& first, surface const& second,
               bs2_curve_ptr first_pcur = nullptr, bs2_curve_ptr second_pcur = nullptr,
               QELinterval const& safe_range = QELinterval(), double first_offset = 0.0, double second_offset = 0.0);
  // Through samples in order, between which the tangent should turn by less than about half a radian; more are added
  // where the guide needs them. The parameter starts at 0 and is close to arc length. If the last point is the first
  // the curve is closed, and periodic if it is smooth there.
  surf_int_cur(std::span<intersection_sample const> samples, surface const& first, surface const& second,
               double first_offset = 0.0, double second_offset = 0.0);

  double offset(int side) const { return offsets_[side]; }
  std::span<tangent_end const> tangent_ends() const { return tangent_ends_; }
  // The point at t, with its exact feet on the two surfaces.
  intersection_sample sample(double t) const;
  // The feet on its splines of a point that was evaluated lately, or null.
  QELpar_pos const* known_feet(double t, int side = 0) const;

  char const* type_name() const override { return "intersection_curve"; }
  std::size_t size() const override { return sizeof(*this) + common_size(); }
  use_handle<int_cur> copy() const override;
  QELinterval safe_range() const override { return safe_range_ & range(); }
  std::vector<double> discontinuities(int order) const override;
  // Where the curvature jumps, as that of a surface does. A fit across such a place would bend too tightly beside it.
  std::vector<double> jumps_of_bend() const;
  void transform(QELtransf const& transf) override;
  bool reparam(QELinterval const& range) override;
  // Marches on, extending spline surfaces as it goes. It stops at a tangency, and short of closing on itself.
  void extend(QELinterval const& wanted) override;
  void save_data() const override;
  static use_handle<subtype_object> restore();

 protected:
  surf_int_cur() = default;
  void restore_data();

 private:
  QELposition evaluate_exact(double t, std::span<QELvector> derivatives, int side) const override;
  QELposition relax_onto(double t, std::span<QELvector> derivatives, int side, QELpar_pos (&feet)[side_count]) const;
  bool folds_at(double t) const;
  QELposition relax_past_end(double t, std::span<QELvector> derivatives, int side,
                             QELpar_pos (&feet)[side_count]) const;
  void extend_end(double target, int direction);
  void find_tangent_ends();
  pair_point on_guide(double t) const;
  QELunit_vector guide_direction(double t) const;

  double offsets_[side_count] = {0.0, 0.0};
  tangent_end tangent_ends_[2];
  QELinterval safe_range_{interval_infinite};
};

// Those of any curve: none unless it is of this class.
std::vector<double> jumps_of_bend(curve const& shape);

// The same class under its own name for a spine. Its parameter curves are those of the feet on the surfaces as given.
class off_int_cur final : public surf_int_cur {
 public:
  off_int_cur(bs3_curve_ptr guide, double fitol, surface const& first, surface const& second, double first_offset,
              double second_offset, bs2_curve_ptr first_pcur = nullptr, bs2_curve_ptr second_pcur = nullptr,
              QELinterval const& safe_range = QELinterval());
  off_int_cur(std::span<intersection_sample const> samples, surface const& first, surface const& second,
              double first_offset, double second_offset);

  char const* type_name() const override { return "offset_intersection_curve"; }
  use_handle<int_cur> copy() const override;
  static use_handle<subtype_object> restore();

 private:
  off_int_cur() = default;
};

// The intersection curve through samples: an off_int_cur if either offset is not zero.
std::unique_ptr<intcurve> make_intersection_curve(std::span<intersection_sample const> samples, surface const& first,
                                                  surface const& second, double first_offset = 0.0,
                                                  double second_offset = 0.0);

// How many points of such curves have been solved for since the program started. The time that a marched blend takes
// follows this, whatever the machine.
long solved_curve_points();
// What is remembered counts as if it was solved for again.
void count_solved_curve_points(long again);

}  // namespace qel
