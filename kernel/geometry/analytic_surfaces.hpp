// Planes, cones, spheres and tori. Their data may be rewritten in place: nothing is cached from it.
//
// On the round kinds v is the angle about the axis, anticlockwise unless a flag reverses it, from -pi to pi. As made
// with an outward normal they are left-handed.
#pragma once

#include "kernel/geometry/analytic_curves.hpp"
#include "kernel/geometry/kinds.hpp"
#include "kernel/geometry/surface.hpp"

namespace qel {

// root_point + u * u_axis() + v * v_axis(). As made, the axes are orthonormal and right-handed.
class plane final : public surface_kind<plane_type> {
 public:
  QELposition root_point;
  QELunit_vector normal;
  QELvector u_deriv;  // Only a hint of direction once the normal has been rewritten.
  bool reverse_v = false;

  plane() = default;
  // The normal is normalised; a null one gives an undefined plane.
  plane(QELposition const& root, QELvector const& direction);

  plane operator-() const;
  QELvector u_axis() const;
  QELvector v_axis() const;
  double signed_distance(QELposition const& point) const { return dot(point - root_point, normal); }

  std::string type_name() const override { return "plane"; }
  bool undefined() const override { return normal.len_sq() == 0.0; }
  std::size_t size() const override { return sizeof(*this); }
  std::unique_ptr<surface> copy_surf() const override;
  plane& negate() override;
  plane& operator*=(QELtransf const& transf) override;
  bool same_shape(surface const& other, double tol) const override;
  bool left_handed_uv() const override { return reverse_v; }
  QELposition evaluate(QELpar_pos const& uv, int order, QELvector* derivatives, int u_side = 0,
                       int v_side = 0) const override;
  QELunit_vector eval_normal(QELpar_pos const& uv) const override;
  surf_princurv eval_prin_curv(QELpar_pos const& uv) const override;
  surface_foot find_foot(QELposition const& point, opt_ref<QELpar_pos const> guess = NULL_REF,
                         foot_request request = {}) const override;
  QELinterval natural_range(int direction) const override;
  using surface::param_range;
  QELpar_box param_range(QELbox const& box) const override;
  using surface::bound;
  QELbox bound(QELpar_box const& range) const override;
  void debug(char const* leader, FILE* file) const override;
  static plane restore_data();

 private:
  std::unique_ptr<curve> whole_param_line(int running_direction, double other_value) const override;
  void save_data() const override;
};

// A cone or cylinder on an elliptical base, whose normal is the axis. At a height h the major radius is that of the
// base plus h * sine / cosine. The normal is cosine * radial - sine * axis, so a negative cosine points it at the axis.
// u is 0 on the base and rises along the axis (against it with reverse_u), one unit for u_param_scale along the
// generator; v is the base's parameter. The surface ends at its apex.
class cone final : public surface_kind<cone_type> {
 public:
  ellipse base;
  double sine_angle = 0.0;
  double cosine_angle = 1.0;
  double u_param_scale = 1.0;
  bool reverse_u = false;

  cone() = default;
  // A scale of 0 means the base's major radius. The base's limits are dropped.
  cone(ellipse const& base_ellipse, double sine, double cosine, double u_scale = 0.0);
  cone(QELposition const& centre, QELvector const& axis, QELvector const& major, double ratio, double sine,
       double cosine, double u_scale = 0.0);

  cone operator-() const;
  bool cylinder() const { return sine_angle == 0.0; }
  bool circular() const { return base.circular(); }
  QELposition get_apex() const;  // Raises for a cylinder.
  double apex_param() const;     // The u of the apex; likewise.

  std::string type_name() const override { return "cone"; }
  bool undefined() const override { return base.undefined(); }
  std::size_t size() const override { return sizeof(*this); }
  std::unique_ptr<surface> copy_surf() const override;
  cone& negate() override;
  cone& operator*=(QELtransf const& transf) override;
  bool same_shape(surface const& other, double tol) const override;
  bool left_handed_uv() const override { return (cosine_angle > 0.0) != reverse_u; }
  QELposition evaluate(QELpar_pos const& uv, int order, QELvector* derivatives, int u_side = 0,
                       int v_side = 0) const override;
  QELunit_vector eval_normal(QELpar_pos const& uv) const override;
  surf_princurv eval_prin_curv(QELpar_pos const& uv) const override;
  surface_foot find_foot(QELposition const& point, opt_ref<QELpar_pos const> guess = NULL_REF,
                         foot_request request = {}) const override;
  QELinterval natural_range(int direction) const override;
  closed_forms natural_form(int direction) const override;
  bool singular(int direction, double value) const override;
  using surface::param_range;
  QELpar_box param_range(QELbox const& box) const override;
  using surface::bound;
  QELbox bound(QELpar_box const& range) const override;
  void debug(char const* leader, FILE* file) const override;
  static cone restore_data();

