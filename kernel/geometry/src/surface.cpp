/*
 * Computes what surfaces have in common whatever their kind: normals, curvatures, point tests,
 * parameter limits, and saving and restoring as text. Evaluation starts from evaluate at a
 * parameter position; eval_derivs packs its results, and normals and curvatures are worked out
 * from those derivatives, stepping a little aside where the surface is singular. Questions about a
 * point in space go through find_foot first, which yields the foot and its parameters. Curvature
 * is positive where the surface bends away from its normal, and the methods of surf_princurv rely
 * on that sign. The limits kept in limits_ narrow the natural range in each direction, and range
 * combines the two. Saved text has to be read back in the order in which it was written.
 */
#include "kernel/geometry/surface.hpp"

#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/geometry/cross_surface.hpp"
#include "kernel/geometry/spline.hpp"
#include "kernel/geometry/src/geometry_support.hpp"

namespace qel {

namespace {

// Whether two first derivatives fail to span a plane.
bool collapsed(QELvector const& su, QELvector const& sv) {
  double const longer_sq = std::max(su.len_sq(), sv.len_sq());
  // Relative test: the area of su x sv is held against the square of the longer derivative, so the
  // scale of the surface does not matter but one very short derivative counts as collapsed.
  // Writing it as a negated "greater than" makes two zero vectors, and NaN, count as collapsed
  // too.
  return !(cross(su, sv).len_sq() > QELresmch * QELresmch * longer_sq * longer_sq);
}

// The derivatives at uv or, if that is singular, at the nearest regular point towards the middle of the range.
surface_derivs regular_derivs(surface const& shape, QELpar_pos const& uv, int order) {
  surface_derivs derivs = shape.eval_derivs(uv, order);
  if (!collapsed(derivs.Su(), derivs.Sv())) return derivs;
  // The direction with the longer derivative is stepped first. At a pole the other derivative
  // vanishes, and moving along that one would stay on the same point.
  int const leading = derivs.Su().len_sq() > derivs.Sv().len_sq() ? u_direction : v_direction;
  for (double const fraction : {1e-8, 1e-6, 1e-4, 1e-2}) {
    QELpar_pos near = uv;
    for (int const direction : {leading, 1 - leading}) {
      QELinterval const range = shape.range(direction);
      // The steps add up in near, each a fraction of the range's length, or of 1 if the range is
      // infinite, and point towards the middle so as not to leave the range.
      near[direction] +=
          fraction * std::copysign(range.finite() ? range.length() : 1.0, range.mid_pt() - uv[direction]);
      derivs = shape.eval_derivs(near, order);
      if (!collapsed(derivs.Su(), derivs.Sv())) return derivs;
    }
  }
  // Still singular after the largest step, so callers may get collapsed derivatives here. After
  // any step, P belongs to the shifted position and not to uv.
  return derivs;
}

// Solves vector = du * su + dv * sv, dropping any part of vector along the normal. With su = (2,
// 0, 0), sv = (0, 1, 0) and vector = (4, 3, 5), across is (0, 0, 2) and the result is (8, 12) / 4
// = (2, 3). Where the derivatives are collapsed, the longer one alone takes the vector, and two
// zero derivatives give (0, 0).
QELpar_vec tangent_params(QELvector const& su, QELvector const& sv, QELvector const& vector) {
  if (collapsed(su, sv)) {
    if (su.len_sq() > sv.len_sq()) return {dot(vector, su) / su.len_sq(), 0.0};
    return {0.0, sv.len_sq() > 0.0 ? dot(vector, sv) / sv.len_sq() : 0.0};
  }
  QELvector const across = cross(su, sv);
  return QELpar_vec(triple_product(vector, sv, across), triple_product(su, vector, across)) / across.len_sq();
}

// Keeps the infinite curvature at an apex from spoiling sums.
double bounded(double curvature) { return std::clamp(curvature, -d3_large_value, d3_large_value); }

// The words must match those written by surface::save_surface. No value is returned after
// restore_failed, so that call must not come back.
std::unique_ptr<surface> restore_kind(std::string_view kind) {
  if (kind == "plane") return std::make_unique<plane>(plane::restore_data());
  if (kind == "cone") return std::make_unique<cone>(cone::restore_data());
  if (kind == "sphere") return std::make_unique<sphere>(sphere::restore_data());
  if (kind == "torus") return std::make_unique<torus>(torus::restore_data());
  if (kind == "spline") return std::make_unique<spline>(spline::restore_data());
  if (kind == "stripc") return std::make_unique<stripc>(stripc::restore_data());
  restore_failed("unknown kind of surface");
}

}  // namespace

void normal_derivs::negate() {
  N = -N;
  for (QELvector& derivative : d) derivative = -derivative;
}

// Leibniz's rule, applied to W = Su x Sv, to L L = W . W and to L N = W.
int evaluate_normal_derivs(surface_derivs const& derivs, normal_derivs& normals, int order) {
  // Without a normal the result is -1 and normals is left as it was. Otherwise the result is the
  // order really reached, which may be less than asked: the normal uses up one derivative, so
  // second derivatives of the surface give only first derivatives of N.
  if (derivs.order < 1 || collapsed(derivs.Su(), derivs.Sv())) return -1;
  order = std::clamp(order, 0, derivs.order - 1);
  QELvector W[max_surface_order][max_surface_order];
  double L[max_surface_order][max_surface_order];
  W[0][0] = cross(derivs.Su(), derivs.Sv());
  L[0][0] = W[0][0].len();
  normals.N = QELunit_vector::from_unit(W[0][0] / L[0][0]);
  // Goes up by total order, since each step divides out terms built from the lower orders of W, L
  // and N.
  for (int total = 1; total <= order; ++total) {
    for (int j = 0, i = total; j <= total; ++j, --i) {
      auto const each_term = [&](auto const& add) {
        for (int a = 0; a <= i; ++a) {
          for (int b = 0; b <= j; ++b) add(a, b, choose[i][a] * choose[j][b]);
        }
      };
      each_term([&](int a, int b, double weight) {
        W[i][j] += weight * cross(derivs.d[derivative_index(a + 1, b)], derivs.d[derivative_index(i - a, j - b + 1)]);
      });
      double square = 0.0;
      // L[i][j] is zero while the sum runs, so its two products with L[0][0] drop out and square
      // ends up as 2 * L[0][0] * L[i][j]. For i = 1, j = 0 that is 2 * dot(W[0][0], W[1][0]).
      // W[i][j] must be complete before this sum.
      L[i][j] = 0.0;
      each_term([&](int a, int b, double weight) {
        square += weight * (dot(W[a][b], W[i - a][j - b]) - L[a][b] * L[i - a][j - b]);
      });
      L[i][j] = 0.5 * square / L[0][0];
      // In the expansion of L N = W, the term with N itself is taken off here and the terms with
      // lower derivatives of N below. What remains is L[0][0] times the derivative wanted.
      QELvector rest = W[i][j] - L[i][j] * normals.N;
      each_term([&](int a, int b, double weight) {
        if (a + b > 0 && a + b < total) rest -= weight * L[i - a][j - b] * normals.d[derivative_index(a, b)];
      });
      normals.d[derivative_index(i, j)] = rest / L[0][0];
    }
  }
  return order;
}

// Euler's formula for the normal curvature in a direction. Dividing by length_sq means tangent
// need not be a unit vector, and its part along the normal is ignored. Curvatures 0.5 and 0 with
// components 1 and 1 give 0.5 / 2 = 0.25. A vector with no tangential part gives 0.
double surf_princurv::along(QELvector const& tangent) const {
  double const x = dot(tangent, direction[0]), y = dot(tangent, direction[1]);
  double const length_sq = x * x + y * y;
  return length_sq > 0.0 ? (bounded(curvature[0]) * x * x + bounded(curvature[1]) * y * y) / length_sq : 0.0;
}

// First-order turn of the normal when the foot moves by step. On a sphere of radius 2 with its
// normal outward both curvatures are 0.5, so the normal changes by half the step.
QELvector surf_princurv::normal_change(QELvector const& step) const {
  return bounded(curvature[0]) * dot(step, direction[0]) * direction[0] +
         bounded(curvature[1]) * dot(step, direction[1]) * direction[1];
}

// Speed of the foot below a point that moves at the given height along the normal. The offset
// surface is stretched by 1 + height * curvature, so the velocity is divided by that: at height 2
// over an outward sphere of radius 2 the foot moves half as fast.
QELvector surf_princurv::foot_velocity(QELvector const& velocity, double height) const {
  QELvector sum;
  for (int i = 0; i < 2; ++i) {
    // A spread near zero puts the point at a centre of curvature, where the foot's speed has no
    // finite value; that direction then adds nothing.
    double const spread = 1.0 + height * bounded(curvature[i]);
    if (std::fabs(spread) > QELresmch) sum += dot(velocity, direction[i]) / spread * direction[i];
  }
  return sum;
}

bool surface::operator==(surface const& other) const {
  return same_surfaces(*this, /*first_reversed=*/false, other, /*second_reversed=*/false);
}

// Two undefined surfaces of one type count as the same and do not reach same_shape. If the senses
// differ, a copy of the second is negated, as negate changes the object it is called on. A
// tolerance of zero or less stands for QELresabs.
bool same_surfaces(surface const& first, bool first_reversed, surface const& second, bool second_reversed, double tol) {
  if (first.type() != second.type()) return false;
  if (first.undefined() || second.undefined()) return first.undefined() == second.undefined();
  if (tol <= 0.0) tol = QELresabs;
  return first_reversed == second_reversed ? first.same_shape(second, tol)
                                           : first.same_shape(second.copy_surf()->negate(), tol);
}

// ---- Evaluation

surface_derivs surface::eval_derivs(QELpar_pos const& uv, int order, surface_quadrant quadrant) const {
  // The quadrant indexes both tables, so its values must run counterclockwise from (+, +) to (+,
  // -), with the (0, 0) entry last.
  constexpr int u_sides[] = {1, -1, -1, 1, 0};
  constexpr int v_sides[] = {1, 1, -1, -1, 0};
  surface_derivs derivs;
  derivs.order = std::clamp(order, 0, max_surface_order);
  derivs.P = evaluate(uv, derivs.order, derivs.d, u_sides[quadrant], v_sides[quadrant]);
  return derivs;
}

QELunit_vector surface::eval_normal(QELpar_pos const& uv) const {
  // At a singular position this gives the normal of a regular point close by. The cross product is
  // turned round where u and v are left-handed, to agree with the surface's own normal.
  surface_derivs const derivs = regular_derivs(*this, uv, 1);
  QELunit_vector const normal = normalise(cross(derivs.Su(), derivs.Sv()));
  return left_handed_uv() ? -normal : normal;
}

// Expects Su, Sv, Suu, Suv and Svv in that order. The second derivatives, measured against the
// normal, give a quadratic form in du and dv; it is rewritten in an orthonormal tangent frame x, y
// and then made diagonal by a single turn.
surf_princurv principal_curvatures(QELvector const* derivatives, bool left_handed) {
  QELvector const &su = derivatives[0], &sv = derivatives[1];
  QELunit_vector const across = normalise(cross(su, sv));
  QELunit_vector const x = normalise(su);
  QELvector const y = cross(across, x);
  // Points against the surface's normal, which makes the curvature of a sphere with outward normal
  // positive.
  QELvector const away = (left_handed ? 1.0 : -1.0) * across;
  double const uu = dot(away, derivatives[2]), uv = dot(away, derivatives[3]), vv = dot(away, derivatives[4]);
  auto const bending = [&](QELpar_vec const& a, QELpar_vec const& b) {
    return a.du * b.du * uu + (a.du * b.dv + a.dv * b.du) * uv + a.dv * b.dv * vv;
  };
  QELpar_vec const px = tangent_params(su, sv, x), py = tangent_params(su, sv, y);
  double const xx = bending(px, px), xy = bending(px, py), yy = bending(py, py);
  // The form is already diagonal here. This also catches equal curvatures with xy = 0, as on a
  // sphere or plane, where the slope below would be 0 / 0.
  if (std::fabs(xy) <= QELresmch * (std::fabs(xx) + std::fabs(yy))) return {{x, normalise(y)}, {xx, yy}};

  // The smaller of the turns that make the form diagonal keeps the order u, v.
  double const spread = xx - yy;
  // slope is the tangent of the turning angle, at most 1 in size. With xx = 3, yy = 0 and xy = 2
  // it is 4 / (3 + 5) = 0.5, and the curvatures become 3 + 1 = 4 and 0 - 1 = -1.
  double const slope = sign_of(spread) * 2.0 * xy / (std::fabs(spread) + std::sqrt(spread * spread + 4.0 * xy * xy));
  return {{normalise(x + slope * y), normalise(y - slope * x)}, {xx + slope * xy, yy - slope * xy}};
}

surf_princurv surface::eval_prin_curv(QELpar_pos const& uv) const {
  return principal_curvatures(regular_derivs(*this, uv, 2).d, left_handed_uv());
}

double surface::eval_curvature(QELpar_pos const& uv, QELvector const& tangent) const {
  return eval_prin_curv(uv).along(tangent);
}

double surface::eval_cross(QELpar_pos const& uv, QELvector const& plane_normal) const {
  surf_princurv const bends = eval_prin_curv(uv);
  // The plane meets the surface along plane_normal x normal. Neither the sign nor the length of
  // that vector matters to along, and a plane tangent to the surface yields a zero vector and so
  // 0.
  return bends.along(cross(plane_normal, cross(bends.direction[0], bends.direction[1])));
}

QELpar_vec surface::param_dir(QELvector const& vector, QELpar_pos const& uv) const {
  // Evaluated exactly at uv, without the sidestep of regular_derivs, because tangent_params copes
  // with collapsed derivatives.
  QELvector d[2];
  evaluate(uv, 1, d);
  return tangent_params(d[0], d[1], vector);
}

// ---- Inversion

void surface::point_perp(QELposition const& point, opt_ref<QELposition> foot, opt_ref<QELunit_vector> normal,
                         opt_ref<QELpar_pos const> guess, opt_ref<QELpar_pos> actual) const {
  point_perp(point, foot, normal, NULL_REF, guess, actual);
}

void surface::point_perp(QELposition const& point, opt_ref<QELposition> foot, opt_ref<QELunit_vector> normal,
                         opt_ref<surf_princurv> curvatures, opt_ref<QELpar_pos const> guess,
                         opt_ref<QELpar_pos> actual) const {
  surface_foot const found = find_foot(point, guess, {.curvatures = curvatures.has_value()});
  foot.set(found.point);
  // A cone has no single normal at its apex, so the null vector is handed back there, unlike in
  // eval_normal.
  if (normal) *normal = type() == cone_type && singular_u(found.uv.u) ? null_unitvec : found.normal;
  curvatures.set(found.curvatures);
  actual.set(found.uv);
}

QELunit_vector surface::point_normal(QELposition const& point, opt_ref<QELpar_pos const> guess) const {
  QELunit_vector normal;
  point_perp(point, NULL_REF, normal, guess);
  return normal;
}

surf_princurv surface::point_prin_curv(QELposition const& point, opt_ref<QELpar_pos const> guess) const {
  return find_foot(point, guess, {.curvatures = true}).curvatures;
}

void surface::point_prin_curv(QELposition const& point, QELunit_vector& first_direction, double& first_curvature,
                              QELunit_vector& second_direction, double& second_curvature,
                              opt_ref<QELpar_pos const> guess) const {
  surf_princurv const bends = point_prin_curv(point, guess);
  first_direction = bends.direction[0];
  first_curvature = bends.curvature[0];
  second_direction = bends.direction[1];
  second_curvature = bends.curvature[1];
}

double surface::point_cross(QELposition const& point, QELvector const& plane_normal,
                            opt_ref<QELpar_pos const> guess) const {
  return eval_cross(find_foot(point, guess).uv, plane_normal);
}

bool surface::test_point_tol(QELposition const& point, double tol, opt_ref<QELpar_pos const> guess,
                             opt_ref<QELpar_pos> actual) const {
  // The parameters are needed for a limited surface even if the caller does not want them, since
  // the foot is clamped through them.
  surface_foot foot = find_foot(point, guess, {.params = actual || subsetted()});
  if (subsetted()) {
    for (int const direction : {u_direction, v_direction}) {
      if (periodic(direction)) continue;
      QELinterval const kept = range(direction);
      // Shifted by whole periods first, then clamped, so that a foot one turn away from the kept
      // range is not mistaken for one beyond its end.
      foot.uv[direction] = kept.clamp(reduce_to_range(kept, natural_period(direction), foot.uv[direction]));
    }
    foot.point = eval_position(foot.uv);
  }
  bool const on = distance(foot.point, point) <= (tol > 0.0 ? tol : QELresabs);
  // A poor guess may have led to another foot.
  if (QELpar_pos found; !on && guess && parametric() && test_point_tol(point, tol, NULL_REF, found)) {
    // The second search had no guess, so its parameters are moved by whole periods to lie nearest
    // the guess. Having no guess also keeps it from searching again.
    actual.set(
        {nearest_periodic(found.u, param_period_u(), guess->u), nearest_periodic(found.v, param_period_v(), guess->v)});
    return true;
  }
  // Set even when the point is off the surface, to the parameters of the foot first found.
  actual.set(foot.uv);
  return on;
}

// With a guess the value closest to it wins, even outside the range; without one the value is
// brought into the range.
double surface::choose_turn(int direction, double value, opt_ref<QELpar_pos const> guess) const {
  double const turn = natural_period(direction);
  return guess ? nearest_periodic(value, turn, (*guess)[direction]) : reduce_to_range(range(direction), turn, value);
}

// ---- Ranges

QELinterval surface::range(int direction) const {
  if (!subsetted(direction)) return natural_range(direction);
  return limited_range(natural_range(direction), natural_form(direction), limits_.range(direction));
}

bool surface::whole(int direction) const {
  return !subsetted(direction) ||
         limits_keep_whole(natural_range(direction), natural_form(direction), limits_.range(direction));
}

// New limits replace the earlier ones for this direction instead of being intersected with them.
// An empty range changes nothing, and a NaN bound raises an error.
void surface::limit(int direction, QELinterval const& range) {
  if (std::isnan(range.length())) sys_error(SURFACE_BAD_RANGE);
  if (!range.empty()) limits_.range(direction) = admitted_limits(range, natural_period(direction));
}

void surface::limit(QELpar_box const& box) {
  limit_u(box.u_range());
  limit_v(box.v_range());
}

// The box is ignored, so the answer may be larger than needed but not too small.
QELpar_box surface::param_range(QELbox const&) const { return param_range(); }

// Limits a copy owned by the caller; this surface keeps its own limits.
std::unique_ptr<surface> surface::subset(QELpar_box const& box) const {
  auto part = copy_surf();
  part->limit(box);
  return part;
}

std::unique_ptr<surface> surface::unsubset() const {
  auto all = copy_surf();
  all->unlimit();
  return all;
}

std::unique_ptr<curve> surface::param_line(int running_direction, double other_value) const {
  // At a singular value of the fixed parameter the line shrinks to a point, so there is no curve
  // and callers must expect null.
  if (singular(1 - running_direction, other_value)) return nullptr;
  auto line = whole_param_line(running_direction, other_value);
  if (line && line->param_range() != range(running_direction)) line->limit(range(running_direction));
  return line;
}

std::unique_ptr<curve> surface::u_param_line(double v) const { return param_line(u_direction, v); }
std::unique_ptr<curve> surface::v_param_line(double u) const { return param_line(v_direction, u); }

// A cylinder is held as a kind of cone, and the type test has to come before the cast.
bool is_cylinder(surface const* s) { return is_cone(s) && as<cone>(s)->cylinder(); }

// ---- Text

void surface::debug_limits(char const* leader, FILE* file) const {
  if (subsetted_u()) debug_line(leader, "u limited to", limits_.u_range(), file);
  if (subsetted_v()) debug_line(leader, "v limited to", limits_.v_range(), file);
}

void surface::save_surface() const {
  // Parametric surfaces are written under the one word "spline", whatever their type name, as
  // restore_kind expects. Data, u limits and v limits follow in the order restore_surface reads
  // them.
  write_word(parametric() ? "spline" : type_name());
  save_data();
  write_interval(limits_.u_range());
  write_interval(limits_.v_range());
}

void save_surface(surface const* saved) {
  if (saved) {
    saved->save_surface();
  } else {
    // A null pointer is kept as a word of its own, with no data or limits after it, and is
    // restored as null.
    write_word("null_surface");
  }
}

std::unique_ptr<surface> restore_surface() {
  // Being a named object, it lasts until the function returns and so spans the reading of the
  // surface's data.
  restore_nesting const nesting;
  std::string_view const kind = read_word();
  if (kind == "null_surface") return nullptr;
  auto restored = restore_kind(kind);
  restored->limit_u(read_interval());
  restored->limit_v(read_interval());
  return restored;
}

}  // namespace qel
