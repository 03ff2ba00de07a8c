// A curve on a surface from one point to another: a line, circle or conic where one fits, else a curve in parameters.
#pragma once

#include <memory>

#include "kernel/base/opt_ref.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/geometry/pcurve.hpp"
#include "kernel/geometry/surface.hpp"

namespace qel {

// Which way round to go in a periodic parameter.
enum bl_param_info { bl_param_by_dirs, bl_param_increasing, bl_param_decreasing, bl_param_nearest };

struct curve_ends {
  QELposition pos_a;
  QELposition pos_b;
  // Leaving a and arriving at b. Zero for none.
  QELvector dir_a = {};
  QELvector dir_b = {};
  opt_ref<QELpar_pos const> pp_a_guess = NULL_REF;
  opt_ref<QELpar_pos const> pp_b_guess = NULL_REF;

  bool directed() const { return dir_a.len_sq() > 0.0 && dir_b.len_sq() > 0.0; }
};

struct curve_on_surface {
  // Limited to the ends, except for a line in a plane.
  std::unique_ptr<curve> cur;
  // Crosses the surface along the curve, with its normal to the right.
  std::unique_ptr<surface> aux_surf;
  // Made on a cone, and for a curve in parameters.
  std::unique_ptr<pcurve> pcur;

  explicit operator bool() const { return cur != nullptr; }
};

// Empty when the points coincide.
curve_on_surface make_curve_on_surface(curve_ends const& ends, surface const& sf,
                                       bl_param_info u_info = bl_param_by_dirs,
                                       bl_param_info v_info = bl_param_by_dirs);

// The same for an edge of a vertex blend, by closed forms alone; empty when none fits.
curve_on_surface make_simple_spring_curve(curve_ends const& ends, surface const& sf);

}  // namespace qel
