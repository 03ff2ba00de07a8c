// Surfaces: the interface that all kinds share.
//
// Negating a surface turns its normal and keeps (u, v); so does every other change keep the parametrisation. A surface
// is left-handed when its normal is -Su x Sv. A curvature is positive where the surface bends away from its normal.
// Each parameter may be limited to a part of its natural range; limited to less than a period it is neither closed nor
// periodic. Limits never stop evaluation. Where a function takes a direction, 0 is u and 1 is v.
#pragma once

#include <cstddef>
#include <cstdio>
#include <memory>
#include <string>
#include <vector>

#include "kernel/base/box.hpp"
#include "kernel/base/opt_ref.hpp"
#include "kernel/base/param.hpp"
#include "kernel/base/vector.hpp"
#include "kernel/splines/bspline.hpp"

namespace qel {

class QELtransf;
class curve;

enum surface_type_code {
  plane_type = 1,
  cone_type = 2,
  sphere_type = 3,
  torus_type = 4,
  spline_type = 10,
  stripc_type = 20
};

inline constexpr int u_direction = 0;
inline constexpr int v_direction = 1;
inline constexpr int max_surface_order = 4;

// Derivatives are listed as Su, Sv, Suu, Suv, Svv, Suuu, Suuv and so on. This is the place of the one taken so many
// times in u and in v.
constexpr int derivative_index(int in_u, int in_v) { return (in_u + in_v) * (in_u + in_v + 1) / 2 - 1 + in_v; }
constexpr int derivatives_up_to(int order) { return derivative_index(order + 1, 0); }

// The side of a discontinuity from which to evaluate, in u and then in v.
enum surface_quadrant {
  quadrant_above_above = 0,
  quadrant_below_above = 1,
  quadrant_below_below = 2,
  quadrant_above_below = 3,
  quadrant_unknown = 4
};

// A point with its derivatives, up to `order`.
struct surface_derivs {
  QELposition P;
  QELvector d[derivatives_up_to(max_surface_order)];
  int order = 0;

  QELvector const& Su() const { return d[0]; }
  QELvector const& Sv() const { return d[1]; }
  QELvector const& Suu() const { return d[2]; }
  QELvector const& Suv() const { return d[3]; }
  QELvector const& Svv() const { return d[4]; }
};

// A unit normal with its derivatives, listed like a surface's.
struct normal_derivs {
  QELunit_vector N;
  QELvector d[derivatives_up_to(max_surface_order - 1)];

  QELvector const& Nu() const { return d[0]; }
  QELvector const& Nv() const { return d[1]; }
  void negate();
};

// Unit Su x Sv and its derivatives up to `order`, not corrected for handedness. Each order needs one more of the
// surface. Returns the order reached: -1 where there is no normal.
int evaluate_normal_derivs(surface_derivs const& derivs, normal_derivs& normals, int order);

// Orthonormal principal directions, in the order u, v where those are principal. At a cone's apex the second curvature
// is infinite.
struct surf_princurv {
  QELunit_vector direction[2];
  double curvature[2] = {0.0, 0.0};

  // The normal curvature along a tangent vector of any length.
  double along(QELvector const& tangent) const;
  // The change of the normal for a step along the surface.
  QELvector normal_change(QELvector const& step) const;
  // The velocity of the foot of a point that is at a height above the surface and has this velocity.
  QELvector foot_velocity(QELvector const& velocity, double height) const;
};

struct surface_foot {
  QELpar_pos uv;
  QELposition point;
  QELunit_vector normal;
  surf_princurv curvatures;  // Only if asked for.
};

struct foot_request {
  bool beyond_edges = false;  // Follow a spline's continuation instead of stopping at the edge of its range.
  bool curvatures = false;
  bool params = true;  // Without, a plane leaves out its parameters and a circular cone its angle.
};

class surface {
 public:
  virtual ~surface() = default;

  int type() const { return type_; }
  virtual std::string type_name() const = 0;  // "plane", "cone", "rulesur-spline", ...
  virtual bool undefined() const = 0;         // Made by a default constructor.
  virtual std::size_t size() const = 0;       // In bytes.
  // True of splines only: those whose coedges need parameter curves.
  bool parametric() const { return type() == spline_type; }
  virtual std::unique_ptr<surface> copy_surf() const = 0;
  // A copy that shares no definition with this one.
  virtual std::unique_ptr<surface> deep_copy() const { return copy_surf(); }

