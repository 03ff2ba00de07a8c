// Operations of the first stage that ordinary requests seldom come to, run on the faces and edges of real bodies.
#include <gtest/gtest.h>

#include "blnd/blend_attrib/face_face_blend.hpp"
#include "blnd/blend_stage1/edge_merging.hpp"
#include "blnd/blend_stage1_geom/parameter_space_curves.hpp"
#include "blnd/blend_stage1_imprint/segment_attribute.hpp"
#include "blnd/blend_stage1_proto/degenerate_faces.hpp"
#include "blnd/blending.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/checker.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/mass_properties.hpp"
#include "kernel/topology/split_merge.hpp"
#include "kernel/topology/tolerant.hpp"
#include "tests/runner/blend_calls.hpp"
#include "tests/support/shapes.hpp"

namespace {

class rare_paths : public testing::Test {
  scenarios::started_library library_;
};

TEST_F(rare_paths, a_curve_in_parameters_keeps_its_directions_and_follows_them_over_the_seams) {
  owned_body const body = shape_from("torus 0 0 0 20 6");
  surface const& ring = faces_of(body.get())[0]->geometry()->equation();
  QELpar_pos const from(2.8, 2.9), to(3.6, 3.5);
  surface_derivs const a = ring.eval_derivs(from, 1), b = ring.eval_derivs(to, 1);
  QELvector const leaving = a.Su() + 0.3 * a.Sv(), arriving = 0.3 * b.Su() + b.Sv();

  curve_on_surface const made = make_curve_on_surface({a.P, b.P, leaving, arriving}, ring);
  ASSERT_TRUE(made.cur && made.pcur && made.aux_surf);
  EXPECT_TRUE(same_point(made.cur->eval_position(0.0), a.P));
  EXPECT_TRUE(same_point(made.cur->eval_position(1.0), b.P));
  EXPECT_NEAR(angle_between(made.cur->eval_direction(0.0), leaving), 0.0, 1e-7);
  EXPECT_NEAR(angle_between(made.cur->eval_direction(1.0), arriving), 0.0, 1e-7);
  EXPECT_NEAR((made.pcur->eval_position(1.0) - made.pcur->eval_position(0.0) - (to - from)).len(), 0.0, 1e-9);
  EXPECT_TRUE(same_point(made.cur->eval_position(0.4), ring.eval_position(made.pcur->eval_position(0.4))));

  curve_on_surface const back = make_par_int_curve({a.P, b.P}, ring, bl_param_decreasing, bl_param_increasing);
  QELpar_vec const chord = back.pcur->eval_position(1.0) - back.pcur->eval_position(0.0);
  EXPECT_NEAR(chord.du, 0.8 - ring.param_period_u(), 1e-9);
  EXPECT_NEAR(chord.dv, 0.6, 1e-9);
}

TEST_F(rare_paths, halves_of_an_edge_merge_on_the_intersection_of_their_faces) {
  struct split_edge {
    char const* shape;
    QELposition point;
    bool tolerant;
    QELvector joint_error = {};  // Makes the intersection miss the vertex.
  };
  char const* const slab = "slab 0 0 60 60 20 22 23 20 22 32 28 22 21 27 33 23 20 22 24 21";
  char const* const half_tee =
      "cylinder -20 0 0 20 0 0 10; cylinder 0 0 0 0 0 25 5; unite; block -30 -30 -30 30 0 30; subtract";
  // The faces are tangent at both ends of this edge.
  char const* const equal_tee = "cylinder -20 0 0 20 0 0 5; cylinder 0 0 0 0 0 20 5; unite";
  for (auto const& [shape, point, tolerant, joint_error] :
       {split_edge{slab, {30, 0, 22}, true},
        {half_tee, {0, 5, 8.66}, true},
        {equal_tee, {5, 0, 5}, false},
        {"block 0 0 0 10 10 10", {5, 0, 10}, false, {0, 0, 1e-4}}}) {
    SCOPED_TRACE(shape);
    owned_body const body = shape_from(shape);
    double const volume = body_volume(body.get());
    std::size_t const edges = edges_of(body.get()).size();

    EDGE* first = sharp_edge_at(body.get(), point);
    auto* joint = new VERTEX(new APOINT(edge_param_pos(first, first->param_range().interpolate(0.4))));
    EDGE* second = sg_split_edge_at_vertex(first, joint);
    joint->set_geometry(new APOINT(joint->position() + joint_error));
    if (tolerant) {
      first = replace_edge_with_tedge(first, 1e-4);
      second = replace_edge_with_tedge(second, 1e-4);
    }
    EXPECT_TRUE(merge_with_ssi(first, second, first->end(), NULL_REF));

    check_report const report = check_body_validity(body.get());
    EXPECT_TRUE(report.ok()) << report;
    EXPECT_EQ(edges_of(body.get()).size(), edges);
    EXPECT_FALSE(is_TEDGE(sharp_edge_at(body.get(), point)));
    EXPECT_NEAR(body_volume(body.get()), volume, 1e-7 * volume);
  }
}

TEST_F(rare_paths, a_ruled_chamfer_gets_its_straight_cross_curves_back) {
  owned_body const body = shape_from(
      "prism 0 20 0 -5 10 -5 via 15 0 10 5 0 5 via -5 0; block -30 -30 0 30 30 20; rotate 0 1 0 10; move 0 0 10; "
      "subtract");
  ENTITY_LIST rim;
  for (EDGE* edge : edges_of(body.get())) {
    if (is_sharp(edge) && edge->mid_pos().z() > 1.0) rim.add(edge);
  }
  ASSERT_TRUE(api_chamfer_edges(rim, 1.0, 1.0).ok());
  EDGE* marked = sharp_edge_at(body.get(), {5, 5, 0});
  ASSERT_TRUE(api_set_const_chamfers(ENTITY_LIST{marked}, 1.0, 1.0).ok());
  ATTRIB_FFBLEND const* chamfer = find_ffblend_attrib(marked);
  double const volume = body_volume(body.get());

  int ruled_faces = 0;
  for (FACE* face : faces_of(body.get())) {
    if (!complete_face(face, chamfer)) continue;
    ++ruled_faces;
    for (COEDGE* coedge : coedges_of(face)) {
      if (is_sharp(coedge->edge())) continue;
      QELposition const middle = interpolate(0.5, coedge->start()->position(), coedge->end()->position());
      auto* segment = new ATT_BL_SEG(coedge);
      coedge->set_geometry(nullptr);
      coedge->edge()->set_geometry(nullptr);
      EXPECT_FALSE(complete_face(face, chamfer));
      EXPECT_EQ(search_face_for_edge_containing_position(face, middle), nullptr);

      add_straight_cross_curves(face);
      EXPECT_TRUE(complete_face(face, chamfer));
      EXPECT_EQ(search_face_for_edge_containing_position(face, middle), coedge->edge());
      EXPECT_TRUE(same_point(segment->cross_ref_pos(), middle));
      segment->lose();
    }
  }
  EXPECT_EQ(ruled_faces, 2);
  check_report const report = check_body_validity(body.get());
  EXPECT_TRUE(report.ok()) << report;
  EXPECT_NEAR(body_volume(body.get()), volume, 1e-7 * volume);
}

}  // namespace
