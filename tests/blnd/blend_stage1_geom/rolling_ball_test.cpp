/*
 * Builds constant radius rounds on real edges and checks that a ball of that radius could have
 * rolled there. A marked_edge makes the body and puts the round on its edge, make() asks for the
 * geometry, and expect_round compares spine, springs and surface at shared parameters. The tests
 * then vary what happens at the ends: closed, left open, bounded by sections, stopped by a face or
 * meeting at a tangency. The last tests need no body and check the search for a contact, the
 * trimming of a spine that crosses itself and the detection of creases.
 */
#include <gtest/gtest.h>

#include "blnd/blend_attrib/const_round.hpp"
#include "blnd/blend_stage1_geom/intercept_iteration.hpp"
#include "blnd/blend_stage1_geom/offset_intersection.hpp"
#include "blnd/blend_stage1_geom/rolling_ball_geometry.hpp"
#include "blnd/blend_stage1_geom/spine_repair.hpp"
#include "blnd/blend_stage1_graph/graph_building.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/sections.hpp"
#include "blnd/blend_util_init/blend_context.hpp"
#include "blnd/blending.hpp"
#include "kernel/base/maths.hpp"
#include "kernel/blend_surfaces/rb_blend_spl_sur.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/geometry/intcurve.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/splines/bs3_curve.hpp"
#include "kernel/splines/bs3_surface.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "tests/support/shapes.hpp"

namespace qel {

namespace {

std::string const junction = "cylinder -20 0 0 20 0 0 10; cylinder 0 0 0 0 0 20 5; unite";
// The block keeps y >= 0 and so turns the closed edge into an open one, with its ends on the plane
// y = 0.
std::string const half_junction = junction + "; block -30 0 -30 30 30 30; intersect";
QELposition const on_junction(0, 5, 8.66);

// Holds one body with a round attached to one of its edges. The attribute is made with new and not
// deleted here, since it belongs to the edge. The raw pointers are good as long as this object
// lives.
struct marked_edge {
  marked_edge(std::string const& shape, QELposition const& near, double radius)
      : body(shape_from(shape)), edge(sharp_edge_at(body.get(), near)), round(new ATTRIB_CONST_ROUND(edge, radius)) {}

  ffblend_geom_ptr make(bool open, segend* start = nullptr, segend* end = nullptr,
                        ffblend_geom* given = nullptr) const {
    // The one flag is used for both ends. Left alone, the sections and the given spine are null,
    // and the geometry must be found from the round itself.
    return make_rb_blend_geom(round, given, open, open, start, end);
  }

