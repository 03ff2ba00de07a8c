/*
 * Exercises how a blend finds and keeps its geometry, how large a region it claims, and which side
 * a spring marker takes. A blend class with made-up springs stands in for a real one, so the tests
 * can count searches and tell left from right. The geometry search runs through the spine, spring
 * and surface overrides in turn, and its result is kept by the blend until a support changes. The
 * marker test feeds that same geometry into a segment.
 */
#include "blnd/blend_attrib/biblend_info.hpp"
#include "blnd/blend_attrib/blend_on_face.hpp"
#include "blnd/blend_attrib/const_round.hpp"
#include "blnd/blend_attrib/spring_markers.hpp"
#include "blnd/blend_util_error/blend_messages.hpp"
#include "blnd/blend_util_geom/blend_info.hpp"
#include "blnd/blend_util_geom/sections.hpp"
#include "kernel/base/version.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "tests/blnd/blend_attrib/marked_block.hpp"

namespace qel {

namespace {

using GeometryProtocol = leak_checked;

// Its left spring is a line along x, and its right one a point.
class counting_blend : public ATTRIB_FFBLEND {
  QEL_ENTITY_CLASS(counting_blend, ATTRIB_FFBLEND, "counting");

 public:
  explicit counting_blend(ENTITY* owner = nullptr) : ATTRIB_FFBLEND(owner) {}
  int searches = 0;

  ffblend_geom_ptr find_ffblend_spine(bool, bool, segend*, segend*, opt_ref<QELbox const>) override {
    ++searches;
    return make_handle<ffblend_geom>();
  }
  ffblend_geom_ptr find_ffblend_spring_curves(ffblend_geom* geom, bool, bool, segend*, segend*,
                                              opt_ref<QELbox const>) override {
    // The line is given along +x, yet the finished geometry is expected to run along -x, so the
    // search turns it after this call.
    geom->left_spring = point_cur(straight({0, 0, 0}, QELunit_vector(1, 0, 0)));
    geom->right_spring = point_cur(QELposition(1, 2, 3), 0.0);
    return geom;
  }
  ffblend_geom_ptr find_ffblend_surface(ffblend_geom* geom) override { return geom; }
  // The sides differ so that a marker's continuity reveals which side it was made for.
  bl_continuity continuity(blend_side side) const override {
    return side == left_side ? position_continuous : curvature_continuous;
  }

  ffblend_geom_ptr geometry() { return find_whole_geometry(); }
};
[[maybe_unused]] void counting_blend_FORCE_LINK();
QEL_ENTITY_DEFINE(counting_blend);

TEST_F(GeometryProtocol, GeometryIsFoundOnceUntilASupportChanges) {
  marked_block const block;
  auto* const blend = new counting_blend(block.edge);
  ffblend_geom_ptr const geom = blend->geometry();
  EXPECT_EQ(blend->geometry(), geom);
  EXPECT_EQ(blend->searches, 1);
  EXPECT_EQ(geom->left_spring.cur()->eval_direction(0.0), QELvector(-1, 0, 0));

  blend->set_left_face(block.back);
  // The blend has let go of its geometry, and only the handle in this test still holds it. The
  // next request therefore has to search again.
  EXPECT_EQ(geom->use_count(), 1);
  std::unique_ptr<blend_info> const info = blend->recompute_blend_geom({});
  EXPECT_EQ(blend->searches, 2);
  // The list holds left before right, and a spring that is a point fills spring_point instead of a
  // curve.
  EXPECT_TRUE(info->spring_list.at(0).spring_curve);
  EXPECT_EQ(info->spring_list.at(1).spring_point, QELposition(1, 2, 3));
}

TEST_F(GeometryProtocol, TheRegionHugsAClosedBlendAndRunsOutPastAnOpenEnd) {
  marked_block const block;
  set_const_round(block.edge, 1.0);
  ATTRIB_FFBLEND* const round = find_ffblend_attrib(block.edge);
  EXPECT_NEAR(round->lateral_size(block.edge->coedge()), 1.0, 1e-12);

  // The edge runs from x = 0 to 10 at y = 0, z = 10. Across it the box grows by 2, twice the
  // lateral size of 1, and along it by 1.1. With open ends it also reaches 1.1 past the far sides
  // of the block, y to 11.1 and z to -1.1, and x grows by 2 more.
  QELbox const closed = round->find_ffblend_region(/*open_at_start=*/false, /*open_at_end=*/false, nullptr, nullptr);
  EXPECT_TRUE(same_point(closed.low(), {-1.1, -2, 8}, 1e-4));
  EXPECT_TRUE(same_point(closed.high(), {11.1, 2, 12}, 1e-4));
  QELbox const open = round->find_ffblend_region(/*open_at_start=*/true, /*open_at_end=*/true, nullptr, nullptr);
  EXPECT_TRUE(same_point(open.low(), {-3.1, -2, -1.1}, 1e-4));
  EXPECT_TRUE(same_point(open.high(), {13.1, 11.1, 12}, 1e-4));

  // A blend that is a face already covers that face, and the section where it ends.
  segend section;
  section.left_intercept.pos = {-1, 5, 12};
  section.right_intercept.pos = {0, 5, 10};
  QELbox const made = (new ATTRIB_FBLEND(block.top))->find_ffblend_region(false, false, &section, nullptr);
  // The top face spans 0 to 10 at z = 10. The left intercept at {-1, 5, 12} stretches the box to x
  // = -1 and z = 12, and no margin is added.
  EXPECT_TRUE(same_point(made.low(), {-1, 0, 10}));
  EXPECT_TRUE(same_point(made.high(), {10, 10, 12}));
}

TEST_F(GeometryProtocol, ASpringMarkerTakesItsSideOfTheSegment) {
  marked_block const block;
  auto* const blend = new counting_blend(block.edge);
  ffsegment const segment(nullptr, blend, blend->left_face(), blend->right_face(), blend->geometry(), nullptr, nullptr);
  EDGE* const spring_edge = sharp_edge_at(block.body.get(), {5, 10, 0});
  // The right spring is a point, which cannot mark an edge. The failed attempt is rolled back, so
  // the edge is bare for the next one.
  EXPECT_EQ(failure_of([&] { new ATTRIB_SPRING(spring_edge, false, &segment); }), BL_POINT_CUR);
  auto const* const spring = new ATTRIB_SPRING(spring_edge, true, &segment);
  EXPECT_EQ(spring->lateral_face(), blend->left_face());
  EXPECT_EQ(spring->bl_coedge()->face(), blend->left_face());
  EXPECT_EQ(spring->continuity(), position_continuous);
  EXPECT_EQ(find_spring_attrib(spring_edge, block.edge), spring);

  // A neighbour finds it only once it has been taken over by this blend, or under an old version.
  EDGE* const neighbour = spring->bl_coedge()->next()->edge();
  EXPECT_FALSE(find_spring_attrib(spring_edge, neighbour));
  {
    orvo_version_span const old(OrvoVersion(14, 0, 0));
    EXPECT_EQ(find_spring_attrib(spring_edge, neighbour), spring);
  }
  new ATTRIB_PROP_BIBLEND_INFO(new ATTRIB_FFBLEND(neighbour), blend);
  EXPECT_EQ(find_spring_attrib(spring_edge, neighbour), spring);
}

}  // namespace

}  // namespace qel
