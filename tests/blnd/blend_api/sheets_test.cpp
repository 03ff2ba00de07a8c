// Sheets that the language of scenarios cannot make.
#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <string>

#include "blnd/blending.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/checker.hpp"
#include "kernel/topology/euler.hpp"
#include "kernel/topology/mass_properties.hpp"
#include "kernel/topology/primitives.hpp"
#include "tests/runner/blend_calls.hpp"
#include "tests/support/shapes.hpp"

namespace qel {
namespace {

double area(BODY const* body) {
  double total = 0.0;
  for (FACE const* face : faces_of(body)) total += face_area(face);
  return total;
}

// The edges are looked up by position before the first of them is blended, then all are fixed by
// one call. A failed ASSERT leaves this helper only, and the test that called it goes on.
void round_edges(BODY* body, std::initializer_list<QELposition> places, double radius) {
  ENTITY_LIST edges;
  for (QELposition const& place : places) edges.add(sharp_edge_at(body, place));
  ASSERT_TRUE(api_set_const_rounds(edges, radius).ok());
  outcome const fixed = api_fix_blends(edges);
  EXPECT_TRUE(fixed.ok()) << fixed.message();
  EXPECT_TRUE(check_body_validity(body).ok()) << check_body_validity(body);
}

TEST(sheets, keep_their_sides_beside_a_solid) {
  scenarios::started_library const library;
  std::array const places{QELposition(0, 0, 5), QELposition(30, 0, 5)};
  for (bool const solid_first : {true, false}) {
    SCOPED_TRACE(solid_first);
    owned_body const body = shape_from("block 0 0 0 10 10 10");
    combine_bodies(body.get(), shape_from("wall 0 10 20 0 30 0 30 10").release());
    // The flag serves as an index: true gives places 0 and 1, the block's edge first; false gives
    // 1 and 0, the wall's edge first.
    round_edges(body.get(), {places[!solid_first], places[solid_first]}, 1);
    // The block has 6 faces and a round, the wall 2 faces and a round: 7 + 3 = 10. The wall's
    // three are the double-sided ones.
    EXPECT_EQ(faces_of(body.get()).size(), 10U);
    EXPECT_EQ(std::ranges::count(faces_of(body.get()), double_sided, &FACE::sides), 3);
  }
}

// Any of its faces may have its outside on the other side.
TEST(sheets, are_blended_alike_whichever_way_their_faces_lie) {
  scenarios::started_library const library;
  std::string const shape = "block 0 0 0 10 10 10; open 5 5 0";
  double wanted = 0.0;
  // Pass -1 turns no face and sets the wanted area, so it must come first. Passes 0 to 4 turn one
  // face each of the five that the opened block has.
  for (int turned = -1; turned < 5; ++turned) {
    SCOPED_TRACE(turned);
    owned_body const body = shape_from(shape);
    if (turned >= 0) reverse_face(faces_of(body.get())[turned]);
    round_edges(body.get(), {{5, 0, 10}, {0, 5, 10}}, 1);
    if (turned < 0) wanted = area(body.get());
    EXPECT_NEAR(area(body.get()), wanted, 1e-6);
  }
}

}  // namespace
}  // namespace qel
