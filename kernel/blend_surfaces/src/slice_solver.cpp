// At each v the ball is where a few equations hold: its centre is in the plane there, and at the radius from both
// supports. Newton's method finds that in a few steps. But a ball may touch both supports in other places too: beyond
// their edges, on the far side of a hollow, or the wrong way round. So most of this file is about where to start, and
// whether what was found is the ball that was sought.
#include "kernel/blend_surfaces/src/slice_solver.hpp"
#include "kernel/blend_surfaces/solved_slices.hpp"

#include <array>
#include <limits>
#include <optional>

#include "kernel/base/maths.hpp"
#include "kernel/blend_surfaces/src/contact_follower.hpp"
#include "kernel/blend_surfaces/src/slice_table.hpp"
#include "kernel/geometry/counted_search.hpp"
#include "kernel/geometry/evaluation_memory.hpp"
#include "kernel/geometry/surf_int_cur.hpp"
#include "kernel/numerics/linear_solve.hpp"

namespace qel {

namespace {

constexpr int most_unknowns = 6;
constexpr int most_coefficients = most_unknowns * most_unknowns;
using square_matrix = std::array<double, most_coefficients>;
constexpr int max_iterations = 25;
constexpr int most_fruitless = 3;
constexpr double settled = 1e-12;  // a length, and its rounding at a distance from the origin
constexpr double accepted = 1e-8;  // where rounding keeps the iteration from settling
constexpr int growing_steps = 8;   // of the radius, from nothing

// For one slice, with those of the blends that support it. Slices that were of use have taken up to 2000.
constexpr int most_steps = 4000;

constexpr double least_volume = 1e-13;       // of three unit vectors
constexpr double least_sure_volume = 1e-10;  // that tells which way the centre moves, and not just where it may be
constexpr double farthest_share = 2.0;       // of the centre's distance from the edge, for that between tangent planes

// For a ball of this size, or a little more, between planes whose normals have this cosine.
double farthest_from_edge(double size, double cosine) {
  return farthest_share * size / std::sqrt(std::max(0.5 * (1.0 + cosine), QELresnor));
}

// Given by their normals.
class three_planes {
 public:
  three_planes(QELvector const& a, QELvector const& b, QELvector const& c)
      : bc_(cross(b, c)), ca_(cross(c, a)), ab_(cross(a, b)), volume_(dot(a, bc_)) {}

  bool meet(double least = least_volume) const { return std::abs(volume_) > least; }
  // Where each has this height.
  QELvector point(double a, double b, double c) const { return (a * bc_ + b * ca_ + c * ab_) / volume_; }

 private:
  QELvector bc_, ca_, ab_;
  double volume_;
};

// What the equations take from v.
template <int N>
struct slice_frame {
  vector_series<N> origin;  // Of the plane that holds the centre.
  vector_series<N> normal;
  vector_series<N> edge;  // On the defining curve.
  real_series<N> radius[2];
  real_series<N> ellipse[var_rad_rot_ellipse::quantities];

  template <int M>
  slice_frame<M> cut() const {
    slice_frame<M> shorter;
    shorter.origin = origin.template cut<M>();
    shorter.normal = normal.template cut<M>();
    shorter.edge = edge.template cut<M>();
    for (int i = 0; i < 2; ++i) shorter.radius[i] = radius[i].template cut<M>();
    for (int i = 0; i < var_rad_rot_ellipse::quantities; ++i) shorter.ellipse[i] = ellipse[i].template cut<M>();
    return shorter;
  }
};

template <int N>
struct solved_slice {
  vector_series<N> centre;
  vector_series<N> other_centre;  // Of an ellipse, as its right contact has it.
  moving_foot<N> feet[2];
  real_series<N> radius[2];
};

template <int N>
real_series<N> series_of(radius_derivs const& law) {
  real_series<N> result(law.r);
  for (int i = 1; i <= N; ++i) result.c[i] = law.d[i - 1] / factorials[i];
  return result;
}

using slice_search = counted_search<class slice_solver, most_steps>;

long slices_solved = 0;
long slices_allowed = std::numeric_limits<long>::max();
long points_allowed = std::numeric_limits<long>::max();  // of marched curves
long slices_refused = 0;

// Ends all the searches together, so that no support takes this for a place where it has no slice.
struct hopeless_search {};

// A ball that touches both supports: its centre, and its radius where no law gives it. A chamfer by ranges, and an
// ellipse: both contacts.
class slice_solver {
 public:
  slice_solver(slice_definition const& definition, double v, int side, int order, int ahead);

  bool solve(v_bl_contacts const* neighbour);
  // Whether the ball touches its supports, and not just what they would be if they went on flat.
  bool touches(int order);
  // Of the ball that was last found to touch.
  void write(v_bl_contacts& slice, int order);

 private:
  enum class kind { given_radius, fixed_width, holdline, ranges, ellipse };
  using unknowns = std::array<double, most_unknowns>;
  template <int N>
  using path = std::array<real_series<N>, most_unknowns>;

  static kind kind_of(slice_definition const& definition);
  void set_frame(double v, int side, int order);
  int count() const;
  bool has_two_points() const { return kind_ == kind::ranges || kind_ == kind::ellipse; }
  double ball_sign() const { return definition_.convex ? -1.0 : 1.0; }

  template <int N>
  vector_series<N> point_in(path<N> const& x, int which) const;
  template <int N>
  solved_slice<N> read(path<N> const& x, slice_frame<N> const& frame) const;
  template <int N>
  void residuals(path<N> const& x, slice_frame<N> const& frame, real_series<N>* f) const;
  template <int N>
  std::pair<vector_series<N>, vector_series<N>> ellipse_offsets(moving_foot<N> const* feet,
                                                                slice_frame<N> const& frame) const;
  template <int K, int N>
  void raise_order(path<N>& x) const;
  template <int N>
  path<N> differentiate() const;
  template <int N>
  void write_orders(v_bl_contacts& slice) const;

  // Whether the equations of each point stand alone, three by three.
  bool in_blocks() const { return kind_ == kind::given_radius || kind_ == kind::ranges; }

