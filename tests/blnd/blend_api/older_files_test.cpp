// Blended bodies in the file format from before marched curves saved their tangent ends, and patches their ranges.

#include <gtest/gtest.h>

#include "blnd/blending.hpp"
#include "kernel/base/save_stream.hpp"
#include "kernel/model/save_restore.hpp"
#include "kernel/topology/mass_properties.hpp"
#include "tests/runner/blend_calls.hpp"
#include "tests/runner/standing_checks.hpp"

namespace qel {

namespace {

using namespace scenarios;

TEST(OlderFiles, HoldMarchedCurvesAndPatches) {
  started_library const library;
  // The first shape gives a marched round. The second asks for radius 0 on three edges of one
  // corner, which brings in a patch.
  for (char const* text : {"cylinder -20 0 0 20 0 0 10; cylinder 0 0 0 0 0 25 5; unite; round 1.5 at 5 0 10",
                           "block 0 0 0 10 10 10; round 0 at 5 0 10 at 0 5 10 at 0 0 5"}) {
    SCOPED_TRACE(text);
    scenario script = read_statements(text);
    // The blend is copied out before it is taken off the script, so that the steps before it can
    // be run alone.
    statement const blend = script.statements.back();
    script.statements.pop_back();
    shape_stack shapes;
    for (statement const& step : script.statements) check_outcome(apply_shape(step, shapes));
    BODY* const body = shapes.back().get();
    ENTITY_LIST edges = chosen_edges(body, blend.edges);
    ASSERT_TRUE(call_blend_operation(blend, edges, nullptr).ok());

    // The size has to be measured before the older version is set, which then holds to the end of
    // the loop body.
    std::size_t const newest_size = save_to_string(body).size();
    save_version_scope const older(first_version_with_extensions - 1);
    // A smaller text shows that the added data was really left out, so the restore has to manage
    // without it.
    EXPECT_LT(save_to_string(body).size(), newest_size);
    EXPECT_EQ(check_save_and_restore(body, body_volume(body)), "");
  }
}

}  // namespace

}  // namespace qel
