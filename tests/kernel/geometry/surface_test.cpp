/*
 * Checks surfaces against properties that hold for the whole specimen list: derivatives agree with
 * differences, inversion undoes evaluation, and offsets, extensions and transforms keep the
 * parameters of the points. Most tests pass their check to for_each_variant and sample each
 * variant at the uv pairs from probes. The others use single surfaces with known answers, for
 * spline edges, poles and apexes, and surfaces that stand across a curve. The last two look at
 * saved text, for how shared spline definitions are written and read back.
 */
#include "kernel/geometry/curve_fit.hpp"
#include "kernel/geometry/extend.hpp"
#include "tests/kernel/geometry/specimens.hpp"

namespace qel {

namespace {

// Four places inside the parameter range. The fractions differ between u and v, so that mixing up
// the two directions changes the point.
std::vector<QELpar_pos> probes(surface const& shape) {
  auto const at = [&](double a, double b) {
    return QELpar_pos(shape.param_range_u().interpolate(a), shape.param_range_v().interpolate(b));
  };
  return {at(0.07, 0.61), at(0.43, 0.03), at(0.58, 0.47), at(0.91, 0.88)};
}

TEST(Surfaces, DerivativesNormalsAndCurvaturesAgreeWithDifferences) {
  for_each_variant(surface_specimens(), [](surface const& shape) {
    for (QELpar_pos const uv : probes(shape)) {
      surface_derivs const here = shape.eval_derivs(uv, 3);
      double const scale = here.Su().len() + here.Sv().len();
      QELunit_vector const across = normalise(cross(here.Su(), here.Sv()));
      // The normal follows Su x Sv, except on a surface that reports left-handed parameters, where
      // it is the opposite.
      EXPECT_TRUE(same_vector(shape.eval_normal(uv), shape.left_handed_uv() ? -across : across, 1e-10));
      for (int const d : {u_direction, v_direction}) {
        QELpar_vec step;
        // Only component d of the step is set, so the surface moves along one parameter at a time.
        double const h = step[d] = 1e-4 * shape.range(d).length();
        surface_derivs const above = shape.eval_derivs(uv + step, 2), below = shape.eval_derivs(uv - step, 2);
        EXPECT_LT(((above.P - below.P) / (2 * h) - here.d[d]).len(), 1e-6 * scale);
        // Each pair holds the orders of differentiation in u and v. First and second derivatives
        // are differenced here, which checks the second and third.
        for (auto const& [i, j] : {std::pair(1, 0), {0, 1}, {2, 0}, {1, 1}, {0, 2}}) {
          QELvector const change = (above.d[derivative_index(i, j)] - below.d[derivative_index(i, j)]) / (2 * h);
          // Differencing along d raises that order by one. For the pair (1, 1) this gives (2, 1)
          // along u and (1, 2) along v.
          EXPECT_LT((change - here.d[derivative_index(i + 1 - d, j + d)]).len(), (i + j == 1 ? 1e-5 : 1e-3) * scale);
        }
        QELvector const turning = (shape.eval_normal(uv + step) - shape.eval_normal(uv - step)) / (2 * h);
        // The change of normal predicted from the principal curvatures must match the measured
        // turning, which checks their sizes, signs and directions together.
        EXPECT_LT((shape.eval_prin_curv(uv).normal_change(here.d[d]) - turning).len(), 1e-5 * scale);
      }
    }
  });
}

TEST(Surfaces, InversionBoxesAndParameterLines) {
  for_each_variant(surface_specimens(), [](surface const& shape) {
    for (QELpar_pos const uv : probes(shape)) {
      QELposition const point = shape.eval_position(uv), above = point + 0.05 * shape.eval_normal(uv);
      EXPECT_TRUE(same_par_pos(shape.param(point), uv, 1e-8));
      // One period up in u and one down in v. In a direction without a period nothing is added.
      QELpar_pos const turned = uv + QELpar_vec(shape.param_period_u(), -shape.param_period_v());
      surface_foot const foot = shape.find_foot(above, turned + QELpar_vec(0.02, -0.03), {.curvatures = true});
      // The guess is slightly off in both parameters, and the foot must keep to the period of the
      // guess, not return to the base range.
      EXPECT_TRUE(same_par_pos(foot.uv, turned, 1e-8));
      EXPECT_TRUE(foot.point == point && same_vector(foot.normal, shape.eval_normal(uv), 1e-8));
      QELvector const slant = shape.eval_derivs(uv, 1).Su() + shape.eval_derivs(uv, 1).Sv();
      // Su + Sv is in general not a principal direction, so this tests how the two curvatures are
      // combined.
      EXPECT_NEAR(foot.curvatures.along(slant), shape.eval_curvature(uv, slant), 1e-6);
      EXPECT_TRUE(shape.test_point_tol(point) && !shape.test_point_tol(above));
      EXPECT_TRUE(shape.bound() >> point);
      EXPECT_TRUE(shape.bound({uv - QELpar_vec(0.02, 0.01), uv + QELpar_vec(0.01, 0.02)}) >> point);
      // The range of parameters that may lie in a small box round the point must still include the
      // point's own.
      EXPECT_TRUE(shape.param_range(enlarge_box(QELbox(point), 0.1)) >> uv);
      for (int const d : {u_direction, v_direction}) {
        // A line along d is at the fixed value of the other parameter, which is uv[1 - d], and its
        // own parameter is uv[d].
        auto const line = shape.param_line(d, uv[1 - d]);
        EXPECT_TRUE(line->eval_position(uv[d]) == point && line->param_range() == shape.range(d));
      }
    }
  });
}

// Unlike a curve, a negated surface keeps its parameters and only turns its normal. That is why
// the range comes back unchanged and the points are compared at the same uv, with opposite
// normals.
TEST(Surfaces, ChangesKeepTheParametrisation) {
  for (auto const& [name, shape] : surface_specimens()) {
    SCOPED_TRACE(name);
    auto const changed = copy_of(*shape);
    changed->negate();
    EXPECT_TRUE(!(*changed == *shape) &&
                same_surfaces(*changed, /*first_reversed=*/true, *shape, /*second_reversed=*/false));
    *changed *= far_mirror();
    auto const restored = through_text(*changed);
    EXPECT_TRUE(*restored == *changed && restored->param_range() == shape->param_range());
    for (QELpar_pos const uv : probes(*shape)) {
      EXPECT_LT(distance(restored->eval_position(uv), shape->eval_position(uv) * far_mirror()), 1e-9);
      EXPECT_TRUE(same_vector(restored->eval_normal(uv), -shape->eval_normal(uv) * far_mirror(), 1e-9));
    }
  }
}

TEST(Surfaces, OffsetsAreParallel) {
  for_each_variant(surface_specimens(), [](surface const& shape) {
    auto const moved = offset_surface(&shape, shape.bound(), 0.1);
    ASSERT_TRUE(moved);
    for (QELpar_pos const uv : probes(shape)) {
      // The offset must keep the parameters too, since the comparison is made at the same uv.
      EXPECT_EQ(moved->eval_position(uv), shape.eval_position(uv) + 0.1 * shape.eval_normal(uv));
      EXPECT_TRUE(same_vector(moved->eval_normal(uv), shape.eval_normal(uv), 1e-6));
    }
  });
  // The negative radius turns the normal inwards, so an offset of 1 shrinks the unit sphere to its
  // centre, and no surface can be returned.
  EXPECT_FALSE(offset_surface(shared(sphere(origin, -1.0)).get(), QELbox(), 1.0));
}

TEST(Surfaces, ExtensionKeepsTheOldPatch) {
  for_each_variant(surface_specimens(), [](surface const& shape) {
    if (!shape.parametric()) return;
    auto const larger = extend_spline(shape, 0.5);
    for (int const d : {u_direction, v_direction}) {
      // The negative tolerance asks for containment with room to spare, so an open direction must
      // have grown at both ends, while a closed one has nowhere to grow.
      EXPECT_EQ(larger->range(d).contains(shape.range(d), -1e-3), !shape.closed(d));
    }
    for (QELpar_pos const uv : probes(shape))
      EXPECT_LT(distance(larger->eval_position(uv), shape.eval_position(uv)), 1e-9);
    // These probes are spread over the larger range, so inversion is also tried in the added
    // margin.
    for (QELpar_pos const uv : probes(*larger))
      EXPECT_TRUE(same_par_pos(larger->param(larger->eval_position(uv)), uv, 1e-8));
    EXPECT_TRUE(check_surface_ok(*larger));
  });
}

TEST(Surfaces, FeetStopAtASplinesEdgeButParametersGoOn) {
  spline const sheet = waved_sheet();
  // The sheet ends at u = 1, so this point is on its continuation. The foot stays on the patch and
  // stops at 1, while param follows the surface on to 1.1.
  QELposition const beyond = sheet.eval_position({1.1, 0.4});
  EXPECT_EQ(sheet.find_foot(beyond).uv.u, 1.0);
  EXPECT_TRUE(same_par_pos(sheet.param(beyond), {1.1, 0.4}, 1e-8));
}

TEST(Surfaces, SingularPointsHaveNoParameterLine) {
  cone const funnel(origin, z_axis, 3.0 * x_axis, 1.0, 0.6, 0.8);
  // The radius of 3 shrinks by 0.6 for each 0.8 of height, so it is gone at 3 * 0.8 / 0.6 = 4
  // below the base.
  EXPECT_EQ(funnel.get_apex(), QELposition(0, 0, -4));
  // The point is below the apex, where the cone's other half would be, and its foot must stop at
  // the apex.
  EXPECT_EQ(funnel.find_foot({0.1, 0, -9}).point, funnel.get_apex());
  EXPECT_TRUE(funnel.point_normal(funnel.get_apex()).is_zero());
  EXPECT_FALSE(funnel.v_param_line(funnel.apex_param()));
  EXPECT_FALSE(sphere(origin, 1.0).v_param_line(QEL_HALF_PI));
  EXPECT_FALSE(torus(origin, z_axis, 2.0, 2.0).v_param_line(QEL_PI));
  // The distance from the axis is 1 + 2 cos(u), which is zero at 2 pi / 3 on either side, so the
  // circle there shrinks to a point. The torus above does the same at pi, where 2 + 2 cos(u) is
  // zero.
  EXPECT_FALSE(torus(origin, z_axis, 1.0, 2.0).v_param_line(-2.0 * QEL_PI / 3.0));
}

TEST(Surfaces, CrossSurfacesAreAnalyticWhereTheyCanBe) {
  torus const ring(origin, z_axis, 5.0, -2.0);
  cone const pipe(origin, z_axis, 3.0 * x_axis, 1.0, 0.0, 1.0);
  // The support is only a reference, so the surfaces are declared before the loop and outlive the
  // list. The curves are made on the spot and are owned here.
  struct crossing {
    std::shared_ptr<curve const> along;
    surface const& support;
    int type;
  };
  for (auto const& [along, support, type] : {crossing{pipe.u_param_line(1.0), pipe, plane_type},
                                             {pipe.v_param_line(1.0), pipe, plane_type},
                                             {ring.u_param_line(1.0), ring, plane_type},
                                             {ring.v_param_line(-1.0), ring, cone_type},
                                             {ring.v_param_line(QEL_HALF_PI), ring, cone_type},
                                             {cylinder_crossing(3.0, 5.0, 0.0, 2.0, 6), pipe, stripc_type}}) {
    auto const wall = cross_surface(*along, support);
    EXPECT_EQ(wall->type(), type);
    QELposition const point = along->eval_position(0.8);
    QELunit_vector const normal = support.point_normal(point);
    EXPECT_TRUE(wall->test_point_tol(point + 0.01 * normal));
    // The wall contains both the curve and the support's normals along it, so its own normal is
    // perpendicular to the two.
    EXPECT_TRUE(parallel(wall->point_normal(point), cross(along->eval_deriv(0.8), normal), 1e-8));
  }
}

TEST(Surfaces, SharedDefinitionsAreSharedAgainWhenRestored) {
  spline const sheet = waved_sheet();
  text_writer writer;
  sheet.save_surface();
  (-sheet).save_surface();
  text_reader const reader(writer.text);
  // Both surfaces are read by the same reader, in the order in which they were saved, so the
  // second can find the definition that came with the first.
  auto const first = restore_surface(), second = restore_surface();
  EXPECT_EQ(spl_sur_of<spl_sur>(*first), spl_sur_of<spl_sur>(*second));
}

TEST(Surfaces, HaveDigestsThatDoNotTellWhetherTheirDefinitionIsShared) {
  spline const sheet = waved_sheet();
  // Returns the text for two surfaces saved one after the other while the digest object is alive.
  // The first comparison saves one surface twice, the second a surface and its separate copy, and
  // the texts must agree.
  auto const digests_of = [](surface const& first, surface const& second) {
    digests_for_shared_objects const unshared;
    text_writer writer;
    first.save_surface();
    second.save_surface();
    return writer.text;
  };
  std::unique_ptr<surface> const twin = through_text(sheet);
  EXPECT_EQ(digests_of(sheet, sheet), digests_of(sheet, *twin));
  // The twin has its own definition, so scaling it leaves the sheet alone, and now the digests
  // must differ.
  twin->operator*=(scale_transf(2.0));
  EXPECT_NE(digests_of(sheet, sheet), digests_of(sheet, *twin));
}

}  // namespace

}  // namespace qel
