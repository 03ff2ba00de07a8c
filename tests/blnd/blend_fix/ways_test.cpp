/*
 * Checks in which order try_ways goes through a table of ways, which error it reports and what the
 * retry option holds back. The runs of `scripted` return prepared records and add a letter to
 * `ran`, so "ac" shows that the second way was passed over. The last test blends a solid and
 * limits the work spent before it is refused.
 */
#include "blnd/blend_fix/ways.hpp"

#include <gtest/gtest.h>

#include <string>

#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_init/blend_options.hpp"
#include "blnd/blending.hpp"
#include "kernel/geometry/surf_int_cur.hpp"
#include "kernel/model/ranges.hpp"
#include "tests/support/shapes.hpp"

namespace qel {

namespace {

// Three ways, of which the last has no condition but the allowance. Each answers what it was given.
struct scripted {
  // The tests fill these three by position, as in {{7}, {0}, {0}}. That needs an aggregate, so the
  // type must not get a constructor.
  run_record as_asked, otherwise, last;

  static constexpr char const* title = "a test";
  failed_runs tried{};
  std::string ran{};

  bool has_failed_with_seven() const { return tried.told.code() == 7; }
  bool may_be_tried() const { return true; }
  run_record run_as_asked() { return note('a', as_asked); }
  run_record run_otherwise() { return note('b', otherwise); }
  run_record run_last() { return note('c', last); }

 private:
  run_record note(char name, run_record const& made) {
    ran += name;
    return made;
  }
};

// The second way opens after error 7 alone but ignores the allowance; the third is always willing
// but needs it. The third does not tell its error, so a failure there leaves the earlier one
// standing.
constexpr way<scripted> ways[] = {
    {"as asked", always, &scripted::run_as_asked, tells_its_error},
    {"otherwise", &scripted::has_failed_with_seven, &scripted::run_otherwise, tells_its_error, at_any_cost},
    {"last", &scripted::may_be_tried, &scripted::run_last},
};

// Taken by value, so each call starts with an empty `ran`.
void expect(scripted request, std::string const& ran, int code) {
  EXPECT_EQ(try_ways(ways, request).error_number(), code) << ran;
  EXPECT_EQ(request.ran, ran);
}

}  // namespace

TEST(ways, are_tried_in_turn_until_one_succeeds) {
  expect({{0}, {0}, {0}}, "a", 0);
  expect({{7}, {0}, {0}}, "ab", 0);
  expect({{5}, {0}, {0}}, "ac", 0);
  expect({{7}, {8}, {9}}, "abc", 8);
  expect({{5}, {8}, {9}}, "ac", 5);
  // A final result ends the search at once, even though 7 would have opened the second way.
  expect({{.result = 7, .is_final = true}, {0}, {0}}, "a", 7);
  // A provisional success lets the search go on. The last way fails with 4, so the success stands
  // and the code is 0.
  expect({{.result = 0, .is_provisional = true}, {0}, {4}}, "ac", 0);
}

TEST(ways, need_an_allowance_unless_they_ignore_it) {
  option_scope const single(bl_retry_allow, 0);
  // Without the allowance the second way still runs, but the last does not, although it would have
  // succeeded.
  expect({{7}, {8}, {0}}, "ab", 8);
  expect({{5}, {0}, {0}}, "a", 5);
}

// The gussets are thinner than the rounds of both their sides, which takes long to find out where they end.
TEST(ways, are_given_up_soon_where_none_can_succeed) {
  // Counts solved points and not seconds, so the limit does not depend on the speed of the
  // machine.
  constexpr long most_points = 1000000;
  owned_body const bracket = shape_from(
      "block 0 0 0 60 4 40; block 0 0 24 60 34 30; unite;"
      "hull 10 4 24 12.5 4 24 10 24 24 12.5 24 24 10 4 2 12.5 4 2; unite;"
      "hull 47.5 4 24 50 4 24 47.5 24 24 50 24 24 47.5 4 2 50 4 2; unite");
  ENTITY_LIST edges;
  for (EDGE* edge : edges_of(bracket.get())) {
    if (is_sharp(edge)) edges.add(edge);
  }
  ASSERT_TRUE(api_initialize_blending().ok());
  long const before = solved_curve_points();
  EXPECT_EQ(api_blend_edges(edges, 1.5).error_number(), BL_BAD_VBL_BNDRY);
  EXPECT_LT(solved_curve_points() - before, most_points);
}

}  // namespace qel
