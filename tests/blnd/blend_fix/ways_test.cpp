#include "blnd/blend_fix/ways.hpp"

#include <gtest/gtest.h>

#include <string>

#include "blnd/blend_util_init/blend_options.hpp"

namespace qel {

namespace {

// Three ways, of which the last has no condition but the allowance. Each answers what it was given.
struct scripted {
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

constexpr way<scripted> ways[] = {
    {"as asked", always, &scripted::run_as_asked, tells_its_error},
    {"otherwise", &scripted::has_failed_with_seven, &scripted::run_otherwise, tells_its_error, at_any_cost},
    {"last", &scripted::may_be_tried, &scripted::run_last},
};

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
  expect({{.result = 7, .is_final = true}, {0}, {0}}, "a", 7);
  expect({{.result = 0, .is_provisional = true}, {0}, {4}}, "ac", 0);
}

TEST(ways, need_an_allowance_unless_they_ignore_it) {
  option_scope const single(bl_retry_allow, 0);
  expect({{7}, {8}, {0}}, "ab", 8);
  expect({{5}, {0}, {0}}, "a", 5);
}

}  // namespace qel
