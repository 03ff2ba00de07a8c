// What a variable round offers beside its fix: its radius drawn, its geometry dumped, its B-spline made by the caller.
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <cstdio>

#include "blnd/blend_api/fix_blends.hpp"
#include "blnd/blend_attrib/radius_functions.hpp"
#include "blnd/blend_attrib/var_blend.hpp"
#include "blnd/blend_stage1_geom/approx_geometry_output.hpp"
#include "blnd/blend_stage1_support/visual_debug.hpp"
#include "blnd/blend_util_geom/blend_geometry.hpp"
#include "blnd/blend_util_init/blend_context.hpp"
#include "kernel/base/debug_break.hpp"
#include "kernel/base/messages/blend_surface.hpp"
#include "kernel/blend_surfaces/var_blend_spl_sur.hpp"
#include "kernel/geometry/spline.hpp"
#include "kernel/model/geometry_holders.hpp"
#include "kernel/model/save_restore.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/splines/bs3_curve.hpp"
#include "kernel/splines/bs3_surface.hpp"
#include "kernel/topology/primitives.hpp"
#include "tests/runner/blend_calls.hpp"
#include "tests/runner/variable_rounds.hpp"
#include "tests/support/shapes.hpp"

namespace qel {
namespace {

// Keeps the last point of each polyline and drops the rest of the drawing, as the tests judge a
// line by where it ends. An empty polyline must not be passed, since its back() is read unchecked.
class recorded_lines final : public RenderingObject {
 public:
  void set_color(rgb_color const&) override {}
  void set_line_width(double) override {}
  void draw_point(QELposition const&) override {}
  void draw_polyline(std::span<QELposition const> points) override { ends.push_back(points.back()); }
  void draw_label(QELposition const&, std::string_view) override {}

  std::vector<QELposition> ends;
};

// Puts a variable round on the edges and answers the attribute found on the first of them, so the
// order of a chain decides which edge the later calls start from.
ATTRIB_VAR_BLEND* marked(ENTITY_LIST const& edges, double r0, double r1, QELposition const& from) {
  scenarios::statement step;
  step.action = scenarios::verb::set_var_round;
  // The two radii come first and then the point where r0 holds: with 1, 3 and (0, 0, 20) the
  // radius is 1 at x = 0 and 3 at x = 20.
  step.numbers = {r0, r1, from.x(), from.y(), from.z()};
  check_outcome(scenarios::set_variable_round(step, edges, nullptr));
  return find_var_ffblend_attrib(edges[0]);
}

// Stops at each blend that is about to be made.
class blend_watcher final : public breakpoint_callback {
 public:
  // The callback is registered for as long as the watcher lives. The destructor sets none rather
  // than an earlier one, so two watchers must not overlap.
  blend_watcher() { set_breakpoint_callback(this); }
  ~blend_watcher() override { set_breakpoint_callback(nullptr); }

  bool active() const override { return true; }
  bool enabled(debug_break const& where) const override { return where.name == std::string_view("Att Being Blended"); }
  // Hands out the watcher's own member, which is why release() has nothing to free and the lines
  // can still be read after the fix.
  RenderingObject* new_rendering_object() override { return &drawing; }
  void release(RenderingObject*) override {}
  void stop(debug_break const&) override {}

