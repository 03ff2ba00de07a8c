// A point on a bounded surface, with derivatives and normals that are evaluated when first read.
//
// The parameters are QELnull until they are set, and reading the point then raises. They are never wrapped or clamped.
// A side is -1 or +1 for one side of a discontinuity or singularity; 0 and `no_side` are neither. The normal is the
// surface's own, whatever the handedness of its parameters.
#pragma once

#include <span>

#include "kernel/base/param.hpp"
#include "kernel/base/vector.hpp"
#include "kernel/numerics/bounded_geometry.hpp"

namespace qel {

class SVEC {
 public:
  static constexpr int no_side = 99;
  static constexpr int max_level = 3;
  static constexpr int max_normal_level = 2;

  explicit SVEC(BOUNDED_SURFACE const* bounded = nullptr, double u = QELnull, double v = QELnull, int u_side = no_side,
                int v_side = no_side)
      : bounded_(bounded), uv_(u, v), side_{u_side, v_side} {}
  SVEC(BOUNDED_SURFACE const* bounded, QELpar_pos const& uv, int u_side = no_side, int v_side = no_side)
      : SVEC(bounded, uv.u, uv.v, u_side, v_side) {}

  BOUNDED_SURFACE const* bsf() const { return bounded_; }
  surface const& sf() const { return bounded_->sf(); }
  QELpar_pos const& uv() const { return uv_; }
  double u() const { return uv_.u; }
  double v() const { return uv_.v; }
  bool has_params() const { return uv_.u != QELnull && uv_.v != QELnull; }
  // The parameters, moved by whole periods into the bounds.
  QELpar_pos base_uv() const;
  int u_side() const { return side_[0]; }
  int v_side() const { return side_[1]; }
  void overwrite(double u, double v, int u_side = no_side, int v_side = no_side) {
    uv_ = QELpar_pos(u, v);
    side_[0] = u_side;
    side_[1] = v_side;
    level_ = normal_level_ = -1;
  }
  void overwrite(QELpar_pos const& uv, int u_side = no_side, int v_side = no_side) {
    overwrite(uv.u, uv.v, u_side, v_side);
  }

  // These evaluate up to an order and return the level reached: -1 without parameters. Where the parametrisation is
  // singular there is a normal but no derivative of it, and those read as zero.
  int get_data(int level) const;
  int get_normals(int level) const;

  QELposition const& P() const { return need(0), point_; }
  QELvector const& Pu() const { return need(1), derivatives_[0]; }
  QELvector const& Pv() const { return need(1), derivatives_[1]; }
  QELvector const& Puu() const { return need(2), derivatives_[2]; }
  QELvector const& Puv() const { return need(2), derivatives_[3]; }
  QELvector const& Pvv() const { return need(2), derivatives_[4]; }
  QELunit_vector const& N() const { return need_normals(0), normal_; }
  QELvector const& Nu() const { return need_normals(1), normal_derivatives_[0]; }
  QELvector const& Nv() const { return need_normals(1), normal_derivatives_[1]; }
  QELvector const& Nuu() const { return need_normals(2), normal_derivatives_[2]; }
  QELvector const& Nuv() const { return need_normals(2), normal_derivatives_[3]; }
  QELvector const& Nvv() const { return need_normals(2), normal_derivatives_[4]; }

  // Whether Pu and Pv fail to span the tangent plane, as at a pole.
  bool singular() const;
  // The normal curvature along a direction of any length: positive where the surface bends towards its normal.
  double kn(QELvector const& direction) const;
  // The parameter vector whose image is the tangential part of a vector.
  QELpar_vec direction(QELvector const& vector) const;
  // The first one or two derivatives of (u, v) along a curve on the surface, from those of the curve. Returns how many
  // were found: none at a singular point.
  int param_derivs(std::span<QELvector const> curve_derivatives, std::span<QELpar_vec> found) const;

  // Finds the parameters of a point of the surface, near the present ones if there are any. Returns `singular()`.
  bool parametrise(QELposition const& point);
  // These move to the foot of a point, from the present parameters if there are any, and stay put when that fails.
  bool relax(QELposition const& point);
  bool estimate_and_relax(QELposition const& point) { return relax(point); }

 private:
  void need(int level) const {
    if (level_ < level) evaluate_or_raise(level);
  }
  void need_normals(int level) const {
    if (normal_level_ < level) need(level + 1), get_normals(level);
  }
  void evaluate_or_raise(int level) const;
  QELpar_pos foot_of(QELposition const& point) const;

  BOUNDED_SURFACE const* bounded_;
  QELpar_pos uv_;
  int side_[2];
  mutable int level_ = -1;
  mutable int normal_level_ = -1;
  mutable QELposition point_;
  mutable QELvector derivatives_[9];
  mutable QELunit_vector normal_;
  mutable QELvector normal_derivatives_[5];
};

}  // namespace qel
