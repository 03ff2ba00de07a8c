#include "kernel/boolean/known_meetings.hpp"

#include <gtest/gtest.h>

#include "kernel/base/box.hpp"
#include "kernel/base/tolerances.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/geometry/procedural_surfaces.hpp"

namespace qel {

namespace {

constexpr QELvector up(0, 0, 1);

plane level(double height) { return {{0, 0, height}, up}; }

TEST(KnownMeetings, AreOfTheSameSurfacesWithinOneBoxAndResolution) {
  spline const tube(make_handle<ruled_spl_sur>(ellipse({0, 0, -4}, up, {3, 0, 0}), ellipse({0, 0, 4}, up, {3, 0, 0})));
  QELbox const whole({-5, -5, -5}, {5, 5, 5}), half({0, -5, -5}, {5, 5, 5});
  std::weak_ptr<surf_surf_int const> first;
  {
    known_meetings const remembered;
    std::shared_ptr<surf_surf_int const> const found = meeting_of(tube, level(1), whole);
    first = found;
    ASSERT_TRUE(found);
    {
      known_meetings const nested;
      EXPECT_EQ(meeting_of(*tube.copy_surf(), level(1), whole), found);
    }
    EXPECT_EQ(meeting_of(tube, level(1), whole), found);
    EXPECT_NE(meeting_of(tube, level(2), whole), found);
    EXPECT_NE(meeting_of(tube, level(1), half), found);
    EXPECT_NE(meeting_of(-tube, level(1), whole), found);
    tolerance_scope const coarser(QELresabs, 10.0 * QELresabs);
    EXPECT_NE(meeting_of(tube, level(1), whole), found);
  }
  EXPECT_TRUE(first.expired());
}

}  // namespace

}  // namespace qel
