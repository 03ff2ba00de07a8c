/*
 * Represents a plane by a root point, a unit normal, a stored u vector and a flag for the
 * handedness of the parameters. The v axis is not stored but derived from the normal and the u
 * axis, so both axes have the same length and are perpendicular. Evaluation, inversion, bounds and
 * parameter lines take their axes from u_axis(), which tidies the stored vector whenever it is
 * asked.
 */
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/geometry/src/geometry_support.hpp"

namespace qel {

namespace {

// With the normal (0,0,1) and the u axis (2,0,0) this gives (0,2,0), or (0,-2,0) when v is
// reversed.
QELvector axis_beside(plane const& flat, QELvector const& u_axis) {
  return flat.reverse_v ? cross(u_axis, flat.normal) : cross(flat.normal, u_axis);
}

}  // namespace

plane::plane(QELposition const& root, QELvector const& direction) : root_point(root), normal(direction) {
  if (!is_finite(root) || !is_finite(direction)) sys_error(SURFACE_BAD_DATA);
  if (!undefined()) u_deriv = any_perpendicular(normal);
}

plane plane::operator-() const { return plane(*this).negate(); }

QELvector plane::u_axis() const {
  double const length_sq = u_deriv.len_sq();
  if (length_sq == 0.0) return any_perpendicular(normal);
  // A slight lean towards the normal is taken out and the length kept: with the normal (0,0,1),
  // (3,0,4) becomes (5,0,0). If nearly all of the vector lies along the normal, too little is left
  // to give a direction, so another perpendicular is chosen.
  double const lean = dot(u_deriv, normal);
  if (lean * lean <= 1e-28 * length_sq) return u_deriv;
  bool const lost = lean * lean > 0.99 * length_sq;
  return std::sqrt(length_sq) * (lost ? any_perpendicular(normal) : normalise(u_deriv - lean * normal));
}

QELvector plane::v_axis() const { return axis_beside(*this, u_axis()); }

std::unique_ptr<surface> plane::copy_surf() const { return std::make_unique<plane>(*this); }

plane& plane::negate() {
  // Turning the normal alone would also turn the v axis. The flag undoes that, so each parameter
  // pair keeps its point.
  normal = -normal;
  reverse_v = !reverse_v;
  return *this;
}

plane& plane::operator*=(QELtransf const& transf) {
  // The axis must be taken before the normal changes, since u_axis() measures the lean against it.
  u_deriv = u_axis() * transf;
  root_point *= transf;
  normal = normal * transf;
  // A reflection reverses the sense of a cross product, so the flag has to change for the derived
  // v axis to be the image of the old one.
  reverse_v = reverse_v != transf.reflect();
  return *this;
}

bool plane::same_shape(surface const& other, double tol) const {
  if (!SUR_is_plane(other)) return false;
  auto const& flat = as<plane>(other);
  return parallel(normal, flat.normal, angle_tolerance(tol)) && std::fabs(signed_distance(flat.root_point)) <= tol;
}

QELposition plane::evaluate(QELpar_pos const& uv, int order, QELvector* derivatives, int, int) const {
  QELvector const su = u_axis(), sv = axis_beside(*this, su);
  if (order > 0) {
    std::fill_n(derivatives, derivatives_up_to(order), QELvector());
    derivatives[0] = su;
    derivatives[1] = sv;
  }
  return root_point + (uv.u * su + uv.v * sv);
}

QELunit_vector plane::eval_normal(QELpar_pos const&) const { return normal; }

surf_princurv plane::eval_prin_curv(QELpar_pos const&) const { return {{normalise(u_axis()), normalise(v_axis())}}; }

surface_foot plane::find_foot(QELposition const& point, opt_ref<QELpar_pos const>, foot_request request) const {
  QELvector const offset = point - root_point;
  QELposition const foot = point - dot(offset, normal) * normal;
  if (!request.params) return {{}, foot, normal, request.curvatures ? eval_prin_curv({}) : surf_princurv()};
  QELvector const su = u_axis();
  // Both axes have the same length, so one factor inverts both. With the u axis (2,0,0), the
  // normal (0,0,1) and the offset (6,4,5), the factor is 1/4 and the parameters are 3 and 2.
  double const scale = su.len_sq() > 0.0 ? 1.0 / su.len_sq() : 0.0;
  QELpar_pos const uv(scale * dot(offset, su), (reverse_v ? -scale : scale) * dot(offset, cross(normal, su)));
  return {uv, foot, normal, request.curvatures ? eval_prin_curv(uv) : surf_princurv()};
}

QELinterval plane::natural_range(int) const { return QELinterval(interval_infinite); }

QELpar_box plane::param_range(QELbox const& box) const {
  if (box.empty() || !box.finite()) return param_range();
  // Dividing by the squared length makes a product with the axis come out in parameters, not in
  // lengths.
  auto const extent = [&](QELvector const& axis) { return extent_along(box, root_point, axis / axis.len_sq()); };
  return QELpar_box(extent(u_axis()), extent(v_axis())) & param_range();
}

QELbox plane::bound(QELpar_box const& range) const {
  return sweep_box(sweep_box(QELbox(root_point), u_axis(), range.u_range()), v_axis(), range.v_range());
}

std::unique_ptr<curve> plane::whole_param_line(int running_direction, double other_value) const {
  QELvector const axes[] = {u_axis(), v_axis()};
  QELvector const& along = axes[running_direction];
  return std::make_unique<straight>(root_point + other_value * axes[1 - running_direction], along, along.len());
}

void plane::debug(char const* leader, FILE* file) const {
  orvo_fprintf(file, "plane");
  debug_line(leader, "root", root_point, file);
  debug_line(leader, "normal", normal, file);
  debug_limits(leader, file);
}

void plane::save_data() const {
  write_position(root_point);
  write_vector(normal);
  write_vector(u_deriv);
  write_logical(reverse_v, "forward_v", "reverse_v");
}

plane plane::restore_data() {
  plane flat;
  flat.root_point = read_position();
  flat.normal = read_unit_vector();
  flat.u_deriv = read_vector();
  flat.reverse_v = read_logical("forward_v", "reverse_v");
  return flat;
}

}  // namespace qel
