// Tolerant edges, on the blend or beside it, change nothing while their geometry is exact.
#include <gtest/gtest.h>

#include "blnd/blending.hpp"
#include "kernel/base/maths.hpp"
#include "kernel/base/version.hpp"
#include "kernel/model/ranges.hpp"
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
          if ((edge == blended) == own) replace_edge_with_tedge(edge, 1e-3);
        }
        ASSERT_OK(api_blend_edges({sharp_edge_at(body.get(), each.edge)}, 1));
        expect_solid(body, each.volume);
      }
    }
  }
}

}  // namespace
}  // namespace qel