  QELposition point_over(blend_surface_side which, unknowns const& x) const {
    int const first = has_two_points() ? 3 * which : 0;
    return {x[first], x[first + 1], x[first + 2]};
  }
  void place(unknowns const& x, int order);
  double jacobian_at(unknowns const& x);
  double ball_jacobian_at(unknowns const& x);
  double ranges_jacobian_at(unknowns const& x);
  double held_ball_jacobian_at(unknowns const& x);
  double any_jacobian_at(unknowns const& x);
  void write_row(int row, QELvector const& by_point);
  bool solve_linearly(unknowns& x, double least) const;
  bool solve_shortest(unknowns& x, double least = least_volume) const;
  bool iterate(unknowns& x);
  bool approach(unknowns& x);
  bool settle_between_opposites(unknowns& x);
  bool settle_over_edge(unknowns& x);
  bool faces_the_edge() const;
  bool is_plausible() const;
  bool goes_on_from(v_bl_contacts const& neighbour, unknowns const& expected) const;
  bool return_to_centres(v_bl_contacts const& neighbour);
  unknowns start_at_edge();
  void place_feet_at_edge(v_bl_contacts const& neighbour);
  bool is_near(v_bl_contacts const& neighbour) const;
  unknowns start_near(v_bl_contacts const& neighbour) const;
  bool grow_from_edge();
  bool search_round_edge();

