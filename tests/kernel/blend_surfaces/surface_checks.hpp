// What every kind of blend surface must satisfy.
#pragma once

#include <gtest/gtest.h>

#include "kernel/base/errors.hpp"
#include "kernel/base/save_stream.hpp"
#include "kernel/base/transf.hpp"
#include "kernel/geometry/surface.hpp"

namespace qel {

inline std::unique_ptr<surface> saved_and_restored(surface const& original) {
  text_writer writer;
  save_surface(&original);
  text_reader const reader(writer.text);
  return restore_surface();
}

// Compares the derivatives with central differences, and then checks that inversion and the box
// agree with the evaluated point. The place must be at least 1e-5 inside the ranges.
inline void expect_consistent_at(surface const& shape, QELpar_pos const& uv) {
  SCOPED_TRACE(testing::Message() << "at " << uv.u << ", " << uv.v);
  double const h = 1e-5;
  surface_derivs const here = shape.eval_derivs(uv, 2);
  for (int const direction : {u_direction, v_direction}) {
    QELpar_vec step;
    step[direction] = h;
    surface_derivs const above = shape.eval_derivs(uv + step, 1);
    surface_derivs const below = shape.eval_derivs(uv - step, 1);
    EXPECT_LT((here.d[direction] - (above.P - below.P) / (2 * h)).len(), 1e-5);
    // The derivatives are stored as u, v, uu, uv, vv. Stepping in u checks entries 2 and 3, and
    // stepping in v checks 3 and 4, so the mixed one is tested from both directions.
    for (int i = 0; i < 2; ++i)
      EXPECT_LT((here.d[2 + direction + i] - (above.d[i] - below.d[i]) / (2 * h)).len(), 1e-3);
  }
  // A point off the surface makes the inversion find a true foot rather than merely recognise a
  // point it passes through.
  QELposition const lifted = here.P + 0.01 * shape.eval_normal(uv);
  EXPECT_TRUE(same_par_pos(shape.param(lifted), uv, 1e-7));
  EXPECT_TRUE(same_par_pos(shape.param(lifted, uv + QELpar_vec(0.05, -0.05)), uv, 1e-7));
  EXPECT_TRUE(shape.bound() >> here.P);
}

// Derivatives, inversion and the box; and the same after a reflection, and after saving.
inline void expect_well_behaved(surface const& shape, std::vector<QELpar_pos> const& places) {
  // A reflection turns handedness round and a scaling changes lengths, so both normals and radii
  // have to follow.
  QELtransf const mirror = reflect_transf({1, 2, 3}) * scale_transf(2.0) * translate_transf({50, 0, -7});
  std::unique_ptr<surface> const moved = shape.copy_surf();
  *moved *= mirror;
  std::unique_ptr<surface> const restored = saved_and_restored(*moved);
  for (QELpar_pos const& uv : places) {
    expect_consistent_at(shape, uv);
    expect_consistent_at(*restored, uv);
    // The moved surface must keep its parameters: the same pair gives the moved point.
    EXPECT_EQ(restored->eval_position(uv), shape.eval_position(uv) * mirror);
    EXPECT_EQ(restored->eval_normal(uv), shape.eval_normal(uv) * mirror);
  }
}

}  // namespace qel
