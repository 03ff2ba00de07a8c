/*
 * Tests the numerical tools on problems whose answers are known: root search in one variable,
 * relaxation of several equations, linear systems, and points on bounded surfaces and curves. Two
 * small classes feed the first two by overriding the functions through which a solver asks for
 * values and derivatives. The other tests use analytic shapes and compare with closed forms,
 * finite differences or a second way of solving. Failure is tested along with success, in places
 * including what a failed call leaves untouched.
 */
#include <gtest/gtest.h>

#include "kernel/base/maths.hpp"
#include "kernel/base/messages/numerics.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/numerics/function.hpp"
#include "kernel/numerics/linear_solve.hpp"
#include "kernel/numerics/relax.hpp"
#include "kernel/numerics/svec.hpp"

namespace qel {

namespace {

QELvector const x_axis(1, 0, 0);
QELvector const z_axis(0, 0, 1);

class formula final : public FUNCTION {
 public:
  explicit formula(double (*value)(double)) : FUNCTION(1e-9), value_(value) {}
  // Returns a reference to the single record, so a result is valid only until the next evaluation.
  FVAL const& fval(double t) override { return record_.overwrite(t, value_(t)), record_; }

 private:
  double (*value_)(double);
  FVAL record_;
};

TEST(RootSearch, FindsCrossingsTouchesAndClosePairs) {
  // At a touch the function grows with the square of the distance: 1e-4 away from the root it is
  // just 1e-8, so the position cannot be had as sharply as at a crossing. The close pair dips only
  // to -2.5e-7 between its roots. A pole and a jump change sign without reaching zero and must
  // give no root.
  struct {
    char const* name;
    double (*value)(double);
    double from, to;
    std::vector<double> roots;
    double accuracy = 1e-8;
  } const cases[] = {
      {"crossings", [](double t) { return std::sin(t); }, -1, 7, {0, QEL_PI, QEL_TWO_PI}},
      {"touch", [](double t) { return (t - 0.3) * (t - 0.3); }, 0, 1, {0.3}, 1e-4},
      {"close pair", [](double t) { return (t - 0.3) * (t - 0.301); }, 0, 1, {0.3, 0.301}},
      {"pair beside an end", [](double t) { return (t - 0.004) * (t - 0.005); }, 0, 1, {0.004, 0.005}},
      {"near miss", [](double t) { return (t - 0.3) * (t - 0.3) + 1e-6; }, 0, 1, {}},
      {"both ends", [](double t) { return t * (1 - t); }, 0, 1, {0, 1}},
      {"no length", [](double t) { return t - 2; }, 2, 2, {2}},
      {"pole", [](double t) { return 1 / (t - 0.3); }, 0, 1, {}},
      {"jump", [](double t) { return t < 0.3 ? -1.0 : 1.0; }, 0, 1, {}},
      {"partly undefined", [](double t) { return t < 0.4 ? QELnull : t - 0.41; }, 0, 1, {0.41}},
  };
  for (auto const& one : cases) {
    SCOPED_TRACE(one.name);
    formula function(one.value);
    std::vector<ROOT> const& roots = function.find_roots(one.from, one.to);
    ASSERT_EQ(roots.size(), one.roots.size());
    for (std::size_t i = 0; i < roots.size(); ++i) EXPECT_NEAR(roots[i].param(), one.roots[i], one.accuracy);
  }
}

TEST(RootSearch, ReportsAStretchOfZeroOnceWithItsSides) {
  // Negative below 0.3, zero up to 0.6 and positive above: at 0.1 it gives -0.2, at 0.8 it gives
  // 0.2.
  formula function([](double t) { return t - std::clamp(t, 0.3, 0.6); });
  std::vector<ROOT> const& roots = function.find_roots(0, 1);
  ASSERT_EQ(roots.size(), 1u);
  // Asserted because the end of the stretch is dereferenced below.
  ASSERT_TRUE(roots[0].stretch_end);
  EXPECT_NEAR(roots[0].param(), 0.3, 1e-8);
  EXPECT_NEAR(roots[0].stretch_end->t, 0.6, 1e-8);
  EXPECT_EQ(roots[0].before, root_negative);
  EXPECT_EQ(roots[0].after, root_positive);
  EXPECT_THROW(function.find_roots(0, d3_large_value), orvo_exception);
}

// Where the unit circle meets the line y = height, by the angle on one and the abscissa on the other.
class circle_meets_line final : public RELAX {
 public:
  circle_meets_line(double height, double greatest_angle)
      : RELAX(2), height_(height), greatest_angle_(greatest_angle) {}

