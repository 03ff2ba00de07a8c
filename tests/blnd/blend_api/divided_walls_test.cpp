// A wall that is in several faces of one surface is blended like a whole one.
#include <gtest/gtest.h>

#include "tests/runner/blend_calls.hpp"
#include "tests/runner/execution.hpp"

namespace qel {

namespace {

// The texts are joined as they stand into one script, so each of them has to end its own last
// line.
struct request {
  char const* about;
  char const* shape;
  char const* division;
  char const* blends;  // The parts of a divided edge are named one by one.
};

// In the second request the points (-20, 34.64) and (34.64, 20) both lie 40 from the axis, at 120
// and 30 degrees. The wall runs at 60 degrees, so they name the two parts of one circular edge. In
// the undivided body both fall on the same edge.
constexpr request requests[] = {
    {"rounds of both convexities where a joint begins",
     "  block 0 0 0 20 10 8\n"
     "  block 4 0 4 12 6 8\n"
     "  subtract\n",
     "  wall -50 50 12 4 20 -4\n"
     "  rotate 1 0 0 90\n"
     "  imprint 11 -1 -1 17 1 5\n",
     "  set_round 1 at 8 0 4 at 12 0 6 at 12 3 4\n"
     "  set_vblend 1 2 at 12 0 4\n"},
    {"corner whose sections are asked for again from across a joint", "  revolve 180 10 0 40 0 40 20 10 20\n",
     "  wall -50 50 -50 -86.6 50 86.6\n"
     "  imprint -50 -50 -1 50 50 21\n",
     "  set_chamfer 0.3 0.3 at 25 0 0\n"
     "  set_round 0.3 at -20 34.64 0 at 34.64 20 0\n"
     "  set_round 0.8 at 40 0 10\n"},
    {"corner that takes up the whole of an edge's first part",
     "  hull 20 8 -13 -19 -16 -4 8 -5 23 -21 13 0 9 -23 -2 8 22 8\n",
     "  wall -100 100 -100 0 100 0\n"
     "  rotate 0.8248 0 -0.081 55.97\n"
     "  move -11.316 -16.376 -1.268\n"
     "  imprint -16.8 -21.6 -1.8 9.1 -14.9 0.32\n",
     "  set_round 1.9 at -17.8 -15.5 -2.8 at -4.3 -10 10.7 at -20 -1.5 -2 at 0.5 -4 -8.5 at -5 -19.5 -3\n"},
    {"wide rounds all over, of which one has a joint near its end",
     "  hull 0 -18 17 20 -9 -11 -22 11 -5 -7 -10 -22 -6 9 23 11 19 -11\n",
     "  wall -150 150 -150 0 150 0\n"
     "  rotate 0.6586 0 0.5154 56.751\n"
     "  move 3.448 -16.448 12.172\n"
     "  imprint 3.3 -16.6 3.5 8.9 -1.1 12.3\n",
     "  set_round 7.9 all\n"},
};

// Runs shape, division and blends as one script, with the fix last because the blends before it
// merely set marks. An empty division leaves the body whole.
scenarios::report made(request const& wanted, char const* division) {
  scenarios::live_scenario part(1e-7);
  scenarios::report const done =
      part.carry_out(std::string("  extended\n") + wanted.shape + division + wanted.blends + "  fix\n");
  // A script that failed is reported as it is, so its error reaches the test instead of what
  // finish would say.
  return done.what == scenarios::status::ok ? part.finish() : done;
}

}  // namespace

TEST(divided_walls, are_blended_like_whole_ones) {
  scenarios::started_library const library;
  for (request const& each : requests) {
    SCOPED_TRACE(each.about);
    scenarios::report const whole = made(each, "");
    scenarios::report const divided = made(each, each.division);
    // Without two good results the figures below would compare nothing, so a failure here ends the
    // test.
    ASSERT_EQ(whole.what, scenarios::status::ok) << whole.error << whole.complaint;
    ASSERT_EQ(divided.what, scenarios::status::ok) << divided.error << divided.complaint;
    // Proves that the imprint really split a face. Otherwise a division that missed the body would
    // pass unnoticed.
    EXPECT_GT(divided.faces, whole.faces);
    // The tolerance grows with the body. The first shape has 1600 - 192 = 1408 before its rounds,
    // which allows about 1.4e-5.
    EXPECT_NEAR(divided.volume, whole.volume, 1e-8 * whole.volume);
    EXPECT_NEAR(divided.area, whole.area, 1e-7 * whole.area);
  }
}

}  // namespace qel
