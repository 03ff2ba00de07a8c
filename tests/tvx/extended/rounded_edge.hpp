// The top front edge of a block, 20 long, and how far the round along it reaches.
#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <array>

#include "kernel/model/ranges.hpp"
#include "kernel/topology/checker.hpp"
#include "kernel/topology/edge_geometry.hpp"
#include "tests/runner/extended_blends.hpp"
#include "tests/support/shapes.hpp"
#include "tvx/extended_blending.hpp"

namespace qel {

class rounded_edge : public testing::Test {
 protected:
  EDGE* at(double x) const { return sharp_edge_at(body.get(), {x, 0, 20}); }

  // A law that eases from one radius to the other.
  static radius_ptr eased(double from, double to) {
    radius_ptr law;
    check_outcome(api_make_radius_param_rads_tan(std::array{0.0, 1.0}, std::array{from, to}, {0.0, 0.0}, law));
    return law;
  }
  double distance_from_edges(QELposition const& point) const {
    double nearest = 20;
    for (EDGE const* edge : edges_of(body.get())) {
      nearest = std::min(nearest, closest_point_on_edge(edge, point).distance);
    }
    return nearest;
  }
  // The round touches the top face at this distance from the edge.
  void expect_radius(double x, double radius, double within = 1e-5) const {
    EXPECT_LT(distance_from_edges({x, radius, 20}), within) << "at " << x;
  }
  void expect_sound(outcome const& result) const {
    EXPECT_TRUE(result.ok()) << result.message();
    EXPECT_TRUE(check_body_validity(body.get()).ok()) << check_body_validity(body.get());
  }
  void fix(ENTITY_LIST const& edges) const { expect_sound(api_fix_blends(edges)); }

  scenarios::extended_library library;
  owned_body body = shape_from("block 0 0 0 20 20 20");
};

}  // namespace qel
