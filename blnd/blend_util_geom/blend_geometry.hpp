// The geometry of one blend, worked out once and shared by every record that needs it.
//
// Ownership: make these with `make_handle<ffblend_geom>(...)` and keep them in the handle types below, which count the
// uses; nobody calls `add` or `remove`. A plain pointer serves as an argument, and a handle may be made from it.
#pragma once

#include <cstdio>
#include <memory>

#include "blnd/blend_util_geom/point_cur.hpp"
#include "kernel/base/use_count.hpp"
#include "kernel/blend_surfaces/sides_and_ends.hpp"

namespace qel {

class SizeAccumulator;
class vsegend;

enum cc_x_status { cc_x_not_set = -1, cc_x_empty = 0, cc_x_set = 1 };

// Where a spring crosses that of the next blend anticlockwise round a vertex.
struct cc_x_info {
  cc_x_status cc_x_state = cc_x_not_set;
  QELposition cc_x_pos;
  QELpar_pos uv;
  double x_param = 0.0;   // On this blend's spine.
  double cc_param = 0.0;  // On the neighbour's.

  void set_cc_x_info(QELposition const& point, QELparameter own, QELparameter neighbours,
                     opt_ref<QELpar_pos const> face_pars = NULL_REF);
  void debug(FILE* file) const;
};

// The right spring runs with the spine and the left one against it: spine parameter t is t on the right spring and -t
// on the left.
class ffblend_geom : public use_counted {
 public:
  ffblend_geom();
  // Copies the surface, which may be null.
  ffblend_geom(point_cur left, point_cur right, point_cur spine_curve, surface const* sf);

  std::unique_ptr<surface> blend_surf;
  point_cur spine;
  point_cur left_spring;
  point_cur right_spring;
  cc_x_info start_cc_x;
  cc_x_info end_cc_x;

  point_cur& spring(blend_side side) { return side == left_side ? left_spring : right_spring; }
  point_cur const& spring(blend_side side) const { return side == left_side ? left_spring : right_spring; }
  cc_x_info& cc_x(blend_end end) { return end == at_start ? start_cc_x : end_cc_x; }

  void declare_impossible();
  // Whether the spine or either spring is marked so.
  bool impossible() const;
  void debug(FILE* file) const;

 private:
  ~ffblend_geom() override;
};

class vblend_geom : public use_counted {
 public:
  vblend_geom();
  vblend_geom(std::unique_ptr<surface> sf, std::unique_ptr<vsegend> chain);

  std::unique_ptr<surface> blend_surf;
  std::unique_ptr<vsegend> vseg_chain;  // The boundary, in order round the vertex.

  void debug(FILE* file) const;

 private:
  ~vblend_geom() override;
};

using ffblend_geom_ptr = use_handle<ffblend_geom>;
using vblend_geom_ptr = use_handle<vblend_geom>;

}  // namespace qel
