// Faces drawn into the scaffolding of a sheet, and joined there.
#include <gtest/gtest.h>

#include <deque>

#include "blnd/blend_stage1_proto/sheet_joining.hpp"
#include "blnd/blend_stage1_proto/sheet_primitives.hpp"
#include "blnd/blend_stage1_protoend_capping/cap_markers.hpp"
#include "blnd/blend_util_geom/sections.hpp"
#include "kernel/geometry/analytic_curves.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/model/api_frame.hpp"
#include "kernel/model/deletion.hpp"
#include "kernel/model/entity_list.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/topology.hpp"
#include "tests/support/shapes.hpp"

namespace qel {

namespace {

plane const ground({0, 0, 0}, {0, 0, 1});

// Holds one body to which faces are added in turn, and the list of scaffolding: faces without a
// surface that close the sheet up and are to be deleted in the end. Sides returned by polygon()
// point to lines kept here, so they must not be used after the sheet is gone.
class sheet_under_test {
 public:
  ~sheet_under_test() { delete_body(body_); }

  std::vector<sheet_face_side> polygon(std::vector<QELposition> const& corners) {
    std::vector<sheet_face_side> sides(corners.size());
    for (std::size_t i = 0; i < corners.size(); ++i) {
      // Side i runs from corner i to the next, and the last one back to the first. A side between
      // equal corners has no direction, so it gets no curve here; a caller may still set one, such
      // as a full circle.
      QELvector const along = corners[(i + 1) % corners.size()] - corners[i];
      sides[i].corner = corners[i];
      if (!along.is_zero()) sides[i].cur = &lines_.emplace_back(corners[i], along);
    }
    return sides;
  }

  // The sides come in the order bottom, right, top, left, so index 1 is the side at x + 1 and
  // index 3 the one at x.
  std::vector<sheet_face_side> square_at(double x) {
    return polygon({{x, 0, 0}, {x + 1, 0, 0}, {x + 1, 1, 0}, {x, 1, 0}});
  }

  FACE* build(std::vector<sheet_face_side>& sides, surface const& on = ground) {
    return build_new_face(sides, &on, body_, scaffolding);
  }

  // Every ring is closed, and the faces without a surface are just those to be deleted.
  void expect(std::size_t faces, std::size_t edges, std::size_t vertices, int scaffold_faces) const {
    EXPECT_EQ(faces_of(body_).size(), faces + scaffold_faces);
    EXPECT_EQ(edges_of(body_).size(), edges);
    EXPECT_EQ(vertices_of(body_).size(), vertices);
    EXPECT_EQ(lumps_of(body_).size(), 1u);
    EXPECT_EQ(scaffolding.iteration_count(), scaffold_faces);
    // Holds in both directions: a real face in the list would be deleted by mistake, and a bare
    // one missing from it would be left behind.
    for (FACE const* face : faces_of(body_)) EXPECT_EQ(scaffolding.contains(face), !face->geometry());
    for (COEDGE const* coedge : coedges_of(body_)) {
      EXPECT_EQ(coedge->end(), coedge->next()->start());
      EXPECT_EQ(coedge->loop(), coedge->next()->loop());
      EXPECT_EQ(coedge->partner()->partner(), coedge);
      EXPECT_FALSE(coedge->start()->edge()->is_lost());
    }
  }

  deletion_list scaffolding;

