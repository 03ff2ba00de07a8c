// Where a ball's foot passes the edge of a spline support, it rolls on over the tangent plane at the place it left.
#pragma once

#include "blnd/blend_stage1_geom/offset_points.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"

namespace qel {

class extension_surface {
 public:
  // The boundary point has its foot on the edge of that side's support.
  extension_surface(int side, off_sfsf_pos boundary);

  // The parameters continue the support's linearly.
  void point_perp(QELposition const& pos, QELposition& foot, QELunit_vector& normal, QELpar_pos& uv) const;
  surf_princurv point_prin_curv() const { return tplane_.eval_prin_curv({}); }
  void debug(char const* leader, FILE* file) const { tplane_.debug(leader, file); }

  off_sfsf_pos const& bnd() const { return bnd_; }

 private:
  off_sfsf_pos bnd_;
  int index_;
  plane tplane_;
};

}  // namespace qel
