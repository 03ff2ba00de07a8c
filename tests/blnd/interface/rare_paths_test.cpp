// Operations of the first stage that ordinary requests seldom come to, run on the faces and edges of real bodies.
#include <gtest/gtest.h>

#include <numbers>

#include "blnd/blend_attrib/const_round.hpp"
#include "blnd/blend_stage1/edge_merging.hpp"
#include "blnd/blend_stage1_geom/cross_curves.hpp"
#include "blnd/blend_stage1_geom/parameter_space_curves.hpp"
#include "blnd/blend_stage1_imprint/segment_attribute.hpp"
#include "blnd/blend_stage1_proto/degenerate_faces.hpp"
#include "blnd/blend_util_geom/blend_geometry.hpp"
#include "blnd/blending.hpp"
#include "kernel/boolean/face_splitting.hpp"
#include "kernel/geometry/intcurve.hpp"
#include "kernel/geometry/spline.hpp"
#include "kernel/intersect/surface_surface.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/splines/bs3_curve.hpp"
#include "kernel/splines/bs3_surface.hpp"
#include "kernel/topology/body_builder.hpp"
#include "kernel/topology/checker.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/mass_properties.hpp"
#include "kernel/topology/pcurves.hpp"
#include "kernel/topology/split_merge.hpp"
#include "kernel/topology/tolerant.hpp"
#include "tests/runner/blend_calls.hpp"
#include "tests/support/shapes.hpp"

