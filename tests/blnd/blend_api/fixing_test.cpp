/*
 * Blends edges of small blocks, prisms and cylinders, and checks the bodies that come out against
 * exact volumes, against the same request put another way, or against text saved before a failure.
 * Bodies are built from short scripts and their edges are mostly picked by a point. A blend is
 * either made in one call, or set as a mark and carried out by a later fix. Tests of annotations
 * switch the recording on before they blend, because the annotations are made along with the
 * faces.
 */
#include <gtest/gtest.h>

#include <set>

#include "blnd/blend_fix/fix_driver.hpp"
#include "blnd/blend_util_anno/blend_annotations.hpp"
#include "blnd/blend_util_init/blend_options.hpp"
#include "blnd/blending.hpp"
#include "kernel/base/kernel_options.hpp"
#include "kernel/base/maths.hpp"
#include "kernel/boolean/boolean_api.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/geometry/surface.hpp"
#include "kernel/model/copy.hpp"
#include "kernel/model/deletion.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/save_restore.hpp"
#include "kernel/topology/checker.hpp"
#include "kernel/topology/mass_properties.hpp"
#include "tests/runner/blend_calls.hpp"
#include "tests/support/shapes.hpp"

namespace qel {

namespace {

constexpr char const* block = "block 0 0 0 10 10 10";
// The profile is an L, 10 high, whose inner corner is at (10, 10). The upright edge there is
// concave, while the other upright edges are convex.
constexpr char const* l_prism = "prism 0 10 0 0 20 0 20 10 10 10 10 20 0 20";
// Its radius is 5, so (5, 0, 10) lies on the top rim, a closed edge.
constexpr char const* cylinder = "cylinder 0 0 0 0 0 10 5";

// The library starts before the body of a test and stops after it, so bodies held by locals are
// deleted while it still runs.
class fixing : public testing::Test {
  scenarios::started_library library_;
};

// The same edge and face, held the other way round on their geometry.
void flip(EDGE* edge) {
  // The reversed curve and the changed sense cancel out, so the edge runs as before. Doing one
  // without the other would turn the edge against its vertices.
  edge->set_geometry(make_curve(*edge->geometry()->trans_curve(NULL_REF, true)));
  edge->set_sense(!edge->sense());
}
void flip(FACE* face) {
  // As with the edge, the two reversals cancel out and the face still points out of the body.
  face->set_geometry(make_surface(*face->geometry()->trans_surface(NULL_REF, true)));
  face->set_sense(!face->sense());
}

// The same edge, run from its other end.
void turn_round(EDGE* edge) {
  // Kept aside because the next line overwrites it.
  VERTEX* start = edge->start();
  edge->set_start(edge->end());
  edge->set_end(start);
  edge->set_sense(!edge->sense());
  // A coedge's sense is relative to its edge. With the edge turned, the coedges must change too,
  // or the loops of the faces would run backwards.
  for (COEDGE* coedge : coedges_of(edge)) coedge->set_sense(!coedge->sense());
}

// For closed edges, whose one vertex is both start and end, so that moving the start moves both.
// The param range goes with the old vertex and has to be given up.
void move_vertex(EDGE* ring, double param) {
  ring->start()->set_geometry(new APOINT(ring->geometry()->equation().eval_position(param)));
  ring->set_param_range(NULL_REF);
}

// The size is the setback of a chamfer or the radius of a round.
outcome blend(ENTITY_LIST const& edges, bool chamfer, double size) {
  return chamfer ? api_chamfer_edges(edges, size) : api_blend_edges(edges, size);
}

TEST_F(fixing, each_edge_of_a_block_gives_the_same_exact_result) {
  // The 12 edges of the block are taken twice, rounded for 0 to 11 and chamfered for 12 to 23.
  // Index 17, for example, chamfers edge 5.
  for (int index = 0; index < 24; ++index) {
    SCOPED_TRACE(index);
    bool const chamfer = index >= 12;
    // A new block for each index keeps the blends from adding up.
    owned_body const body = shape_from(block);
    outcome const result = blend({edges_of(body.get())[index % 12]}, chamfer, 2);
    ASSERT_TRUE(result.ok()) << result.message();
    EXPECT_TRUE(check_body_validity(body.get()).ok());
    // A chamfer of 2 takes off 2 * 2 / 2 * 10 = 20 from 1000. A round of radius 2 takes off (4 -
    // pi) * 10, about 8.6, which leaves 960 + 10 pi.
    EXPECT_NEAR(body_volume(body.get()), chamfer ? 980 : 960 + 10 * QEL_PI, 1e-7);
    // The cylindrical face of a round is held as a CONE. A chamfer adds a plane, so it gives none.
    EXPECT_EQ(std::ranges::count_if(faces_of(body.get()), is_CONE, &FACE::geometry), chamfer ? 0 : 1);
    // A spline face or an interpolated edge would mean that the result was approximated where an
    // exact one exists.
    EXPECT_TRUE(std::ranges::none_of(faces_of(body.get()), is_SPLINE, &FACE::geometry));
    EXPECT_TRUE(std::ranges::none_of(edges_of(body.get()), is_INTCURVE, &EDGE::geometry));
    // The round meets both neighbouring faces smoothly along its two long edges, while a chamfer
    // meets them at an angle.
    EXPECT_EQ(std::ranges::count_if(edges_of(body.get()), is_tangent_cvty, &EDGE::get_convexity), chamfer ? 0 : 2);
  }
}

TEST_F(fixing, the_result_does_not_depend_on_how_the_body_is_held) {
  struct request {
    char const* shape;
    std::vector<QELposition> edges;
  };
  // The points need not lie exactly on their edges. In the fourth request the cone narrows from 5
  // to 3 over a height of 10, so it is 4.8 wide where it leaves the block at height 1, and (5, 0,
  // 1) is merely close to that edge.
  request const requests[] = {{block, {{5, 0, 10}}},
                              {l_prism, {{10, 10, 5}}},
                              {cylinder, {{5, 0, 10}}},
                              {"block -9 -9 -5 9 9 1; cone 0 0 0 0 0 10 5 3; unite", {{5, 0, 1}}},
                              {block, {{5, 0, 10}, {0, 5, 10}}},
                              {block, {{5, 0, 10}, {0, 5, 10}, {0, 0, 5}}}};
  // Each changes how the body is represented but not its shape. The one that does nothing has to
  // stay first, as its result is what the others are measured against.
  std::function<void(BODY*)> const disguises[] = {
      [](BODY*) {},
      [](BODY* body) { std::ranges::for_each(edges_of(body), [](EDGE* edge) { flip(edge); }); },
      [](BODY* body) { std::ranges::for_each(faces_of(body), [](FACE* face) { flip(face); }); },
      [](BODY* body) { std::ranges::for_each(edges_of(body), turn_round); },
      [](BODY* body) {
        for (EDGE* edge : edges_of(body)) {
          // Vertices of open edges are real corners and cannot move. On bodies without closed
          // edges this disguise changes nothing.
          if (edge->periodic()) move_vertex(edge, 1.0);
        }
      },
      [](BODY* body) {
        for (EDGE* edge : edges_of(body)) {
          if (edge->periodic()) move_vertex(edge, QEL_PI);
        }
      },
      [](BODY* body) {
        // The shape itself is expected to stay as it was: a real scaling by 4 would make the
        // volume 64 times as large and fail the comparison below.
        scoped_entity<TRANSFORM> const frame(
            new TRANSFORM(rotate_transf(1, {1, 2, 3}) * scale_transf(4) * translate_transf({7, -8, 9})));
        change_body_trans(body, frame.get());
      }};

  for (request const& asked : requests) {
    for (bool const chamfer : {false, true}) {
      // Starts empty for each request and kind of blend, and is filled by the undisguised body.
      std::optional<double> expected;
      for (auto const& disguise : disguises) {
        SCOPED_TRACE(testing::Message() << "request " << &asked - requests << " chamfer " << chamfer << " disguise "
                                        << &disguise - disguises);
        owned_body const body = shape_from(asked.shape);
        ENTITY_LIST edges;
        // Picked before the disguise, so that the very same edges are blended however they are
        // held afterwards.
        for (QELposition const& point : asked.edges) edges.add(sharp_edge_at(body.get(), point));
        disguise(body.get());
        // Checks the disguise itself, so that a body spoilt by it is not blamed on the blend.
        ASSERT_TRUE(check_body_validity(body.get()).ok()) << check_body_validity(body.get());

        outcome const result = blend(edges, chamfer, 1.5);
        EXPECT_TRUE(result.ok()) << result.message();
        EXPECT_TRUE(check_body_validity(body.get()).ok()) << check_body_validity(body.get());
        EXPECT_TRUE(std::ranges::none_of(faces_of(body.get()), is_SPLINE, &FACE::geometry));
        EXPECT_TRUE(std::ranges::none_of(edges_of(body.get()), is_INTCURVE, &EDGE::geometry));
        if (!expected) expected = body_volume(body.get());
        EXPECT_NEAR(body_volume(body.get()), *expected, 1e-6);
      }
    }
  }
}

TEST_F(fixing, annotations_say_what_each_face_came_from) {
  // Holds until the end of the test, so it covers the blend as well as the save and restore.
  option_scope const recording(annotations, 1);
  owned_body const body = shape_from(block);
  // Three edges meet at this corner, which gives three cylindrical rounds and a spherical patch
  // between them.
  ASSERT_TRUE(api_blend_edges(ENTITY_LIST(edges_around(vertex_at(body.get(), {0, 0, 10}))), 2).ok());

  // The annotations have to survive saving, so the same checks are made on the restored copy.
  owned_body const restored(restore_body_from_string(save_to_string(body.get())));
  for (BODY const* result : {body.get(), restored.get()}) {
    std::set<int> edge_tags;
    for (FACE* face : faces_of(result)) {
      ANNOTATION const* of_edge = find_annotation(face, is_BLEND_ANNO_EDGE, "blend_face", face);
      // Checks both ways at once: a round has an edge annotation, and no other face has one.
      EXPECT_EQ(of_edge != nullptr, is_CONE(face->geometry()));
      EXPECT_EQ(find_annotation(face, is_BLEND_ANNO_VERTEX, "blend_faces", face) != nullptr,
                is_SPHERE(face->geometry()));
      if (!of_edge) continue;
      ENTITY_LIST tags;
      // With false the list holds the tags that stand for the inputs, which the cast below relies
      // on. The edges themselves went when they were blended.
      of_edge->inputs(tags, false);
      edge_tags.insert(entity_cast<ATTRIB_TAG>(tags.first())->tag_number());
    }
    // The set drops duplicates, so 3 means that the rounds name three different edges.
    EXPECT_EQ(edge_tags.size(), 3u);
  }
}

TEST_F(fixing, members_of_annotations_go_by_name) {
  option_scope const recording(annotations, 1);
  owned_body const body = shape_from(block);
  ASSERT_TRUE(api_blend_edges(ENTITY_LIST(edges_around(vertex_at(body.get(), {0, 0, 10}))), 2).ok());
  std::vector<FACE*> const faces = faces_of(body.get());
  // Needs a face of the wanted kind to exist. Rounding the three edges at a corner leaves
  // cylinders, planes and a sphere, so all three searches below succeed.
  auto const face_of_kind = [&](auto is_kind) {
    return *std::ranges::find_if(faces, [&](FACE const* face) { return is_kind(face->geometry()); });
  };
  FACE* const round = face_of_kind([](SURFACE const* shape) { return is_CONE(shape); });
  FACE* const flat = face_of_kind([](SURFACE const* shape) { return is_PLANE(shape); });
  FACE* const patch = face_of_kind([](SURFACE const* shape) { return is_SPHERE(shape); });

  ANNOTATION* const of_edge = find_annotation(round, is_BLEND_ANNO_EDGE);
  // Starts as true, so that the false expected below must come from the call.
  bool is_input = true;
  // The result points to the member's slot, or is null when no member has that name, so both
  // levels are tested.
  ENTITY* const* const made = of_edge->find_entity_ref_by_name("blend_face", is_input);
  EXPECT_TRUE(made && *made == round && !is_input);
  EXPECT_TRUE(of_edge->find_entity_ref_by_name("edge", is_input) && is_input);
  EXPECT_FALSE(of_edge->find_entity_ref_by_name("vertex", is_input));
  EXPECT_STREQ(of_edge->member_name(round), "blend_face");

  // The member moves from one face to the other, and the link has to follow at both ends: the old
  // face no longer finds the annotation, and the new one does.
  of_edge->set_entity_by_name("blend_face", flat);
  EXPECT_EQ(find_annotation(round, is_BLEND_ANNO_EDGE), nullptr);
  EXPECT_EQ(find_annotation(flat, is_BLEND_ANNO_EDGE), of_edge);
  // An edge annotation has no member of this name, as the search above showed. Looking it up gives
  // null, but setting it throws.
  EXPECT_THROW(of_edge->set_entity_by_name("vertex", flat), orvo_exception);
  of_edge->lose_input_tags();
  ENTITY_LIST inputs, outputs;
  of_edge->inputs(inputs);
  EXPECT_TRUE(inputs.empty());

  ANNOTATION* const of_vertex = find_annotation(patch, is_BLEND_ANNO_VERTEX);
  of_vertex->split_member(patch, flat);  // Two faces make the member a list.
  of_vertex->outputs(outputs);
  EXPECT_TRUE(outputs.contains(patch) && outputs.contains(flat));
  of_vertex->lose_lists();
  outputs.clear();
  of_vertex->outputs(outputs);
  EXPECT_TRUE(outputs.empty());
  delete_entity(of_vertex);  // It has no member left to go with.
}

TEST_F(fixing, a_face_that_takes_in_another_keeps_both_annotations) {
  option_scope const recording(annotations, 1);
  owned_body const body = shape_from("block 0 0 0 10 10 10");
  // Released because the unite below takes the tool over.
  BODY* const tool = shape_from("block 10 0 0 30 10 10").release();
  for (BODY* part : {static_cast<BODY*>(body.get()), tool}) {
    // The edges are at x = 5 and x = 15. They lie on one line and get the same radius, so the two
    // rounds continue each other across x = 10.
    ASSERT_TRUE(api_blend_edges({sharp_edge_at(part, {10 + (part == tool ? 5.0 : -5.0), 0, 10})}, 2).ok());
  }
  ASSERT_TRUE(api_unite(tool, body.get()).ok());

  std::vector<FACE*> const faces = faces_of(body.get());
  // Six sides and one round: the faces that continue each other have become one.
  EXPECT_EQ(faces.size(), 7u);
  FACE* const round = *std::ranges::find_if(faces, [](FACE const* face) { return is_CONE(face->geometry()); });
  ANNOTATION const* const of_edge = find_annotation(round, is_BLEND_ANNO_EDGE, "blend_face", round);
  ASSERT_TRUE(of_edge);
  ENTITY_LIST tags;
  of_edge->inputs(tags, false);
  // The two tags stand for the edges of the two blocks, so neither source was dropped when the
  // rounds merged.
  EXPECT_EQ(tags.iteration_count(), 2);
}

TEST_F(fixing, faces_between_entities_and_at_cut_corners_are_annotated) {
  option_scope const recording(annotations, 1);
  owned_body const body = shape_from(block);
  ASSERT_TRUE(api_chamfer_vertex(vertex_at(body.get(), {10, 10, 0}), 1).ok());
  auto const face_at = [&](QELposition const& point) {
    return scenarios::chosen_entity(body.get(), {scenarios::entity_choice::face, {point.x(), point.y(), point.z()}});
  };
  // The position is the centre of the ball of radius 1 that touches both faces: 1 from y = 0, and
  // 9 high, which is 1 below the top at 10.
  ASSERT_TRUE(
      api_set_ee_cr_blend(body.get(), face_at({5, 5, 10}), face_at({5, 0, 5}), bl_convex, QELposition(5, 1, 9), 1)
          .ok());
  // The call before this one merely sets a mark; the face between the two others is made here.
  ASSERT_TRUE(api_fix_blends({body.get()}).ok());

  owned_body const restored(restore_body_from_string(save_to_string(body.get())));
  for (BODY const* result : {body.get(), restored.get()}) {
    int between = 0, cut = 0;
    for (FACE* face : faces_of(result)) {
      // Adds 1 for a face that has the annotation and 0 for one that has not.
      between += find_annotation(face, is_BLEND_ANNO_ENTITY, "face", face) != nullptr;
      cut += find_annotation(face, is_BLEND_ANNO_VERTEX_CHAMFER, "blend_faces", face) != nullptr;
    }
    EXPECT_EQ(between, 1);
    EXPECT_EQ(cut, 1);
  }
}

TEST_F(fixing, the_face_that_fills_a_mixed_corner_is_credited_to_its_vertex) {
  option_scope const recording(annotations, 1);
  owned_body const body = shape_from(l_prism);
  // The upright edge is concave and the top edge is convex. They meet at (10, 10, 10), where a
  // torus has to fill the corner.
  ENTITY_LIST const edges{sharp_edge_at(body.get(), {10, 10, 5}), sharp_edge_at(body.get(), {15, 10, 10})};
  ASSERT_TRUE(api_blend_edges(edges, 1).ok());

  for (FACE* face : faces_of(body.get())) {
    EXPECT_EQ(find_annotation(face, is_BLEND_ANNO_EDGE) != nullptr, is_CONE(face->geometry()));
    EXPECT_EQ(find_annotation(face, is_BLEND_ANNO_VERTEX) != nullptr, is_TORUS(face->geometry()));
  }
}

TEST_F(fixing, a_failure_names_the_edge_and_every_retry_is_undone) {
  // Each row gives the shape, a point on the edge, a radius that does not fit and the error
  // expected. In the second, the ball of radius 8 is larger than the cylinder of radius 5.
  std::tuple<char const*, QELposition, double, int> const requests[] = {
      {"cylinder -30 0 0 30 0 0 10; cylinder 0 0 -15 0 0 15 4; subtract", {4, 0, 10}, 4, BL_BLEND_TOO_BIG},
      {cylinder, {5, 0, 10}, 8, BL_CANNOT_REORDER}};
  for (auto const& [shape, point, radius, code] : requests) {
    owned_body const body = shape_from(shape);
    EDGE* edge = sharp_edge_at(body.get(), point);
    outcome const result = api_blend_edges({edge}, radius);
    ASSERT_EQ(result.error_number(), code);
    // The error has to name the edge that was asked for, so a caller can tell which one failed.
    EXPECT_EQ(blend_error_of(result)->entity0(), edge);
  }

  // Called bare, so that no frame round the driver can hide what an attempt left behind.
  for (int const tolerant : {-1, 0}) {
    option_scope const first_retry(bl_tol_hot, tolerant);
    owned_body const body = shape_from(block);
    ENTITY_LIST const edges{sharp_edge_at(body.get(), {5, 0, 10})};
    // Setbacks of 12 do not fit on faces 10 wide. Setting the mark still succeeds, and the fix is
    // what fails.
    ASSERT_TRUE(api_set_const_chamfers(edges, 12, 12).ok());
    // Saved after the marks are set, so the comparison below also covers them.
    std::string const marked = save_to_string(body.get());
    double const resolution = QELresabs;
    int stage = 0;
    EXPECT_THROW(fix_blends(edges, stage, /*no_retry=*/false, /*pre_process=*/true), orvo_exception);
    EXPECT_EQ(save_to_string(body.get()), marked);
    // Besides the body, the global resolution and the option have to be back at the values they
    // had before the attempts.
    EXPECT_EQ(QELresabs, resolution);
    EXPECT_EQ(bl_tol_hot.count(), tolerant);
  }
}

TEST_F(fixing, a_failed_fix_keeps_the_marks_and_can_be_mended) {
  owned_body const body = shape_from(cylinder);
  ENTITY_LIST const rim{sharp_edge_at(body.get(), {5, 0, 10})};
  // A radius of 6 is too large for a rim of radius 5, but this shows up in the fix and not when
  // the mark is set.
  ASSERT_TRUE(api_set_const_rounds(rim, 6).ok());
  std::string const marked = save_to_string(body.get());
  EXPECT_FALSE(api_fix_blends(rim).ok());
  EXPECT_EQ(save_to_string(body.get()), marked);

  // Setting a mark again on the same edge changes the size, with no need to remove the old one
  // first.
  ASSERT_TRUE(api_set_const_rounds(rim, 2).ok());
  EXPECT_TRUE(api_fix_blends(rim).ok());
  // The round of 2 on the rim of radius 5 is a torus, whose circle of centres has radius 3.
  EXPECT_EQ(std::ranges::count_if(faces_of(body.get()), is_TORUS, &FACE::geometry), 1);
}

TEST_F(fixing, networks_come_out_alike_together_and_one_by_one) {
  struct request {
    char const* shape;
    std::vector<QELposition> edges;
    double size;
  };
  // In the second request the block is 5 wide, so two blends of 2 side by side leave a strip of 1
  // between them.
  request const requests[] = {
      {"block 0 0 0 60 60 10", {{0, 0, 5}, {60, 0, 5}, {60, 60, 5}, {0, 60, 5}}, 3},
      {"block 0 0 0 5 60 10", {{0, 0, 5}, {5, 0, 5}, {5, 60, 5}}, 2},
      {"block 0 0 0 60 60 10; cylinder 30 30 5 30 30 20 8; unite", {{38, 30, 10}, {38, 30, 20}, {0, 0, 5}}, 2},
      // The ball does not fit the pin.
      {"block 0 0 0 60 60 10; cylinder 30 30 5 30 30 20 1; unite", {{0, 0, 5}, {60, 60, 5}, {31, 30, 20}}, 3}};
  for (request const& asked : requests) {
    for (bool const chamfer : {false, true}) {
      SCOPED_TRACE(testing::Message() << "request " << &asked - requests << " chamfer " << chamfer);
      owned_body const together = shape_from(asked.shape), in_turn = shape_from(asked.shape);
      ENTITY_LIST edges;
      for (QELposition const& point : asked.edges) edges.add(sharp_edge_at(together.get(), point));
      outcome const result = blend(edges, chamfer, asked.size);
      // Read at once, before the blends made one by one set warnings of their own.
      std::vector<int> const warnings = get_warnings();

      // Starts as ok and stops at the first failure, so it keeps the error of the edge that
      // failed.
      outcome alone;
      for (QELposition const& point : asked.edges) {
        if (alone.ok()) alone = blend({sharp_edge_at(in_turn.get(), point)}, chamfer, asked.size);
      }
      EXPECT_EQ(result.error_number(), alone.error_number());
      EXPECT_EQ(warnings, get_warnings());
      // After a failure in_turn still has the blends made before the failing one, so the two
      // shapes need not agree.
      if (!result.ok()) continue;
      EXPECT_NEAR(body_volume(together.get()), body_volume(in_turn.get()), 1e-7);
      EXPECT_EQ(faces_of(together.get()).size(), faces_of(in_turn.get()).size());
    }
  }
}

}  // namespace

}  // namespace qel
