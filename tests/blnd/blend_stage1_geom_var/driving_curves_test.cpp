// The curve that a chain of edges drives, by each of the ways to fit one, and the range of a blend along it.
#include <gtest/gtest.h>

#include "blnd/blend_attrib/const_round.hpp"
#include "blnd/blend_attrib/var_blend.hpp"
#include "blnd/blend_util_geom/sections.hpp"
#include "blnd/blend_util_init/blend_options.hpp"
#include "blnd/blending.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/model/deletion.hpp"
#include "kernel/model/geometry_holders.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "kernel/topology/mass_properties.hpp"
#include "tests/runner/blend_calls.hpp"
#include "tests/support/shapes.hpp"

namespace qel {
namespace {

// The racetrack has a vertex in the middle of a straight side, where the curve's seam comes to lie.
TEST(DrivingCurves, StayNearTheEdgesHoweverTheyAreFitted) {
  scenarios::started_library const library;
  owned_body const body = shape_from("prism 0 8 0 0 7 0 15 0 via 21 6 15 12 0 12 via -6 6");
  ENTITY_LIST ring;
  for (QELposition const& point : {QELposition(10, 0, 8), QELposition(21, 6, 8), QELposition(7, 12, 8),
                                   QELposition(-6, 6, 8), QELposition(3, 0, 8)}) {
    ring.add(sharp_edge_at(body.get(), point));
  }
  OrvoOptions options;
  options.set_version({13, 0, 0});
  // Fits of each edge, a curve through a few samples, the fits without corners, and samples as poles.
  double const nearness[] = {QELresfit, 0.1, 0.01, 0.5};
  for (int route = 0; route < 4; ++route) {
    for (int closing = 0; closing < 3; ++closing) {
      SCOPED_TRACE(testing::Message() << "route " << route << ", closing " << closing);
      option_scope const fitted(drive_curve_c2, route);
      option_scope const closed(bl_drive_close_c2, closing);
      CURVE* along = nullptr;
      EDGE *first = nullptr, *last = nullptr;
      outcome const made = api_smooth_edges_to_curve(ring, along, first, last, &options);
      ASSERT_TRUE(made.ok()) << made.message();
      curve const& path = along->equation();
      EXPECT_TRUE(path.periodic());
      for (EDGE const* edge : ring.array<EDGE>()) {
        for (int i = 0; i <= 20; ++i) {
          QELposition const point = edge_param_pos(edge, edge->param_range().interpolate(i / 20.0));
          EXPECT_LT(distance(path.eval_position(path.foot_param(point)), point), nearness[route]);
        }
      }
      QELinterval const range = path.param_range();
      EXPECT_LT((path.eval_deriv(range.start_pt()) - path.eval_deriv(range.end_pt())).len(), 1e-9);
      ASSERT_TRUE(api_del_entity(along).ok());
    }
  }
}

// On a ring, the ends exchanged would leave the other way round.
TEST(DrivingCurves, GiveABlendWithNewFacesItsOwnStretch) {
  scenarios::started_library const library;
  owned_body const body = shape_from("cylinder 0 0 0 0 0 10 10; block -20 -20 -5 20 0 15; subtract");
  EDGE* const rim = sharp_edge_at(body.get(), {0, 10, 10});
  ASSERT_TRUE(api_set_var_blends({rim}, 1, 2).ok());
  ATTRIB_VAR_BLEND* const blend = find_var_ffblend_attrib(rim);
  for (bool const backwards : {false, true}) {
    SCOPED_TRACE(backwards);
    segend start, end;
    start.spine_set = end.spine_set = true;
    start.ref_pos = backwards ? rim->end_pos() : rim->start_pos();
    end.ref_pos = backwards ? rim->start_pos() : rim->end_pos();
    QELunit_vector const along = edge_mid_dir(rim);
    blend->set_def_plane(plane(edge_mid_pos(rim), backwards ? -along : along));
    blend->set_support_faces(rim->coedge()->face(), rim->coedge()->partner()->face(), false);
    blend->update_v_range_from_faces(&start, &end);
    QELinterval const own = rim->curve_range(), found = blend->v_param_range();
    EXPECT_NEAR(found.length(), own.length(), 1e-9);
    curve const& path = blend->def_curve()->equation();
    EXPECT_TRUE(path.eval_position(blend->reversed() ? -found.mid_pt() : found.mid_pt()) == edge_mid_pos(rim));
  }
}

// The rims start on the seams of their cylinders. Only there does a sample tell which way the spine runs.
TEST(SpineSamples, GoOnAcrossSeams) {
  struct {
    char const* shape;
    double rim_height;
    double centre_height;
  } const cases[] = {
      {"block -9 -9 0 9 9 10; cylinder 0 0 -1 0 0 11 5; subtract", 10, 9},
      {"block -9 -9 0 9 9 9; cylinder 0 0 0 0 0 20 5; unite", 9, 10},
  };
  for (auto const& each : cases) {
    SCOPED_TRACE(each.shape);
    owned_body const body = shape_from(each.shape);
    auto* const round = new ATTRIB_CONST_ROUND(sharp_edge_at(body.get(), {5, 0, each.rim_height}), 1.0);
    QELunit_vector start, end;
    std::vector<QELposition> const centres = round->sample_spine(9, {}, start, end);
    ASSERT_EQ(centres.size(), 9u);
    for (QELposition const& centre : centres) {
      EXPECT_NEAR(std::hypot(centre.x(), centre.y()), 6, QELresabs);
      EXPECT_NEAR(centre.z(), each.centre_height, QELresabs);
    }
    EXPECT_TRUE(same_point(centres.front(), centres.back()));
    EXPECT_GT(dot(start, centres[1] - centres[0]), 0);
    EXPECT_GT(dot(end, centres[8] - centres[7]), 0);
  }
}

// Rounds on both straight edges of half a cone become one, whose ball turns at the tip.
TEST(DrivingCurves, LeadOverATipAlikeInEveryAttitude) {
  scenarios::started_library const library;
  std::vector<double> volumes;
  for (char const* attitude : {"", "; rotate -0.356 -0.81 -0.467 62"}) {
    owned_body const body =
        shape_from(std::string("cone 0 0 -1.6 0 0 0 0.8 0; block 0 -2 -2 2 2 2; subtract") + attitude);
    ENTITY_LIST marked;
    for (EDGE* edge : edges_of(body.get())) {
      bool const from_tip = edge->start_pos() == QELposition();
      if (!from_tip && edge->end_pos() != QELposition()) continue;
      outcome const set = marked.count() ? api_set_const_rounds({edge}, 0.03)
                                         : api_set_var_blends({edge}, from_tip ? 0.03 : 0.02, from_tip ? 0.02 : 0.03);
      ASSERT_TRUE(set.ok()) << set.message();
      marked.add(edge);
    }
    outcome const made = api_fix_blends(marked);
    ASSERT_TRUE(made.ok()) << made.message();
    volumes.push_back(body_volume(body.get()));
  }
  EXPECT_NEAR(volumes[0], volumes[1], 1e-6 * volumes[0]);
}

}  // namespace
}  // namespace qel
