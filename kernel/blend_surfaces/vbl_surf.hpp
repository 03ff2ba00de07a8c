// The n-sided patch of a vertex blend.
//
// The domain is the regular n-gon round the unit circle. Side i touches the circle at angle 2 pi i / n, and runs
// anticlockwise, linearly in its curve's parameter from t0 to t1. Seen from the side that the normal points to, the
// sides run anticlockwise too. The parameter range is a rectangle round the n-gon, into which the patch goes on
// smoothly; only within the n-gon is it sure not to fold.
//
// The surface can be shared by a spline and its pcurves as soon as it is constructed, but can be evaluated only after
// every side has been set, and if `make_sur` succeeds. Once made, it keeps nothing that it was given.
#pragma once

#include <memory>
#include <vector>

#include "kernel/geometry/spline.hpp"

namespace qel {

class pcurve;
class vbl_patch;
struct vbl_boundary;

enum vbl_side_kind { vbl_spring_side = 0, vbl_cross_side = 1 };

// How a side is to be met. The patch is tangent to the neighbour unless the fullness is 0 and neither corner is smooth.
// Towards a corner where two neighbours disagree about the normal, it leaves the one that its boundaries do not fit.
struct vbl_side_style {
  double fullness = 1.0;  // 1 is natural for rounds; more follows the neighbours further in.
  vbl_side_kind kind = vbl_cross_side;
  bool smooth0 = true;
  bool smooth1 = true;
  // Near the neighbour's normal at the end of the side, and on the same side of the skin for all. Round a sharp tip the
  // outline alone does not tell which way the neighbours face.
  QELunit_vector facing = null_unitvec;
};

class VBL_SURF final : public spl_sur {
 public:
  static constexpr int max_sides = 64;

  explicit VBL_SURF(int sides);
  VBL_SURF(VBL_SURF const& other);
  ~VBL_SURF() override;

  int n() const { return sides_; }
  // The corner at which a side starts.
  QELpar_pos corner(int side) const;

  // t1 may be below t0. Where they straddle the seam of a periodic curve, the side is the arc within the curve's
  // limits, or else the shorter arc of a cross side and the forward arc of a spring. A normal may point either way.

  // A curve with its parameter curve on the neighbour. Without the curve, the side is the pcurve's image.
  void set_geometry(int side, opt_ref<curve const> shape, double t0, double t1, pcurve const& on_neighbour,
                    vbl_side_style const& style);
  // A curve on a neighbour, such as a section of a cone or a torus.
  void set_geometry(int side, curve const& shape, double t0, double t1, surface const& neighbour,
                    vbl_side_style const& style);
  // A curve along which the neighbour has one normal.
  void set_geometry(int side, curve const& shape, QELunit_vector const& normal, double t0, double t1,
                    vbl_side_style const& style);
  // A curve that is met in position only.
  void set_geometry(int side, curve const& shape, double t0, double t1, double fullness);
  // A point, with the normals of the neighbours of the sides before and after it. Its parameter runs from 0 to 1.
  void set_geometry(int side, QELposition const& point, QELunit_vector const& normal_before,
                    QELunit_vector const& normal_after, vbl_side_style const& style);

  // Builds the patch, once. False with fewer than three sides, with a gap between two, or if it cannot avoid folding.
  bool make_sur() const;
  // Whether the sides give a sound patch.
  bool self_check() const { return make_sur(); }

  char const* type_name() const override { return "vertex_patch"; }
  std::size_t size() const override;
  use_handle<spl_sur> copy() const override;
  bool singular(int, double) const override { return false; }
  QELpar_pos relax_to_foot(QELposition const& point, QELpar_pos const& guess, QELpar_box const& bounds) const override;
  QELpar_pos estimate_param(QELposition const& point, QELpar_box const& within) const override;
  QELbox bound(QELpar_box const& wanted) const override;
  void transform(QELtransf const& transf) override;
  // Extends the patch by no more than twice its own size.
  void extend(QELpar_box const& wanted) override;
  void save_data() const override;
  static use_handle<subtype_object> restore();
  void debug(char const* leader, FILE* file) const override;

 private:
  QELposition evaluate_exact(QELpar_pos const& uv, int order, QELvector* derivatives, int u_side,
                             int v_side) const override;
  std::unique_ptr<bs3_surf_def> make_approximation(double& achieved) const override;
  vbl_patch const& patch() const;
  void set_boundary(int side, vbl_boundary boundary);

  int sides_;
  mutable std::vector<vbl_boundary> boundaries_;  // Until the patch is made.
  mutable std::shared_ptr<vbl_patch const> patch_;
};

inline bool SUR_is_vertex_blend(surface const& s) { return spl_sur_of<VBL_SURF>(s) != nullptr; }

}  // namespace qel