  // The order of these members matters: the edge is looked up in the body, and the round is then
  // put on that edge, as they are initialised from top to bottom.
  owned_body body;
  EDGE* edge;
  ATTRIB_CONST_ROUND* round;
};

// The ball touches each face along its spring, the surface is tangent there, and all of it runs with the edge.
void expect_round(marked_edge const& marked, ffblend_geom const* geom) {
  // A failed assert leaves just this function, so the tests wrap their calls in
  // ASSERT_NO_FATAL_FAILURE to stop as well.
  ASSERT_TRUE(geom);
  curve const& spine = *geom->spine.cur();
  QELposition const middle = edge_mid_pos(marked.edge);
  // The spine must run the way the edge does; a reversed one gives a negative product.
  EXPECT_GT(dot(spine.point_direction(middle), edge_mid_dir(marked.edge)), 0.5);
  // On a convex edge the ball lies inside the material, against the normals of the supports, so
  // the step from contact to centre is negative. On a concave edge it lies outside.
  double const offset = marked.round->convex() ? -marked.round->radius() : marked.round->radius();
  for (bool const left : {true, false}) {
    std::unique_ptr<surface> const support = oriented_support(marked.round, side_from_flag(left));
    point_cur const& spring = geom->spring(side_from_flag(left));
    for (int i = 0; i < 20; ++i) {
      // The samples are the middles of 20 equal parts, from 2.5% to 97.5% of the range, so the
      // very ends are not examined here.
      double const v = geom->spine.range().interpolate((i + 0.5) / 20);
      QELposition const contact = spring.cur()->eval_position(v);
      surface_foot const foot = support->find_foot(contact, NULL_REF, {.beyond_edges = true});
      QELpar_pos const uv = spring.bl_pcur()->eval_position(v);
      EXPECT_EQ(foot.point, contact);
      // One radius along the support's normal from the contact must lead to the centre of the ball
      // at the same v.
      EXPECT_EQ(contact + offset * foot.normal, spine.eval_position(v));
      EXPECT_EQ(geom->blend_surf->eval_position(uv), contact);
      // Equal normals show that the surfaces are tangent at the contact and also face the same
      // way.
      EXPECT_EQ(geom->blend_surf->eval_normal(uv), foot.normal);
      // The image of the spring on the support may be absent and is then passed over. When it is
      // there it is held to a looser tolerance than the spring.
      if (pcurve const* const image = spring.other_pcur()) {
        EXPECT_LT(distance(support->eval_position(image->eval_position(v)), contact), 5 * QELresfit);
      }
    }
  }
}

// Makes a section from a finished round at parameter v, with the ball's centre and its contact on
// each side, to serve as a known end for a second round on the same edge.
std::unique_ptr<segend> section_at(marked_edge const& marked, ffblend_geom const& geom, double v) {
  auto section = std::make_unique<segend>();
  section->spine_pos = geom.spine.cur()->eval_position(v);
  // The flag goes with the position: it marks that the section has a centre of its own.
  section->spine_set = true;
  for (bool const left : {true, false}) {
    QELposition const contact = geom.spring(side_from_flag(left)).cur()->eval_position(v);
    section->side_intercept(side_from_flag(left)) =
        intercept(contact, marked.round->side_face(side_from_flag(left)), {}, NULL_REF, true);
  }
  return section;
}

class RollingBallGeometry : public testing::Test {
  void SetUp() override { api_initialize_blending(); }
  void TearDown() override { api_terminate_blending(); }
};

TEST_F(RollingBallGeometry, ClosedEdgesGivePeriodicRounds) {
  // The united cylinders give a concave edge and the bored one a convex edge, so both signs of the
  // offset are covered on a closed spine.
  for (std::string const& shape :
       {junction, std::string("cylinder -20 0 0 20 0 0 10; cylinder 0 0 0 0 0 20 5; subtract")}) {
    marked_edge const marked(shape, on_junction, 1.0);
    ffblend_geom_ptr const geom = marked.make(false);
    ASSERT_NO_FATAL_FAILURE(expect_round(marked, geom.get()));
    EXPECT_TRUE(geom->blend_surf->periodic_v());
    EXPECT_TRUE(geom->left_spring.cur()->periodic());
    // A closed round has no ends to extend, so its spine keeps exactly the parameters of the edge.
    EXPECT_EQ(geom->spine.range(), marked.edge->param_range());
  }
}

TEST_F(RollingBallGeometry, OpenEndsReachPastTheBody) {
  marked_edge const half(half_junction, on_junction, 1.0);
  marked_edge const slab("slab 0 0 10 10 5 6 5 5 5 7 6 5 6 5 5 4 5 5 6 5", {5, 0, 5.5}, 1.0);
  for (marked_edge const* marked : {&half, &slab}) {
    ffblend_geom_ptr const geom = marked->make(true);
    ASSERT_NO_FATAL_FAILURE(expect_round(*marked, geom.get()));
    for (QELposition const& vertex : {marked->edge->start_pos(), marked->edge->end_pos()}) {
      // The negative tolerance shrinks the range, so both vertices must lie at least 0.5 inside
      // it. Merely reaching them is not enough.
      EXPECT_TRUE(geom->spine.range().contains(geom->spine.cur()->param(vertex), -0.5));
    }
  }
}

TEST_F(RollingBallGeometry, OpenEndsReachAsFarInAnyAttitude) {
  struct {
    std::string shape;
    QELposition near;
  } const cases[] = {{half_junction, on_junction},
                     {"slab 0 0 10 10 5 6 5 5 5 7 6 5 6 5 5 4 5 5 6 5", {5, 0, 5.5}},
                     {"torus 0 0 0 10 4; block -3 4 -1 3 18 9; subtract", {3, 13.5, 1}}};
  // This turn has the same axis and angle as the rotate step added to the shape below. If they
  // differed, the turned point would no longer pick out the same edge.
  QELtransf const turn = rotate_transf(62.0 * QEL_PI / 180.0, {-0.356, -0.81, -0.467});
  for (auto const& [shape, near] : cases) {
    ffblend_geom_ptr const upright = marked_edge(shape, near, 1.0).make(true);
    ffblend_geom_ptr const turned = marked_edge(shape + "; rotate -0.356 -0.81 -0.467 62", near * turn, 1.0).make(true);
    // Turning a body must not change how far its round extends. This would fail if the reach were
    // taken from a box along the axes, whose size depends on the attitude.
    EXPECT_NEAR(turned->spine.range().start_pt(), upright->spine.range().start_pt(), QELresfit) << shape;
    EXPECT_NEAR(turned->spine.range().end_pt(), upright->spine.range().end_pt(), QELresfit) << shape;
  }
}

TEST_F(RollingBallGeometry, SectionsBoundTheRoundUnlessTheSpineMissesThem) {
  marked_edge const marked(half_junction, on_junction, 1.0);
  ffblend_geom_ptr const whole = marked.make(true);
  double const middle = whole->spine.cur()->param(on_junction);
  // The two sections are cut from the whole round at unequal distances, 3 before the middle and 4
  // after, so exchanged ends would be noticed.
  std::unique_ptr<segend> const start = section_at(marked, *whole, middle - 3.0);
  std::unique_ptr<segend> const end = section_at(marked, *whole, middle + 4.0);
  ffblend_geom_ptr const part = marked.make(false, start.get(), end.get());
  ASSERT_NO_FATAL_FAILURE(expect_round(marked, part.get()));
  EXPECT_EQ(part->left_spring.cur()->eval_position(part->spine.range().start_pt()), start->left_intercept.pos);
  EXPECT_EQ(part->right_spring.cur()->eval_position(part->spine.range().end_pt()), end->right_intercept.pos);

  // Moving the centre by 0.01 takes it off the spine while the contacts stay as they were. The end
  // must then be rejected without affecting the start.
  end->spine_pos += QELvector(0, 0, 0.01);
  offset_spine const found = get_offset_int(marked.round, nullptr, /*open_at_start=*/false, /*open_at_end=*/false,
                                            start.get(), end.get(), enlarge_box(QELbox(on_junction), 20.0));
  EXPECT_FALSE(found.start_rejected);
  EXPECT_TRUE(found.end_rejected);
}

TEST_F(RollingBallGeometry, ClosedEndsWithoutSectionsStopWhereASpringLeavesItsFace) {
  marked_edge const marked(junction + "; block -30 2 -30 30 30 30; intersect", on_junction, 1.0);
  ENTITY_LIST attributes;
  attributes.add(marked.round);
  // The graph is placed in the shared context before the geometry is asked for, because make() has
  // no argument for it.
  blend_context().blseq.graph = parse_blend_attributes(attributes, 1);
  ffblend_geom_ptr const geom = marked.make(false);
  // It is cleared before the assert below, which may leave the test early and would otherwise
  // leave the graph behind for the next one.
  blend_context().blseq.graph.reset();
  ASSERT_NO_FATAL_FAILURE(expect_round(marked, geom.get()));
  for (double const v : {geom->spine.range().start_pt(), geom->spine.range().end_pt()}) {
    // The block keeps y >= 2. The round ends where the first of the springs reaches that plane, so
    // the smaller y is 2 while the other spring may still be further in.
    EXPECT_NEAR(std::min(geom->left_spring.cur()->eval_position(v).y(), geom->right_spring.cur()->eval_position(v).y()),
                2.0, QELresabs);
  }
}

TEST_F(RollingBallGeometry, EndsWhereTheFacesAreTangent) {
  // Two cylinders of equal radius meet in curves that cross at (0, 5, 0) and (0, -5, 0), where
  // both have the same normal. The space for the ball closes there, so its contacts run into the
  // vertices.
  marked_edge const marked("cylinder -20 0 0 20 0 0 5; cylinder 0 0 0 0 0 20 5; unite", {5, 0, 5}, 1.0);
  ffblend_geom_ptr const geom = marked.make(true);
  ASSERT_NO_FATAL_FAILURE(expect_round(marked, geom.get()));
  EXPECT_EQ(geom->left_spring.cur()->eval_position(geom->spine.range().start_pt()), marked.edge->start_pos());
  EXPECT_EQ(geom->right_spring.cur()->eval_position(geom->spine.range().end_pt()), marked.edge->end_pos());
}

// The ball fills the tube, and fits under the top only where that touches the tube from inside.
TEST_F(RollingBallGeometry, StandsAtATangentEndWhereItCannotRoll) {
  marked_edge const marked("slab 0 -10 20 10 5 5 4 3 5 5 4 3 5 5 4 3 5 5 4 3; cylinder 0 0 0 20 0 0 5; intersect",
                           {19, 4, 3}, 5.0);
  ffblend_geom_ptr const geom = marked.round->find_whole_geometry();
  ASSERT_TRUE(geom && geom->spine.is_point());
  // The radius equals that of the tube, so the centre is bound to the axis, and the spine shrinks
  // to the one place where the ball also fits under the top.
  EXPECT_EQ(geom->spine.pos(), QELposition(0, 0, 0));
  // Which side is the top depends on how the edge runs, so it is recognised by its spring being a
  // point.
  point_cur const& on_top = geom->left_spring.is_point() ? geom->left_spring : geom->right_spring;
  ASSERT_TRUE(on_top.is_point());
  EXPECT_EQ(on_top.pos(), QELposition(0, 0, 5));
}

TEST_F(RollingBallGeometry, TakesOverAGivenSpineInEitherDirection) {
  std::string const cut = "cylinder 0 0 -10 0 0 10 5; block -20 -20 0 20 20 30; rotate 0 1 0 30; subtract";
  double const slant = std::cos(QEL_PI / 6);
  // The centre stays 4 from the axis of the cylinder, which is 5 - 1, and 1 below the slanted cut.
  // Measured along the axis that is 1 / cos 30 = 1.155. The long half axis is 4 / cos 30 = 4.619,
  // and the ratio cos 30 brings the short one back to 4.
  ellipse const spine({0, 0, -1 / slant}, {0.5, 0, slant}, {4, 0, -2 / slant}, slant);
  // expect_round wants the spine to run with the edge, so one of these two must be turned round
  // when it is taken over.
  for (ellipse const& path : {spine, -spine}) {
    marked_edge const marked(cut, {0, 5, 0}, 1.0);
    auto const given = make_handle<ffblend_geom>(point_cur(), point_cur(), point_cur(path), nullptr);
    ffblend_geom_ptr const geom = marked.make(false, nullptr, nullptr, given.get());
    ASSERT_NO_FATAL_FAILURE(expect_round(marked, geom.get()));
    // The given ellipse must survive as one and close on itself, not come back as a fitted spline.
    EXPECT_TRUE(is_ellipse(geom->spine.cur()) && geom->blend_surf->periodic_v());
  }
}

TEST_F(RollingBallGeometry, RefusesARadiusBelowTheFitTolerance) {
  // The tiny radius is refused by raising an error, not by returning a null geometry.
  EXPECT_EQ(trap_errors([] { marked_edge(junction, on_junction, 1e-9).make(false); }).error_number(), BL_BLEND_TOO_BIG);
}

TEST(InterceptIteration, TellsWhyItFoundNothing) {
  // A unit ball between a floor and a wall at x = 0 touches the floor along x = 1.
  plane const floor({}, {0, 0, 1});
  // The centre has to be at x = 1. The first path gets there at t = 1 / 0.6 = 1.667, where y = 0.8
  // * 1.667 = 4/3. The second range stops at 0.5, before that place, and the third begins at 2,
  // after it. The last path does cross x = 1 near t = 1, but almost parallel to the line of
  // contacts, and is refused.
  plane const wall({}, {1, 0, 0});
  struct {
    straight path;
    QELinterval range;
    iter_code expected;
  } const cases[] = {{straight({}, {0.6, 0.8, 0}), {0, 5}, iter_success},
                     {straight({}, {1, 0, 0}), {0, 0.5}, iter_off_crv_end},
                     {straight({}, {1, 0, 0}), {2, 3}, iter_off_crv_start},
                     {straight({0.99, 0, 0}, {0.01, 1, 0}), {0, 5}, iter_unknown_failure}};
  for (auto const& [path, range, expected] : cases) {
    double t = 0.0;
    bl_sided_par_pos on_floor, on_wall;
    // The search begins at the lower end of the range, and on success leaves its parameters on
    // both surfaces in the last arguments.
    EXPECT_EQ(find_intercept(path, NULL_REF, range, range.start_pt(), floor, wall, {}, 1, 1, t, on_floor, on_wall),
              expected);
    if (expected == iter_success) {
      EXPECT_EQ(wall.eval_position(on_wall), QELposition(0, 4.0 / 3.0, 1));
    }
  }
}

TEST(SpineRepair, CutsOffEndsThatCrossTheMiddle) {
  // The curve makes a loop on each side, and its first and last arms, at x = -3 and x = 3, pass
  // down through the middle stretch.
  QELposition const points[] = {{-3, -2, 1},  {-3, 1, 1}, {-5, 3, 1}, {-7, 1, 1}, {-5, -0.5, 1}, {0, 0, 1},
                                {5, -0.5, 1}, {7, 1, 1},  {5, 3, 1},  {3, 1, 1},  {3, -2, 1}};
  intcurve const spine(bs3_curve_interp(points, {}, {}));
  blend_support const floor(plane({}, {0, 0, 1}));
  rb_blend_spl_sur blend(floor, floor, spine, spine.param_range(), 1.0, 1.0);
  blend_repair_spine_self_int repair(blend);
  auto const crossings = repair.find_self_intersections();
  // Both crossing places are met twice, once on an arm and once on the middle stretch, which makes
  // four parameters.
  ASSERT_EQ(crossings.size(), 4u);
  // The range given is the middle stretch to be kept, between the two low points on either side of
  // the origin.
  repair.repair({spine.param(points[4]), spine.param(points[6])});
  // What remains begins just after the first crossing and ends just before the last. The small
  // step inward keeps the two places where the spine meets itself out of the range.
  EXPECT_EQ(blend.v_range(), QELinterval(crossings[0].param + QELresabs, crossings[3].param - QELresabs));
  EXPECT_EQ(blend.legal_range(), blend.v_range());
}

TEST(SpineRepair, TellsCreasesFromChangesOfSpeed) {
  for (double const height : {0.0, 1.0}) {
    // The strip is 1 long up to u = 1 and at least 3 long after it, so the speed jumps there in
    // both cases. With height 1 the second part also rises, and a real crease appears.
    QELposition const points[] = {{0, 0, 0}, {0, 1, 0}, {1, 0, 0}, {1, 1, 0}, {4, 0, height}, {4, 1, height}};
    spline const sheet(
        bs3_surface_from_ctrlpts(1, OPEN, 3, 1, OPEN, 2, points, {}, std::array{0., 1., 2.}, std::array{0., 1.}));
    EXPECT_EQ(any_non_G1_disc(sheet), height > 0.0);
    BOUNDED_SURFACE bounded(&sheet, sheet.param_range());
    bracket_bsf_by_G1_discontinuity(bounded, {1.5, 0.5});
    // The height serves as the expected lower bound too. Flat, the range stays 0 to 2; with the
    // crease it is cut to 1 to 2, the side that holds u = 1.5.
    EXPECT_EQ(bounded.u_range(), QELinterval(height, 2.0));
  }
}

}  // namespace

}  // namespace qel
