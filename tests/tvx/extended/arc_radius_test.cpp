// How the radius varies along a single arc.
#include "tvx/tvx_husk_api/src/arc_radius.hpp"

#include <gtest/gtest.h>

#include <cmath>
#include <numbers>

#include "blnd/blend_util_error/blend_errors.hpp"
#include "kernel/geometry/analytic_curves.hpp"
#include "kernel/model/api_frame.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/splines/bs2_curve.hpp"

namespace qel {
namespace {

using std::numbers::pi;

// Near the larger end the balls' centres lie in a straight line, whichever part of the ellipse the arc is.
TEST(arc_radius, keeps_the_centres_in_a_line_along_an_ellipse) {
  struct {
    double from, to;  // In the ellipse's own angle.
    double radii[2];
  } const arcs[] = {{0.0, pi / 2, {1.0, 7.0}}, {pi / 2, pi, {4.5, 1.0}}, {0.2, 1.4, {6.5, 1.0}},
                    {0.3, 2.6, {1.0, 5.0}},    {1.8, 3.4, {0.5, 4.0}},   {-0.5, 0.6, {5.0, 1.0}}};
  ellipse const shape({1, 2, 3}, {0, 0, 1}, {10, 0, 0}, 0.8);
  auto const vertex = [&](double t) { return new VERTEX(new APOINT(shape.eval_position(t))); };
  for (auto const& [from, to, radii] : arcs) {
    SCOPED_TRACE(testing::Message() << "from " << from);
    bs2_curve_ptr law;
    (void)bulletin_block([&] {
      EDGE const* const edge = new EDGE(vertex(from), vertex(to), make_curve(shape), FORWARD);
      law = optimum_single_edge_rad_fcn(edge, /*against=*/false, {0.0, radii[0], {}}, {1.0, radii[1], {}});
      return outcome(BL_INTERNAL_ERR);
    });
    ASSERT_TRUE(law);

    auto const centre = [&](double s) {
      double const t = std::lerp(from, to, s);
      QELunit_vector const inward = normalise(cross(shape.normal, shape.eval_deriv(t)));
      return shape.eval_position(t) + bs2_curve_position(s, law.get()).u * inward;
    };
    double const larger = radii[0] > radii[1] ? 0.0 : 1.0, step = 0.015 * (1.0 - 2.0 * larger);
    QELunit_vector const line = normalise(centre(larger + step) - centre(larger));
    for (int i = 2; i <= 3; ++i) {
      EXPECT_LT(cross(centre(larger + i * step) - centre(larger), line).len(), 2e-4) << i;
    }
  }
}

}  // namespace
}  // namespace qel
