/*
 * Checks when meeting_of gives back a remembered intersection instead of a new one. Another
 * surface, a reversed one, another box or another resolution must each give a new result, whereas
 * a copy of the surface finds the old one. The memory outlasts a known_meetings scope and ends
 * with start_operation_afresh.
 */
#include "kernel/boolean/known_meetings.hpp"

#include <gtest/gtest.h>

#include "kernel/base/box.hpp"
#include "kernel/base/tolerances.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/geometry/evaluation_memory.hpp"
#include "kernel/geometry/procedural_surfaces.hpp"

namespace qel {

namespace {

constexpr QELvector up(0, 0, 1);

sphere ball(double x) { return {{x, 0, 0}, 3}; }

TEST(KnownMeetings, AreOfTheSameSurfacesWithinOneOperationBoxAndResolution) {
  spline const tube(make_handle<ruled_spl_sur>(ellipse({0, 0, -4}, up, {3, 0, 0}), ellipse({0, 0, 4}, up, {3, 0, 0})));
  QELbox const whole({-5, -5, -5}, {5, 5, 5}), half({0, -5, -5}, {5, 5, 5});
  // Holding the first result keeps its address in use, so a later result cannot equal it by
  // chance.
  std::shared_ptr<surf_surf_int const> found;
  {
    known_meetings const remembered;
    found = meeting_of(tube, ball(1), whole);
    ASSERT_TRUE(found);
    EXPECT_NE(meeting_of(tube, ball(2), whole), found);
    EXPECT_NE(meeting_of(tube, ball(1), half), found);
    EXPECT_NE(meeting_of(-tube, ball(1), whole), found);
    tolerance_scope const coarser(QELresabs, 10.0 * QELresabs);
    EXPECT_NE(meeting_of(tube, ball(1), whole), found);
  }
  known_meetings const again;
  EXPECT_EQ(meeting_of(*tube.copy_surf(), ball(1), whole), found);
  start_operation_afresh();
  EXPECT_NE(meeting_of(tube, ball(1), whole), found);
}

}  // namespace

}  // namespace qel
