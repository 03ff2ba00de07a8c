// What a mitre notes of its sheets, and does to their edges.
#include <gtest/gtest.h>

#include "blnd/blend_stage1_protoend_mitring/mitre_cap_records.hpp"
#include "blnd/blend_stage1_protoend_mitring/src/mitre_edge_utilities.hpp"
#include "kernel/model/api_frame.hpp"
#include "kernel/model/ranges.hpp"
#include "tests/support/expectations.hpp"

namespace qel {
namespace {

TEST(mitre_caps, are_made_once_for_each_chain) {
  owned_body const body = shape_from("block 0 0 0 10 10 10");
  std::vector<COEDGE*> const coedges = coedges_of(body.get());
  bl_mitre_cap_info first(coedges[0], at_start, coedges[0]->partner(), true);
  // Shares its first coedge with the record above and differs only in the end, which is not enough
  // to keep the two apart.
  bl_mitre_cap_info again(coedges[0], at_end, coedges[0]->partner(), true);
  bl_mitre_cap_info apart(coedges[1], at_start, coedges[1]->partner(), true);
  bl_mitre_cap_info* const records[] = {&first, &again, &apart};
  std::vector<bl_mitre_cap_info*> merged;
  // Merging keeps the first record for a coedge, in the order given. A later duplicate is left out
  // of the result and made inactive.
  EXPECT_TRUE(bl_merge_mitre_cap_info(records, merged));
  EXPECT_EQ(merged, (std::vector{&first, &apart}));
  EXPECT_FALSE(again.active);
}

// The edge on top of one block is split where that of its neighbour begins.
TEST(mitre_edges, are_split_at_the_corner_of_the_other_sheet) {
  owned_body const split = shape_from("block 0 0 0 20 10 10"),
                   other = shape_from("prism 0 10 0 0 12 0 20 0 20 10 0 10");
  // The two coedges of an edge run in opposite directions, so when the first has the wrong sense
  // its partner has the right one.
  auto const coedge_at = [](owned_body const& body, QELposition const& point, relative_sense sense) {
    COEDGE* const coedge = sharp_edge_at(body.get(), point)->coedge();
    return coedge->sense() == sense ? coedge : coedge->partner();
  };
  COEDGE* const whole = coedge_at(split, {5, 0, 10}, FORWARD);
  COEDGE const* const beyond = coedge_at(other, {16, 0, 10}, FORWARD);
  // Exactly one of the two coedges starts at x = 12, and its start is the place where the long
  // edge has to be cut.
  COEDGE const* const corner = beyond->start_pos().x() == 12 ? beyond : beyond->partner();
  ASSERT_OK(api_frame("split", nullptr, [&] { bl_split_edge(whole, corner); }));
  // A block has 12 edges and the cut adds one. The volume stays 20 * 10 * 10.
  EXPECT_EQ(edges_of(split.get()).size(), 13u);
  expect_solid(split, 2000);
}

}  // namespace
}  // namespace qel
