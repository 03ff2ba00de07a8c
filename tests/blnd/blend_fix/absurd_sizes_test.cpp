// Every length and angle that an operation takes, at values that no sensible caller would give.
#include <gtest/gtest.h>

#include <cmath>
#include <functional>
#include <limits>

#include "blnd/blending.hpp"
#include "kernel/model/bulletin_board.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/save_restore.hpp"
#include "kernel/topology/checker.hpp"
#include "tests/runner/blend_calls.hpp"
#include "tests/support/shapes.hpp"

namespace qel {

namespace {

using limits = std::numeric_limits<double>;

// denorm_min is above zero but vanishes when added to an ordinary coordinate, and 1e300 is finite
// but its square overflows to infinity. Comparisons with NaN are false, so a test such as size <=
// 0 does not catch it.
constexpr double absurd[] = {0,
                             -1,
                             -1e300,
                             limits::denorm_min(),
                             1e-6,
                             3e-6,
                             1e-4,
                             1e9,
                             1e300,
                             limits::infinity(),
                             -limits::infinity(),
                             limits::quiet_NaN()};

// One operation with a single size left open. The call works on entities it has captured, which
// must belong to the body given to expect_refusal_or_valid_body.
struct request {
  char const* name;
  std::function<outcome(double)> call;
};

// Marks stay on the body when their fix fails, so they are undone with it.
outcome mark_and_fix(ENTITY_LIST const& entities, std::function<outcome()> const& mark) {
  // Opened before the marks are set, so that leaving without keep() undoes the marks together with
  // the fix. When called from expect_refusal_or_valid_body it lies inside that function's own
  // board, which later undoes even what is kept here.
  bulletin_board board;
  outcome result = mark();
  // A refused mark skips the fix, and the caller gets that refusal as the result.
  if (result.ok()) result = api_fix_blends(entities);
  if (result.ok()) board.keep();
  return result;
}

// Tries each request with each size on the same body. A success must leave a valid body, and a
// refusal must leave the saved text exactly as it was.
void expect_refusal_or_valid_body(BODY* body, std::initializer_list<request> requests) {
  std::string const before = save_to_string(body);
  for (request const& each : requests) {
    for (double const size : absurd) {
      SCOPED_TRACE(testing::Message() << each.name << ' ' << size);
      // Never kept, so the body is rolled back at the end of each pass. Without it a successful
      // blend would stay, and the next size would meet a shape that `before` does not describe.
      bulletin_board undone;
      if (each.call(size).ok()) {
        // NaN is the one size that must be refused. Zero, negative or infinite sizes may succeed
        // as long as the body stays valid.
        EXPECT_FALSE(std::isnan(size));
        check_report const report = check_body_validity(body);
        EXPECT_TRUE(report.ok()) << report;
      } else {
        // `undone` is still open here, so the failed call must have cleaned up by itself.
        // Comparing inside EXPECT_TRUE keeps a failure from printing both texts in full.
        EXPECT_TRUE(save_to_string(body) == before);
      }
    }
  }
}

TEST(AbsurdSizes, OnAnEdge) {
  scenarios::started_library const library;
  // The block takes away the half with x < 0. Of the top's edges, (0, 0, 10) picks the straight
  // one and (8, 0, 10) the arc, so each request is tried on a line and on a circle.
  owned_body const body = shape_from("cylinder 0 0 0 0 0 10 8; block -9 -9 -1 0 9 11; subtract");
  for (QELposition const& middle : {QELposition(0, 0, 10), QELposition(8, 0, 10)}) {
    // Found once and used for every request and size, which relies on each rollback bringing the
    // same edge back.
    ENTITY_LIST const edge{sharp_edge_at(body.get(), middle)};
    // The radius stays 1, and of each pair of arguments just the first varies, against 2, 0 and 0
    // in the second. The requests below vary one of the three at a time, so a failure points to
    // one argument.
    auto const stopped = [&](double setback, double difference, double angle) {
      return mark_and_fix(edge, [&] {
        return api_set_const_rounds(edge, 1, setback, 2, difference, 0, /*start_sb_diff_set=*/true,
                                    /*end_sb_diff_set=*/true, angle, 0);
      });
    };
    expect_refusal_or_valid_body(
        body.get(),
        {{"round", [&](double size) { return api_blend_edges(edge, size); }},
         {"chamfer", [&](double size) { return api_chamfer_edges(edge, size); }},
         {"right range", [&](double size) { return api_chamfer_edges(edge, 1, size); }},
         {"set round",
          [&](double size) { return mark_and_fix(edge, [&] { return api_set_const_rounds(edge, size); }); }},
         {"set chamfer",
          [&](double size) { return mark_and_fix(edge, [&] { return api_set_const_chamfers(edge, size, 1); }); }},
         {"setback", [&](double size) { return stopped(size, 0, 0); }},
         {"setback difference", [&](double size) { return stopped(2, size, 0); }},
         {"stop angle", [&](double size) { return stopped(2, 0, size); }}});
  }
}

TEST(AbsurdSizes, AtACorner) {
  scenarios::started_library const library;
  owned_body const body = shape_from("block 0 0 0 10 10 10");
  VERTEX* const vertex = vertex_at(body.get(), {});
  std::vector<EDGE*> const legs = edges_around(vertex);
  ENTITY_LIST const edges(legs);
  // The vertex mark has to be fixed together with the rounds that meet there, so the list holds
  // the legs and the vertex.
  ENTITY_LIST corner = edges;
  corner.add(vertex);
  // Rounds of radius 1 go on the legs before the vertex gets its mark. Both are set inside the
  // lambda, so the board of mark_and_fix covers them both.
  auto const patched = [&](std::function<outcome()> const& mark_vertex) {
    return mark_and_fix(corner, [&] { return api_set_const_rounds(edges, 1).ok() ? mark_vertex() : outcome(); });
  };
  // The last request varies a direction and not a length: at -1 the vector is (-1, -1, -1), along
  // the diagonal out of the block, while at 1e300 the other two components vanish beside the
  // first.
  expect_refusal_or_valid_body(
      body.get(),
      {{"rounds", [&](double size) { return api_blend_edges(edges, size); }},
       {"chamfers", [&](double size) { return api_chamfer_edges(edges, size); }},
       {"bulge", [&](double size) { return patched([&] { return api_set_vblend(vertex, size, 3); }); }},
       {"automatic bulge", [&](double size) { return patched([&] { return api_set_vblend_auto(vertex, size); }); }},
       {"setback", [&](double size) { return patched([&] { return api_set_vblend(vertex, 1, size); }); }},
       {"vertex chamfer", [&](double size) { return api_chamfer_vertex(vertex, size); }},
       {"one leg", [&](double size) { return api_chamfer_vertex(vertex, 1, legs[0], size, legs[1], 1, legs[2]); }},
       {"vertex list", [&](double size) { return api_chamfer_vertices({vertex}, size); }},
       {"flat", [&](double size) { return api_chamfer_vertex(vertex, size, QELvector()); }},
       {"normal", [&](double size) { return api_chamfer_vertex(vertex, 1, QELvector(size, -1, -1)); }}});
}

TEST(AbsurdSizes, AtAnApex) {
  scenarios::started_library const library;
  // The radius goes from 5 down to 0, so one conical face comes to a point and no three legs meet
  // there as they do at the corner of a block.
  owned_body const body = shape_from("cone 0 0 0 0 0 10 5 0");
  VERTEX* const apex = vertex_at(body.get(), {0, 0, 10});
  expect_refusal_or_valid_body(
      body.get(), {{"vertex chamfer", [&](double size) { return api_chamfer_vertex(apex, size); }},
                   {"flat", [&](double size) { return api_chamfer_vertex(apex, size, QELvector(0, 0, 1)); }}});
}

TEST(AbsurdSizes, VertexChamferTakesOnlyWhatLiesInItsCorner) {
  scenarios::started_library const library;
  // Both cylinders enter through the bottom face, ending at height 1 and at height 9, so their
  // walls join the block's own faces. The sphere's centre is 1 from the nearest faces and its
  // radius 0.5, so it is a closed void that touches none of them, and the chamfer has to be
  // refused.
  struct {
    char const* hollow;
    bool made;
  } const cases[] = {
      {"cylinder 1 1 -1 1 1 1 0.5", true}, {"cylinder 1 1 -1 1 1 9 0.5", true}, {"sphere 1 1 1 0.5", false}};
  for (auto const& [hollow, made] : cases) {
    owned_body const body = shape_from(std::string("block 0 0 0 10 10 10; ") + hollow + "; subtract");
    EXPECT_EQ(api_chamfer_vertex(vertex_at(body.get(), {}), 6).ok(), made) << hollow;
  }
}

}  // namespace

}  // namespace qel
