// The same request on the same body, which lies differently, gives the same result.
#include <gtest/gtest.h>

#include "tests/runner/blend_calls.hpp"
#include "tests/runner/execution.hpp"

namespace qel {

namespace {

struct request {
  char const* about;
  char const* statements;
};

constexpr request requests[] = {
    // The edges that the first blend leaves are arcs, whose parameters need not begin where the springs' do.
    {"wide round beside a wider one",
     "  block -20 -20 -20 20 20 20\n"
     "  block -24 -32 -29 -8 0 1\n"
     "  unite\n"
     "  cylinder 12 16 -64 12 16 36 3.1\n"
     "  subtract\n"
     "  set_round 25.1040914407433 at 6 -20 -20 at -8 -20 -9.5\n"},
    // A tiny chamfer between wide ones, which runs on beyond its edge.
    {"uneven chamfers at the corners of a polyhedron",
     "  hull 2 0 0 -0.34 0 2.86 -0.3 2 0 -2 0.4 0 0.4 -2 0\n"
     "  set_chamfer 0.4 0.4 at 0.83 0 1.43 at 0.03 -1 1.43 at 1.2 -1 0 at -1.15 1.2 0 at -0.8 -0.8 0\n"
     "  set_chamfer 0.142 0.142 at 0.85 1 0 at -0.32 1 1.43\n"
     "  set_chamfer 1.5e-5 1.5e-5 at -1.17 0.2 1.43\n"
     "  set_vblend 1 0 at -0.34 0 2.86\n"
     "  set_vblend 1 0 at 2 0 0\n"
     "  set_vblend 1 0 at -0.3 2 0\n"
     "  set_vblend 1 0 at 0.4 -2 0\n"
     "  set_vblend 1 0 at -2 0.4 0\n"},
    // The ball rolls over the flat rim onto one of the edges behind it.
    {"wide round on a rim beside a block",
     "  cylinder 0 0 -11.4 0 0 0 24.1\n"
     "  cylinder 0 0 -8.8 0 0 5 20.7\n"
     "  subtract\n"
     "  block -22.1 -3.5 -3 -12.1 3.5 15.6\n"
     "  unite\n"
     "  set_round 7.35353814677085 at -24.1 0 0\n"},
    // Beyond the end of the wavy top, the surface folds over.
    {"ball as wide as a slab",
     "  slab 0 0 150 150 64.75 54 69 53.25 69.75 46 49.5 50.5 45.25 56.25 45 58.75 64.75 59.75 56 69\n"
     "  set_round 150 at 150 75 56.25\n"},
    // The ball rolls on along an edge of its neighbour's blend, past the end of that edge.
    {"vast ball on a small polyhedron",
     "  hull -8 -5 -23 13 -21 -5 5 20 -14 4 20 14 -23 9 1\n"
     "  set_round 72.9359971201258 at -5 -6 -2 at 4.5 20 0\n"},
    // The edges of the second blend leave the tips of the first one at a small angle to its own.
    {"round on the edge of a wide round that ends in tips",
     "  sphere 0 0 0 8\n"
     "  block 1 -9 2 9 9 9\n"
     "  subtract\n"
     "  round 8.455 at 1 0 2\n"
     "  set_round 0.511 at 1 0 7.9372539\n"},
    // The ball turns all but on the spot, while its contact races round the lower edge of the band.
    {"ball as wide as a pin with a wide band",
     "  extended\n"
     "  cylinder 0 0 0 0 0 11.1 9.2\n"
     "  set_tvk width 3.82424380060203 from 0 -9.2 11.1 at -9.2 0 11.1\n"
     "  fix\n"
     "  set_round 9.2 at -9.2 0 0\n"},
};

constexpr char const* turns[] = {"-0.32 0.83 -0.45 332", "0.66 0.75 0.03 80", "-0.07 0.63 0.77 195"};

scenarios::report made_after(std::string const& turn, request const& wanted) {
  scenarios::live_scenario part(1e-7);
  scenarios::report const made = part.carry_out(wanted.statements + turn + "  fix\n");
  return made.what == scenarios::status::ok ? part.finish() : made;
}

}  // namespace

TEST(attitudes, do_not_matter) {
  scenarios::started_library const library;
  for (request const& each : requests) {
    scenarios::report const upright = made_after("", each);
    ASSERT_EQ(upright.what, scenarios::status::ok) << each.about << ": " << upright.error << upright.complaint;
    for (char const* turn : turns) {
      SCOPED_TRACE(testing::Message() << each.about << ", turned by " << turn);
      scenarios::report const turned = made_after(std::string("  rotate ") + turn + "\n", each);
      ASSERT_EQ(turned.what, scenarios::status::ok) << turned.error << turned.complaint;
      EXPECT_EQ(turned.faces, upright.faces);
      EXPECT_NEAR(turned.volume, upright.volume, 1e-6 * upright.volume);
    }
  }
}

}  // namespace qel
