/*
 * Times the search for a foot on a torus, and the making, evaluation and inversion of an
 * intersection curve. The curve benchmarks share one builder, which samples the joint from its
 * exact formula. Two of them call it before their timed loop, so that its cost stays out of their
 * figures; the third times the building itself.
 */
#include <benchmark/benchmark.h>

#include <vector>

#include "kernel/base/maths.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/geometry/surf_int_cur.hpp"

namespace qel {

namespace {

// The closed curve in which a cylinder of radius 3 meets one of radius 5.
std::unique_ptr<intcurve> branch_joint() {
  constexpr int steps = 16;
  std::vector<intersection_sample> samples(steps + 1);
  // Sixteen steps need seventeen samples: the last, after a full turn, comes back to the first and
  // closes the curve.
  for (int i = 0; i <= steps; ++i) {
    double const angle = i * QEL_TWO_PI / steps, y = 3.0 * std::sin(angle);
    // Since y stays within 3, the root is taken of 16 to 25, and z lies between 4 and 5.
    samples[i].point = {3.0 * std::cos(angle), y, std::sqrt(25.0 - y * y)};
  }
  return make_intersection_curve(samples, cone({}, {0, 0, 1}, {3, 0, 0}, 1.0, 0.0, 1.0),
                                 cone({}, {1, 0, 0}, {0, 5, 0}, 1.0, 0.0, 1.0));
}

void torus_foot(benchmark::State& state) {
  torus const ring({}, {1, 1, 1}, 5.0, 2.0);
  for (auto _ : state) benchmark::DoNotOptimize(ring.find_foot({3, 4, -1}));
}
BENCHMARK(torus_foot);

void intersection_curve_from_samples(benchmark::State& state) {
  for (auto _ : state) benchmark::DoNotOptimize(branch_joint());
}
BENCHMARK(intersection_curve_from_samples);

// The argument is the number of derivatives.
void intersection_curve_point(benchmark::State& state) {
  auto const joint = branch_joint();
  // Room for the largest argument registered below, 2. A higher one would make the span run past
  // the array.
  QELvector derivatives[2];
  double t = 0.0;
  for (auto _ : state) benchmark::DoNotOptimize(joint->evaluate(t += 0.37, std::span(derivatives, state.range(0))));
}
BENCHMARK(intersection_curve_point)->DenseRange(0, 2);

void intersection_curve_foot(benchmark::State& state) {
  auto const joint = branch_joint();
  for (auto _ : state) benchmark::DoNotOptimize(joint->foot_param({2, 2, 4}));
}
BENCHMARK(intersection_curve_foot);

}  // namespace

}  // namespace qel
