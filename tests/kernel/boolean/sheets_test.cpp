// The Boolean with an open sheet for a tool: one that was made to fit, and a plane that cuts chosen faces.
#include <gtest/gtest.h>

#include <algorithm>
#include "kernel/base/maths.hpp"
#include "kernel/base/messages/boolean.hpp"
#include "kernel/boolean/boolean_api.hpp"
#include "kernel/boolean/face_face_int.hpp"
#include "kernel/model/api_frame.hpp"
#include "kernel/model/deletion.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/save_restore.hpp"
#include "kernel/splines/bs3_curve.hpp"
#include "kernel/topology/boxes.hpp"
#include "kernel/topology/checker.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/euler.hpp"
#include "kernel/topology/mass_properties.hpp"
#include "kernel/topology/primitives.hpp"
#include "kernel/topology/split_merge.hpp"
#include "kernel/topology/sweep.hpp"
#include "tests/support/shapes.hpp"

namespace qel {

namespace {

// A square of side 2 less a quarter disc of radius 2: 4 - π · 4 / 4.
constexpr double spandrel = 4 - QEL_PI;  // between a corner and its arc of radius 2

using face_test = bool (*)(FACE const*);

bool is_curved(FACE const* face) { return !is_PLANE(face->geometry()); }
// The flat ends of an upright prism have no height, so they pass as level, while its flat walls of
// height 10 do not.
bool is_curved_or_level(FACE const* face) { return is_curved(face) || get_face_box(face).z_range().length() < 1; }

// The solid gives faces that already fit each other. Those not wanted are killed, which leaves an
// open sheet with free edges.
owned_body sheet_from(std::string const& solid, face_test wanted) {
  owned_body sheet = shape_from(solid);
  for (FACE* face : faces_of(sheet.get())) {
    if (!wanted(face)) kf(face);
  }
  return sheet;
}

// As stage three of blending does it. Gives the number of edges of the graph.
std::size_t sew_in(BODY* sheet, BODY* blank) {
  for (FACE* face : faces_of(sheet)) {
    // Every face of the sheet is paired with every face of the blank before stage one runs.
    for (FACE* other : faces_of(blank)) new ATTRIB_FACEINT(face, other);
  }
  BODY* const graph = bool_stage_one_protected(sheet, blank);
  ENTITY_LIST edges = bool_stage_two(graph);
  // The edges are counted now, because the merging below can remove some of them.
  std::size_t const count = edges.count();
  // The list from the graph's attribute is needed here, so the graph may be lost only after this
  // stage.
  bool_stage_three(sheet, blank, edges, find<ATTRIB_INTGRAPH>(graph)->sl_list());
  graph->lose();
  bool_stage_four(edges, blank);

  ENTITY_LIST vertices, removed;
  // Merging the edges also collects the vertices that merge_vertex_list looks at below. Edges left
  // without a coedge bound no face any more and are lost in between.
  merge_edge_list(edges, vertices);
  for (EDGE* edge : edges.array<EDGE>()) {
    if (!edge->coedge()) edge->lose();
  }
  merge_vertex_list(vertices, nullptr, removed);
  return count;
}

TEST(FittedSheet, ReplacesTheFacesBeneathIt) {
  constexpr char const* cube = "block 0 0 0 10 10 10";
  // A round of radius 2 along an edge of length 10 takes 10 spandrels from the cube, and fills in
  // as much at the ell's inward corner. The two rounds of the narrow block share the axis through
  // (2, 8), so they end as one half-round and the body has 6 faces, not 7. On the cylinder, the
  // spandrel's centroid runs at radius 9.5533, which takes 2π · 9.5533 · 0.8584 ≈ 51.53 from
  // 1000π.
  struct {
    char const *blank, *solid;
    face_test wanted;
    std::size_t graph_edges, faces, edges, vertices;
    double volume;
  } const cases[] = {
      {cube, "prism 0 10 0 0 10 0 10 8 via 9.6 9.2 8 10 0 10", is_curved, 4, 7, 15, 10, 1000 - 10 * spandrel},
      {"prism 0 10 0 0 20 0 20 10 10 10 10 20 0 20", "prism 0 10 10 10 12 10 via 10.8 10.4 10 12", is_curved_or_level,
       6, 9, 21, 14, 3000 + 10 * spandrel},
      // The springs lie along edges.
      {cube, "prism 0 10 0 0 10 0 via 8 6 0 10", is_curved, 4, 5, 9, 6, 250 * QEL_PI},
      // Two rounds that use up the face between them.
      {"block 0 0 0 4 10 10", "prism 0 10 2 0 4 0 4 8 via 3.6 9.2 2 10; prism 0 10 0 0 1 0 2 10 via 0.4 9.2 0 8; unite",
       is_curved, 7, 6, 12, 8, 400 - 20 * spandrel},
      {"cylinder 0 0 0 0 0 10 10", "revolve 360 0 0 10 0 10 8 via 9.6 9.2 8 10 0 10",
       [](FACE const* face) { return is_TORUS(face->geometry()); }, 2, 4, 3, 3, 3090.0668138},
  };
  long const entities = live_entity_count();
  for (auto const& each : cases) {
    SCOPED_TRACE(each.solid);
    owned_body const blank = shape_from(each.blank);
    // The sheet is used up by the sewing, so its owner must let go of it first. The count of live
    // entities at the end shows that nothing of it is left over.
    BODY* const sheet = sheet_from(each.solid, each.wanted).release();
    std::vector<FACE*> const sheet_faces = faces_of(sheet);
    ASSERT_TRUE(bulletin_block([&] { EXPECT_EQ(sew_in(sheet, blank.get()), each.graph_edges); }).ok());

    check_report const report = check_body_validity(blank.get());
    EXPECT_TRUE(report.ok()) << report;
    EXPECT_EQ(faces_of(blank.get()).size(), each.faces);
    EXPECT_EQ(edges_of(blank.get()).size(), each.edges);
    EXPECT_EQ(vertices_of(blank.get()).size(), each.vertices);
    EXPECT_NEAR(body_volume(blank.get()), each.volume, 1e-6);
    // A face of the sheet must itself have moved into the blank, not a copy of it. The old
    // addresses are only compared here.
    EXPECT_TRUE(
        std::ranges::any_of(faces_of(blank.get()), [&](FACE* face) { return std::ranges::count(sheet_faces, face); }));
  }
  EXPECT_EQ(live_entity_count(), entities);
}

TEST(FittedSheet, MayEndOnTheBoundaryOfASheet) {
  // The blank is itself open: two walls of 10 by 10 that meet in a corner. The round takes a strip
  // 2 wide from each, 40 in all, and adds a quarter circle of length π over the height 10, which
  // gives 160 + 10π.
  owned_body const blank = shape_from("wall 0 10 0 0 10 0 10 10");
  ASSERT_TRUE(
      bulletin_block([&] { sew_in(shape_from("wall 0 10 8 0 via 9.2 0.4 10 2").release(), blank.get()); }).ok());
  check_report const report = check_body_validity(blank.get());
  EXPECT_TRUE(report.ok()) << report;
  EXPECT_NEAR(body_area(blank.get()), 160 + 10 * QEL_PI, 1e-8);
}

TEST(FittedSheet, IsLaidOnCurvedFacesAlongMarchedCurves) {
  for (std::string const blank_text : {"slab 0 0 60 60 20 22 23 20 22 32 28 22 21 27 33 23 20 22 24 21",
                                       "cylinder 0 30 10 60 30 10 20", "torus 30 0 10 30 9"}) {
    for (char const* drill : {"; cylinder 30 31 -15 30 31 50 4; subtract", "; cylinder 58 3 -15 58 3 50 5; subtract"}) {
      SCOPED_TRACE(blank_text + drill);
      owned_body const blank = shape_from(blank_text);
      // The same blank is really drilled, and of the result only the wall of the hole is kept as
      // the sheet.
      owned_body sheet = shape_from(blank_text + drill);
      // This is measured before the faces go. Sewing the wall into the undrilled blank must give
      // the volume of the drilled one.
      double const volume = body_volume(sheet.get());
      for (FACE* face : faces_of(sheet.get())) {
        // The wall of a hole is a reversed cone face. The sense is needed as well, because the
        // cylindrical blank has a forward cone face of its own.
        if (!is_CONE(face->geometry()) || face->sense() == FORWARD) kf(face);
      }
      ASSERT_TRUE(bulletin_block([&] { sew_in(sheet.release(), blank.get()); }).ok());
      check_report const report = check_body_validity(blank.get());
      EXPECT_TRUE(report.ok()) << report;
      EXPECT_NEAR(body_volume(blank.get()), volume, 1e-8 * volume);
    }
  }
}

TEST(FittedSheet, IsRefusedIfItFallsShort) {
  owned_body const blank = shape_from("block 0 0 0 10 10 10");
  // The round is 9 high on an edge of 10, so its upper end stops inside the walls and the graph
  // cannot close.
  owned_body const sheet = sheet_from("prism 0 9 0 0 10 0 10 8 via 9.6 9.2 8 10 0 10", is_curved);
  std::string const before = save_to_string(blank.get());
  // The sheet is not released here: after a refusal it still belongs to the test. The blank must
  // save to the same text as before.
  EXPECT_FALSE(bulletin_block([&] { sew_in(sheet.get(), blank.get()); }).ok());
  EXPECT_EQ(save_to_string(blank.get()), before);
}

TEST(SelectiveBoolean, CutsACornerOnlyIfTheWireCloses) {
  long const entities = live_entity_count();
  for (bool const unbounded : {false, true}) {
    for (std::size_t const chosen : {2, 3}) {
      owned_body const blank = shape_from("block 0 0 0 10 10 10");
      FACE* knife = nullptr;
      // The plane x + y + z = 27 cuts the three edges at the corner 3 away from it. The piece cut
      // off has the volume 3 · 3 · 3 / 6 = 4.5, which leaves 995.5.
      ASSERT_TRUE(api_make_planar_disk({9, 9, 9}, {1, 1, 1}, 20, knife, unbounded).ok());
      owned_body tool(make_sheet_body(knife));
      std::vector<FACE*> faces = faces_around(vertex_at(blank.get(), {10, 10, 10}));
      // Three faces meet at the corner. With only two of them the wire stays open, and completing
      // must fail without changing the block.
      faces.resize(chosen);

      ASSERT_TRUE(api_boolean_start(tool.get(), blank.get()).ok());
      // The two lists are matched item by item, so the one knife is repeated for each chosen face.
      ASSERT_TRUE(api_selectively_intersect(std::vector(chosen, knife), faces).ok());
      EXPECT_EQ(graph_edges_of(int_graph->wire()).size(), chosen);
      bool const cut = api_boolean_complete(INTERSECTION).ok();
      EXPECT_EQ(cut, chosen == 3);
      EXPECT_NEAR(body_volume(blank.get()), cut ? 995.5 : 1000, 1e-9);
      EXPECT_TRUE(check_body_validity(blank.get()).ok());
      if (!cut) continue;
      // Only a success takes over the tool. After a refusal it is still freed by its owner.
      std::ignore = tool.release();
      EXPECT_EQ(std::ranges::count(faces_of(blank.get()), knife), 1);
    }
  }
  // A completed or refused Boolean is over, so there is none left to complete.
  EXPECT_EQ(api_boolean_complete(UNION).error_number(), BOOL_NOT_STARTED);
  EXPECT_EQ(live_entity_count(), entities);
}

// A curve is laid on a plane, moved aside there and swept through a block, on whose top it leaves its image.
TEST(SelectiveBoolean, ImprintsASweptCurve) {
  // The heights vary, so this curve does not lie in a plane until it is projected along z onto z =
  // 20.
  QELposition const points[] = {{-5, 4, 12}, {3, 5, 13}, {8, 4, 11}, {15, 6, 12}};
  bs3_curve_ptr const wavy = bs3_curve_interp(points, {}, {});
  bs3_curve_ptr const flat = bs3_curve_project(wavy.get(), {0, 0, 1}, {0, 0, 20}, {0, 0, 1});
  // A direction that lies in the plane can carry no point onto it, so there is no result. An
  // offset far greater than the curve's bends is refused too.
  EXPECT_FALSE(bs3_curve_project(wavy.get(), {1, 0, 0}, {0, 0, 20}, {0, 0, 1}));
  EXPECT_FALSE(bs3_curve_offset_by_dist(flat.get(), 100, bs3_curve_left, {0, 0, 1}));
  bs3_curve_ptr aside = bs3_curve_offset_by_dist(flat.get(), 2, bs3_curve_left, {0, 0, 1});
  ASSERT_TRUE(aside);
  // The curve runs towards greater x, and with z up its left is the side of greater y.
  EXPECT_GT(aside->position(10).y(), flat->position(10).y());
  for (double const t : {1.0, 7.0, 13.0}) {
    QELposition foot;
    bs3_curve_perp(aside->position(t), flat.get(), nullptr, &foot);
    // The distance is measured to the nearest point of the flat curve, since equal parameters need
    // not lie opposite each other.
    EXPECT_NEAR(distance(aside->position(t), foot), 2, QELresabs);
  }

  EDGE* path = nullptr;
  ASSERT_TRUE(api_mk_ed_bs3_curve(aside.get(), path).ok());
  // From z = 20 the sweep goes down to -10, right through the block. It is square to the plane of
  // the curve, so the area is 30 times the length.
  owned_body const sheet(sweep_chain_vec_func(path, {0, 0, -30}));
  double const length = bs3_curve_length(aside.get());
  EXPECT_NEAR(face_area(faces_of(sheet.get()).front()), 30 * length, 1e-4 * length);
  EXPECT_TRUE(check_body_validity(sheet.get()).ok());

  owned_body const block = shape_from("block 0 0 0 10 10 10");
  std::vector<FACE*> const top{faces_around(vertex_at(block.get(), {10, 10, 10}))};
  // The other two faces at this corner have level normals, so the test on z singles out the top.
  auto const faces_up = [](FACE const* face) { return sg_get_face_normal(face, {5, 5, 10}).z() > 0.9; };
  FACE* const upper = *std::ranges::find_if(top, faces_up);
  FACE* const knife = faces_of(sheet.get()).front();
  ASSERT_TRUE(api_boolean_start(sheet.get(), block.get()).ok());
  // Only this pair is intersected, so the sheet leaves no mark on the walls and bottom that it
  // also passes through.
  ASSERT_TRUE(api_selectively_intersect({&knife, 1}, {&upper, 1}).ok());
  ASSERT_TRUE(api_imprint_complete(sheet.get(), block.get()).ok());
  // The image crosses the top from side to side and divides it in two: 6 + 1 faces, with the
  // volume unchanged.
  EXPECT_EQ(std::ranges::distance(faces_of(block.get())), 7);
  EXPECT_TRUE(check_body_validity(block.get()).ok());
  EXPECT_NEAR(body_volume(block.get()), 1000, 1e-9);
  // The path was made apart from the sheet and is not deleted with it.
  delete_entity(path);
}

}  // namespace

}  // namespace qel