  slice_definition const& definition_;
  double v_;
  int side_;
  int ahead_;  // How many more derivatives a neighbour's centre has than its level says.
  kind kind_;
  int held_side_ = blend_left;
  contact_follower feet_[2];
  curve_follower holdline_;
  slice_frame<max_slice_order> frame_;
  double scale_ = 1.0;  // Of the radii and axes, while they grow.
  unknowns x_{};
  unknowns f_{};
  square_matrix jacobian_{};
  QELvector normals_[2];  // Of the supports.
  bool follows_neighbour_ = false;
};

slice_solver::slice_solver(slice_definition const& definition, double v, int side, int order, int ahead)
    : definition_(definition),
      v_(v),
      side_(side),
      ahead_(ahead),
      kind_(kind_of(definition)),
      feet_{contact_follower(*definition.supports[0]), contact_follower(*definition.supports[1])} {
  if (kind_ == kind::holdline) {
    held_side_ = definition.held_to[blend_left] ? blend_left : blend_right;
    holdline_ = curve_follower(definition.held_to[held_side_]);
  }
  set_frame(v, side, order);
  for (int const each : {0, 1})
    feet_[each].set_height_sign(frame_.radius[each].c[0] < 0.0 ? -ball_sign() : ball_sign());
}

slice_solver::kind slice_solver::kind_of(slice_definition const& definition) {
  if (definition.held_to[0] || definition.held_to[1]) return kind::holdline;
  switch (definition.radii[0]->type()) {
    case VAR_RAD_FIXED_WIDTH: return kind::fixed_width;
    case VAR_RAD_FIXED_DISTANCE: return kind::ranges;
    case VAR_RAD_ELLIPTICAL: return kind::ellipse;
    default: return kind::given_radius;
  }
}

int slice_solver::count() const {
  if (has_two_points()) return 6;
  return kind_ == kind::given_radius ? 3 : 4;
}

void slice_solver::set_frame(double v, int side, int order) {
  QELvector d[max_slice_order + 1];
  frame_.edge.c[0] = definition_.defining->evaluate(v, std::span(d, order + 1), side).from_origin();
  for (int i = 0; i <= order; ++i) {
    frame_.normal.c[i] = d[i] / factorials[i];
    if (i < max_slice_order) frame_.edge.c[i + 1] = d[i] / factorials[i + 1];
  }
  frame_.origin = frame_.edge;
  if (definition_.loft) {
    curve_follower loft(definition_.loft);
    loft.place(QELposition(frame_.edge.c[0]), max_slice_order);
    std::tie(frame_.origin, frame_.normal) = loft.follow(frame_.edge);
  }
  frame_.normal = (1.0 / std::max(frame_.normal.c[0].len(), QELresmch)) * frame_.normal;

  double const turn = definition_.defining->natural_period();
  for (int const each : {0, 1}) {
    var_radius const& law = *definition_.radii[each];
    frame_.radius[each] = each == 1 && definition_.radii[0] == definition_.radii[1]
                              ? frame_.radius[0]
                              : series_of<max_slice_order>(law.eval(law.turn_with_law(v, turn), side));
  }
  if (kind_ != kind::ellipse) return;
  auto const& law = static_cast<var_rad_rot_ellipse const&>(*definition_.radii[0]);
  double const at = law.turn_with_law(v, turn);
  for (int i = 0; i < var_rad_rot_ellipse::quantities; ++i) {
    frame_.ellipse[i] = series_of<max_slice_order>(law.eval_axis(at, var_rad_rot_ellipse::quantity(i)));
  }
}

template <int N>
vector_series<N> slice_solver::point_in(path<N> const& x, int which) const {
  int const first = has_two_points() ? 3 * which : 0;
  vector_series<N> point;
  for (int i = 0; i <= N; ++i) point.c[i] = QELvector(x[first].c[i], x[first + 1].c[i], x[first + 2].c[i]);
  return point;
}

// From the ellipse's centre to its contacts. Its axes lie in the plane of the two normals.
template <int N>
std::pair<vector_series<N>, vector_series<N>> slice_solver::ellipse_offsets(moving_foot<N> const* feet,
                                                                            slice_frame<N> const& frame) const {
  auto const& law = static_cast<var_rad_rot_ellipse const&>(*definition_.radii[0]);
  int const reference = law.left_is_reference() ? blend_left : blend_right;
  vector_series<N> const outward[] = {-ball_sign() * feet[0].normal, -ball_sign() * feet[1].normal};
  vector_series<N> const& upright = outward[reference];
  vector_series<N> const& leaning = outward[1 - reference];
  // Along the reference face, away from the edge: the other contact's direction points towards the edge there.
  vector_series<N> const along = unit(dot(upright, leaning) * upright - leaning);

  // The angle turns the end that points away from the edge towards the other face, through the inside.
  double const angle = frame.ellipse[var_rad_rot_ellipse::turn].c[0];
  real_series<N> turned = frame.ellipse[var_rad_rot_ellipse::turn];
  turned.c[0] = 0.0;
  real_series<N> cosine(std::cos(angle)), sine(std::sin(angle)), power = turned;
  double const derivatives[][2] = {
      {-std::sin(angle), std::cos(angle)}, {-std::cos(angle), -std::sin(angle)}, {std::sin(angle), -std::cos(angle)}};
  for (int i = 1; i <= N; ++i, power = power * turned) {
    cosine = cosine + (derivatives[i - 1][0] / factorials[i]) * power;
    sine = sine + (derivatives[i - 1][1] / factorials[i]) * power;
  }
  vector_series<N> const major = cosine * along - sine * upright;
  vector_series<N> const minor = sine * along + cosine * upright;
  auto const touching = [&](vector_series<N> const& direction) {
    real_series<N> const a = frame.ellipse[var_rad_rot_ellipse::major_axis] * dot(direction, major);
    real_series<N> const b = frame.ellipse[var_rad_rot_ellipse::minor_axis] * dot(direction, minor);
    real_series<N> const share = reciprocal(square_root(a * a + b * b));
    return scale_ * share *
           (a * frame.ellipse[var_rad_rot_ellipse::major_axis] * major +
            b * frame.ellipse[var_rad_rot_ellipse::minor_axis] * minor);
  };
  return {touching(outward[0]), touching(outward[1])};
}

template <int N>
solved_slice<N> slice_solver::read(path<N> const& x, slice_frame<N> const& frame) const {
  solved_slice<N> slice;
  for (blend_surface_side const which : both_blend_sides) {
    slice.feet[which] = feet_[which].follow(point_in(x, which));
    slice.radius[which] = kind_ == kind::given_radius ? scale_ * frame.radius[which]
                          : has_two_points()          ? frame.radius[which]
                                                      : x[3];
  }
  slice.centre = point_in(x, 0);
  if (kind_ == kind::ranges) slice.centre = slice.centre + point_in(x, 1) - frame.edge;
  if (kind_ == kind::ellipse) {
    auto const [left, right] = ellipse_offsets(slice.feet, frame);
    slice.centre = slice.centre - left;
    slice.other_centre = point_in(x, 1) - right;
  }
  return slice;
}

template <int N>
void slice_solver::residuals(path<N> const& x, slice_frame<N> const& frame, real_series<N>* f) const {
  solved_slice<N> const slice = read(x, frame);
  auto const off_plane = [&](vector_series<N> const& point) { return dot(point - frame.origin, frame.normal); };
  if (kind_ == kind::ranges) {
    for (blend_surface_side const which : both_blend_sides) {
      vector_series<N> const arm = point_in(x, which) - frame.edge;
      double const range = std::max(std::abs(frame.radius[which].c[0]), QELresabs);
      *f++ = slice.feet[which].height;
      *f++ = off_plane(point_in(x, which));
      *f++ = (0.5 / range) * (dot(arm, arm) - frame.radius[which] * frame.radius[which]);
    }
    return;
  }
  if (kind_ == kind::ellipse) {
    vector_series<N> const gap = slice.centre - slice.other_centre;
    for (int axis = 0; axis < 3; ++axis) {
      for (int i = 0; i <= N; ++i) f[axis].c[i] = gap.c[i][axis];
    }
    f[3] = slice.feet[0].height;
    f[4] = slice.feet[1].height;
    f[5] = off_plane(slice.centre);
    return;
  }
  for (blend_surface_side const which : both_blend_sides) {
    *f++ = slice.feet[which].height - ball_sign() * slice.radius[which];
  }
  *f++ = off_plane(slice.centre);
  if (kind_ == kind::fixed_width) {
    vector_series<N> const chord = slice.feet[0].point - slice.feet[1].point;
    double const width = std::max(std::abs(frame.radius[0].c[0]), QELresabs);
    *f = (0.5 / width) * (dot(chord, chord) - frame.radius[0] * frame.radius[0]);
  } else if (kind_ == kind::holdline) {
    moving_foot<N> const& held = slice.feet[held_side_];
    auto const [foot, tangent] = holdline_.follow(held.point);
    *f = (1.0 / tangent.c[0].len()) * dot(cross(held.normal, tangent), held.point - foot);
  }
}

void slice_solver::place(unknowns const& x, int order) {
  for (blend_surface_side const which : both_blend_sides)
    feet_[which].place(point_over(which, x), order, ahead_ > 0 && kind_ == kind::given_radius);
  if (kind_ != kind::holdline) return;
  path<1> at;
  for (int i = 0; i < count(); ++i) at[i] = real_series<1>(x[i]);
  holdline_.place(QELposition(feet_[held_side_].follow(point_in(at, held_side_)).point.c[0]), order,
                  side_ * frame_.normal.c[0]);
}

void slice_solver::write_row(int row, QELvector const& by_point) {
  int const width = in_blocks() ? 3 : count();
  for (int axis = 0; axis < 3; ++axis) jacobian_[width * row + axis] = by_point[axis];
}

// The equations of a ball say how high its centre is over each support, and over the plane.
double slice_solver::ball_jacobian_at(unknowns const& x) {
  QELposition const centre(x[0], x[1], x[2]);
  for (blend_surface_side const side : both_blend_sides) {
    moving_foot<0> const foot = feet_[side].drop(centre);
    write_row(side, normals_[side] = foot.normal.c[0]);
    f_[side] = foot.height.c[0] - ball_sign() * scale_ * frame_.radius[side].c[0];
  }
  write_row(2, frame_.normal.c[0]);
  f_[2] = dot(centre.from_origin() - frame_.origin.c[0], frame_.normal.c[0]);
  return std::abs(f_[0]) + std::abs(f_[1]) + std::abs(f_[2]);
}

// Each contact is on its support, on the plane and at its range.
double slice_solver::ranges_jacobian_at(unknowns const& x) {
  double worst = 0.0;
  for (blend_surface_side const side : both_blend_sides) {
    int const first = 3 * side;
    QELposition const contact(x[first], x[first + 1], x[first + 2]);
    moving_foot<0> const foot = feet_[side].drop(contact);
    QELvector const arm = contact.from_origin() - frame_.edge.c[0];
    double const wanted = frame_.radius[side].c[0], range = std::max(std::abs(wanted), QELresabs);
    write_row(first, normals_[side] = foot.normal.c[0]);
    write_row(first + 1, frame_.normal.c[0]);
    write_row(first + 2, arm / range);
    f_[first] = foot.height.c[0];
    f_[first + 1] = dot(contact.from_origin() - frame_.origin.c[0], frame_.normal.c[0]);
    f_[first + 2] = 0.5 * (arm.len_sq() - wanted * wanted) / range;
    for (int i = 0; i < 3; ++i) worst += std::abs(f_[first + i]);
  }
  return worst;
}

// As for a ball, but the radius is the fourth unknown. A foot is the gradient of a function of the centre, so the way
// it moves for one direction tells how far it moves along that one for any other.
double slice_solver::held_ball_jacobian_at(unknowns const& x) {
  QELvector const centre(x[0], x[1], x[2]);
  place(x, 1);
  QELvector points[2];
  for (blend_surface_side const side : both_blend_sides) {
    moving_foot<0> const foot = feet_[side].follow(vector_series<0>(centre));
    points[side] = foot.point.c[0];
    write_row(side, normals_[side] = foot.normal.c[0]);
    f_[side] = foot.height.c[0] - ball_sign() * x[3];
  }
  write_row(2, frame_.normal.c[0]);
  f_[2] = dot(centre - frame_.origin.c[0], frame_.normal.c[0]);
  auto const moved_by = [&](int side, QELvector const& direction) {
    vector_series<1> moving(centre);
    moving.c[1] = direction;
    return feet_[side].follow(moving).point.c[1];
  };
  if (kind_ == kind::fixed_width) {
    QELvector const chord = points[0] - points[1];
    double const wanted = frame_.radius[0].c[0], width = std::max(std::abs(wanted), QELresabs);
    write_row(3, (moved_by(0, chord) - moved_by(1, chord)) / width);
    f_[3] = 0.5 * (chord.len_sq() - wanted * wanted) / width;
  } else {
    auto const [foot, tangent] = holdline_.follow(vector_series<0>(points[held_side_]));
    QELvector const across = cross(normals_[held_side_], tangent.c[0]) / tangent.c[0].len();
    write_row(3, moved_by(held_side_, across));
    f_[3] = dot(across, points[held_side_] - foot.c[0]);
  }
  for (int row = 0; row < 4; ++row) jacobian_[4 * row + 3] = row < 2 ? -ball_sign() : 0.0;
  return std::abs(f_[0]) + std::abs(f_[1]) + std::abs(f_[2]) + std::abs(f_[3]);
}

// Writes the equations' values and their derivatives by each unknown. Returns how far off they are.
double slice_solver::jacobian_at(unknowns const& x) {
  switch (kind_) {
    case kind::given_radius: return ball_jacobian_at(x);
    case kind::ranges: return ranges_jacobian_at(x);
    case kind::fixed_width:
    case kind::holdline: return held_ball_jacobian_at(x);
    default: return any_jacobian_at(x);
  }
}

double slice_solver::any_jacobian_at(unknowns const& x) {
  place(x, 1);
  int const n = count();
  slice_frame<1> still = frame_.cut<1>();
  auto const stop = [](auto& series) { series.c[1] = {}; };
  stop(still.origin), stop(still.normal), stop(still.edge);
  for (auto& radius : still.radius) stop(radius);
  for (auto& quantity : still.ellipse) stop(quantity);

  path<1> moving;
  for (int i = 0; i < n; ++i) moving[i] = real_series<1>(x[i]);
  for (blend_surface_side const side : both_blend_sides) {
    normals_[side] = feet_[side].follow(point_in(moving, side)).normal.c[0];
  }
  std::array<real_series<1>, most_unknowns> f;
  for (int column = 0; column < n; ++column) {
    moving[column].c[1] = 1.0;
    residuals(moving, still, f.data());
    moving[column].c[1] = 0.0;
    for (int row = 0; row < n; ++row) jacobian_[row * n + column] = f[row].c[1];
  }
  double worst = 0.0;
  for (int i = 0; i < n; ++i) {
    f_[i] = f[i].c[0];
    if (!std::isfinite(f_[i])) return f_[i];
    worst = std::max(worst, std::abs(f_[i]));
  }
  return worst;
}

// The system of the first order, whose right side becomes the solution.
bool slice_solver::solve_linearly(unknowns& x, double least) const {
  int const n = count(), width = in_blocks() ? 3 : n;
  auto const row = [&](int i) {
    double const* const entries = &jacobian_[width * i];
    return QELvector(entries[0], entries[1], entries[2]);
  };
  if (in_blocks()) {
    for (int i = 0; i < n; i += 3) {
      three_planes const planes(row(i), row(i + 1), row(i + 2));
      if (!planes.meet(least)) return false;
      QELvector const solution = planes.point(x[i], x[i + 1], x[i + 2]);
      for (int axis = 0; axis < 3; ++axis) x[i + axis] = solution[axis];
    }
    return true;
  }
  if (n == 4) {
    // The centre moves along a line with the radius, which the fourth equation tells.
    three_planes const planes(row(0), row(1), row(2));
    QELvector const growth = planes.point(ball_sign(), ball_sign(), 0.0), &held = row(3);
    double const stiffness = dot(held, growth);
    if (planes.meet() && std::abs(stiffness) > least_volume) {
      QELvector const still = planes.point(x[0], x[1], x[2]);
      x[3] = (x[3] - dot(held, still)) / stiffness;
      for (int axis = 0; axis < 3; ++axis) x[axis] = still[axis] + x[3] * growth[axis];
      return true;
    }
  }
  square_matrix matrix = jacobian_;
  return solve_linear_system(std::span(matrix.data(), n * n), std::span(x.data(), n));
}

// Where the supports touch, the shortest of the steps that will do.
bool slice_solver::solve_shortest(unknowns& x, double least) const {
  constexpr double damping = 1e-13;
  unknowns const right = x;
  if (solve_linearly(x, least)) return true;
  int const n = in_blocks() ? 3 : count();
  for (int first = 0; first < count(); first += n) {
    double const* const rows = jacobian_.data() + n * first;
    square_matrix matrix{};
    for (int i = 0; i < n; ++i) {
      for (int j = 0; j < n; ++j) {
        matrix[i * n + j] = i == j ? damping : 0.0;
        for (int k = 0; k < n; ++k) matrix[i * n + j] += rows[i * n + k] * rows[j * n + k];
      }
    }
    unknowns share{};
    std::copy_n(right.begin() + first, n, share.begin());
    if (!solve_linear_system(std::span(matrix.data(), n * n), std::span(share.data(), n))) return false;
    for (int i = 0; i < n; ++i) {
      x[first + i] = 0.0;
      for (int k = 0; k < n; ++k) x[first + i] += rows[k * n + i] * share[k];
    }
  }
  return true;
}

bool slice_solver::iterate(unknowns& x) { return approach(x) && settle_between_opposites(x) && settle_over_edge(x); }

// The largest ball that fits touches its supports at opposite points, and the equations have a double solution there.
// The heights tell that centre only to the root of their rounding, but the normals tell it well.
bool slice_solver::settle_between_opposites(unknowns& x) {
  constexpr double most_sine = 1e-4, least_bend = 1e-6;
  if (kind_ != kind::given_radius) return true;
  double const cosine = dot(normals_[0], normals_[1]);
  if (cosine > 0.0 || cross(normals_[0], normals_[1]).len_sq() > most_sine * most_sine) return true;

  // Together the heights vary as a parabola along the plane that holds the centre.
  jacobian_at(x);
  double const gap = f_[0] + f_[1];
  vector_series<1> moving(QELvector(x[0], x[1], x[2]));
  moving.c[1] = normalise(cross(frame_.normal.c[0], normals_[0] - normals_[1]));
  place(x, 1);
  real_series<1> slope;
  for (blend_surface_side const side : both_blend_sides) {
    slope = slope + dot(feet_[side].follow(moving).normal, vector_series<1>(moving.c[1]));
  }
  double const bend = slope.c[1];
  if (!(std::abs(bend) > least_bend)) return true;
  if (slope.c[0] * slope.c[0] - 2.0 * bend * gap > 2.0 * std::abs(bend) * settled) return true;
  for (int axis = 0; axis < 3; ++axis) x[axis] -= slope.c[0] / bend * moving.c[1][axis];
  return std::isfinite(jacobian_at(x));
}

// Where the supports are all but tangent at the edge, the heights hardly tell where along them the ball lies. There it
// touches them beside the edge, and the normals place its centre over that.
bool slice_solver::settle_over_edge(unknowns& x) {
  constexpr double most_sine = 1e-5, most_astray = 1e-3;
  auto const nearly_tangent = [this](double sine) {
    return dot(normals_[0], normals_[1]) > 0.0 && cross(normals_[0], normals_[1]).len_sq() <= sine * sine;
  };
  if (kind_ != kind::given_radius || !nearly_tangent(most_astray)) return true;

  QELvector const edge = frame_.edge.c[0];
  unknowns over{edge.x(), edge.y(), edge.z()};
  jacobian_at(over);
  if (nearly_tangent(most_sine)) {
    QELvector const upright = normals_[0] + normals_[1];
    QELvector const lift = -(f_[0] + f_[1]) / upright.len_sq() * upright;
    for (int axis = 0; axis < 3; ++axis) over[axis] += lift[axis];
    if (jacobian_at(over) <= accepted) {
      x = over;
      return true;
    }
  }
  return std::isfinite(jacobian_at(x));
}

bool slice_solver::approach(unknowns& x) {
  int const n = count();
  double noise = settled;
  for (int i = 0; i < n; ++i) noise = std::max(noise, 1e-15 * std::abs(x[i]));
  unknowns best = x;
  double least = std::numeric_limits<double>::infinity();
  int fruitless = 0;
  for (int iteration = 0; iteration < max_iterations; ++iteration) {
    if (!slice_search::count_step()) throw hopeless_search();
    double const off = jacobian_at(x);
    if (!std::isfinite(off)) return false;
    if (off < least) {
      fruitless = least < accepted && off > 0.25 * least ? fruitless + 1 : 0;
      best = x;
      least = off;
    } else {
      ++fruitless;
    }
    if (fruitless > most_fruitless) break;
    unknowns step = f_;
    if (!solve_shortest(step)) return false;
    // The last step is below what the equations can tell, and may be long where the supports are all but tangent.
    bool const settles = off <= noise;
    if (settles && std::ranges::any_of(step, [](double each) { return std::abs(each) > accepted; })) return true;
    for (int i = 0; i < n; ++i) x[i] -= step[i];
    if (settles) return true;
  }
  if (!(least <= std::max(accepted, noise))) return false;
  if (x != best) jacobian_at(x = best);
  return true;
}

// On a wrong branch the section would run round the back of the ball.
bool slice_solver::faces_the_edge() const {
  constexpr double slack = 1e-9;
  if (kind_ == kind::fixed_width && x_[3] < 0.0) return false;
  for (int side = 0; kind_ == kind::ranges && side < 2; ++side) {
    QELvector const arm = QELvector(x_[3 * side], x_[3 * side + 1], x_[3 * side + 2]) - frame_.edge.c[0];
    if (ball_sign() * dot(arm, normals_[1 - side]) < 0.0) return false;
  }
  double const sense = definition_.convex != definition_.mirrored ? 1.0 : -1.0;
  return sense * triple_product(normals_[0], normals_[1], frame_.normal.c[0]) > -slack;
}

// As between the tangent planes at the defining curve, which runs along the edge or near the centres.
slice_solver::unknowns slice_solver::start_at_edge() {
  vector_series<1> const edge = frame_.edge.cut<1>();
  QELvector const origin = edge.c[0];
  unknowns x{};
  for (int i = 0; i < count(); ++i) x[i] = origin[i % 3];
  if (kind_ == kind::given_radius) return x;

  moving_foot<1> near[2];
  for (blend_surface_side const side : both_blend_sides) {
    feet_[side].place(QELposition(origin), 1);
    near[side] = feet_[side].follow(edge);
  }
  QELvector const normals[] = {near[0].normal.c[0], near[1].normal.c[0]};
  double const cosine = dot(normals[0], normals[1]);
  if (kind_ == kind::ranges) {
    for (blend_surface_side const side : both_blend_sides) {
      QELvector const inwards = ball_sign() * normalise(normals[1 - side] - cosine * normals[side]);
      QELvector const point = near[side].point.c[0] + std::abs(frame_.radius[side].c[0]) * inwards;
      for (int i = 0; i < 3; ++i) x[3 * side + i] = point[i];
    }
    return x;
  }

  // To the point at these heights over both planes. A fitted defining curve may be at quite different ones.
  auto const lift_to = [&](double left, double right) {
    double const rise[] = {left - near[0].height.c[0], right - near[1].height.c[0]};
    return 0.5 * (rise[0] + rise[1]) / (1.0 + cosine) * (normals[0] + normals[1]) +
           0.5 * (rise[0] - rise[1]) / std::max(1.0 - cosine, QELresnor) * (normals[0] - normals[1]);
  };
  if (kind_ == kind::ellipse) {
    auto const [left, right] = ellipse_offsets(near, frame_.cut<1>());
    QELvector const centre = origin + lift_to(-dot(left.c[0], normals[0]), -dot(right.c[0], normals[1]));
    for (int i = 0; i < 3; ++i) {
      x[i] = (centre + left.c[0])[i];
      x[3 + i] = (centre + right.c[0])[i];
    }
    return x;
  }

  double const half_sine = std::sqrt(std::max(0.5 * (1.0 - cosine), QELresnor));
  double const half_cosine = std::sqrt(std::max(0.5 * (1.0 + cosine), QELresnor));
  double radius = 0.5 * frame_.radius[0].c[0] / half_sine;
  if (kind_ == kind::holdline) {
    double const height = std::abs(near[held_side_].height.c[0]);
    holdline_.place(QELposition(near[held_side_].point.c[0]), 1);
    double const away = (near[held_side_].point.c[0] - holdline_.follow(near[held_side_].point).first.c[0]).len();
    radius = height > away ? height : away * half_cosine / half_sine;
  }
  QELvector const lift = lift_to(ball_sign() * radius, ball_sign() * radius);
  for (int i = 0; i < 3; ++i) x[i] += lift[i];
  x[3] = radius;
  return x;
}

// Whether the ball has moved little for its size, and its section has turned little. Round a path that is small for the
// ball, a tangent leads to a ball on the far side of the supports. In a hollow hardly wider than the ball its contact
// may run right round while it all but stands still, and the foot cannot be followed so far.
bool slice_solver::is_near(v_bl_contacts const& neighbour) const {
  constexpr double share = 0.5, least_cosine = 0.8;
  double const size = std::abs(neighbour.radius[0]) + std::abs(neighbour.radius[1]);
  double const step = nearest_periodic(v_ - neighbour.v, definition_.defining->natural_period(), 0.0);
  for (pt_derivs const& contact : neighbour.contact) {
    if (neighbour.level > 0 && std::abs(step) * contact.d[0].len() > share * size) return false;
  }
  QELvector const& along = frame_.edge.c[1];
  return (neighbour.reference.from_origin() - frame_.edge.c[0]).len_sq() <= share * share * size * size &&
         dot(neighbour.along, along) >= least_cosine * neighbour.along.len() * along.len();
}

slice_solver::unknowns slice_solver::start_near(v_bl_contacts const& neighbour) const {
  unknowns x{};
  double const turn = definition_.defining->natural_period();
  double const step = neighbour.level > 0 ? nearest_periodic(v_ - neighbour.v, turn, 0.0) : 0.0;
  double const half_square = neighbour.level + ahead_ > 1 ? 0.5 * step * step : 0.0;
  auto const moved = [&](pt_derivs const& point) { return point.P + step * point.d[0] + half_square * point.d[1]; };
  for (blend_surface_side const which : both_blend_sides) {
    QELposition const point = moved(has_two_points() ? neighbour.contact[which] : neighbour.spine);
    for (int i = 0; i < 3; ++i) x[has_two_points() ? 3 * which + i : i] = point[i];
  }
  if (count() == 4) x[3] = neighbour.radius[0] + step * neighbour.radius_rate[0][0];
  return x;
}

// From the edge itself, where the section has no size. It must not jump on the way.
bool slice_solver::grow_from_edge() {
  constexpr double fastest_growth = 4.0;
  if (kind_ != kind::given_radius && kind_ != kind::ellipse) return false;
  for (int i = 0; i < count(); ++i) x_[i] = frame_.edge.c[0][i % 3];
  double last = 0.0;
  bool sound = true;
  for (int step = 0; sound && step <= growing_steps; ++step) {
    scale_ = static_cast<double>(step) / growing_steps;
    QELvector const from(x_[0], x_[1], x_[2]);
    sound = iterate(x_);
    double const moved = (QELvector(x_[0], x_[1], x_[2]) - from).len();
    sound = sound && (step < 2 || moved <= fastest_growth * last + QELresabs);
    last = moved;
  }
  scale_ = 1.0;
  return sound;
}

// Whether the centre is about as far from the edge as between tangent planes. A ball that does not fit may still touch
// both supports somewhere else.
bool slice_solver::is_plausible() const {
  if (kind_ != kind::given_radius && kind_ != kind::ellipse) return true;
  double const size = std::max(std::abs(frame_.radius[0].c[0]), std::abs(frame_.radius[1].c[0]));
  QELvector const centre =
      kind_ == kind::ellipse ? read(differentiate<0>(), frame_.cut<0>()).centre.c[0] : QELvector(x_[0], x_[1], x_[2]);
  double const away = (centre - frame_.edge.c[0]).len(), cosine = dot(normals_[0], normals_[1]);
  if (away <= farthest_from_edge(size, cosine) + QELresabs) return true;

  // A fitted defining curve may stray from the edge by more than the size of a small ball. The tangent planes beside it
  // then tell, for those at a ball that is somewhere else may be nearly one.
  double astray = 0.0;
  QELvector beside[2];
  for (blend_surface_side const side : both_blend_sides) {
    contact_follower follower = feet_[side];
    moving_foot<0> const foot = follower.drop(QELposition(frame_.edge.c[0]));
    astray = std::max(astray, std::abs(foot.height.c[0]));
    beside[side] = definition_.supports[side]->get_surface() ? foot.normal.c[0] : normals_[side];
  }
  // Then both planes may be that much farther off. There must be no gap between plausible stretches, which could be
  // stepped over.
  double const strayed = std::max((size + astray) / farthest_share, astray - (farthest_share - 1.0) * size);
  if (away <= farthest_from_edge(strayed, dot(beside[0], beside[1]))) return true;
  // Where the supports have turned a good way by the ball, only its own planes confirm it.
  return follows_neighbour_ && away <= farthest_from_edge(strayed, cosine);
}

// Only growing leads to a ball that is farther from the edge. Between two of them it would lead here too.
bool slice_solver::goes_on_from(v_bl_contacts const& neighbour, unknowns const& expected) const {
  constexpr double share = 0.1;  // of the way from there
  if (!definition_.among_others) return false;
  double const size = std::max(std::abs(neighbour.radius[0]), std::abs(neighbour.radius[1]));
  double const cosine = dot(neighbour.towards[0][0], neighbour.towards[1][0]);
  double const away = distance(neighbour.centre(), neighbour.reference);
  if (away <= farthest_from_edge(size, cosine) + QELresabs) return false;
  QELvector const there(expected[0], expected[1], expected[2]), here(x_[0], x_[1], x_[2]);
  return (here - there).len() <= share * (there - neighbour.centre().from_origin()).len() + QELresabs;
}

// A ball in tubes that are less than twice as wide also touches their far sides, and a search may cross over. Where the
// defining curve runs along the centres, it tells which ball is sought.
bool slice_solver::return_to_centres(v_bl_contacts const& neighbour) {
  QELvector const& centre = frame_.edge.c[0];
  if (kind_ != kind::given_radius || distance(neighbour.centre(), neighbour.reference) > QELresabs) return true;
  if ((QELvector(x_[0], x_[1], x_[2]) - centre).len_sq() <= QELresfit * QELresfit) return true;
  unknowns const found = x_;
  unknowns x{centre.x(), centre.y(), centre.z()};
  if (jacobian_at(x) <= QELresabs && iterate(x)) {
    x_ = x;
    return true;
  }
  return std::isfinite(jacobian_at(x_ = found));
}

// A ball that rests on the defining curve itself has no first direction to go. Across a small ring there may be another
// that touches both supports, so the nearest one counts.
bool slice_solver::search_round_edge() {
  constexpr int directions = 8;
  QELvector const origin = frame_.edge.c[0], axis = normalise(frame_.normal.c[0]);
  // The directions turn with the supports, so that a body gets the same blend however it lies.
  QELvector outwards;
  for (contact_follower foot : feet_) {
    foot.start_anywhere();
    QELvector const normal = foot.drop(QELposition(origin)).normal.c[0];
    if (std::isfinite(normal.len())) outwards += normal;  // An edge has none where the ball rests on it.
  }
  if (cross(axis, outwards).len() <= QELresnor)
    outwards = std::abs(axis.x()) < 0.6 ? QELvector(1, 0, 0) : QELvector(0, 1, 0);
  QELvector const across = normalise(cross(axis, outwards)), up = cross(axis, across);
  auto const away = [&](unknowns const& x) { return (QELvector(x[0], x[1], x[2]) - origin).len(); };
  std::optional<unknowns> nearest;
  for (int i = 0; i < directions; ++i) {
    double const angle = i * QEL_TWO_PI / directions, size = std::max(std::abs(frame_.radius[0].c[0]), QELresabs);
    QELvector const start = origin + size * (std::cos(angle) * across + std::sin(angle) * up);
    for (int axis_index = 0; axis_index < 3; ++axis_index) x_[axis_index] = start[axis_index];
    if (count() == 4) x_[3] = size;
    if (!iterate(x_) || !faces_the_edge() || !is_plausible()) continue;
    if (!nearest || away(x_) < away(*nearest) - QELresabs) nearest = x_;
  }
  return nearest && iterate(x_ = *nearest);
}

// Half way round a closed edge, a foot that is sought from that of a slice at its end may be found on the wrong side.
// Where the edge all but closes, so may one from its other end, on what its face would be if it went on.
void slice_solver::place_feet_at_edge(v_bl_contacts const& neighbour) {
  QELposition const edge(frame_.edge.c[0]);
  double const size = std::abs(neighbour.radius[0]) + std::abs(neighbour.radius[1]);
  for (contact_follower& foot : feet_) {
    bool const near = (foot.drop(edge).point.c[0] - edge.from_origin()).len_sq() <= size * size;
    if (!near || foot.beyond_support()) foot.start_anywhere();
  }
}

bool slice_solver::solve(v_bl_contacts const* neighbour) {
  auto const start_from = [this](unknowns const& start) {
    x_ = start;
    return iterate(x_) && faces_the_edge() && is_plausible();
  };
  for (blend_surface_side const side : both_blend_sides) {
    if (neighbour) feet_[side].start_at(*neighbour, side);
  }
  bool const near = neighbour && is_near(*neighbour);
  if (near) {
    unknowns const expected = x_ = start_near(*neighbour);
    follows_neighbour_ = true;
    if (iterate(x_) && faces_the_edge() && (goes_on_from(*neighbour, expected) || is_plausible()) &&
        return_to_centres(*neighbour))
      return true;
    follows_neighbour_ = false;
  }
  if (neighbour && !near) place_feet_at_edge(*neighbour);
  if (start_from(start_at_edge())) return true;
  if (neighbour) {
    for (contact_follower& foot : feet_) foot.start_anywhere();
    if (start_from(start_at_edge())) return true;
  }
  bool const between_faces = definition_.supports[0]->get_surface() && definition_.supports[1]->get_surface();
  if (between_faces ? grow_from_edge() && faces_the_edge() : search_round_edge()) return true;
  return neighbour && !near && start_from(start_near(*neighbour));
}

// Solves the linear equations of the first order for the next one, with what the lower ones leave over.
template <int K, int N>
void slice_solver::raise_order(path<N>& x) const {
  int const n = count();
  path<K> known;
  for (int i = 0; i < n; ++i) known[i] = x[i].template cut<K>();
  std::array<real_series<K>, most_unknowns> f;
  residuals(known, frame_.cut<K>(), f.data());
  unknowns step{};
  for (int i = 0; i < n; ++i) step[i] = -f[i].c[K];
  if (!solve_shortest(step, least_sure_volume)) return;
  for (int i = 0; i < n; ++i) x[i].c[K] = step[i];
}

template <int N>
slice_solver::path<N> slice_solver::differentiate() const {
  path<N> x;
  for (int i = 0; i < count(); ++i) x[i] = real_series<N>(x_[i]);
  if constexpr (N >= 1) {
    if (kind_ == kind::given_radius) {
      // The heights grow with the radii alone, and the centre keeps to the turning plane.
      QELvector const lift = QELvector(x_[0], x_[1], x_[2]) - frame_.origin.c[0];
      unknowns step{ball_sign() * frame_.radius[0].c[1], ball_sign() * frame_.radius[1].c[1],
                    dot(frame_.origin.c[1], frame_.normal.c[0]) - dot(lift, frame_.normal.c[1])};
      if (solve_shortest(step, least_sure_volume)) {
        for (int i = 0; i < 3; ++i) x[i].c[1] = step[i];
      }
    } else {
      raise_order<1>(x);
    }
  }
  if constexpr (N >= 2) raise_order<2>(x);
  if constexpr (N >= 3) raise_order<3>(x);
  return x;
}

template <int N>
void write_series(vector_series<N> const& series, pt_derivs& point) {
  point.P = QELposition(series.c[0]);
  for (int i = 1; i <= N; ++i) point.d[i - 1] = factorials[i] * series.c[i];
}

template <int N>
void slice_solver::write_orders(v_bl_contacts& slice) const {
  solved_slice<N> const found = read(differentiate<N>(), frame_.cut<N>());
  write_series(found.centre, slice.spine);
  for (blend_surface_side const which : both_blend_sides) {
    write_series(found.feet[which].point, slice.contact[which]);
    slice.radius[which] = found.radius[which].c[0];
    for (int i = 0; i <= std::min(N, 2); ++i) {
      slice.towards[which][i] = -ball_sign() * factorials[i] * found.feet[which].normal.c[i];
    }
    for (int i = 1; i <= N; ++i) slice.radius_rate[which][i - 1] = factorials[i] * found.radius[which].c[i];
  }
}

bool slice_solver::touches(int order) {
  constexpr double unfinished = 1e-8;
  std::array<double, 2> off;
  auto const place_feet = [&] {
    place(x_, order);
    for (blend_surface_side const which : both_blend_sides) off[which] = feet_[which].off_foot(point_over(which, x_));
  };
  place_feet();
  bool found_elsewhere = false;
  for (blend_surface_side const which : both_blend_sides) {
    if (off[which] > unfinished && feet_[which].finish_search(point_over(which, x_))) found_elsewhere = true;
  }
  if (found_elsewhere) {
    if (!iterate(x_)) return false;
    place_feet();
  }
  return std::ranges::all_of(both_blend_sides,
                             [&](blend_surface_side which) { return feet_[which].is_at_foot(point_over(which, x_)); });
}

void slice_solver::write(v_bl_contacts& slice, int order) {
  slice.reference = QELposition(frame_.edge.c[0]);
  slice.along = frame_.edge.c[1];
  switch (order) {
    case 0: write_orders<0>(slice); break;
    case 1: write_orders<1>(slice); break;
    case 2: write_orders<2>(slice); break;
    default: write_orders<3>(slice); break;
  }
  // Without derivatives the defining curve still tells which way the centre moves.
  if (order == 0) slice.spine.d[0] = slice.along;
  slice.normal = normalise(slice.spine.d[0]);
  for (blend_surface_side const which : both_blend_sides) feet_[which].store(slice, which, slice.contact[which].P);
}

}  // namespace

long solved_slices() {
  constexpr long interpolated_in_the_time_of_one = 20;
  return slices_solved + interpolated_slices() / interpolated_in_the_time_of_one;
}

void count_solved_slices(long again) { slices_solved += again; }

slice_limit::slice_limit(long most, long most_points)
    : outer_(std::exchange(slices_allowed, std::min(slices_allowed, solved_slices() + most))),
      outer_points_(points_allowed) {
  if (most_points < points_allowed - solved_curve_points()) points_allowed = solved_curve_points() + most_points;
}
// That no ball was found must not be remembered of surfaces that there were before.
slice_limit::~slice_limit() {
  slices_allowed = outer_;
  points_allowed = outer_points_;
  if (reached()) forget_evaluations();
}

long slice_limit::refusals() { return slices_refused; }

bool slice_limit::refuses_points() {
  bool const used_up = solved_curve_points() >= points_allowed;
  if (used_up) ++slices_refused;
  return used_up;
}

bool solve_slice(slice_definition const& definition, v_bl_contacts& slice, int side, v_bl_contacts const* neighbour,
                 int ahead) {
  if (solved_slices() >= slices_allowed) {
    ++slices_refused;
    return false;
  }
  ++slices_solved;
  slice_search const search;
  try {
    int const order = std::clamp(slice.level + ahead, 0, max_slice_order);
    slice_solver solver(definition, slice.v, side, order, ahead);
    if (!solver.solve(neighbour) || !solver.touches(order)) return false;
    solver.write(slice, order);
    return true;
  } catch (hopeless_search) {
    if (search.outermost()) return false;
    throw;
  }
}

}  // namespace qel