 private:
  BODY* body_ = new BODY;
  // A deque, because adding at its end leaves the earlier lines where they are. The sides keep
  // their addresses.
  std::deque<straight> lines_;
};

template <class Work>
void on_new_sheet(Work work) {
  // The sheet is made and deleted inside the frame, and trouble in the work comes back as a failed
  // outcome.
  outcome const result = api_frame("sheet", nullptr, [&] {
    sheet_under_test sheet;
    work(sheet);
  });
  EXPECT_TRUE(result.ok()) << result.message();
}

TEST(build_new_face, makes_no_edge_for_a_side_of_no_length) {
  for (int const doubled : {0, 1, 2}) {
    on_new_sheet([&](sheet_under_test& sheet) {
      std::vector<QELposition> corners = {{0, 0, 0}, {1, 0, 0}, {0, 1, 0}};
      // The side from the copy to the original has no length. With doubled = 1 the corners are (0,
      // 0), (1, 0), (1, 0), (0, 1), and side 1 gets no coedge, though its corner still has a
      // coedge that starts there.
      corners.insert(corners.begin() + doubled, QELposition(corners[doubled]));
      auto sides = sheet.polygon(corners);
      FACE const* face = sheet.build(sides);
      sheet.expect(1, 3, 3, 1);
      EXPECT_FALSE(sides[doubled].side_coedge);
      for (sheet_face_side const& side : sides) {
        EXPECT_EQ(side.vertex_coedge->face(), face);
        EXPECT_EQ(side.vertex_coedge->start_pos(), side.corner);
      }
    });
  }
}

TEST(build_new_face, bridges_two_faces_and_fills_what_they_enclose) {
  on_new_sheet([](sheet_under_test& sheet) {
    auto first = sheet.square_at(0), last = sheet.square_at(2), between = sheet.square_at(1);
    sheet.build(first);
    sheet.build(last);
    // The gap between the squares is closed with coedges that already exist. The partner of a
    // square's side runs the other way, as the new face needs it.
    between[3] = {.side_coedge = first[1].side_coedge->partner()};
    between[1] = {.side_coedge = last[3].side_coedge->partner()};
    // Tells the builder where the new edge is to be hooked in: the coedge after the left side
    // starts at the corner (1, 0).
    between[0].vertex_coedge = between[3].side_coedge->next();
    between[2].vertex_coedge = between[1].side_coedge->next();
    EXPECT_EQ(coedges_of(sheet.build(between)).size(), 4u);
    // Two squares of four edges and two new ones make 10. The scaffolding round each square has
    // merged into a single face.
    sheet.expect(3, 10, 8, 1);

    std::vector<sheet_face_side> rim;
    // The outer ring serves as the complete outline, so no edge is added. The scaffolding face
    // becomes a real one and nothing is left to delete.
    for (COEDGE* coedge : coedges_of(sheet.scaffolding.first())) rim.push_back({.side_coedge = coedge});
    EXPECT_TRUE(sheet.build(rim));
    sheet.expect(4, 10, 8, 0);
  });
}

TEST(build_new_face, closes_a_band_on_one_seam) {
  on_new_sheet([](sheet_under_test& sheet) {
    ellipse const bottom({0, 0, 0}, {0, 0, 1}, {1, 0, 0}), top({0, 0, 1}, {0, 0, -1}, {1, 0, 0});
    // The seam goes down as side 0 and up as side 2. Sides 1 and 3 start and end in the same
    // corner, so they have no line and take the full circles below.
    auto sides = sheet.polygon({{1, 0, 1}, {1, 0, 0}, {1, 0, 0}, {1, 0, 1}});
    sides[1].cur = &bottom;
    sides[3].cur = &top;
    EXPECT_EQ(coedges_of(sheet.build(sides, cone(bottom, 0.0, 1.0))).size(), 4u);
    EXPECT_EQ(sides[0].side_coedge->partner(), sides[2].side_coedge);
    // The edges are one seam and two circles, and a scaffolding face closes the band at each end.
    sheet.expect(1, 3, 2, 2);
  });
}

TEST(join_sheet_faces, zips_up_the_neighbours_that_coincide_too) {
  on_new_sheet([](sheet_under_test& sheet) {
    auto left = sheet.polygon({{0, 0, 0}, {1, 0, 0}, {2, 1, 0}, {1, 2, 0}, {0, 2, 0}});
    auto right = sheet.polygon({{1, 0, 0}, {3, 0, 0}, {3, 2, 0}, {1, 2, 0}, {2, 1, 0}});
    sheet.build(left);
    FACE const* right_face = sheet.build(right);
    COEDGE* kept = left[1].side_coedge->partner();
    // These two sides do not coincide, so the join is refused. The next call works only if this
    // one has left the sheet as it was.
    EXPECT_FALSE(join_sheet_faces_w_coeds(kept, right[1].side_coedge->partner(), sheet.scaffolding));
    EXPECT_TRUE(join_sheet_faces_w_coeds(kept, right[4].side_coedge->partner(), sheet.scaffolding));
    EXPECT_EQ(kept->face(), right_face);
    // One pair of sides was named, but the neighbours from (2, 1) to (1, 2) coincide as well: 5 +
    // 5 - 2 gives 8 edges, and three shared corners leave 7 vertices.
    sheet.expect(2, 8, 7, 1);
  });
}

// The squares meet where a ball has only turned on the spot. Its face, so far joined to the right one, goes.
TEST(join_sheet_faces, drops_the_face_of_a_ball_that_did_not_roll) {
  on_new_sheet([](sheet_under_test& sheet) {
    auto left = sheet.square_at(0), right = sheet.square_at(1), between = sheet.polygon({{1, 1, 0}, {1, 0, 0}});
    sheet.build(left);
    FACE const* right_face = sheet.build(right);
    // Starts at (1, 1) and swings through (0.5, 0.5) to (1, 0), so it has the same ends as the
    // side x = 1 but a different path.
    ellipse const turn({1, 0.5, 0}, {0, 0, 1}, {0, 0.5, 0});
    between[0].cur = &turn;
    between[1] = {.side_coedge = right[3].side_coedge->partner()};
    between[0].vertex_coedge = between[1].side_coedge->next();
    sheet.build(between);
    EXPECT_EQ(right[3].side_coedge->partner()->face(), between[0].side_coedge->face());

    segend start, end;
    start.cross_sh_coed = left[1].side_coedge->partner();
    end.cross_sh_coed = between[0].side_coedge->partner();
    // The line and the half circle do not coincide, so the face between them has to go before the
    // squares can share an edge. That leaves 4 + 4 - 1 = 7 edges.
    EXPECT_TRUE(join_sheet_faces_on_sphere(&start, &end, sheet.scaffolding));
    EXPECT_EQ(left[1].side_coedge->partner()->face(), right_face);
    sheet.expect(2, 7, 6, 1);
  });
}

TEST(sheet_surgery, takes_an_edge_out_of_its_loops) {
  on_new_sheet([](sheet_under_test& sheet) {
    auto sides = sheet.square_at(0);
    sheet.build(sides);
    COEDGE* const removed = sides[0].side_coedge;
    COEDGE* const rest = removed->next();
    remove_coedge_from_loop(removed, &sheet.scaffolding);
    EXPECT_EQ(coedges_of(rest->loop()).size(), 3u);
    // The removed coedge does not stay in the old ring. It gets a loop of its own, on a face that
    // is listed for deletion.
    EXPECT_NE(removed->loop(), rest->loop());
    EXPECT_TRUE(sheet.scaffolding.contains(removed->face()));
  });
}

TEST(sheet_surgery, parts_what_only_meets_in_a_vertex) {
  owned_body const body = shape_from("block 0 0 0 10 10 10");
  outcome const result = api_frame("surgery", nullptr, [&] {
    COEDGE* const first = coedges_of(body.get()).front();
    EXPECT_FALSE(split_vertex(first, first->next()));
    COEDGE* const second = first->partner();
    VERTEX* const shared = first->end();
    EDGE* const known = shared->edge();
    EXPECT_NE(find_new_edge_for_vertex(shared, body.get()), known);
    // With no edge named, the vertex has to find another one by itself, and it must be one that
    // really ends there.
    set_new_edge_for_vertex(shared, nullptr);
    EXPECT_NE(shared->edge(), known);
    EXPECT_TRUE(shared->edge()->start() == shared || shared->edge()->end() == shared);
    ASSERT_TRUE(split_vertex(first, second));
    EXPECT_NE(first->end(), shared);
    // The split makes a second vertex in the same place, and the coedge that follows is moved over
    // to it, so the ring stays closed.
    EXPECT_TRUE(same_vertex_position(first->end(), shared));
    EXPECT_EQ(first->next()->start(), first->end());
  });
  EXPECT_TRUE(result.ok()) << result.message();
}

TEST(coinc, tells_the_two_halves_of_a_circle_apart) {
  on_new_sheet([](sheet_under_test& sheet) {
    ellipse const circle({0, 0, 0}, {0, 0, 1}, {1, 0, 0});
    auto sides = sheet.polygon({{1, 0, 0}, {-1, 0, 0}});
    sides[0].cur = sides[1].cur = &circle;
    // An outline made of both halves of one circle is refused, and build returns null.
    EXPECT_FALSE(sheet.build(sides));

    auto upper = sheet.polygon({{1, 0, 0}, {-1, 0, 0}}), lower = sheet.polygon({{-1, 0, 0}, {1, 0, 0}});
    upper[0].cur = lower[0].cur = &circle;
    sheet.build(upper);
    sheet.build(lower);
    // Both arcs lie on one circle and have the same two ends, so neither curve nor vertices tell
    // them apart; the stretch between has to be looked at. The straight sides run in opposite
    // directions and do coincide.
    EXPECT_FALSE(coinc(upper[0].side_coedge, lower[0].side_coedge));
    EXPECT_TRUE(coinc(upper[1].side_coedge, lower[1].side_coedge));
  });
}

}  // namespace

}  // namespace qel