  virtual surface& negate() = 0;
  virtual surface& operator*=(QELtransf const& transf) = 0;
  // The same point set with the same normal. Limits and the parametrisation of analytic kinds are not compared.
  bool operator==(surface const& other) const;
  virtual bool same_shape(surface const& other, double tol) const = 0;
  virtual bool left_handed_uv() const = 0;

  // ---- Evaluation

  // Fills derivatives_up_to(order) derivatives, for an order up to max_surface_order. A side is -1, +1 or 0 (either).
  virtual QELposition evaluate(QELpar_pos const& uv, int order, QELvector* derivatives, int u_side = 0,
                               int v_side = 0) const = 0;
  surface_derivs eval_derivs(QELpar_pos const& uv, int order, surface_quadrant quadrant = quadrant_unknown) const;
  QELposition eval_position(QELpar_pos const& uv) const { return evaluate(uv, 0, nullptr); }
  // At a singular point, the limit along the parameter line that leads there.
  virtual QELunit_vector eval_normal(QELpar_pos const& uv) const;
  virtual surf_princurv eval_prin_curv(QELpar_pos const& uv) const;
  // The normal curvature along a tangent.
  double eval_curvature(QELpar_pos const& uv, QELvector const& tangent) const;
  // The normal curvature in the plane that has this normal: across the given direction.
  double eval_cross(QELpar_pos const& uv, QELvector const& plane_normal) const;
  // The change of parameters that moves the point by the tangential part of the vector. It is not normalised: for a
  // unit vector it is the change for unit length.
  QELpar_vec param_dir(QELvector const& vector, QELpar_pos const& uv) const;
  // The parameters at which a derivative up to this order jumps, increasing.
  virtual std::vector<double> discontinuities(int /*direction*/, int /*order*/) const { return {}; }

  // ---- Inversion. A periodic parameter is within half a period of the guess; without one it is in the range, or as
  // near to it as can be. Analytic kinds ignore their limits.

  virtual surface_foot find_foot(QELposition const& point, opt_ref<QELpar_pos const> guess = NULL_REF,
                                 foot_request request = {}) const = 0;
  // Goes beyond the edges of a spline.
  QELpar_pos param(QELposition const& point, opt_ref<QELpar_pos const> guess = NULL_REF) const {
    return find_foot(point, guess, {.beyond_edges = true}).uv;
  }
  // Stops at the edges of a spline. The normal is null at a cone's apex. Outputs may be the same objects as inputs.
  void point_perp(QELposition const& point, opt_ref<QELposition> foot, opt_ref<QELunit_vector> normal = NULL_REF,
                  opt_ref<QELpar_pos const> guess = NULL_REF, opt_ref<QELpar_pos> actual = NULL_REF) const;
  void point_perp(QELposition const& point, opt_ref<QELposition> foot, opt_ref<QELunit_vector> normal,
                  opt_ref<surf_princurv> curvatures, opt_ref<QELpar_pos const> guess, opt_ref<QELpar_pos> actual) const;
  QELunit_vector point_normal(QELposition const& point, opt_ref<QELpar_pos const> guess = NULL_REF) const;
  surf_princurv point_prin_curv(QELposition const& point, opt_ref<QELpar_pos const> guess = NULL_REF) const;
  void point_prin_curv(QELposition const& point, QELunit_vector& first_direction, double& first_curvature,
                       QELunit_vector& second_direction, double& second_curvature,
                       opt_ref<QELpar_pos const> guess = NULL_REF) const;
  double point_cross(QELposition const& point, QELvector const& plane_normal,
                     opt_ref<QELpar_pos const> guess = NULL_REF) const;
  // Whether the point is on the surface within its limits. A tolerance of 0 means QELresabs.
  bool test_point_tol(QELposition const& point, double tol = 0.0, opt_ref<QELpar_pos const> guess = NULL_REF,
                      opt_ref<QELpar_pos> actual = NULL_REF) const;

  // ---- Ranges

  // The range and closure without regard to limits.
  virtual QELinterval natural_range(int direction) const = 0;
  virtual closed_forms natural_form(int /*direction*/) const { return OPEN; }
  double natural_period(int direction) const {
    return natural_form(direction) == PERIODIC ? natural_range(direction).length() : 0.0;
  }

  QELinterval range(int direction) const;
  bool closed(int direction) const { return natural_form(direction) != OPEN && whole(direction); }
  bool periodic(int direction) const { return natural_form(direction) == PERIODIC && whole(direction); }
  double period(int direction) const { return whole(direction) ? natural_period(direction) : 0.0; }
  // Whether the line on which this parameter has this value is a single point.
  virtual bool singular(int /*direction*/, double /*value*/) const { return false; }
  // Replaces any earlier limits. In a periodic direction the range may lie anywhere.
  virtual void limit(int direction, QELinterval const& range);
  bool subsetted(int direction) const { return !limits_.range(direction).infinite(); }