  void eval_f() override {
    // Leaving f unset tells the solver that the equations have no value here, so the limit acts as
    // the edge of their domain.
    if (angle > greatest_angle_) return;
    f[0] = std::cos(angle) - along;
    f[1] = std::sin(angle) - height_;
  }
  // Rows are equations and columns unknowns. The entry left out is the derivative of the second
  // equation by along, which is zero.
  void eval_df() override { df[0][0] = -std::sin(angle), df[0][1] = -1, df[1][0] = std::cos(angle); }
  void overwrite(double const* x) override { angle = x[0], along = x[1]; }
  void initialize_params(double* x) override { x[0] = angle, x[1] = along; }
  // Only the angle is given a length, a full turn; the abscissa on the line has no natural one.
  void eval_param_ranges(double* lengths) override { lengths[0] = QEL_TWO_PI; }
  QELposition av_pos() override { return {std::cos(angle), std::sin(angle), 0}; }
  bool positions_equal() override { return av_pos() == QELposition(along, height_, 0); }

  // A poor start on purpose. The slope of the second equation is only cos(-1.4), about 0.17, so
  // for height 0.5 a plain first step would be about 1.485 / 0.17 = 8.7, more than a whole turn.
  double angle = -1.4;
  double along = 3;

 private:
  double height_;
  double greatest_angle_;
};

TEST(Relax, ConvergesOrFailsCleanly) {
  circle_meets_line crossing(0.5, 10);
  ASSERT_TRUE(crossing.relax());
  EXPECT_NEAR(crossing.angle, QEL_PI / 6, 1e-9);
  // The line at 1.5 passes above the circle. In the next case the crossing exists at about 0.52,
  // but the equations cannot be evaluated beyond 0.2.
  EXPECT_FALSE(circle_meets_line(1.5, 10).relax());
  EXPECT_FALSE(circle_meets_line(0.5, 0.2).relax());
}

TEST(LinearSolve, PivotsAndRefusesSingularSystems) {
  double b[] = {2e-8, 3, 7};
  // The first column starts with two zeros, so rows must be exchanged. The coefficient 1e-8 is
  // small but valid: 2e-8 / 1e-8 = 2, then z = 3 and x = 7 - 2 * 3 = 1.
  ASSERT_TRUE(LNS_3x3(std::array{0., 1e-8, 0., 0., 0., 1., 1., 0., 2.}, b));
  EXPECT_EQ(QELvector(b[0], b[1], b[2]), QELvector(1, 2, 3));
  EXPECT_FALSE(LNS_3x3(std::array{1., 2., 3., 4., 5., 6., 7., 8., 9.}, b));
  // The second unknown from the earlier solution is still there after the refusal.
  EXPECT_EQ(b[1], 2.0);
}

TEST(LinearSolve, AFactoredMatrixServesAnyRightHandSide) {
  std::vector<double> const matrix{0, 2, 1, 4, -1, 3, 8, 5, 0.5};
  factored_matrix const factored(matrix, 3);
  for (std::array<double, 3> const& given : {std::array{1., 2., 3.}, std::array{-7., 0., 0.1}}) {
    // Solved on a copy, so that the original matrix is there for each right-hand side. The
    // right-hand sides are replaced by the solutions.
    std::vector<double> used = matrix;
    std::array<double, 3> once = given, again = given;
    ASSERT_TRUE(solve_linear_system(used, once) && factored.solve(again));
    EXPECT_EQ(again, once);
    // Puts the solution back into the second row, 4, -1, 3, so the two solvers cannot merely agree
    // on a wrong answer.
    EXPECT_NEAR(4 * again[0] - again[1] + 3 * again[2], given[1], 1e-12);
  }
  std::array unused{1., 2.};
  // The second row is twice the first. Construction accepts this, and the failure is reported by
  // solve.
  EXPECT_FALSE(factored_matrix({1, 2, 2, 4}, 2).solve(unused));
}

TEST(Svec, NormalsAndTheirDerivativesAreThoseOfTheOrientedSurface) {
  torus const ring({1, 2, 3}, {0, 1, 1}, 5, 2);
  torus const hollow = -ring;
  cone const funnel({0, 0, 0}, z_axis, 3 * x_axis, 0.7, 0.6, 0.8);
  sphere const ball({0, 0, 0}, -4);
  for (surface const* shape : std::initializer_list<surface const*>{&ring, &hollow, &funnel, &ball}) {
    BOUNDED_SURFACE const bounded(shape, shape->param_range());
    double const h = 1e-5;
    // The second parameter, 7.0, lies beyond a full turn of 2π, so the checks also cover points
    // outside the base range.
    auto const at = [&](double du, double dv) { return SVEC(&bounded, 0.4 + du, 7.0 + dv); };
    SVEC const here = at(0, 0);
    EXPECT_EQ(here.N(), shape->eval_normal(here.uv()));
    // Central differences carry a small error, so these checks depend on vector equality having a
    // tolerance.
    EXPECT_EQ(here.Nu(), (at(h, 0).N() - at(-h, 0).N()) / (2 * h));
    EXPECT_EQ(here.Nuv(), (at(0, h).Nu() - at(0, -h).Nu()) / (2 * h));
    EXPECT_EQ(here.Nvv(), (at(0, h).Nv() - at(0, -h).Nv()) / (2 * h));
    QELvector const tangent = here.Pu() + 2 * here.Pv();
    EXPECT_NEAR(here.kn(tangent), -shape->eval_curvature(here.uv(), tangent), 1e-9);

    SVEC moved = at(0.1, 0.2);
    // The target lies off the surface along the normal at here, so its foot is here itself, and
    // relaxing from (0.5, 7.2) must come back to (0.4, 7.0).
    ASSERT_TRUE(moved.relax(here.P() + 0.3 * here.N()));
    EXPECT_TRUE(same_par_pos(moved.uv(), here.uv(), 1e-8)) << "the parameters must not be wrapped";
    EXPECT_NEAR(moved.base_uv().v, 7.0 - QEL_TWO_PI, 1e-8);
  }
}

TEST(Svec, KnowsPolesAndBounds) {
  sphere const ball({0, 0, 0}, 2);
  BOUNDED_SURFACE const bounded(&ball, {QELinterval(0, QEL_HALF_PI), QELinterval(3, 4)});
  SVEC point(&bounded);
  // No parameters have been set yet, so there is no point to evaluate.
  EXPECT_THROW(point.P(), orvo_exception);
  EXPECT_TRUE(point.parametrise({0, 0, 2}));
  EXPECT_EQ(point.N(), z_axis);
  // At the pole the normal itself is known, but no derivatives of it can be given.
  EXPECT_EQ(point.get_normals(1), 0);
  // 3.5 less a full turn is the same place as 3.5, so it counts as inside the range from 3 to 4.
  EXPECT_EQ(bounded.on_boundary(SVEC(&bounded, 1, 3.5 - QEL_TWO_PI), QELresabs), bounds_inside);
  EXPECT_EQ(bounded.on_boundary(SVEC(&bounded, 0, 3.5), QELresabs), bounds_on_boundary);
  EXPECT_EQ(bounded.on_boundary(SVEC(&bounded, 1, 2.9), QELresabs), bounds_outside);
}

TEST(Cvec, RelaxesAcrossTheSeam) {
  ellipse const circle({0, 0, 0}, z_axis, 2 * x_axis);
  BOUNDED_CURVE const bounded(&circle, {3, 4});
  CVEC point(&bounded);
  // The target is off the circle, at radius 3 and height 1, but its angle is 3.5, past the seam at
  // π and within the bounds.
  ASSERT_TRUE(point.estimate_and_relax({3 * std::cos(3.5), 3 * std::sin(3.5), 1}));
  EXPECT_NEAR(point.t(), 3.5, 1e-9);
  EXPECT_TRUE(cvec_in_cu(point));
  // The plane x = 0 meets the circle at π/2 and 3π/2, and 3π/2 is nearer to 3.5. It lies beyond
  // the bound of 4: relaxing does not stop at the bounds, so a caller has to ask separately.
  ASSERT_TRUE(point.relax_to_plane({0, 0, 0}, normalise(x_axis)));
  EXPECT_NEAR(point.t(), 3 * QEL_HALF_PI, 1e-9);
  EXPECT_FALSE(cvec_in_cu(point));
  // The plane x = 5 misses a circle of radius 2, and the failed attempt must leave the parameter
  // as it was.
  EXPECT_FALSE(point.relax_to_plane({5, 0, 0}, normalise(x_axis)));
  EXPECT_NEAR(point.t(), 3 * QEL_HALF_PI, 1e-9);
}

}  // namespace

}  // namespace qel
