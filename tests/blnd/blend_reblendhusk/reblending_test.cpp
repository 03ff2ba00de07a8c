// What re-blending promises beyond the figures of its scenarios.
#include <gtest/gtest.h>

#include "blnd/blend_attrib/blend_recomputation.hpp"
#include "blnd/blend_attrib/const_round.hpp"
#include "blnd/blend_reblendhusk/recognition.hpp"
#include "blnd/blending.hpp"
#include "kernel/base/debug.hpp"
#include "kernel/base/maths.hpp"
#include "kernel/base/options.hpp"
#include "kernel/base/transf.hpp"
#include "kernel/blend_surfaces/rb_blend_spl_sur.hpp"
#include "kernel/boolean/boolean_api.hpp"
#include "kernel/boolean/face_splitting.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/geometry/spline.hpp"
#include "kernel/healing/edge_tangency.hpp"
#include "kernel/healing/reblend_hooks.hpp"
#include "kernel/model/blend_edit.hpp"
#include "kernel/model/copy.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/save_restore.hpp"
#include "kernel/splines/bs3_surface.hpp"
#include "kernel/topology/boxes.hpp"
#include "kernel/topology/checker.hpp"
#include "kernel/topology/containment.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/mass_properties.hpp"
#include "kernel/topology/pcurves.hpp"
#include "kernel/topology/primitives.hpp"
#include "kernel/topology/tolerant.hpp"
#include "tests/runner/blend_calls.hpp"
#include "tests/runner/degradation.hpp"
#include "tests/runner/standing_checks.hpp"
#include "tests/support/expectations.hpp"

namespace qel {

namespace {

// Builds bodies from scenario statements, spoils their rounds or gives them new geometry, runs the
// reblending calls and compares volumes, surface kinds and saved text. Bodies come from blended or
// degraded, faces are picked by a nearby point with face_at, and counts reads the progress from
// the attribute that the analysis leaves on the body. Later tests declare rounds by hand, or ask
// recompute_all_blends for a round against a top that raised_top presents as moved. The
// calculation works from what the analysis has attached, so a test that alters a recognised round
// does it between the two.
class reblending : public testing::Test {
 protected:
  // Output stays on when QEL_DEBUG is set. Member initialisers run before this body, so
  // printed_to_ already holds the old stream when the pointer is cleared.
  reblending() {
    if (!std::getenv("QEL_DEBUG")) debug_file_ptr = nullptr;
  }
  ~reblending() override { debug_file_ptr = printed_to_; }

