/*
 * Blends equal blocks with the reuse of freed memory off and then on, and compares how many
 * requests reach the counting allocator. Switching it off again must give back whatever was held.
 */
#include "kernel/base/freed_memory.hpp"

#include <gtest/gtest.h>

#include "blnd/blending.hpp"
#include "kernel/model/bulletin_board.hpp"
#include "kernel/model/deletion.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/primitives.hpp"
#include "tests/blnd/blend_fix/allocation_trap.hpp"
#include "tests/runner/blend_calls.hpp"

namespace qel {

namespace {

long requests_of_a_blend() {
  BODY* const block = make_block({0, 0, 0}, {10, 10, 10});
  long const before = allocations_made();
  EXPECT_TRUE(api_blend_edges(ENTITY_LIST{edges_of(block).front()}, 2.0).ok());
  long const made = allocations_made() - before;
  delete_body(block);
  // Opens and closes a board at once, so that the deleted block is let go and does not count as
  // alive.
  bulletin_board().keep();
  return made;
}

}  // namespace

TEST(FreedMemory, IsUsedAgainAndGivenBack) {
  scenarios::started_library const library;
  requests_of_a_blend();  // Leaves behind what is made once.
  long const requested = requests_of_a_blend();
  long const alive = allocations_alive();

  reuse_freed_memory(true);
  // Fills the store of freed blocks, from which the next call can then draw.
  requests_of_a_blend();
  long const requested_again = requests_of_a_blend();
  reuse_freed_memory(false);

#ifdef __SANITIZE_ADDRESS__
  // Under the address sanitizer more than half of the requests must still arrive; otherwise,
  // below, fewer than a fifth may. Of 1000 that means over 500, or under 200.
  EXPECT_GT(2 * requested_again, requested);
#else
  EXPECT_LT(5 * requested_again, requested);
#endif
  EXPECT_EQ(allocations_alive(), alive);
}

}  // namespace qel
