// What is left of a sheet when a run of stage one closes.
#include <gtest/gtest.h>

#include "blnd/blend_stage1/stage_one_frame.hpp"
#include "blnd/blend_stage1/stage_one_record.hpp"
#include "kernel/base/kernel_options.hpp"
#include "kernel/base/options.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/euler.hpp"
#include "tests/runner/blend_calls.hpp"
#include "tests/support/expectations.hpp"

namespace qel {

namespace {

// Hangs two faces without extent back to back on one edge in the shell of a block, then checks
// that concluding the stage one run removes them. The entity count is taken once the block exists
// and before the faces are made, so an equal count afterwards means that no part of them remains.
class closing : public testing::Test {
  scenarios::started_library library_;
};

// A face whose only edge has no extent.
FACE* add_collapsed_face(SHELL* shell, EDGE* edge, relative_sense sense) {
  auto* const coedge = new COEDGE(edge, sense);
  // A loop of a single coedge has to close on itself.
  coedge->set_next(coedge);
  coedge->set_previous(coedge);
  auto* const face = new FACE(new LOOP(coedge));
  add_face(shell, face);
  return face;
}

TEST_F(closing, two_back_faces_that_have_collapsed_go_together) {
  owned_body const sheet = shape_from("block 0 0 0 10 10 10");
  long const entities = live_entity_count();
  auto* const vertex = new VERTEX(new APOINT(QELposition(5, 5, 10)));
  auto* const edge = new EDGE(vertex, vertex);
  blend1_data data({});
  data.initialize();
  for (relative_sense const sense : {FORWARD, REVERSED})
    data.del_list.add(add_collapsed_face(sheet->lump()->shell(), edge, sense));
  // Both faces must share the edge, otherwise they would not be a pair to remove together.
  ASSERT_EQ(coedges_of(edge).size(), 2u);

  option_scope const leave_surfaces(auto_trim, 0);
  conclude_blend_one(data, sheet.get());
  EXPECT_EQ(live_entity_count(), entities);
  expect_solid(sheet, 1000);
}

}  // namespace

}  // namespace qel