  recorded_lines drawing;
};

// Of a radius that grows from 1 to 3 along the upper front edge of the block.
bool shows_radius(QELposition const& end) {
  // The line leaves the edge halfway between the outward directions of the front (-y) and the top
  // (+z), so each part is the radius times sqrt(0.5). At x = 10 the radius is 2, reach is 1.414
  // and the end is (10, -1.414, 21.414). The x is taken from the end itself, so only y and z are
  // really tested.
  double const reach = (1 + end.x() / 10) * std::sqrt(0.5);
  return end == QELposition(end.x(), -reach, 20 + reach);
}

// The same lines are collected twice: by asking for them directly, and through the breakpoint that
// the fix passes on its way.
TEST(VariableRound, ShowsItsRadiusAlongTheEdge) {
  scenarios::started_library const library;
  owned_body const body = shape_from("block 0 0 0 20 20 20");
  EDGE* const edge = sharp_edge_at(body.get(), {10, 0, 20});
  marked({edge}, 1, 3, {0, 0, 20});
  recorded_lines drawing;
  show_blend_radius(edge, &drawing);
  // Checked first because all_of would also hold for an empty list.
  ASSERT_GT(drawing.ends.size(), 2U);
  EXPECT_TRUE(std::ranges::all_of(drawing.ends, shows_radius));

  // Must be alive before the fix starts, or the breakpoint finds no callback.
  blend_watcher watcher;
  check_outcome(api_fix_blends({edge}));
  // Only ends that fit the radius are counted, so anything else drawn at the breakpoint does no
  // harm.
  EXPECT_EQ(std::ranges::count_if(watcher.drawing.ends, shows_radius), std::ssize(drawing.ends));
}

// The body is the half of the cylinder with y >= 0, and the edge is its upper rim, where the
// radius goes from 1 to 2.
TEST(VariableRound, HasItsSplineFittedThroughItsSlicesAndDumped) {
  scenarios::started_library const library;
  owned_body const body = shape_from("cylinder 0 0 0 0 0 10 10; block -20 -20 -5 20 0 15; subtract");
  ATTRIB_VAR_BLEND* const blend = marked({sharp_edge_at(body.get(), {0, 10, 10})}, 1, 2, {10, 0, 10});
  ASSERT_TRUE(blend->find_whole_geometry());
  // The search has just run on this blend, so the cached geometry is dropped and the surface's own
  // fitting switched off before construct_geom() is called. The spline compared below is then the
  // one made by that call.
  blend->set_cached_geom(nullptr);
  blend->blend_splsur()->set_fits_itself(false);
  ffblend_geom_ptr const geom = blend->construct_geom();
  ASSERT_TRUE(geom);
  auto const& shape = as<spline>(*geom->blend_surf);
  for (double const share : {0.0, 0.3, 0.5, 0.9, 1.0}) {
    // Half way across, the rational section and the exact one have the same parameter.
    QELpar_pos const uv(0.5, shape.param_range_v().interpolate(share));
    // sur() is the fitted B-spline and eval_position() the surface it stands for. The shares
    // include both ends of the range.
    EXPECT_LT(distance(shape.sur()->position(uv), shape.eval_position(uv)), 1e-3);
  }

  // The name is built from the number that stands before the write, and built anew for the second
  // write below.
  std::string const name = "apxgeom" + std::to_string(blend_context().findgeom.file_no) + ".orx";
  write_approx_geometry(&shape);
  ENTITY_LIST restored;
  ASSERT_TRUE(api_restore_entity_list_file(name.c_str(), restored).ok());
  // Removed as soon as it is read, because a failing assertion further down leaves the test at
  // once.
  std::remove(name.c_str());
  ASSERT_TRUE(restored.count() == 1 && is_FACE(restored[0]));
  // The cast relies on the is_FACE check just made.
  scoped_entity<FACE> const face(static_cast<FACE*>(restored[0]));
  QELpar_pos const uv(0.5, shape.param_range_v().mid_pt());
  EXPECT_TRUE(face->geometry()->equation().eval_position(uv) == shape.sur()->position(uv));

  // Taken while the restored face is still held, so it counts on both sides of the comparison.
  // Entities that the curve's dump makes for its file must be gone again afterwards.
  long const alive = live_entity_count();
  std::string const next = "apxgeom" + std::to_string(blend_context().findgeom.file_no) + ".orx";
  write_bs3curv_geometry(bs3_curve_make_line({0, 0, 0}, {1, 0, 0}, {0, 1}).get());
  // std::remove gives 0 only if the file was there, so this both proves the dump and clears it
  // away.
  EXPECT_EQ(std::remove(next.c_str()), 0);
  EXPECT_EQ(live_entity_count(), alive);
}

// Between planes the steps are as long as allowed, and the last two share what is left.
TEST(VariableRound, IsWalkedStepByStep) {
  scenarios::started_library const library;
  owned_body const body = shape_from("block 0 0 0 20 20 20");
  ATTRIB_VAR_BLEND* const blend = marked({sharp_edge_at(body.get(), {10, 0, 20})}, 1, 3, {0, 0, 20});
  // Used twice: before the geometry is found it must raise the error, and afterwards it gives the
  // value to walk on from.
  auto const start = [&] { return *blend->march_step(nullptr, true, 0); };
  EXPECT_EQ(trap_errors(start).error_number(), VRBLN_NOTHING_TO_WALK);

  ASSERT_TRUE(blend->find_whole_geometry());
  QELinterval const range = blend->march_range();
  EXPECT_TRUE(range >> blend->base_v_range());
  std::optional<double> v = start();
  // Nine calls for eight equal steps: the first lands on the start of the range (0/8) and the
  // ninth on its end (8/8). Each is given the value that the one before returned.
  for (int step = 0; step <= 8; ++step) {
    v = blend->march_step(nullptr, false, *v);
    ASSERT_TRUE(v);
    EXPECT_NEAR(*v, range.interpolate(step / 8.0), QELresnor);
  }
  // From the end of the range there is no further step, which is told by an empty result.
  EXPECT_FALSE(blend->march_step(nullptr, false, *v));

  // At x = 0 the radius is 1, so the ball about (0, 1, 19) touches the top at (0, 1, 20) and the
  // front at (0, 0, 19). Either is accepted, as the edge's direction decides which support is the
  // left one.
  std::vector<v_bl_contacts> const closing = blend->get_end_slice(at_start, nullptr);
  ASSERT_FALSE(closing.empty());
  EXPECT_TRUE(closing.front().contact[blend_left].P == QELposition(0, 1, 20) ||
              closing.front().contact[blend_left].P == QELposition(0, 0, 19));
}

// The vertex at (10, 0) splits the front side of the prism, so the chain is two edges in one
// straight line.
TEST(VariableRound, IsCutDownToItsEdge) {
  scenarios::started_library const library;
  owned_body const body = shape_from("prism 0 20 0 0 10 0 20 0 20 20 0 20");
  ENTITY_LIST const chain{sharp_edge_at(body.get(), {5, 0, 20}), sharp_edge_at(body.get(), {15, 0, 20})};
  ATTRIB_VAR_BLEND* const blend = marked(chain, 1, 3, {0, 0, 20});
  ASSERT_TRUE(blend->find_whole_geometry());
  for (double const far_radius : {3.0, 1.0}) {
    blend->set_radius(functional, bs2_rad_from_hermite(1, far_radius, {}, blend->rad_param_range()));
    // From 1 to 3 the round has no single radius. From 1 to 1 it has, though the radius is still
    // given as a function. That constant one is left in place for the call below.
    EXPECT_EQ(blend->is_constant_round(), far_radius == 1.0 ? std::optional(1.0) : std::nullopt);
  }
  blend->limit_radius_to_edge();
  EXPECT_EQ(blend->edge_seq_start(), chain[0]);
  EXPECT_EQ(blend->edge_seq_end(), chain[0]);
}

}  // namespace
}  // namespace qel