 private:
  std::unique_ptr<curve> whole_param_line(int running_direction, double other_value) const override;
  void save_data() const override;
};

// u is the latitude towards pole_dir and v the longitude from uv_oridir. A negative radius makes the normal point in.
class sphere final : public surface_kind<sphere_type> {
 public:
  QELposition centre;
  double radius = 0.0;
  QELunit_vector uv_oridir = QELunit_vector::from_unit({1.0, 0.0, 0.0});
  QELunit_vector pole_dir = QELunit_vector::from_unit({0.0, 0.0, 1.0});
  bool reverse_v = false;

  sphere() = default;
  sphere(QELposition const& middle, double signed_radius);
  sphere(QELposition const& middle, double signed_radius, QELvector const& pole, QELvector const& origin_direction);

  sphere operator-() const;

  std::string type_name() const override { return "sphere"; }
  bool undefined() const override { return radius == 0.0; }
  std::size_t size() const override { return sizeof(*this); }
  std::unique_ptr<surface> copy_surf() const override;
  sphere& negate() override;
  sphere& operator*=(QELtransf const& transf) override;
  bool same_shape(surface const& other, double tol) const override;
  bool left_handed_uv() const override { return (radius > 0.0) != reverse_v; }
  QELposition evaluate(QELpar_pos const& uv, int order, QELvector* derivatives, int u_side = 0,
                       int v_side = 0) const override;
  QELunit_vector eval_normal(QELpar_pos const& uv) const override;
  surf_princurv eval_prin_curv(QELpar_pos const& uv) const override;
  surface_foot find_foot(QELposition const& point, opt_ref<QELpar_pos const> guess = NULL_REF,
                         foot_request request = {}) const override;
  QELinterval natural_range(int direction) const override;
  closed_forms natural_form(int direction) const override;
  bool singular(int direction, double value) const override;
  using surface::bound;
  QELbox bound(QELpar_box const& range) const override;
  void debug(char const* leader, FILE* file) const override;
  static sphere restore_data();

 private:
  std::unique_ptr<curve> whole_param_line(int running_direction, double other_value) const override;
  void save_data() const override;
};

// centre + (major_radius + |minor_radius| cos u) * radial(v) + |minor_radius| sin u * normal, with v measured from
// origin_dir. A negative minor radius makes the surface's normal point into the tube. The major radius may be below the
// minor, zero or negative: u then ends where the tube meets the axis, at two singular points.
class torus final : public surface_kind<torus_type> {
 public:
  QELposition centre;
  QELunit_vector normal;
  double major_radius = 0.0;
  double minor_radius = 0.0;
  QELunit_vector origin_dir;
  bool reverse_v = false;

  torus() = default;
  torus(QELposition const& middle, QELvector const& axis, double major, double signed_minor);
  torus(QELposition const& middle, QELvector const& axis, double major, double signed_minor,
        QELvector const& origin_direction);

  torus operator-() const;
  // Whether the tube reaches the axis.
  bool degenerate() const { return major_radius < std::fabs(minor_radius) + QELresabs; }

  std::string type_name() const override { return "torus"; }
  bool undefined() const override { return minor_radius == 0.0; }
  std::size_t size() const override { return sizeof(*this); }
  std::unique_ptr<surface> copy_surf() const override;
  torus& negate() override;
  torus& operator*=(QELtransf const& transf) override;
  bool same_shape(surface const& other, double tol) const override;
  bool left_handed_uv() const override { return (minor_radius > 0.0) != reverse_v; }
  QELposition evaluate(QELpar_pos const& uv, int order, QELvector* derivatives, int u_side = 0,
                       int v_side = 0) const override;
  QELunit_vector eval_normal(QELpar_pos const& uv) const override;
  surf_princurv eval_prin_curv(QELpar_pos const& uv) const override;
  surface_foot find_foot(QELposition const& point, opt_ref<QELpar_pos const> guess = NULL_REF,
                         foot_request request = {}) const override;
  QELinterval natural_range(int direction) const override;
  closed_forms natural_form(int direction) const override;
  bool singular(int direction, double value) const override;
  using surface::limit;
  // On a degenerate torus a range of u is first moved by whole turns to where the surface is.
  void limit(int direction, QELinterval const& range) override;
  using surface::bound;
  QELbox bound(QELpar_box const& range) const override;
  void debug(char const* leader, FILE* file) const override;
  static torus restore_data();

 private:
  std::unique_ptr<curve> whole_param_line(int running_direction, double other_value) const override;
  void save_data() const override;
};

}  // namespace qel
