// One edge of a small body, ready to be blended concurrently. A case names the `shape` and a point on the `edge`.
#pragma once

#include <gtest/gtest.h>

#include "blnd/blend_attrib_concurrent/concurrent_blend.hpp"
#include "blnd/blending.hpp"
#include "kernel/base/options.hpp"
#include "kernel/model/topology.hpp"
#include "tests/support/shapes.hpp"

namespace qel {

template <class Case>
class concurrent_edge : public testing::TestWithParam<Case> {
 protected:
  void SetUp() override { ASSERT_TRUE(api_initialize_blending().ok()); }
  void TearDown() override {
    body_.reset();
    EXPECT_TRUE(api_terminate_blending().ok());
  }

  EDGE* edge() const { return sharp_edge_at(body_.get(), this->GetParam().edge); }
  // Null when the ball finds no place to start from.
  ATTRIB_CONC_BLEND* started() const {
    option_scope const on(*find_option("blend_concurrent"), 1);
    convert_to_conc_blends({edge()});
    auto* const blend = find<ATTRIB_CONC_BLEND>(edge());
    return blend && blend->find_start_point() ? blend : nullptr;
  }

 private:
  owned_body body_ = shape_from(this->GetParam().shape);
};

}  // namespace qel
