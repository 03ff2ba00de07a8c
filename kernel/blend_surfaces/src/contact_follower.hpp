// The foot of a moving point on a support of a blend.
#pragma once

#include <optional>

#include "kernel/blend_surfaces/blend_section.hpp"
#include "kernel/blend_surfaces/src/power_series.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"

namespace qel {

constexpr int max_slice_order = 3;

// The height is that of the moving point over the foot, along the normal.
template <int N>
struct moving_foot {
  vector_series<N> point;
  vector_series<N> normal;
  real_series<N> height;
};

// The foot of a moving point on a curve.
class curve_follower {
 public:
  curve_follower() = default;
  explicit curve_follower(curve const* followed) : curve_(followed) {}

  curve const* followed() const { return curve_; }
  double t() const { return t_; }
  void start_at(double t) { t_ = t; }
  // Finds the foot of a point; `follow` can then go as far as this order. At a kink the curve goes on in the direction
  // of `onward`, or either way if that is zero.
  void place(QELposition const& point, int order, QELvector const& onward = {});
  // The foot, and the curve's derivative there.
  template <int N>
  std::pair<vector_series<N>, vector_series<N>> follow(vector_series<N> const& point) const;

 private:
  curve const* curve_ = nullptr;
  double t_ = QELnull;
  QELposition foot_;
  QELvector d_[max_slice_order + 1];
};

class contact_follower {
 public:
  explicit contact_follower(blend_support const& support);

  // On a curve the height has this sign, and the normal follows it.
  void set_height_sign(double sign) { sign_ = sign; }

  // Starts the next search for a foot from the contact of a slice nearby.
  void start_at(v_bl_contacts const& slice, blend_surface_side side);
  // Whether the last foot lies past an end of the support, which may come back to where it began.
  bool beyond_support() const;
  // The next foot is sought over the whole support.
  void start_anywhere() {
    has_guess_ = false;
    wire_.start_at(QELnull);
  }
  // The height alone may be wanted to one order more than the foot and the normal, whose last terms then stay zero.
  void place(QELposition const& point, int order, bool height_alone_to_the_last = false);
  // How far the place on the support that a point was given is from below it.
  double off_foot(QELposition const& point) const;
  // Whether that place is within the resolution of the foot. Below a point that stands over a slight ridge of the
  // support, the foot lies on the ridge, and neither side's normal leads to the point.
  bool is_at_foot(QELposition const& point) const;
  // Beside a narrow strip the search for a foot may have ended many widths away, where the tangent plane still tells a
  // ball its place, but not its contact. Goes on from there, and returns whether that led anywhere else.
  bool finish_search(QELposition const& point);
  template <int N>
  moving_foot<N> follow(vector_series<N> const& point) const;
  // The foot of a point that stands still, which need not have been placed.
  moving_foot<0> drop(QELposition const& point);

  // Writes the contact's evaluators into a slice.
  void store(v_bl_contacts& slice, blend_surface_side side, QELposition const& contact) const;

 private:
  enum class shape { flat, ball, cone, ring, general, wire };

  template <int N>
  moving_foot<N> follow_general(vector_series<N> const& point) const;

  blend_support const& support_;
  surface const* surface_;
  shape shape_ = shape::general;
  double sign_ = 1.0;
  bool has_guess_ = false;
  QELpar_pos uv_;
  QELposition last_dropped_{QELnull, QELnull, QELnull};
  // What is known of a support without a closed form at the last foot.
  struct surroundings {
    surface_derivs point;
    normal_derivs normal;
    int order;  // Of the normal's derivatives.
  };
  std::optional<surroundings> near_;
  curve_follower wire_;
};

}  // namespace qel
