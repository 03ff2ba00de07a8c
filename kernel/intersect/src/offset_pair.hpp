// Two surfaces, each offset along its normal, near one place: Newton's methods for where they cross and touch.
//
// The gap is the height of the second offset surface above the first, along the first's normal. Splines are followed
// beyond their edges, and parameters are never wrapped.
#pragma once

#include <optional>

#include "kernel/geometry/surface.hpp"

namespace qel {

struct pair_foot {
  QELpar_pos uv;
  QELposition point;  // On the offset surface.
  QELunit_vector normal;
  // How fast the point moves with u and v, which is known of some offset splines.
  bool has_rates = false;
  QELvector rate[2];
};

struct pair_place {
  QELposition point;
  pair_foot foot[2];
  QELunit_vector tangent;  // Set by the tracer.

  QELvector crossing() const { return cross(foot[0].normal, foot[1].normal); }
  double sine() const { return crossing().len(); }
  double gap() const { return dot(foot[1].point - foot[0].point, foot[0].normal); }
};

// The second derivative of the gap, by its principal directions.
struct gap_form {
  QELunit_vector strong;
  QELunit_vector weak;
  double strong_bend = 0.0;
  double weak_bend = 0.0;
  double scale = 0.0;  // A length over which neither surface turns by more than a radian.

  double along(QELvector const& unit) const { return dot(unit, slope_at(unit)); }
  // The gradient of the gap at this step from where it is stationary.
  QELvector slope_at(QELvector const& step) const;
  bool saddle() const { return strong_bend * weak_bend < 0.0; }
  // Of a saddle: the two directions in which the gap does not bend.
  QELunit_vector asymptote(int which) const;
};

class offset_pair {
 public:
  // The extent is the size of the region of interest.
  offset_pair(surface const& first, surface const& second, double extent, double tolerance, double first_offset = 0.0,
              double second_offset = 0.0);

  surface const& surf(int side) const { return *surfaces_[side]; }
  double offset(int side) const { return offsets_[side]; }
  double extent() const { return extent_; }
  double tolerance() const { return tolerance_; }

  // The point is midway between the feet.
  pair_place at(QELpar_pos const& first_uv, QELpar_pos const& second_uv) const;
  // The point with its feet on both surfaces, which are sought from those of `near`.
  pair_place feet_of(QELposition const& point, pair_place const& near) const;
  gap_form form(pair_place const& at) const;
  bool touching(pair_place const& at) const { return same_point(at.foot[0].point, at.foot[1].point, tolerance_); }

  // Where the intersection crosses a plane, from a close estimate on that plane. With `patient` it may be a poor one.
  std::optional<pair_place> cross_plane(pair_place const& near, QELposition const& estimate,
                                        QELunit_vector const& plane_normal, bool patient = false) const;
  std::optional<pair_place> nearest_crossing(pair_place const& near) const;
  // Where the normals are parallel, no farther away than the reach.
  std::optional<pair_place> turning_point(pair_place const& near, double reach) const;
  // Where the gap is stationary across a direction; across its own weak direction if that is null. The search goes no
  // farther from the estimate than the reach.
  std::optional<pair_place> valley_floor(pair_place const& near, QELposition const& estimate,
                                         QELunit_vector const& along = null_unitvec,
                                         double reach = d3_large_value) const;

 private:
  void evaluate(int side, pair_foot& foot) const;
  void project(int side, pair_foot& foot, QELposition const& point) const;
  void slide(int side, pair_foot& foot, QELposition const& point) const;
  void follow(int side, pair_foot& foot, QELposition const& point) const;
  std::optional<pair_place> settled_turn(pair_place const& near, double reach) const;
  pair_place lowest_place(pair_place at) const;
  std::optional<pair_place> settle(pair_place at, QELposition const& estimate, QELunit_vector plane_normal,
                                   int max_iterations) const;

  surface const* surfaces_[2];
  bool parametric_[2];
  double offsets_[2];
  double longest_slide_[2][2] = {};
  double extent_;
  double tolerance_;
};

}  // namespace qel
