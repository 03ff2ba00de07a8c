// Curves against the boundary of a face, and faces against curves.
#include <gtest/gtest.h>

#include <algorithm>
#include "kernel/base/maths.hpp"
#include "kernel/boolean/boolean_api.hpp"
#include "kernel/boolean/edge_intersections.hpp"
#include "kernel/boolean/face_crossings.hpp"
#include "kernel/boolean/face_splitting.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/geometry/intcurve.hpp"
#include "kernel/model/bulletin_board.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/splines/bs3_curve.hpp"
#include "kernel/topology/boxes.hpp"
#include "kernel/topology/checker.hpp"
#include "kernel/topology/mass_properties.hpp"
#include "tests/support/shapes.hpp"

namespace qel {

namespace {

constexpr QELvector up(0, 0, 1);

// The highest low end of a box picks the top face. The walls reach the same height, but their
// boxes begin at the bottom: on the block from z = -1 to 0 the top has low z 0 and a wall has -1.
FACE* top_of(BODY const* body) {
  std::vector<FACE*> const faces = faces_of(body);
  return *std::ranges::max_element(faces, {}, [](FACE const* face) { return get_face_box(face).low().z(); });
}

// "out/in" for each crossing, with a star at a vertex.
std::string story_of(face_face_int const* crossings) {
  std::string story;
  for (face_face_int const& crossing : records_of(crossings)) {
    // At a vertex the crossing names two coedges, and they must follow each other directly in the
    // loop.
    if (crossing.at_vertex()) {
      EXPECT_EQ(crossing.entering->next(), crossing.leaving);
    }
    story += std::string(story.empty() ? "" : " ") + containment_name(crossing.before) + "/" +
             containment_name(crossing.after) + (crossing.at_vertex() ? "*" : "");
  }
  return story;
}

// Each curve is where an upright surface cuts the top face, so that it can be clipped either way.
TEST(FaceClipping, TellsTheSameStoryByCurveAndBySurface) {
  // All three bodies have their top in the plane z = 0, where the curves below are laid. The ell
  // has its inward corner at (10, 10).
  constexpr char const* square = "block 0 0 -1 10 10 0";
  constexpr char const* ell = "prism -1 0 0 0 20 0 20 10 10 10 10 20 0 20";
  constexpr char const* disk = "cylinder 0 0 -1 0 0 0 5";
  // The plane's normal (dy, -dx, 0) is level and square to the line, so the plane stands upright
  // and meets z = 0 in exactly that line.
  auto const line = [](double x, double y, double dx, double dy) {
    return std::pair<std::shared_ptr<curve>, std::shared_ptr<surface>>(new straight({x, y, 0}, {dx, dy, 0}),
                                                                       new plane({x, y, 0}, {dy, -dx, 0}));
  };
  // A cone of sine 0 and cosine 1 is an upright cylinder through the circle.
  auto const circle = [](double x, double y, double radius) {
    ellipse const base({x, y, 0}, up, {radius, 0, 0});
    return std::pair<std::shared_ptr<curve>, std::shared_ptr<surface>>(new ellipse(base), new cone(base, 0, 1));
  };
  // For example, the line y = 10 enters the ell in the middle of its left edge (out/in), begins to
  // run along an edge at the inward corner (in/on*) and leaves at the corner (20, 10) (on/out*). A
  // tangency has the same word on both sides, as in/in or out/out.
  struct {
    char const* body;
    decltype(line(0, 0, 0, 0)) cut;
    char const* story;
  } const cases[] = {
      {square, line(0, 2, 1, 0), "out/in in/out"},
      {square, line(0, 12, 1, 0), ""},
      {square, line(0, 0, 1, 1), "out/in* in/out*"},
      {square, line(0, 0, 1, -1), "out/out*"},
      {square, line(0, 0, 1, 0), "out/on* on/out*"},
      {square, line(0, 0, -1, 0), "out/on* on/out*"},
      {ell, line(0, 10, 1, 0), "out/in in/on* on/out*"},
      {ell, line(10, 10, 1, -1), "out/in* in/in* in/out*"},
      {square, circle(8, 8, 2), "in/in in/in"},
      {square, circle(5, 12, 2), "out/out"},
      {square, circle(0, 0, 10), "out/in* in/out*"},
      {square, circle(2, 5, 2), "in/in in/in"},  // at its seam
      {disk, line(0, 5, 1, 0), "out/out"},
      {disk, circle(0, 1, 4), "in/in"},
      {disk, circle(0, -1, 6), "out/out"},
  };
  for (auto const& each : cases) {
    SCOPED_TRACE(testing::Message() << "case " << &each - cases);
    owned_body const body = shape_from(each.body);
    FACE* const top = top_of(body.get());
    surf_surf_int const section(each.cut.first->make_copy());
    EXPECT_EQ(story_of(trim_line_to_face(top, section).get()), each.story);

    // What the second way records on the body is rolled back at the end of each pass, since the
    // board is not kept.
    bulletin_board const undone;
    // This face has no geometry. It only serves as the key under which the edge intersections are
    // filed and found again.
    FACE* const key = new FACE();
    ff_header header;
    // The edges must be intersected with the surface first, because make_ff_int_list works from
    // the records filed under the same key.
    int_edges_surf(top, *each.cut.second, key);
    make_ff_int_list(top, key, &section, &header);
    EXPECT_EQ(story_of(header.list.get()), each.story);
  }
}

// Each end lies on the edge, smoothly, within a tenth of the edge's length of the other.
TEST(FaceClipping, TellsOnWhichSideAShortBowLies) {
  owned_body const body = shape_from("block 0 0 -1 10 10 0");
  // Five control points of degree 4 on these knots make one Bezier arc. Only the middle point
  // leaves the edge, so y = 6t²(1-t)² times the height: the ends are tangent to the edge y = 0,
  // and the bow is 0.000375 high at its middle. The face lies at y > 0, so a positive height bows
  // into it.
  double const knots[] = {0, 0, 0, 0, 0, 1, 1, 1, 1, 1};
  for (auto const& [height, story] : {std::pair{0.001, "in/in in/in"}, {-0.001, "out/out out/out"}}) {
    QELposition const points[] = {{2, 0, 0}, {2.2, 0, 0}, {2.4, height, 0}, {2.6, 0, 0}, {2.8, 0, 0}};
    intcurve const bow(bs3_curve_from_ctrlpts(4, /*closed=*/false, /*periodic=*/false, points, {}, knots));
    EXPECT_EQ(story_of(trim_line_to_face(top_of(body.get()), surf_surf_int(bow.make_copy())).get()), story);
  }
}

TEST(FaceClipping, TrustsRecordsUntilAFreshStart) {
  owned_body const body = shape_from("block 0 0 -1 10 10 0");
  FACE* const top = top_of(body.get());
  EDGE* const edge = sharp_edge_at(body.get(), {5, 0, 0});
  // A record without intersections is planted, although the plane x = 5 does cut this edge at (5,
  // 0, 0).
  new ATTRIB_EFINT(edge, top);
  int_edges_surf(top, plane({5, 0, 0}, {1, 0, 0}), top);
  // The planted record was taken as the answer and not worked out again, while the opposite edge,
  // which had none, received one.
  EXPECT_EQ(find_efint(edge, top)->intersect(), nullptr);
  EXPECT_NE(find_efint(sharp_edge_at(body.get(), {5, 10, 0}), top), nullptr);
  {
    bulletin_board const undone;
    // A fresh start hides the earlier records. Inside the board this is undone with everything
    // else, so the record is found again afterwards; outside it lasts.
    init_attrib_efint_list();
    EXPECT_EQ(find_efint(edge, top), nullptr);
  }
  EXPECT_NE(find_efint(edge, top), nullptr);
  init_attrib_efint_list();
  EXPECT_EQ(find_efint(edge, top), nullptr);
}

TEST(FaceSplitting, KeepsBodiesValid) {
  // These shapes bring a drilled face, a cone's apex, a whole sphere, and a torus that closes both
  // ways.
  for (char const* shape : {"block 0 0 0 10 10 10; cylinder 3 3 -1 3 3 11 1; subtract", "cone 0 0 0 0 0 4 3 0",
                            "sphere 0 0 0 2", "torus 0 0 0 10 2"}) {
    for (bool const u_first : {true, false}) {
      SCOPED_TRACE(testing::Message() << shape << (u_first ? ", u first" : ", v first"));
      owned_body const body = shape_from(shape);
      double const area = body_area(body.get());
      double fraction = 0.2;
      for (bool const split_u : {u_first, !u_first, u_first}) {
        // The list of faces is taken before the loop, so parts made in this round are first split
        // in the next one. The rounds use the fractions 0.2, 0.4 and 0.6 in alternating
        // directions.
        for (FACE* face : faces_of(body.get())) sg_split_face_at_percent(face, split_u, fraction);
        fraction += 0.2;
        check_report const report = check_body_validity(body.get());
        ASSERT_TRUE(report.ok()) << report;
      }
      EXPECT_GT(faces_of(body.get()).size(), 1u);
      // Splitting adds edges within a surface but does not move it, so the area must stay.
      EXPECT_NEAR(body_area(body.get()), area, 1e-8 * area);
    }
  }
}

TEST(EdgeIntersections, MarkCrossingsButNotCommonVertices) {
  owned_body const first = shape_from("prism 0 8 0 -5 10 -5 via 15 0 10 5 0 5 via -5 0");
  owned_body const second = shape_from("block 2 0 0 4 9 8");
  ENTITY_LIST edges(edges_of(top_of(first.get())));
  bulletin_board const undone;
  ENTITY_LIST markers;
  // Neighbours in the list meet at the ends they share, which must give no marker.
  improper_el_el_ints(edges, edges, markers);
  EXPECT_EQ(markers.count(), 0);
  edges.add(edges_of(top_of(second.get())));
  // The second top spans x from 2 to 4 and y from 0 to 9 at the same height z = 8. Only its two
  // long sides cross the first outline, both at y = 5, and each crossing is marked once although
  // the list is compared with itself.
  improper_el_el_ints(edges, edges, markers);
  EXPECT_EQ(markers.count(), 2);
}

TEST(FaceIntersection, GivesAWireBody) {
  owned_body const block = shape_from("block 0 0 -1 10 10 0");
  // The sphere meets z = 0 in a circle of radius √(25 - 9) = 4 about a corner of the block. A
  // quarter of it lies on the face, of length 2π · 4 / 4 = 2π.
  owned_body const ball = shape_from("sphere 0 0 3 5");
  BODY* wires = nullptr;
  ASSERT_TRUE(api_fafa_int(top_of(block.get()), faces_of(ball.get()).front(), wires).ok());
  owned_body const result(wires);
  ASSERT_EQ(edges_of(wires).size(), 1u);
  EXPECT_NEAR(edges_of(wires).front()->length(), 2 * QEL_PI, 1e-9);
}

}  // namespace

}  // namespace qel
