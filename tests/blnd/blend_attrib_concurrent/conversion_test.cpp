/*
 * Checks that ordinary marks for rounds and chamfers can be turned into concurrent ones without
 * changing the blend they stand for. Marks are set through the blending calls, converted while the
 * option "blend_concurrent" is on, and then inspected, rolled back or fixed. The conversion needs
 * the option, but the later fix does not. A body has to be gone before blending is terminated, so
 * the fixture drops its own in TearDown.
 */
#include <gtest/gtest.h>

#include <functional>

#include "blnd/blend_attrib_concurrent/blend_definition.hpp"
#include "blnd/blend_attrib_concurrent/concurrent_blend.hpp"
#include "blnd/blending.hpp"
#include "kernel/base/options.hpp"
#include "kernel/model/bulletin_board.hpp"
#include "kernel/model/copy.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/save_restore.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/mass_properties.hpp"
#include "tests/support/shapes.hpp"

namespace qel {

namespace {

class ConcurrentConversion : public testing::Test {
 protected:
  // Edges are named by a point on them, so the pointers have to be looked up again for another
  // body.
  EDGE* edge(double x, double y, double z) const { return sharp_edge_at(body_.get(), {x, y, z}); }
  static ATTRIB_CONC_BLEND* converted(EDGE const* edge) { return find<ATTRIB_CONC_BLEND>(edge); }

  void SetUp() override { ASSERT_TRUE(api_initialize_blending().ok()); }
  void TearDown() override {
    body_.reset();
    EXPECT_TRUE(api_terminate_blending().ok());
  }

  owned_body body_ = shape_from("block 0 0 0 10 10 10");
};

TEST_F(ConcurrentConversion, ReplacesEachBlendByADefinitionOfItsSize) {
  EDGE* const rounded = edge(5, 0, 10);
  EDGE* const chamfered = edge(5, 10, 10);
  ASSERT_TRUE(api_set_const_rounds({rounded}, 2.0).ok());
  ASSERT_TRUE(api_set_const_chamfers({chamfered}, 1.0, 3.0).ok());
  option_scope const on(*find_option("blend_concurrent"), 1);
  std::string const before = save_to_string(body_.get());
  {
    bulletin_board board;
    // The edge in the middle carries no mark, and it must not stop the other two from being
    // converted.
    convert_to_conc_blends({rounded, edge(0, 5, 10), chamfered});
    ASSERT_TRUE(converted(rounded) && converted(chamfered));
    EXPECT_FALSE(find_ffblend_attrib(rounded));
    EXPECT_EQ(converted(rounded)->blend_size(true), 2.0);
    EXPECT_EQ(converted(rounded)->continuity(left_side), slope_continuous);
    // The chamfer was set as 1 and 3, yet side 0 has the 3: the order of the definition's sides is
    // not that of the arguments.
    EXPECT_EQ(converted(chamfered)->definition()->radius(0.0, 0), 3.0);
    EXPECT_EQ(converted(chamfered)->definition()->radius(0.0, 1), 1.0);
    EXPECT_EQ(converted(chamfered)->continuity(left_side), position_continuous);
  }
  // Leaving the block ends the bulletin board, and with it the conversion: the body must save to
  // the same text as before.
  EXPECT_EQ(save_to_string(body_.get()), before);
}

TEST_F(ConcurrentConversion, IsAllOrNothing) {
  EDGE* const first = edge(5, 0, 10);
  EDGE* const second = edge(5, 10, 10);
  ASSERT_TRUE(api_set_const_rounds({first}, 2.0).ok());
  // The option is not on yet, so this call leaves the mark as it was.
  convert_to_conc_blends({first});
  EXPECT_FALSE(converted(first));

  option_scope const on(*find_option("blend_concurrent"), 1);
  ASSERT_TRUE(api_set_var_blends({second}, 1.0, 2.0).ok());
  // The second edge has a variable round, which is not converted, and so the first must stay
  // unconverted too, although it would do by itself.
  convert_to_conc_blends({first, second});
  EXPECT_FALSE(converted(first));
}

TEST_F(ConcurrentConversion, OutlastsItsOption) {
  ENTITY_LIST const corner{edge(5, 0, 10), edge(0, 5, 10), edge(0, 0, 5)};
  ASSERT_TRUE(api_set_const_rounds(corner, 2.0).ok());
  {
    option_scope const on(*find_option("blend_concurrent"), 1);
    convert_to_conc_blends(corner);
  }
  ASSERT_TRUE(api_fix_blends(corner).ok());
  // The three edges meet at (0, 0, 10). Each loses 4 * (1 - pi / 4) over a length of 8, together
  // 20.602, and the corner loses 8 - 4 * pi / 3, or 3.811, which leaves 975.587.
  EXPECT_NEAR(body_volume(body_.get()), 975.58701389, 1e-5);
}

TEST_F(ConcurrentConversion, IsMadeAlikeOnceSavedCopiedOrMoved) {
  option_scope const on(*find_option("blend_concurrent"), 1);
  scoped_entity<TRANSFORM> const frame(
      new TRANSFORM(reflect_transf({1, 2, 3}) * scale_transf(4) * translate_transf({7, -8, 9})));
  std::function<void(owned_body&)> const changes[] = {
      [](owned_body&) {}, [](owned_body& body) { body.reset(restore_body_from_string(save_to_string(body.get()))); },
      [](owned_body& body) { body.reset(copy_body_from_body(body.get())); },
      [&](owned_body& body) { change_body_trans(body.get(), frame.get()); }};

  for (auto const& change : changes) {
    SCOPED_TRACE(&change - changes);
    owned_body changed = shape_from("block 0 0 0 10 10 10");
    ENTITY_LIST const chamfered{sharp_edge_at(changed.get(), {5, 10, 10})};
    ASSERT_TRUE(api_set_const_chamfers(chamfered, 1.0, 3.0).ok());
    convert_to_conc_blends(chamfered);
    change(changed);
    // Restoring or copying has replaced the body, so the old edge pointers are of no use and the
    // marked edge is searched for anew.
    std::vector<EDGE*> edges = edges_of(changed.get());
    std::erase_if(edges, [](EDGE const* edge) { return !converted(edge); });
    ASSERT_EQ(edges.size(), 1u);
    ASSERT_TRUE(api_fix_blends(ENTITY_LIST(edges)).ok());

    // The first change does nothing, and its result becomes the reference. The move leaves
    // `changed` empty, so that pass has nothing to compare.
    if (&change == changes) body_ = std::move(changed);
    if (!changed) continue;
    for (VERTEX const* vertex : vertices_of(changed.get())) {
      // Vertices are stored in the body's own frame. Only after applying its transform can they be
      // compared with the reference, which was never given another frame.
      QELposition const place = vertex->position() * get_owner_transf(changed.get());
      EXPECT_TRUE(same_point(vertex_at(body_.get(), place)->position(), place));
    }
  }
}

}  // namespace

}  // namespace qel
