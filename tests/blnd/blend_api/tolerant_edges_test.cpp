// Tolerant edges, on the blend or beside it, change nothing while their geometry is exact.
#include <gtest/gtest.h>

#include "blnd/blending.hpp"
#include "kernel/base/maths.hpp"
#include "kernel/base/version.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/model/geometry_kinds.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/mass_properties.hpp"
#include "kernel/topology/tolerant.hpp"
#include "tests/runner/blend_calls.hpp"
#include "tests/support/expectations.hpp"

namespace qel {
namespace {

TEST(tolerant_edges, leave_the_round_as_it_is) {
  scenarios::started_library const library;
  struct {
    char const* shape;
    QELposition edge;
    // A round of radius 1 takes 1 - pi / 4 from each unit of length. The block's edge is 10 long;
    // the notch leaves 1000 - 125 = 875 and its edge runs only from y = 5 to 10.
    double volume;
  } const cases[] = {
      {"block 0 0 0 10 10 10", {5, 0, 10}, 1000 - 10 * (1 - QEL_PI / 4)},
      {"block 0 0 0 10 10 10; block 5 5 5 11 11 11; subtract", {10, 7, 5}, 875 - 5 * (1 - QEL_PI / 4)},
  };
  for (auto const& each : cases) {
    for (bool const own : {false, true}) {
      for (OrvoVersion const version : {OrvoVersion(12, 0, 5), OrvoVersion()}) {
        SCOPED_TRACE(testing::Message() << each.shape << own << version.major_number());
        orvo_version_span const span(version);
        owned_body const body = shape_from(each.shape);
        EDGE const* const blended = sharp_edge_at(body.get(), each.edge);
        for (EDGE* edge : edges_of(body.get())) {
          // With own true just the blended edge becomes tolerant, with own false all edges but
          // that one.
          if ((edge == blended) == own) replace_edge_with_tedge(edge, 1e-3);
        }
        // Looked up anew, because where own is true the edge behind blended has been replaced.
        ASSERT_OK(api_blend_edges({sharp_edge_at(body.get(), each.edge)}, 1));
        expect_solid(body, each.volume);
      }
    }
  }
}

TEST(tolerant_edges, leave_a_mitre_beside_them_as_it_is) {
  scenarios::started_library const library;
  struct {
    char const* shape;
    QELposition edges[2];
    double radius;  // of the second round
  } const cases[] = {
      {"block 0 0 0 10 10 10", {{5, 0, 10}, {10, 5, 10}}, 0.6},
      {"prism 0 10 0 0 10 0 via 12 5 10 10 0 10; rotate 1 0 0 90", {{5, 0, 10}, {10, -5, 10}}, 1},
      {"prism 0 10 0 0 10 0 via 8 5 10 10 0 10; rotate 1 0 0 90", {{5, 0, 10}, {10, -5, 10}}, 1.6},
  };
  for (auto const& each : cases) {
    double exact = 0.0;
    // The exact pass has to come first: it sets the volume that the tolerant pass is held to.
    for (bool const tolerant : {false, true}) {
      SCOPED_TRACE(testing::Message() << each.shape << tolerant);
      owned_body const body = shape_from(each.shape);
      // Searches by position at each call, so it needs no pointer kept across the replacing of
      // edges.
      auto const blended = [&](int i) { return sharp_edge_at(body.get(), each.edges[i]); };
      for (EDGE* edge : edges_of(body.get())) {
        if (tolerant && edge != blended(0) && edge != blended(1)) replace_edge_with_tedge(edge, 1e-5);
      }
      ASSERT_OK(api_set_const_rounds({blended(0)}, 1));
      ASSERT_OK(api_set_const_rounds({blended(1)}, each.radius));
      ASSERT_OK(api_fix_blends({blended(0), blended(1)}));
      if (!tolerant) exact = body_volume(body.get());
      expect_solid(body, exact);
    }
  }
}

// The face that the round runs into lies a little beside its own edges, and the cap goes on to a second face.
TEST(tolerant_edges, bridge_small_gaps_in_a_cap_of_two_faces) {
  scenarios::started_library const library;
  char const* const shape = "prism 0 10 3 0 10 0 10 10 0 10 0 0.5";
  owned_body const exact = shape_from(shape);
  ASSERT_OK(api_blend_edges({sharp_edge_at(exact.get(), {5, 0, 10})}, 1));
  for (double const gap : {1e-4, 1e-5, -1e-5, -1e-4}) {
    SCOPED_TRACE(gap);
    owned_body const body = shape_from(shape);
    for (FACE* face : faces_of_kind(body, plane_type)) {
      auto const& flat = as<plane>(face->geometry()->equation());
      // Passes over all but the slanted side from (0, 0.5) to (3, 0), whose normal has components
      // of about 0.16 and 0.99 in size. The other faces lie square to an axis.
      if (std::fabs(flat.normal.x()) < 0.1 || std::fabs(flat.normal.y()) < 0.1) continue;
      // The new plane is built before set_geometry runs. Afterwards flat may refer to geometry
      // that is gone, so it must not be used below this line.
      face->set_geometry(new PLANE(plane(flat.root_point + gap * flat.normal, flat.normal)));
      // The face has moved but its edges have not, so they no longer lie on it exactly and have to
      // be tolerant.
      for (EDGE* edge : edges_of(face)) replace_edge_with_tedge(edge);
    }
    ASSERT_OK(api_blend_edges({sharp_edge_at(body.get(), {5, 0, 10})}, 1));
    // The moved side is about 3.04 by 10, so shifting it by gap changes the volume by some 30.4 *
    // gap. The allowance of 40 * gap covers that: 0.00304 against 0.004 for a gap of 1e-4.
    expect_solid(body, body_volume(exact.get()), 40 * std::fabs(gap));
  }
}

}  // namespace
}  // namespace qel