  QELinterval param_range_u() const { return range(u_direction); }
  QELinterval param_range_v() const { return range(v_direction); }
  QELpar_box param_range() const { return {param_range_u(), param_range_v()}; }
  // Covers the part within a box, and is finite if the box is.
  virtual QELpar_box param_range(QELbox const& box) const;
  bool closed_u() const { return closed(u_direction); }
  bool closed_v() const { return closed(v_direction); }
  bool periodic_u() const { return periodic(u_direction); }
  bool periodic_v() const { return periodic(v_direction); }
  double param_period_u() const { return period(u_direction); }
  double param_period_v() const { return period(v_direction); }
  bool singular_u(double u) const { return singular(u_direction, u); }
  bool singular_v(double v) const { return singular(v_direction, v); }

  void limit_u(QELinterval const& range) { limit(u_direction, range); }
  void limit_v(QELinterval const& range) { limit(v_direction, range); }
  void limit(QELpar_box const& box);
  void unlimit_u() { limits_.range(u_direction) = QELinterval(interval_infinite); }
  void unlimit() { limits_ = QELpar_box::everywhere(); }
  bool subsetted_u() const { return subsetted(u_direction); }
  bool subsetted_v() const { return subsetted(v_direction); }
  bool subsetted() const { return subsetted_u() || subsetted_v(); }
  std::unique_ptr<surface> subset(QELpar_box const& box) const;
  std::unique_ptr<surface> unsubset() const;

  // Exact for analytic kinds.
  virtual QELbox bound(QELpar_box const& range) const = 0;
  QELbox bound() const { return bound(param_range()); }

  // ---- Parameter lines. Each carries the running parameter exactly, with its limits; null where it is a point.

  std::unique_ptr<curve> param_line(int running_direction, double other_value) const;
  std::unique_ptr<curve> u_param_line(double v) const;  // Runs in u, at constant v.
  std::unique_ptr<curve> v_param_line(double u) const;  // Runs in v, at constant u.

  // Writes the kind, its data and the limits; restore_surface reads them.
  void save_surface() const;
  virtual void debug(char const* leader, FILE* file) const = 0;

 protected:
  explicit surface(surface_type_code type) : type_(type) {}
  surface(surface const&) = default;
  surface& operator=(surface const&) = default;

  virtual std::unique_ptr<curve> whole_param_line(int running_direction, double other_value) const = 0;
  virtual void save_data() const = 0;

  // The turn of a naturally periodic parameter that inversion answers with.
  double choose_turn(int direction, double value, opt_ref<QELpar_pos const> guess) const;
  void debug_limits(char const* leader, FILE* file) const;

 private:
  bool whole(int direction) const;

  surface_type_code type_;
  QELpar_box limits_ = QELpar_box::everywhere();
};

// The base of each class of surfaces.
template <surface_type_code code>
class surface_kind : public surface {
 public:
  static constexpr int type_code = code;

 protected:
  surface_kind() : surface(code) {}
};

// Null gives null.
inline std::unique_ptr<surface> copy_surf(surface const* original) {
  return original ? original->copy_surf() : nullptr;
}

// Null is saved as such.
void save_surface(surface const* saved);
std::unique_ptr<surface> restore_surface();

// Whether two surfaces, each negated if its flag is set, are one oriented surface. A tolerance of 0 means QELresabs.
bool same_surfaces(surface const& first, bool first_reversed, surface const& second, bool second_reversed,
                   double tol = 0.0);

inline bool is_plane(surface const* s) { return s && s->type() == plane_type; }
inline bool is_cone(surface const* s) { return s && s->type() == cone_type; }  // Cylinders too.
bool is_cylinder(surface const* s);
inline bool is_sphere(surface const* s) { return s && s->type() == sphere_type; }
inline bool is_torus(surface const* s) { return s && s->type() == torus_type; }
inline bool is_spline(surface const* s) { return s && s->type() == spline_type; }
inline bool SUR_is_plane(surface const& s) { return is_plane(&s); }
inline bool SUR_is_cone(surface const& s) { return is_cone(&s); }
inline bool SUR_is_sphere(surface const& s) { return is_sphere(&s); }
inline bool SUR_is_torus(surface const& s) { return is_torus(&s); }
inline bool SUR_is_spline(surface const& s) { return is_spline(&s); }

}  // namespace qel