 private:
  // Declared ahead of library_ so that the stream is noted before the library starts. The
  // destructor body puts it back while library_ is still alive.
  FILE* const printed_to_ = debug_file_ptr;
  scenarios::started_library library_;
};

// Shapes and blends, as in a scenario.
owned_body blended(std::string const& statements) {
  // Shape statements work on the stack, while a blend statement picks its edges from the shape on
  // top of it. The last shape is the result, so the statements must leave at least one.
  scenarios::shape_stack shapes;
  for (scenarios::statement const& step : scenarios::read_statements(statements).statements) {
    ENTITY_LIST edges;
    if (scenarios::blends(step.action)) edges = scenarios::chosen_edges(shapes.back().get(), step.edges);
    check_outcome(scenarios::blends(step.action) ? scenarios::call_blend_operation(step, edges, nullptr)
                                                 : scenarios::apply_shape(step, shapes));
  }
  return std::move(shapes.back());
}

// Gives the faces classified and the geometries recomputed. A body without the attribute answers
// (-1, -1), which can't be mistaken for a run that found nothing.
std::pair<int, int> counts(owned_body const& body) {
  ATTRIB_RQ_AGGR_REBLEND const* const module = find_aggr_reblend(body.get());
  return module ? std::pair(module->num_faces_classified(), module->num_geoms_recomputed()) : std::pair(-1, -1);
}

// Takes the face nearest to the point, so the point need not lie on it. For the round of radius 2
// on the block edge, (5, 0.6, 9.4) is about 0.02 off the surface, and even the lost corner (5, 0,
// 10) is 0.83 from the round but 2 from the top. The body must have a face, since the result of
// the search is dereferenced.
FACE* face_at(owned_body const& body, QELposition const& point) {
  std::vector<FACE*> const faces = faces_of(body.get());
  return *std::ranges::min_element(faces, {},
                                   [&](FACE const* face) { return distance(point, find_cls_ptto_face(point, face)); });
}

constexpr char const* block_edge = "block 0 0 0 10 10 10; round 2 at 5 0 10";
// The round takes 4 - pi off each unit of the edge, so 1000 - 10 * 0.858407 is left.
constexpr double block_edge_volume = 991.41592654;
constexpr double square_corner = 1.0 - QEL_PI / 4;  // what a round of radius 1 takes off a square edge

// Expects at least one round to have been degraded, because a test would otherwise run on an
// untouched body and prove nothing.
owned_body degraded(std::string const& statements, double radius, QELvector const& step = {0.001, 0.002, -0.003}) {
  owned_body body = blended(statements);
  EXPECT_GT(scenarios::degrade_rounds(body.get(), {radius, step, {}, {}}), 0);
  return body;
}

// Strips the system attributes from a copy, so the body under test keeps its own. Two results are
// equal when the rest of the saved text agrees, which shows whether a step touched more than
// attributes.
std::string without_marks(owned_body const& body) {
  owned_body const plain(copy_body_from_body(body.get()));
  ENTITY_LIST entities{plain.get()};
  entities.add(faces_of(plain.get()));
  entities.add(edges_of(plain.get()));
  for (ENTITY const* entity : entities) lose_attribs<ATTRIB_SYS>(entity);
  return save_to_string(plain.get());
}

// Checks the rebuilt surface against its supports and not against stored figures: the centre of a
// rolling ball must be one radius away from both faces at every sampled place.
TEST_F(reblending, a_rebuilt_ball_touches_its_supports_all_along) {
  struct {
    char const* statements;
    double radius;
    QELposition on_round;
  } const cases[] = {
      {"cylinder 0 0 -20 0 0 20 10; block -30 -30 0 30 30 40; rotate 0 1 0 20; subtract; round 1.95 at 0 10 0",
       1.95,
       {0, 9.5, -0.5}},
      {"cylinder -20 0 0 20 0 0 10; cylinder 0 0 0 0 0 25 5; unite; block -30 -30 -30 30 0 30; subtract; "
       "round 1.46 at 0 5 8.66",
       1.46,
       {0, 5.5, 9.0}},
  };
  for (auto const& each : cases) {
    SCOPED_TRACE(each.statements);
    owned_body const body = degraded(each.statements, each.radius);
    ASSERT_OK(api_rq_reblend_auto(body.get()));
    ASSERT_EQ(counts(body), std::pair(1, 1));
    FACE const* const face = face_at(body, each.on_round);
    auto const* const rolled = spl_sur_of<rb_blend_spl_sur>(face->geometry()->equation());
    ASSERT_TRUE(rolled);
    EXPECT_NEAR(rolled->radius(), each.radius, 1e-3);
    ENTITY_LIST supports;
    // The edges along the supports are tangential and those at the ends of the round are not, so
    // just the two supports are gathered.
    for (COEDGE const* coedge : coedges_of(face)) {
      if (rq_is_edge_tangential(coedge->edge())) supports.add(face_across(coedge));
    }
    ASSERT_EQ(supports.count(), 2);
    QELpar_box box;
    ASSERT_TRUE(sg_get_face_par_box(face, box));
    for (int i = 0; i <= 20; ++i) {
      // The v parameter of the surface runs along the spine, so 21 even steps over the v range of
      // the face cover the whole round.
      QELposition const centre = rolled->spine().eval_position(box.v_range().interpolate(i / 20.0));
      for (FACE const* support : supports.array<FACE>()) {
        surface const& shape = support->geometry()->equation();
        // Measured against the radius that was rebuilt, which may differ from the declared one by
        // up to 1e-3. With the declared radius this tight tolerance would fail for the wrong
        // reason.
        EXPECT_NEAR(distance(centre, shape.find_foot(centre).point), rolled->radius(), QELresabs);
      }
    }
  }
}

// Replaces the exact cylinder of the round by a fitted spline that is slightly off, then expects
// the analysis to see the round in it and to restore a cylinder of radius 2.
TEST_F(reblending, a_coarse_copy_is_recognised) {
  owned_body const body = blended(block_edge);
  FACE* const face = face_at(body, {5, 0, 10});
  std::unique_ptr<surface> const exact = outward_surface(face);
  QELpar_box box;
  ASSERT_TRUE(sg_get_face_par_box(face, box));
  double off = 0.0;
  bs3_surface_ptr fit = bs3_surface_fit(
      [&](QELpar_pos const& uv, QELvector& su, QELvector& sv, QELvector& suv) {
        // Second derivatives are asked for because the fit wants the mixed one, Suv, besides the
        // two first ones.
        surface_derivs const at = exact->eval_derivs(uv, 2);
        su = at.Su(), sv = at.Sv(), suv = at.Suv();
        return at.P;
      },
      box, 2e-5, {}, {}, &off);
  // Makes sure that the fit really is inexact, since a perfect copy would not test recognition
  // within a tolerance.
  ASSERT_GT(off, 1e-6);
  spline const copy(std::move(fit));
  // The normal of the fit may point against that of the outward surface. The sense of the face is
  // chosen from this, so that the face still looks out of the body.
  bool const opposed = dot(copy.point_normal({5, 0.6, 9.4}), exact->point_normal({5, 0.6, 9.4})) < 0.0;
  face->set_geometry(make_surface(copy));
  face->set_sense(opposed ? REVERSED : FORWARD);
  // The edges now border a spline, and their coedges need parameter curves on the new surface.
  sg_add_pcurves_to_entity(face);

  ASSERT_OK(api_rq_reblend_auto(body.get()));
  EXPECT_EQ(counts(body), std::pair(1, 1));
  ASSERT_TRUE(is_CONE(face->geometry()));
  EXPECT_NEAR(as<cone>(face->geometry()->equation()).base.major_axis_length(), 2.0, 0.02);
  EXPECT_TRUE(check_body_validity(body.get()).ok());
}

// The first group is declared with a radius that has no room, so that only the second can be rebuilt.
TEST_F(reblending, one_group_may_fail_alone) {
  owned_body const body = degraded("block 0 0 0 10 10 10; round 2 at 5 0 10 at 5 10 0", 2, {});
  ASSERT_OK(api_rq_reblend_analyze(body.get()));
  EXPECT_EQ(counts(body).first, 2);
  FACE const *const kept = face_at(body, {5, 0.6, 9.4}), *const rebuilt = face_at(body, {5, 9.4, 0.6});
  // Set after the analysis and before the calculation, which takes the radius from this attribute.
  // A radius of 11 can't fit on a block of 10, so this group fails while the other is still
  // rebuilt: 2 classified, 1 recomputed.
  find<ATTRIB_CONST_ROUND>(kept)->set_radius(11);
  ASSERT_OK(api_rq_reblend_calc_fix(body.get()));
  EXPECT_EQ(counts(body), std::pair(2, 1));
  EXPECT_TRUE(is_SPLINE(kept->geometry()));
  EXPECT_TRUE(is_CONE(rebuilt->geometry()));
  expect_solid(body, 1000 - 2 * 10 * 4 * square_corner);
}

// Runs the same degraded body through the single call, the separate steps and the healer hooks,
// and expects identical saved text. A rotated and enlarged copy must behave alike too.
TEST_F(reblending, the_steps_give_what_the_whole_gives) {
  char const* const chain = "block 0 0 0 30 20 10; round 4 at 0 0 5; round 1.5 at 15 0 10 at 1.17 1.17 10 at 0 12 10";
  for (char const* statements : {block_edge, chain}) {
    double const radius = statements == chain ? 1.5 : 2;
    // The copies are taken in this declaration, before whole is reblended, so all four bodies
    // start from the same degraded state.
    owned_body const whole = degraded(statements, radius), steps(copy_body_from_body(whole.get())),
                     hooks(copy_body_from_body(whole.get())), moved(copy_body_from_body(whole.get()));
    ASSERT_OK(api_rq_reblend_auto(whole.get()));

    // The analysis may add attributes but must leave the geometry alone, so the marks are stripped
    // for this comparison. After the calculation the full text is compared, marks included.
    std::string const before = without_marks(steps);
    ASSERT_OK(api_rq_reblend_analyze(steps.get()));
    EXPECT_EQ(without_marks(steps), before);
    ASSERT_OK(api_rq_reblend_calc_fix(steps.get()));
    EXPECT_EQ(save_to_string(steps.get()), save_to_string(whole.get()));
    EXPECT_EQ(bhl_reblend_status(steps.get()), 0);

    attach_aggregate_reblend_attribute_func(hooks.get());
    auto_reblend_solver_func(hooks.get());
    EXPECT_EQ(save_to_string(hooks.get()), save_to_string(whole.get()));

    // Doubling the size multiplies the volume by 8, while the counts must not change with position
    // or scale.
    ASSERT_OK(api_apply_transf(moved.get(), rotate_transf(1.0, {1, 2, 3}) * scale_transf(2.0)));
    ASSERT_OK(api_rq_reblend_auto(moved.get()));
    EXPECT_EQ(counts(moved), counts(whole));
    EXPECT_NEAR(body_volume(moved.get()), 8 * body_volume(whole.get()), 1e-5);
  }
}

TEST_F(reblending, settings_reports_and_progress) {
  owned_body const body = degraded(block_edge, 2);
  attach_aggregate_reblend_attribute_func(body.get());
  set_reblend_tolerance_func(body.get(), 0.01, 0.2);
  ATTRIB_RQ_AGGR_REBLEND* const module = find_aggr_reblend(body.get());
  EXPECT_EQ(std::pair(module->calculate_tol(), module->analyze_tol()), std::pair(0.01, 0.2));

  // While the callback answers 1 both calls still succeed, and the difference shows in the status:
  // 461 after the analysis and 462 after the calculation. It is cleared again before the next run.
  set_bhealer_callback([] { return 1; });
  ASSERT_OK(api_rq_reblend_analyze(body.get()));
  EXPECT_EQ(bhl_reblend_status(body.get()), 461);
  ASSERT_OK(api_rq_reblend_calc_fix(body.get()));
  EXPECT_EQ(bhl_reblend_status(body.get()), 462);
  set_bhealer_callback(nullptr);

  // With reblending off the faces are still classified but nothing is recomputed, hence (1, 0).
  set_do_reblend_option_func(body.get(), 0);
  ASSERT_OK(api_rq_reblend_auto(body.get()));
  EXPECT_EQ(counts(body), std::pair(1, 0));
  EXPECT_EQ(module->calculation_report(), "\nREBLEND CALCULATIONS :\n======================\n    Reblending Off\n\n");
  // The report is appended to what the buffer already holds, so the buffer must start as a
  // terminated string and have room for the addition.
  char report[200] = "Healed\n";
  reblend_sprint_calculate_func(body.get(), report);
  EXPECT_STREQ(report, "Healed\n  Reblending :\n    1 faces classified as blends\n\n");

  // The settings do not survive saving. The option set to 0 comes back as on, and the tolerance
  // set to 0.2 comes back as 0.05.
  owned_body const restored(restore_body_from_string(save_to_string(body.get())));
  EXPECT_TRUE(find_aggr_reblend(restored.get())->do_reblend());
  EXPECT_EQ(find_aggr_reblend(restored.get())->analyze_tol(), 0.05);
  // A null body is accepted by all of these calls and counts as success.
  for (auto* operation : {api_rq_reblend_auto, api_rq_reblend_analyze, api_rq_reblend_calc_fix, api_rq_reblend_cleanup})
    ASSERT_OK(operation(nullptr, nullptr));
  ASSERT_OK(api_rq_remake_blend_proc_geom(nullptr, 0.05));
}

TEST_F(reblending, a_declared_round_takes_its_new_radius) {
  owned_body const body = blended(block_edge);
  FACE* const face = face_at(body, {5, 0.6, 9.4});
  ASSERT_OK(api_set_exp_const_round(face, face_at(body, {5, 7, 10}), face_at(body, {5, 0, 3}), 3, /*convex=*/true,
                                    plane({5, 0, 10}, {1, 0, 0}), /*open_at_start=*/true, /*open_at_end=*/true));
  ASSERT_OK(api_rq_remake_blend_proc_geom(body.get(), 0.05));
  // A radius of 3 takes 9 * 0.2146 = 1.931 off each unit of the edge, so about 980.69 is left
  // instead of the 991.42 of radius 2.
  expect_solid(body, 1000 - 10 * 9 * square_corner);
  EXPECT_EQ(scenarios::count_surfaces(body.get(), "cylinder"), 1);
}

TEST_F(reblending, a_declared_round_takes_its_new_radius_in_all_its_pieces) {
  owned_body const body = blended(block_edge);
  ASSERT_OK(api_set_exp_const_round(face_at(body, {5, 0.6, 9.4}), face_at(body, {5, 7, 10}), face_at(body, {5, 0, 3}),
                                    3, /*convex=*/true, plane({5, 0, 10}, {1, 0, 0}), /*open_at_start=*/true,
                                    /*open_at_end=*/true));
  // The cut comes after the declaration and parts the round in two, so the declaration has to
  // reach both pieces. It removes 3 * 10 * 5 = 150 and leaves 4 + 3 = 7 of the round, for a volume
  // of about 836.48.
  ASSERT_OK(api_subtract(make_block({4, -1, 5}, {7, 11, 11}), body.get()));
  ASSERT_OK(api_rq_remake_blend_proc_geom(body.get(), 0.05));
  expect_solid(body, 1000 - 3 * 10 * 5 - 7 * 9 * square_corner);
}

TEST_F(reblending, a_declared_round_has_to_fit) {
  owned_body const body = blended(block_edge);
  ASSERT_OK(api_set_exp_const_round(face_at(body, {5, 0.6, 9.4}), face_at(body, {5, 7, 10}), face_at(body, {5, 0, 3}),
                                    12, /*convex=*/true, plane({5, 0, 10}, {1, 0, 0}), /*open_at_start=*/true,
                                    /*open_at_end=*/true));
  // A radius of 12 is more than the faces of 10 can hold. The call reports the error and the body
  // keeps its old round.
  EXPECT_EQ(api_rq_remake_blend_proc_geom(body.get(), 0.05).error_number(), BL_UNFIN_SHEET);
  expect_solid(body, block_edge_volume);
}

// On one support it keeps its spring there, and cuts the other face wherever it meets it.
TEST_F(reblending, a_round_declared_on_one_support_turns_about_its_spring) {
  owned_body const body = blended(block_edge);
  ASSERT_OK(api_set_exp_const_round(face_at(body, {5, 0.6, 9.4}), face_at(body, {5, 7, 10}), nullptr, 3,
                                    /*convex=*/true, plane({5, 0, 10}, {1, 0, 0}), /*open_at_start=*/true,
                                    /*open_at_end=*/true));
  ASSERT_OK(api_rq_remake_blend_proc_geom(body.get(), 0.05));
  // The arc of radius 3 from the spring, 2 behind the front, down to the front.
  double const angle = std::asin(2.0 / 3.0), drop = 3 - std::sqrt(5.0);
  // The sector of the circle less the triangle under it, about 1.048, is what stays filled below
  // the arc in a strip 2 wide and 0.764 high. So 1.528 - 1.048 = 0.480 is cut per unit of length,
  // and about 995.2 is left.
  double const under_arc = 0.5 * 9 * angle - 0.5 * 2 * std::sqrt(5.0);
  expect_solid(body, 1000 - 10 * (2 * drop - under_arc));
}

TEST_F(reblending, a_split_round_is_rebuilt_in_its_pieces) {
  // The two arcs of radius 3 have their centres at (18, 8) and (12, 8) and meet at (15, 8) with a
  // common tangent, so one round runs straight into the other.
  constexpr char const* touching = "prism 0 10 0 0 30 0 30 5 18 5 via 16.2 5.6 15 8 via 13.8 10.4 12 11 0 11";
  for (bool const merged : {false, true}) {
    owned_body const body = blended(block_edge);
    ASSERT_EQ(sg_split_face_at_percent(face_at(body, {5, 0.6, 9.4}), true, 0.4).size(), 2);
    scenarios::degrade_rounds(body.get(), {2, {0.001, 0.002, -0.003}, {}, {}});
    // The option is in force for the second pass, where the two pieces must end as one cylinder.
    // Without it each piece is rebuilt by itself.
    option_scope const merging(*find_option("heal_rem_mergeable_x_edges"), 1, merged);
    ASSERT_OK(api_rq_reblend_auto(body.get()));
    EXPECT_EQ(counts(body).second, merged ? 1 : 2);
    EXPECT_EQ(scenarios::count_surfaces(body.get(), "cylinder"), merged ? 1 : 2);
    expect_solid(body, block_edge_volume);
    // Finds the edge that parts the two pieces, the one with a cylinder on both sides.
    auto const is_cross = [](EDGE const* edge) {
      return is_CONE(edge->coedge()->face()->geometry()) && is_CONE(face_across(edge->coedge())->geometry());
    };
    std::vector<EDGE*> const edges = edges_of(body.get());
    auto const cross = std::ranges::find_if(edges, is_cross);
    ASSERT_EQ(cross != edges.end(), !merged);
    // In the merged case no such edge exists and cross is the end iterator, so the test of merged
    // has to come first to keep it from being dereferenced.
    EXPECT_TRUE(merged || is_ELLIPSE((*cross)->geometry()));
  }

  owned_body const steps = blended(touching);
  for (QELposition const& on_round : {QELposition(16.2, 5.6, 5), QELposition(13.8, 10.4, 5)}) {
    ASSERT_EQ(sg_split_face_at_percent(face_at(steps, on_round), true, 0.4).size(), 2);
    // The second split takes whichever piece is now nearest to the point. Each of the two rounds
    // ends in three pieces, which makes the six counted below.
    ASSERT_EQ(sg_split_face_at_percent(face_at(steps, on_round), true, 0.5).size(), 2);
  }
  scenarios::degrade_rounds(steps.get(), {3, {0.01, 0.002, 0.003}, {}, {}});
  ASSERT_OK(api_rq_reblend_auto(steps.get()));
  EXPECT_EQ(counts(steps), std::pair(6, 6));
  expect_solid(steps, 2400.6, 3e-3);
}

// The top is about to be raised by 1.
class raised_top : public BLEND_EDIT {
 public:
  // Moves a copy of the surface, so the face itself stays where it is. The copy belongs to
  // surface_ and goes with this object.
  explicit raised_top(FACE const* top) : top_(top) {
    std::unique_ptr<surface> const raised = top->geometry()->equation().copy_surf();
    *raised *= translate_transf({0, 0, 1});
    surface_.reset(make_surface(*raised));
  }
  // Coedges of the top are answered with the raised surface and all others with the surface they
  // lie on, so the round is computed as if the move had been made.
  SURFACE* tool_surface(COEDGE const* coedge) const override {
    return coedge->face() == top_ ? surface_.get() : coedge->face()->geometry();
  }
  QELbox box() const override { return {{-50, -50, -50}, {50, 50, 50}}; }
  // Shifts the point by the same 1 as the top, whichever coedge is asked about.
  bool adjust_help_point(COEDGE const*, QELposition& position, double) const override {
    position += QELvector(0, 0, 1);
    return true;
  }
  surface const& surface_of_top() const { return surface_->equation(); }