namespace qel {

namespace {

class rare_paths : public testing::Test {
  scenarios::started_library library_;
};

char const* const slab = "slab 0 0 60 60 20 22 23 20 22 32 28 22 21 27 33 23 20 22 24 21";
// The wall is cut away at y < 0, so the curve where the cylinders meet is an open edge and not a
// closed ring. At x = 0 it has y = 5 and z = sqrt(100 - 25), about 8.66, the point used to find
// it.
char const* const half_tee =
    "cylinder -20 0 0 20 0 0 10; cylinder 0 0 0 0 0 25 5; unite; block -30 -30 -30 30 0 30; subtract";

// The tolerance is relative to the volume, since these bodies differ widely in size and some have
// curves that are only fitted.
void expect_valid(BODY const* body, double volume) {
  check_report const report = check_body_validity(body);
  EXPECT_TRUE(report.ok()) << report;
  EXPECT_NEAR(body_volume(body), volume, 1e-7 * volume);
}

// Answers the second piece.
EDGE* split_at(EDGE* edge, QELposition const& point) {
  return sg_split_edge_at_vertex(edge, new VERTEX(new APOINT(point)));
}

// A closed outline in z = 0, extruded by 10. The wall is a spline that is not periodic, and so has a seam.
owned_body seamed_prism(int degree, std::vector<QELposition> const& outline, std::vector<double> const& weights,
                        std::vector<double> const& knots) {
  // The outline must end on its first point and run anticlockwise seen from above, or the wall
  // would face inwards. The knots must number the points plus the degree plus one: 9 + 2 + 1 = 12
  // for the circle below.
  QELvector const up(0, 0, 10);
  std::vector<QELposition> net;
  std::vector<double> net_weights;
  for (std::size_t i = 0; i < outline.size(); ++i) {
    // Each outline point is followed at once by its raised copy, so the net runs fastest in v, and
    // each weight is entered twice to match.
    net.insert(net.end(), {outline[i], outline[i] + up});
    net_weights.insert(net_weights.end(), 2, weights[i]);
  }
  bs3_surface_ptr wall = bs3_surface_from_ctrlpts(degree, CLOSED, static_cast<int>(outline.size()), 1, OPEN, 2, net,
                                                  net_weights, knots, std::array{0.0, 0.0, 1.0, 1.0});
  // The v knots 0 0 1 1 make the wall straight from bottom to top, so its lines at v = 0 and v = 1
  // are the two rims. Each rim is closed and starts and ends at one vertex.
  auto const rim = [&](double v) {
    VERTEX* vertex = body_builder::vertex(outline[0] + v * up);
    return body_builder::edge(vertex, vertex, intcurve(std::make_unique<bs3_curve_def>(wall->param_line(spline_u, v))));
  };
  EDGE *bottom = rim(0), *top = rim(1), *seam = body_builder::line(bottom->start(), top->start());

  body_builder builder;
  // The loop goes round the bottom, up the seam, back round the top and down the seam. The caps
  // then use the rims the other way round, so that each edge is used twice in opposite directions,
  // as a closed solid needs.
  builder.face(spline(std::move(wall)), {{{bottom}, {seam}, {top, REVERSED}, {seam, REVERSED}}});
  builder.face(plane(outline[0], -up), {{{bottom, REVERSED}}});
  builder.face(plane(outline[0] + up, up), {{{top}}});
  return owned_body(builder.finish());
}

TEST_F(rare_paths, a_round_goes_all_the_way_round_a_face_with_a_seam) {
  // Weights of sqrt(0.5) at the outer points make the four quadratic arcs an exact circle of
  // radius 5, so the volume can be held against 250 pi.
  double const w = std::sqrt(0.5);
  owned_body const body = seamed_prism(
      2, {{5, 0, 0}, {5, 5, 0}, {0, 5, 0}, {-5, 5, 0}, {-5, 0, 0}, {-5, -5, 0}, {0, -5, 0}, {5, -5, 0}, {5, 0, 0}},
      {1, w, 1, w, 1, w, 1, w, 1}, {0, 0, 0, 1, 1, 2, 2, 3, 3, 4, 4, 4});
  expect_valid(body.get(), 250 * std::numbers::pi);
  outcome const result = api_blend_edges({sharp_edge_at(body.get(), {-5, 0, 10})}, 1.0);
  ASSERT_TRUE(result.ok()) << result.message();
  // The ball's centre travels on a circle of radius 5 - 1 = 4. The loss is the section 1 - pi / 4
  // at that radius, plus the section's moment about it, 1 / 2 - 1 / 3 = 1 / 6, times a full turn.
  expect_valid(body.get(), 250 * std::numbers::pi - 2 * std::numbers::pi * (4 * (1 - std::numbers::pi / 4) + 1.0 / 6));
}

TEST_F(rare_paths, both_rims_of_a_hole_with_a_seam_are_rounded) {
  owned_body const body = shape_from("block -5 -5 0 15 15 10; cylinder 5 5 -1 5 5 20 4; subtract");
  EDGE const* rim = sharp_edge_at(body.get(), {1, 5, 10});
  // Splitting the wall of the hole along its length gives it a seam edge. That edge is straight,
  // so the test for elliptical edges below leaves it out of the rims.
  for (FACE* face : faces_of(rim)) {
    if (is_CONE(face->geometry())) sg_split_face_at_percent(face, false, 0.5);
  }
  ENTITY_LIST rims;
  for (EDGE* edge : edges_of(body.get())) rims.add(is_elliptical_edge(edge) ? edge : nullptr);
  outcome const result = api_blend_edges(rims, 1.0);
  ASSERT_TRUE(result.ok()) << result.message();
  double const pi = std::numbers::pi;
  // Here the ball's centre travels at 4 + 1 = 5 and the section lies nearer the axis, so the 1 / 6
  // is taken off. The factor 4 pi covers two rims.
  expect_valid(body.get(), 4000 - 160 * pi - 4 * pi * (5 * (1 - pi / 4) - 1.0 / 6));
}

TEST_F(rare_paths, a_sharp_seam_is_rounded_or_mitred_across) {
  struct request {
    QELposition edge;
    double volume;
  };
  // The outline encloses 180, so the prism starts at 1800. Rounding the seam edge itself takes
  // about 24.6, and rounding either rim about 43.3. The rims agree because the prism is the same
  // upside down.
  for (auto const& [edge, volume] :
       {request{{0, 0, 5}, 1775.398214}, {{22, 0, 0}, 1756.724819}, {{22, 0, 10}, 1756.724819}}) {
    SCOPED_TRACE(edge.z());
    // The cubic leaves and reaches the origin in different directions, so the seam is a sharp edge
    // and a rim's round has to meet itself there at an angle. The curve crosses y = 0 again at x =
    // 180 / 8 = 22.5, close to the points asked for.
    owned_body const teardrop =
        seamed_prism(3, {{0, 0, 0}, {30, -20, 0}, {30, 20, 0}, {0, 0, 0}}, {1, 1, 1, 1}, {0, 0, 0, 0, 1, 1, 1, 1});
    outcome const result = api_blend_edges({sharp_edge_at(teardrop.get(), edge)}, 2.0);
    EXPECT_TRUE(result.ok()) << result.message();
    expect_valid(teardrop.get(), volume);
  }
}

TEST_F(rare_paths, halves_of_an_edge_on_separate_splines_get_one_round) {
  for (auto const& [shape, point] : {std::pair{slab, QELposition(30, 0, 22)}, {half_tee, {0, 5, 8.66}}}) {
    SCOPED_TRACE(shape);
    owned_body const whole = shape_from(shape), halved = shape_from(shape);
    EDGE* first = sharp_edge_at(halved.get(), point);
    // The cut is at 0.4 and not in the middle, so that the halves differ in length.
    ENTITY_LIST const halves{first, split_at(first, edge_param_pos(first, first->param_range().interpolate(0.4)))};
    for (EDGE* half : halves.array<EDGE>()) {
      auto const& path = static_cast<intcurve const&>(half->geometry()->equation());
      // Each half gets a spline of its own, cut to its range, so the halves no longer share a
      // curve although they lie on the same path. The fit tolerance and both surfaces go along
      // with it. The cast needs an edge that lies on an intcurve, which both shapes provide.
      half->set_geometry(make_curve(intcurve(bs3_curve_subset(path.oriented_cur().get(), half->curve_range()),
                                             path.fitol(), opt_ref<surface const>::from_pointer(path.surf1()),
                                             opt_ref<surface const>::from_pointer(path.surf2()))));
      // The parameter curves belong to the old geometry and have to be made again for the new.
      for (COEDGE* coedge : coedges_of(half)) sg_add_pcurve_to_coedge(coedge);
    }
    expect_valid(halved.get(), body_volume(whole.get()));

    ASSERT_TRUE(api_blend_edges({sharp_edge_at(whole.get(), point)}, 1.0).ok());
    ASSERT_TRUE(api_blend_edges(halves, 1.0).ok());
    expect_valid(halved.get(), body_volume(whole.get()));
    // Equal volumes alone would not show a leftover joint. Equal edge counts show that the two
    // halves ended up as one round.
    EXPECT_EQ(edges_of(halved.get()).size(), edges_of(whole.get()).size());
  }
}

TEST_F(rare_paths, a_marched_spine_projects_to_springs_one_radius_away) {
  for (auto const& [shape, point] : {std::pair{slab, QELposition(30, 0, 22)}, {half_tee, {0, 5, 8.66}}}) {
    SCOPED_TRACE(shape);
    owned_body const body = shape_from(shape);
    EDGE* edge = sharp_edge_at(body.get(), point);
    ASSERT_TRUE(api_set_const_rounds({edge}, 1.0).ok());
    auto* round = find<ATTRIB_CONST_ROUND>(edge);
    ffblend_geom_ptr const marched = round->find_ffblend_geometry(false, false, nullptr, nullptr, NULL_REF, NULL_REF);
    ASSERT_TRUE(marched && marched->spine.is_curve());
    // Only the spine is handed over, so the springs tested below must come from the projection and
    // not from the marching.
    ffblend_geom_ptr geom = make_handle<ffblend_geom>();
    geom->spine = marched->spine;
    geom = round->find_ffblend_spring_curves(geom.get(), false, false, nullptr, nullptr, NULL_REF);
    ASSERT_TRUE(geom);

    // The springs share the spine's parameter, so one value of t gives the ball's centre and its
    // contact on either side. Each contact must be one radius from the centre and on the face of
    // its side.
    double const t = geom->spine.cur()->foot_param(point);
    for (bool const left : {true, false}) {
      ASSERT_TRUE(geom->spring(left).is_curve());
      QELposition const contact = geom->spring(left).cur()->eval_position(t);
      EXPECT_NEAR(distance(contact, geom->spine.cur()->eval_position(t)), 1.0, QELresabs);
      EXPECT_TRUE(same_point(round->side_face(left)->geometry()->equation().find_foot(contact).point, contact));
    }
  }
}

// The plane y = 0 cuts this ring in two circles of radius 6 about x = 20 and x = -20. The two
// given points lie on one of them, and the point opposite, at 14 from the axis, shows that the
// right circle was found whole.
TEST_F(rare_paths, the_cross_curve_is_the_branch_through_both_points) {
  owned_body const body = shape_from("torus 0 0 0 20 6");
  surface const& ring = faces_of(body.get())[0]->geometry()->equation();
  plane const section(QELposition(), QELvector(0, 1, 0));
  for (double const side : {1.0, -1.0}) {
    auto const found = find_cross_curve(ring, section, {26 * side, 0, 0}, {20 * side, 0, 6}, {20 * side, 0, 0},
                                        QELbox({-30, -30, -30}, {30, 30, 30}));
    ASSERT_TRUE(found && found->cur);
    EXPECT_TRUE(found->cur->test_point_tol({14 * side, 0, 0}));
  }
}

TEST_F(rare_paths, a_curve_in_parameters_keeps_its_directions_and_follows_them_over_the_seams) {
  owned_body const body = shape_from("torus 0 0 0 20 6");
  surface const& ring = faces_of(body.get())[0]->geometry()->equation();
  // Both parameters pass pi on the way, so the path crosses both seams. The end points alone could
  // also be joined by going the other way round.
  QELpar_pos const from(2.8, 2.9), to(3.6, 3.5);
  surface_derivs const a = ring.eval_derivs(from, 1), b = ring.eval_derivs(to, 1);
  QELvector const leaving = a.Su() + 0.3 * a.Sv(), arriving = 0.3 * b.Su() + b.Sv();

  curve_on_surface const made = make_curve_on_surface({a.P, b.P, leaving, arriving}, ring);
  ASSERT_TRUE(made.cur && made.pcur && made.aux_surf);
  EXPECT_TRUE(same_point(made.cur->eval_position(0.0), a.P));
  EXPECT_TRUE(same_point(made.cur->eval_position(1.0), b.P));
  EXPECT_NEAR(angle_between(made.cur->eval_direction(0.0), leaving), 0.0, 1e-7);
  EXPECT_NEAR(angle_between(made.cur->eval_direction(1.0), arriving), 0.0, 1e-7);
  // The parameter curve must run on past the seam without jumping back by a period. Its chord is
  // then exactly 0.8 and 0.6.
  EXPECT_NEAR((made.pcur->eval_position(1.0) - made.pcur->eval_position(0.0) - (to - from)).len(), 0.0, 1e-9);
  EXPECT_TRUE(same_point(made.cur->eval_position(0.4), ring.eval_position(made.pcur->eval_position(0.4))));

  // The same points are now joined with u forced to decrease, so it goes the long way round, by
  // 0.8 less one period. The v direction still takes the short way.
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
    // The vertex is moved after the split, so the edge is divided at a point exactly on it and the
    // error lies in the vertex alone. The block's case puts it 1e-4 off the line where its faces
    // meet.
    joint->set_geometry(new APOINT(joint->position() + joint_error));
    if (tolerant) {
      // The replaced halves are taken from what the call answers, and the joint is read afterwards
      // from the end of the first one.
      first = replace_edge_with_tedge(first, 1e-4);
      second = replace_edge_with_tedge(second, 1e-4);
    }
    EXPECT_TRUE(merge_with_ssi(first, second, first->end(), NULL_REF));

    check_report const report = check_body_validity(body.get());
    EXPECT_TRUE(report.ok()) << report;
    EXPECT_EQ(edges_of(body.get()).size(), edges);
    // The merged edge must lie on the exact intersection again, so it may not stay tolerant even
    // where both halves were.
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
    // The sides of the prism join smoothly, so their upright edges are not sharp. The height
    // leaves out the bottom, and what remains is the slanting rim.
    if (is_sharp(edge) && edge->mid_pos().z() > 1.0) rim.add(edge);
  }
  ASSERT_TRUE(api_chamfer_edges(rim, 1.0, 1.0).ok());
  // Chamfering has used up the rim edges, so another edge is marked with the same offsets to
  // supply the attribute that the calls below need. It is never blended, and the body keeps its
  // volume.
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
      // The middle between the two vertices lies on the edge only because the cross curve is
      // straight. It serves to look the edge up and to check the segment's reference point.
      QELposition const middle = interpolate(0.5, coedge->start()->position(), coedge->end()->position());
      auto* segment = new ATT_BL_SEG(coedge);
      // Both the coedge and the edge lose their geometry, which makes the face incomplete and the
      // edge impossible to find by position. The next call has to undo exactly this.
      coedge->set_geometry(nullptr);
      coedge->edge()->set_geometry(nullptr);
      EXPECT_FALSE(complete_face(face, chamfer));
      EXPECT_EQ(search_face_for_edge_containing_position(face, middle), nullptr);

      add_straight_cross_curves(face);
      EXPECT_TRUE(complete_face(face, chamfer));
      EXPECT_EQ(search_face_for_edge_containing_position(face, middle), coedge->edge());
      EXPECT_TRUE(same_point(segment->cross_ref_pos(), middle));
      // The segment is removed before the next coedge is tried, so each round starts from a
      // complete face and the body ends without test attributes.
      segment->lose();
    }
  }
  // Without this count the test would pass even if no face had been accepted as complete and
  // nothing had been tried.
  EXPECT_EQ(ruled_faces, 2);
  check_report const report = check_body_validity(body.get());
  EXPECT_TRUE(report.ok()) << report;
  EXPECT_NEAR(body_volume(body.get()), volume, 1e-7 * volume);
}

}  // namespace

}  // namespace qel
