// Bodies that have a variable-radius surface for a face.
#include <gtest/gtest.h>

#include "kernel/base/maths.hpp"
#include "kernel/blend_surfaces/var_blend_spl_sur.hpp"
#include "kernel/boolean/boolean_api.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/geometry/spline.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/checker.hpp"
#include "kernel/topology/containment.hpp"
#include "kernel/topology/mass_properties.hpp"
#include "kernel/topology/pcurves.hpp"
#include "tests/support/shapes.hpp"

namespace qel {

namespace {

// A bar whose corner is rounded by 2 along its length, as a variable round of equal ends.
owned_body rounded_bar(bool envelope) {
  // The section is a square of side 10 with one corner replaced by an arc. The arc's centre is at
  // (8, 8), so its middle, the via point, is at 8 + 2 / sqrt(2) = 9.41421356 in both directions.
  owned_body body = shape_from("prism 0 10 0 0 10 0 10 8 via 9.414213562373095 9.414213562373095 8 10 0 10");
  // The blend runs from -1 to 11 along its spine, one unit past each end of the bar, so the end
  // faces cut it within its range.
  auto const blend = make_handle<srf_srf_v_bl_spl_sur>(plane({10, 0, 0}, {1, 0, 0}), plane({0, 10, 0}, {0, 1, 0}), true,
                                                       straight({10, 10, 0}, {0, 0, 1}), QELinterval(-1, 11),
                                                       std::make_unique<var_rad_two_ends>(2.0, 2.0));
  blend->set_envelope(envelope);
  EXPECT_TRUE(blend->make_approximating_surface(QELinterval(-1, 11)));
  for (FACE* const face : faces_of(body.get())) {
    if (SUR_is_plane(face->geometry()->equation())) continue;
    face->set_geometry(make_surface(spline(blend)));
    face->set_sense(false);
    // Pcurves come last because they must lie on the surface just given to the face.
    sg_add_pcurves_to_entity(face);
  }
  return body;
}

TEST(VariableBlendFace, IsMeasuredAndCut) {
  for (bool const envelope : {true, false}) {
    owned_body body = rounded_bar(envelope);
    check_report const report = check_body_validity(body.get());
    EXPECT_TRUE(report.ok()) << report;
    // Rounding removes a square of area 4 and gives back a quarter disc of area pi.
    EXPECT_NEAR(body_volume(body.get()), 10 * (100 - 4 + QEL_PI), 1e-6);
    EXPECT_EQ(point_in_body({9.41, 9.41, 5}, body.get()), point_inside);
    EXPECT_EQ(point_in_body({9.42, 9.42, 5}, body.get()), point_outside);

    for (char const* const shape : {"cylinder 9 5 5 9 15 5 2", "block 8.5 8 3 12 12 7", "sphere 9.4 9.4 5 1"}) {
      SCOPED_TRACE(shape);
      owned_body const exact =
          shape_from(std::string("prism 0 10 0 0 10 0 10 8 via 9.414213562373095 9.414213562373095 8 10 0 10; ") +
                     shape + "; subtract");
      // The subtraction changes its blank in place, so each tool needs a new bar. Its volume is
      // compared with the same cut made on the plain prism.
      owned_body const cut = rounded_bar(envelope);
      outcome const result = api_subtract(shape_from(shape).release(), cut.get());
      ASSERT_TRUE(result.ok()) << result.message();
      check_report const left = check_body_validity(cut.get());
      EXPECT_TRUE(left.ok()) << left;
      EXPECT_NEAR(body_volume(cut.get()), body_volume(exact.get()), 1e-5);
    }
  }
}

}  // namespace

}  // namespace qel