 private:
  FACE const* top_;
  scoped_entity<SURFACE> surface_;
};

TEST_F(reblending, a_local_operation_is_given_the_round_that_will_fit) {
  owned_body const body = blended(block_edge);
  FACE *const face = face_at(body, {5, 0.6, 9.4}), *const top = face_at(body, {5, 7, 10});
  ASSERT_OK(api_set_exp_const_round(face, top, face_at(body, {5, 0, 3}), 2, /*convex=*/true,
                                    plane({5, 0.6, 9.4}, {1, 0, 0}), /*open_at_start=*/true,
                                    /*open_at_end=*/true));
  std::string const before = without_marks(body);
  raised_top edit(top);
  FACE* const faces[] = {face, top};
  auto const found = recompute_all_blends(faces, &edit);
  // The answers match the faces asked about by position. The top is no blend, so its entry is
  // empty.
  ASSERT_EQ(found.size(), 2);
  EXPECT_FALSE(found[1]);
  ASSERT_TRUE(found[0]);
  ASSERT_TRUE(is_cylinder(found[0]->blend_surface.get()));
  // The axis lies one radius below the top. With the top raised from 10 to 11 it moves from 8 to
  // 9, and the spring on the top comes to 11.
  EXPECT_NEAR(as<cone>(*found[0]->blend_surface).base.centre.z(), 9, QELresabs);
  ASSERT_EQ(found[0]->spring_list.size(), 2);
  EXPECT_NEAR(found[0]->spring_list[0].spring_curve->eval_position(0).z(), 11, QELresabs);
  EXPECT_TRUE(is_EDGE(found[0]->spring_list[0].on_entity));
  // The new round is handed to the caller. The body itself may gain attributes but keeps its
  // geometry.
  EXPECT_EQ(without_marks(body), before);
}

TEST_F(reblending, a_local_operation_is_given_a_marched_round_too) {
  owned_body const body =
      blended("slab 0 0 20 20 10 10.5 11 10 10 11 12 11 10 11 12 11 10 10.5 11 10; round 2 at 10 0 10.5");
  QELposition const on_round(10, 0.6, 10);
  FACE *const face = face_at(body, on_round), *const top = face_at(body, {10, 10, 11});
  ASSERT_OK(api_set_exp_const_round(face, top, face_at(body, {10, 0, 3}), 2, /*convex=*/true,
                                    plane(on_round, {1, 0, 0}), /*open_at_start=*/true, /*open_at_end=*/true));
  raised_top edit(top);
  FACE* const faces[] = {face};
  auto const found = recompute_all_blends(faces, &edit);
  ASSERT_TRUE(found[0]);
  // The top is uneven here, so the round can't be a cylinder and comes as a rolling-ball spline
  // with a spine to measure from.
  auto const* const round = spl_sur_of<rb_blend_spl_sur>(*found[0]->blend_surface);
  ASSERT_TRUE(round);
  QELposition centre;
  round->spine().point_perp({10, 2, 9}, centre);
  // The ball has radius 2 and touches the front at y = 0, which puts its centre at y = 2. The next
  // check measures the same distance to the raised top.
  EXPECT_NEAR(centre.y(), 2, QELresabs);
  EXPECT_NEAR(distance(centre, edit.surface_of_top().find_foot(centre).point), 2, QELresabs);
}

TEST_F(reblending, tolerant_edges_are_measured_again) {
  owned_body const body = blended(block_edge);
  FACE const* const face = face_at(body, {5, 0.6, 9.4});
  for (EDGE* edge : edges_of(face)) replace_edge_with_tedge(edge, 0.01);
  ASSERT_TRUE(check_body_validity(body.get()).ok());
  ASSERT_OK(api_rq_reblend_auto(body.get()));
  EXPECT_EQ(counts(body), std::pair(1, 1));
  expect_solid(body, block_edge_volume);
  // The edges are asked for afresh after the run. Their tolerance was set to 0.01, so a value
  // below 1e-5 shows that it was measured again on the rebuilt round.
  for (EDGE const* edge : edges_of(face)) EXPECT_LT(edge->get_tolerance(), 1e-5);
}

// Half of the round bends too unevenly to be recognised alone. Its control points move within the tangent planes of the
// supports, so it still meets them smoothly.
TEST_F(reblending, a_round_is_followed_onto_an_uneven_face) {
  owned_body const body = blended(block_edge);
  std::vector<FACE*> const halves = sg_split_face_at_percent(face_at(body, {5, 0.6, 9.4}), true, 0.5);
  ASSERT_EQ(halves.size(), 2);
  scenarios::degrade_rounds(body.get(), {2, {}, {}, {}});
  FACE* const uneven = halves[1];
  // The control points are changed on a copy of the definition, which then goes into a new surface
  // for the face.
  auto shape = std::make_unique<bs3_surf_def>(*as<spline>(uneven->geometry()->equation()).sur());
  int const rows = shape->count(spline_u);
  // The first and last columns are left out, so the end curves of the face stay as they were.
  for (int j = 1; j + 1 < shape->count(spline_v); ++j) {
    for (int const edge : {0, rows - 1}) {
      int const next = edge == 0 ? 1 : rows - 2;
      QELposition const on_edge = shape->control_point(edge, j);
      // Pushes the row next to the edge outwards along its own direction, so a point 1 away from
      // the edge comes to lie 1.4 away. The edge row stays put and the direction across it is
      // kept, which preserves the tangency.
      shape->set_control_point(next, j, on_edge + 1.4 * (shape->control_point(next, j) - on_edge));
    }
  }
  uneven->set_geometry(make_surface(spline(std::move(shape))));

  std::vector<ENTITY_LIST> sequences;
  // The uneven half is refused by itself and accepted beside its even neighbour, where both fall
  // into a single sequence.
  EXPECT_EQ(test_for_blend_faces({uneven}, sequences, 0.05), 0);
  EXPECT_EQ(test_for_blend_faces(ENTITY_LIST(halves), sequences, 0.05), 2);
  ASSERT_EQ(sequences.size(), 1);
  EXPECT_EQ(sequences[0].count(), 2);
  EXPECT_FALSE(find<ATTRIB_BLEND>(face_at(body, {5, 7, 10}))->identity(4) == ATTRIB_FFBLEND_TYPE);
  ASSERT_OK(api_rq_remake_blend_proc_geom(body.get(), 0.05));
  EXPECT_EQ(scenarios::count_surfaces(body.get(), "cylinder"), 2);
  expect_solid(body, block_edge_volume);

  owned_body const other = blended(block_edge);
  // Faces from two different bodies give no blend faces, even though the first of them lies on a
  // round, and neither does an empty list.
  EXPECT_EQ(test_for_blend_faces({halves[0], faces_of(other.get())[0]}, sequences, 0.05), 0);
  EXPECT_EQ(test_for_blend_faces({}, sequences, 0.05), 0);
}

}  // namespace

}  // namespace qel
