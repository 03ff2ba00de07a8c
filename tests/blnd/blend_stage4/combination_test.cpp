// Stages two to four, on sheets that are cut from ready-made solids and marked as stage one would mark them.
#include <gtest/gtest.h>

#include <algorithm>

#include "blnd/blend_attrib/const_round.hpp"
#include "blnd/blend_attrib/spring_markers.hpp"
#include "blnd/blend_stage2/stage_three.hpp"
#include "blnd/blend_stage2/stage_two.hpp"
#include "blnd/blend_stage4/self_intersections.hpp"
#include "blnd/blend_stage4/stage_four.hpp"
#include "blnd/blend_util_error/blend_messages.hpp"
#include "kernel/base/maths.hpp"
#include "kernel/base/version.hpp"
#include "kernel/geometry/surface.hpp"
#include "kernel/model/api_frame.hpp"
#include "kernel/model/copy.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/checker.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/euler.hpp"
#include "kernel/topology/mass_properties.hpp"
#include "kernel/topology/tolerant.hpp"
#include "tests/support/shapes.hpp"

namespace qel {

namespace {

constexpr char const* cube = "block 0 0 0 10 10 10";
// The arc from (10, 8) to (8, 10) passes (9.6, 9.2), which is 1.6 and 1.2 from the centre (8, 8),
// so its radius is 2.
constexpr char const* rounded_cube = "prism 0 10 0 0 10 0 10 8 via 9.6 9.2 8 10 0 10";

// The curved faces of the solid, as the round of the edge.
BODY* sheet_for(EDGE* blended, std::string const& solid) {
  BODY* const sheet = shape_from(solid).release();
  auto* const round = new ATTRIB_CONST_ROUND(blended, 2.0);
  for (FACE* face : faces_of(sheet)) {
    if (is_PLANE(face->geometry())) kf(face);
  }
  FACE* const face = faces_of(sheet).front();
  new ATTRIB_EXPBLEND(face, round, bl_ed_convex);
  for (EDGE* edge : edges_of(face)) {
    // An edge is a spring when its middle lies on the surface of a face beside the blended edge.
    // For the rounded cube these are the lines at (10, 8) and (8, 10); the arcs at the two ends
    // bulge away from both planes and stay unmarked.
    for (COEDGE* side : coedges_of(blended)) {
      if (side->face()->geometry()->equation().test_point_tol(edge_mid_pos(edge)))
        new ATTRIB_SPRING(slope_continuous, edge, side->face(), nullptr, nullptr, nullptr, side);
    }
  }
  return sheet;
}

// Uses up the sheet when it succeeds, so callers pass it without an owner. A caller that expects
// failure has to keep ownership of it.
outcome combine(BODY* sheet, BODY* blank) {
  return bulletin_block([&] {
    BODY* const graph = blend_stage_two(sheet, blank);
    // Stage four needs the blend faces, so they are listed while they can still be reached through
    // the sheet.
    ENTITY_LIST faces(faces_of(sheet));
    blend_stage_three(graph, sheet, blank, NULL_REF);
    blend_stage_four(blank, faces, false, QELresabs);
  });
}

long count_smooth_edges(BODY const* body) {
  return std::ranges::count(edges_of(body), edge_cvty_tangent, &EDGE::get_convexity);
}

// Besides validity and volume, this asks that no attribute of the blend is left behind. Start
// vertices are enough, since in a closed loop the end of one coedge is the start of the next.
void expect_finished(BODY const* body, double volume) {
  check_report const report = check_body_validity(body);
  EXPECT_TRUE(report.ok()) << report;
  EXPECT_NEAR(body_volume(body), volume, 1e-6);
  for (COEDGE const* coedge : coedges_of(body)) {
    for (ENTITY const* entity :
         std::initializer_list<ENTITY const*>{coedge, coedge->edge(), coedge->start(), coedge->face()})
      EXPECT_EQ(entity->attrib(), nullptr) << entity->attrib()->type_name();
  }
}

TEST(Combination, SewsTheSheetInAndMarksItsSprings) {
  struct {
    char const *blank, *solid;
    QELposition on_edge;
    double volume;
    long smooth_edges;
  } const cases[] = {
      {cube, rounded_cube, {10, 10, 5}, 960 + 10 * QEL_PI, 2},
      // A spring along an edge of the blank leaves that edge sharp.
      {"block 8 0 0 10 10 10", rounded_cube, {10, 10, 5}, 160 + 10 * QEL_PI, 1},
      {cube, "prism 0 10 0 0 10 0 via 8 6 0 10", {10, 10, 5}, 250 * QEL_PI, 0},
  };
  // Counted before any body exists and again after the loops have freed theirs, so a sheet or
  // graph left over from any case shows up.
  long const entities = live_entity_count();
  for (OrvoVersion const version : {OrvoVersion(), OrvoVersion(14, 0, 0), OrvoVersion(10, 0, 0)}) {
    orvo_version_span const span(version);
    for (auto const& each : cases) {
      SCOPED_TRACE(testing::Message() << each.blank << " at version " << version.major_number());
      owned_body const blank = shape_from(each.blank);
      ASSERT_TRUE(combine(sheet_for(sharp_edge_at(blank.get(), each.on_edge), each.solid), blank.get()).ok());
      expect_finished(blank.get(), each.volume);
      EXPECT_EQ(count_smooth_edges(blank.get()), each.smooth_edges);
    }
  }
  EXPECT_EQ(live_entity_count(), entities);
}

TEST(Combination, KeepsVoidsAndOtherLumps) {
  owned_body const blank = shape_from("block 0 0 0 10 10 10; block 2 2 2 4 4 4; subtract; block 20 0 0 21 1 1; unite");
  ASSERT_TRUE(combine(sheet_for(sharp_edge_at(blank.get(), {10, 10, 5}), rounded_cube), blank.get()).ok());
  // The cube gives 1000, the void takes 8 and the far block adds 1, then the round takes 40 - 10
  // pi. The shells are the outside of the cube, the void and the far block.
  expect_finished(blank.get(), 953 + 10 * QEL_PI);
  EXPECT_EQ(shells_of(blank.get()).size(), 3u);
}

TEST(Combination, CarriesTolerancesOver) {
  for (bool const in_sheet : {true, false}) {
    owned_body const blank = shape_from("block 8 0 0 10 10 10");
    BODY* const sheet = sheet_for(sharp_edge_at(blank.get(), {10, 10, 5}), rounded_cube);
    for (EDGE* edge : edges_of(in_sheet ? sheet : blank.get())) replace_edge_with_tedge(edge, 1e-4);
    // Making the blank's edges tolerant replaces the blended edge after the sheet was marked. The
    // round has to have moved to the new edge, and the springs give up the coedges they noted
    // earlier, so the stages must manage without them.
    if (!in_sheet) {
      FACE const* const face = faces_of(sheet).front();
      ASSERT_TRUE(is_TEDGE(find_expblend_attrib(face)->imp_blend()->owner()));
      for (EDGE const* edge : edges_of(face)) {
        if (ATTRIB_SPRING* const spring = find<ATTRIB_SPRING>(edge)) spring->set_bl_coedge(nullptr);
      }
    }
    ASSERT_TRUE(combine(sheet, blank.get()).ok());
    expect_finished(blank.get(), 160 + 10 * QEL_PI);
  }
}

TEST(Combination, RefusesASheetThatMissesTheBlank) {
  owned_body const blank = shape_from("block 20 20 0 30 30 10");
  owned_body const sheet(sheet_for(sharp_edge_at(blank.get(), {30, 30, 5}), rounded_cube));
  EXPECT_EQ(combine(sheet.get(), blank.get()).error_number(), BL_EMPTY_INT_GRAPH);
}

TEST(Combination, FindsBlendsWhoseEdgesCross) {
  // The holes have radius 2 and centres 5 apart, which leaves a gap of 1 between them.
  owned_body const body = shape_from("block 0 0 0 20 10 5; cylinder 5 5 -1 5 5 6 2; grid 2 1 5 0; subtract");
  std::vector<FACE*> walls = faces_of(body.get());
  std::erase_if(walls, [](FACE const* face) { return is_PLANE(face->geometry()); });
  ENTITY_LIST intersecting;
  check_for_self_int_faces(ENTITY_LIST(walls), intersecting);
  EXPECT_TRUE(intersecting.empty());

  for (EDGE* rim : edges_of(walls.front())) {
    // Nothing fixes which hole comes first in the list, so the direction is worked out from the
    // middles of the rims.
    QELvector const towards = edge_mid_pos(edges_of(walls.back()).front()).x() > edge_mid_pos(rim).x()
                                  ? QELvector(2, 0, 0)
                                  : QELvector(-2, 0, 0);
    transform_entity(rim, translate_transf(towards));
  }
  // The moved rims now have centres 3 apart, less than the two radii together, so they cross those
  // of the other hole. Only the rims moved; the walls stay where they were.
  check_for_self_int_faces(ENTITY_LIST(walls), intersecting);
  EXPECT_EQ(intersecting.count(), 4);
  int count = intersecting.count();
  EXPECT_FALSE(blend_rbi(count, intersecting, body.get()));
}

}  // namespace

}  // namespace qel
