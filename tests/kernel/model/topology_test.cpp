/*
 * Builds small models from primitives or by hand and checks that they stay properly connected
 * while they are walked, copied, moved, merged, split and deleted. Lists, methods added at run
 * time and edge ranges are tested first, as the basis for the rest. Several tests open a bulletin
 * board before creating anything and leave their entities to it; others delete what they made, in
 * an order that is itself part of the test.
 */
#include "kernel/base/kernel_options.hpp"
#include "kernel/base/maths.hpp"
#include "kernel/geometry/spline.hpp"
#include "kernel/model/copy.hpp"
#include "kernel/model/geometry_kinds.hpp"
#include "kernel/model/method_table.hpp"
#include "kernel/model/named_attrib.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/model/save_restore.hpp"
#include "kernel/splines/bs3_surface.hpp"
#include "kernel/topology/primitives.hpp"
#include "tests/kernel/model/fixtures.hpp"

namespace qel {

namespace {

using Topology = ModelTest;

TEST_F(Topology, ListsKeepTheirIndicesAtAnyLength) {
  bulletin_board undone;
  ENTITY_LIST list;
  std::vector<ENTITY*> faces;
  for (int i = 0; i < 200; ++i) EXPECT_EQ(list.add(faces.emplace_back(new FACE)), i);
  // Removal leaves a hole instead of moving later entries up, so each face is still found at its
  // original index.
  for (int i = 0; i < 200; i += 2) EXPECT_EQ(list.remove(faces[i]), i);
  // A face still in the list gives back its old index, while a removed one goes to the end: face 3
  // returns 3 and face 4 returns 200 + 2 = 202.
  for (int i = 0; i < 200; ++i) EXPECT_EQ(list.add(faces[i]), i % 2 ? i : 200 + i / 2);
  EXPECT_EQ(list[0], LIST_ENTRY_DELETED);
  EXPECT_EQ(list.first(), faces[1]);
  // Counts the 100 faces that stayed and the 100 added again, not the 100 holes.
  EXPECT_EQ(list.iteration_count(), 200);
}

TEST_F(Topology, AddedMethodsComeFromTheNearestClass) {
  struct no_arguments : METHOD_ARGS {
    char const* id() const override { return "none"; }
  };
  // Both have the same name but expect different argument types, so a lookup by name alone would
  // confuse them.
  METHOD_ID const rank("rank", "none"), mistyped("rank", "other");
  VERTEX::add_method(rank, [](void*, METHOD_ARGS const&) { return 1; });
  VERTEX::add_method(mistyped, [](void*, METHOD_ARGS const&) { return 1; });
  auto* tolerant = new TVERTEX(new APOINT(QELposition()), 0.1);
  // TVERTEX has no entry of its own yet, so the one from VERTEX answers.
  EXPECT_EQ(tolerant->call_method(rank, no_arguments()), 1);
  TVERTEX::add_method(rank, [](void*, METHOD_ARGS const&) { return 2; });
  EXPECT_EQ(tolerant->call_method(rank, no_arguments()), 2);
  // The arguments call themselves "none" and the method wants "other", so it is not run and the
  // result is 0, the same as for a class without the method.
  EXPECT_EQ(tolerant->call_method(mistyped, no_arguments()), 0);
  EXPECT_EQ(tolerant->geometry()->call_method(rank, no_arguments()), 0);
  tolerant->lose();
}

TEST_F(Topology, RangesOnACircleRunForwardFromTheStart) {
  // Parameters are angles on a unit circle, and length is what the edge must cover from start to
  // end. From 0 to 1 reversed goes the long way, 2π - 1; from 3 to -3 forward crosses the seam and
  // covers 2π - 6, about 0.28; equal ends mean a full turn.
  struct {
    double from, to;
    relative_sense sense;
    double length;
  } const cases[] = {{0, 1, FORWARD, 1},           {0, 1, REVERSED, QEL_TWO_PI - 1}, {3, -3, FORWARD, QEL_TWO_PI - 6},
                     {QEL_PI, 0, FORWARD, QEL_PI}, {0, -QEL_PI, FORWARD, QEL_PI},    {2, 2, REVERSED, QEL_TWO_PI}};
  bulletin_board undone;
  ellipse const circle({0, 0, 0}, {0, 0, 1}, {1, 0, 0});
  for (auto const& [from, to, sense, length] : cases) {
    auto const vertex_at = [&](double t) { return new VERTEX(new APOINT(circle.eval_position(t))); };
    auto* const edge = new EDGE(vertex_at(from), vertex_at(to), make_curve(circle), sense);
    EXPECT_NEAR(edge->param_range().length(), length, 1e-12);
    EXPECT_EQ(edge->oriented_curve()->eval_position(edge->start_param()), edge->start_pos());
    // Only the upper limit is given, one turn too far, so the lower one has to be found from the
    // start vertex. With an end at 1 the limit is 1 + 2π, and the start must then be taken at 2π,
    // not at 0.
    edge->set_param_range(QELinterval(interval_finite_above, 0, edge->end_param() + QEL_TWO_PI));
    EXPECT_NEAR(edge->param_range().length(), length, 1e-12);
  }
}

TEST_F(Topology, BrokenRingsGiveEachCoedgeOnce) {
  bulletin_board undone;
  for (int length = 1; length < 20; ++length) {
    std::vector<COEDGE*> chain{new COEDGE};
    while (std::ssize(chain) < length) chain.push_back(new COEDGE(nullptr, FORWARD, chain.back()));
    // An open chain has no way round, yet starting from its last coedge must still reach all the
    // others.
    EXPECT_EQ(ring_of(chain.back()), std::vector(chain.rbegin(), chain.rend()));
    for (COEDGE* rejoined : chain) {
      // The last coedge is linked to each one in turn, itself included. With three, linking the
      // third to the second leaves the first outside the ring, and a walk that waits to meet its
      // start again would not end.
      chain.back()->set_next(rejoined);
      EXPECT_EQ(ring_of(chain.front()), chain);
    }
  }
}

TEST_F(Topology, VerticesAreWalkedAnticlockwiseAlsoInAMirroredBody) {
  bulletin_board undone;
  BODY* const body = make_block({-1, -1, -1}, {1, 1, 1});
  // The reflection comes at the end of a pass, so the first pass sees the block as built and the
  // second its mirror image.
  for (int pass = 0; pass < 2; ++pass) {
    for (VERTEX* vertex : vertices_of(body)) {
      std::vector<COEDGE*> const leaving = coedges_leaving(vertex);
      ASSERT_EQ(leaving.size(), 3u);
      QELvector const turn =
          cross(leaving[0]->end_pos() - vertex->position(), leaving[1]->end_pos() - vertex->position());
      FACE const* const face = leaving[0]->face();
      // The face's sense is applied to get the outward normal. Any parameters will do, because the
      // faces of a block are flat.
      QELvector const normal = face->geometry()->trans_surface(NULL_REF, face->sense())->eval_normal({});
      EXPECT_GT(dot(turn, normal), 0.0);
      // The block is centred on the origin, so a corner's position must point to the outer side of
      // its faces: corner (1, 1, 1) and normal (1, 0, 0) give 1.
      EXPECT_GT(dot(vertex->position().from_origin(), normal), 0.0);
    }
    transform_entity(body, reflect_transf({1, 2, 3}));
  }
}

TEST_F(Topology, ACopyOfAFaceIsAFreeSheet) {
  BODY* const body = make_block({0, 0, 0}, {1, 1, 1});
  auto* const face = static_cast<FACE*>(copy_entity_contents(faces_of(body)[3]));
  // Deleting the original first ensures that the checks below cannot succeed through links into
  // it.
  delete_entity(body);
  EXPECT_EQ(get_owner(vertices_of(face)[0]), face);
  for (COEDGE* coedge : coedges_of(face)) {
    // In the block each edge served two faces. The copy has only this face, so one coedge per edge
    // and two edges per corner remain.
    EXPECT_EQ(coedges_of(coedge->edge()), std::vector{coedge});
    EXPECT_EQ(edges_around(coedge->start()).size(), 2u);
  }
  delete_entity(face);
}

TEST_F(Topology, BodiesThatShareThingsMoveAndGoSeparately) {
  BODY* const body = make_block({0, 0, 0}, {1, 1, 1});
  std::string const before = save_to_string(body);
  SURFACE* const shared = faces_of(body)[0]->geometry();
  auto* const sheet = new BODY(new LUMP(new SHELL(new FACE(nullptr, nullptr, shared))));
  transform_entity(sheet, translate_transf({1, 2, 3}));
  // The edge is borrowed after the move, so the move tests only the shared surface and the
  // deletion tests both the surface and the edge.
  faces_of(sheet)[0]->set_loop(new LOOP(new COEDGE(edges_of(body)[0])));
  faces_of(sheet)[0]->loop()->set_face(faces_of(sheet)[0]);
  delete_body(sheet);
  EXPECT_EQ(save_to_string(body), before);
  delete_body(body);
}

TEST_F(Topology, WhatAMovedBodySharesStaysShared) {
  bulletin_board undone;
  QELposition const points[] = {{0, 0, 0}, {0, 1, 0}, {1, 0, 0}, {1, 1, 1}};
  double const knots[] = {0, 0, 1, 1};
  spline const twisted(bs3_surface_from_ctrlpts(1, OPEN, 2, 1, OPEN, 2, points, {}, knots, knots));
  auto* const second = new FACE(nullptr, nullptr, new SPLINE(twisted));
  // Made after the other face because it takes it as its next one. The two SPLINE entities are
  // separate but start from one underlying shape.
  auto* const first = new FACE(nullptr, second, new SPLINE(twisted));
  transform_entity(new BODY(new LUMP(new SHELL(first))), translate_transf({1, 2, 3}));
  auto const shape = [](FACE* face) { return spl_sur_of<spl_sur>(face->geometry()->equation()); };
  // The move has to copy the shape once and give that copy to both faces. Two copies would fail
  // here, and moving the original in place would shift the local spline checked last.
  EXPECT_EQ(shape(first), shape(second));
  EXPECT_EQ(first->geometry()->equation().eval_position({1, 1}), QELposition(2, 3, 4));
  EXPECT_EQ(twisted.eval_position({1, 1}), QELposition(1, 1, 1));
}

TEST_F(Topology, FoldingInTheTransformLeavesEveryCoedgeWhereItWas) {
  bulletin_board undone;
  BODY* const body = make_varied_body();
  ASSERT_TRUE(api_apply_transf(body, scale_transf(2.0) * translate_transf({1, 0, 0})).ok());
  std::vector<QELposition> ends;
  // Positions are recorded with the body's transform applied, since the geometry itself has not
  // moved yet.
  for (COEDGE* coedge : coedges_of(body)) ends.push_back(coedge->end_pos() * get_owner_transf(coedge));
  change_body_trans(body, nullptr);
  auto expected = ends.begin();
  for (COEDGE* coedge : coedges_of(body)) {
    EXPECT_EQ(coedge->end_pos(), *expected);
    // The curve must agree with the vertex at the coedge's own parameter, which scaling can upset.
    // The iterator advances only here, after both checks have used the same entry.
    EXPECT_EQ(coedge->oriented_curve()->eval_position(coedge->end_param()), *expected++);
  }
}

TEST_F(Topology, AMergedFaceIsDescribedByOneAnnotation) {
  bulletin_board undone;
  FACE* const faces[] = {new FACE, new FACE};
  EDGE* const sources[] = {new EDGE, new EDGE};
  auto* const heir = new TEST_ANNOTATION(sources[0], faces[0]);
  new TEST_ANNOTATION(sources[1], faces[1]);
  merge_attrib(faces[0], faces[1]);
  // Lost only after the merge, which needs the annotation on this face to pass its source on to
  // the heir.
  faces[1]->lose();
  ENTITY_LIST inputs;
  heir->inputs(inputs);
  EXPECT_EQ(inputs.array<EDGE>(), (std::vector{sources[0], sources[1]}));
  EXPECT_EQ(annotations_of(faces[0]), std::vector<ANNOTATION*>{heir});
}

TEST_F(Topology, MarksCollectionsAndAnnotationsFollowSplitsAndReplacements) {
  option_scope const annotating(annotations, true);
  bulletin_board board;
  FACE* const faces[] = {new FACE, new FACE, new FACE};
  auto* const source = new EDGE;
  auto* const annotation = new TEST_ANNOTATION(source, faces[0]);
  scoped_entity<LOP_PROTECTED_LIST> const watched(new LOP_PROTECTED_LIST);
  watched->add_ent(faces[0]);
  add_generic_named_attribute(faces[0], "mark");

  // The annotation must outlive its source, and a tag then answers to the name "source" in its
  // place.
  source->lose();
  split_attrib(faces[0], faces[1]);
  EXPECT_EQ(get_original_old_entity_from_splits(faces[1]), faces[0]);
  // The replacement comes first and the replaced face second. Everything put on the first face
  // thus has to pass through the split and then the replacement to reach the third.
  replace_attrib(faces[2], faces[1]);
  faces[0]->lose();
  faces[1]->lose();

  EXPECT_TRUE(find_named_attrib(faces[2], "mark"));
  // Exactly one entry: the new face has come in, and both lost ones have gone.
  EXPECT_EQ(watched->list().array(), std::vector<ENTITY*>{faces[2]});
  EXPECT_EQ(find_annotation(faces[2], is_TEST_ANNOTATION, "made"), annotation);
  EXPECT_TRUE(is_ATTRIB_TAG(annotation->get_entity_by_name("source")));
  faces[2]->lose();
  EXPECT_TRUE(annotation->is_lost());
  board.keep();
}

}  // namespace

}  // namespace qel
