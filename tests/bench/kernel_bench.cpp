// The geometric questions that blending asks most often.
#include <benchmark/benchmark.h>

#include "kernel/geometry/pcurve.hpp"
#include "kernel/intersect/curve_curve.hpp"
#include "kernel/intersect/curve_surface.hpp"
#include "kernel/intersect/ssi.hpp"
#include "tests/kernel/intersect/specimens.hpp"

namespace qel {

namespace {

using namespace specimens;

// Lines, planes and cylinders run on without end, so intersections are sought inside this box. The
// torus reaches 4 from the origin and lies wholly within it.
QELbox const region({-6, -6, -6}, {6, 6, 6});

surface_ptr upright() { return tube(origin, z_axis, 1.0); }
surface_ptr doughnut() { return ring(origin, z_axis, 3.0, 1.0); }
surface_ptr wide_tube(double aside) { return tube({0, aside, 0}, x_axis, 2.0); }

void evaluate_surface(benchmark::State& state, surface_ptr (*make)()) {
  surface_ptr const shape = make();
  for (auto _ : state) benchmark::DoNotOptimize(shape->eval_derivs({0.3, 0.7}, 2));
}
BENCHMARK_CAPTURE(evaluate_surface, torus, doughnut);
BENCHMARK_CAPTURE(evaluate_surface, spline, hills);

void invert_surface(benchmark::State& state, surface_ptr (*make)()) {
  surface_ptr const shape = make();
  for (auto _ : state) benchmark::DoNotOptimize(shape->find_foot({1.2, 0.4, 0.9}));
}
BENCHMARK_CAPTURE(invert_surface, spline, hills);

// The captured arguments are expressions that run inside the registered function. The shapes are
// therefore made when the benchmark runs, before the timed loop, and live until the call ends.
void curve_curve(benchmark::State& state, curve_ptr const& first, curve_ptr const& second) {
  for (auto _ : state) benchmark::DoNotOptimize(int_cur_cur(*first, *second, region));
}
BENCHMARK_CAPTURE(curve_curve, lines, line(origin, x_axis), line({1, 1, 0}, y_axis));
// This case and the next ask for the same touching point, (0, 1, 0), with the arguments in either
// order.
BENCHMARK_CAPTURE(curve_curve, line_touching_circle, line({0, 1, 0}, x_axis), oval(origin, z_axis, x_axis));
BENCHMARK_CAPTURE(curve_curve, circle_touching_line, oval(origin, z_axis, x_axis), line({0, 1, 0}, x_axis));

void curve_surface(benchmark::State& state, curve_ptr const& path, surface_ptr const& target) {
  for (auto _ : state) benchmark::DoNotOptimize(int_cur_sur(*path, *target, {}, region));
}
BENCHMARK_CAPTURE(curve_surface, line_plane, line(origin, {1, 1, 1}), flat({0, 0, 1}, z_axis));
BENCHMARK_CAPTURE(curve_surface, line_in_plane, line(origin, x_axis), flat(origin, z_axis));
BENCHMARK_CAPTURE(curve_surface, line_touching_cylinder, line({0, 1, 0}, x_axis), upright());
BENCHMARK_CAPTURE(curve_surface, circle_plane, oval(origin, z_axis, x_axis), flat({0.3, 0, 0}, x_axis));
BENCHMARK_CAPTURE(curve_surface, circle_on_cylinder, oval(origin, z_axis, x_axis), upright());
BENCHMARK_CAPTURE(curve_surface, line_spline, line({0.3, 0.2, 0}, {1, 1, 3}), hills());

void surface_surface(benchmark::State& state, surface_ptr const& first, surface_ptr const& second) {
  for (auto _ : state) benchmark::DoNotOptimize(int_surf_surf(*first, *second, region));
}
BENCHMARK_CAPTURE(surface_surface, planes, flat(origin, z_axis), flat(origin, x_axis));
BENCHMARK_CAPTURE(surface_surface, plane_cylinder, flat(origin, {1, 0, 2}), upright());
// The plane z = 1 rests on the top of the torus, so they touch along a whole circle of radius 3
// instead of at a point.
BENCHMARK_CAPTURE(surface_surface, plane_touching_torus, flat({0, 0, 1}, z_axis), doughnut());
BENCHMARK_CAPTURE(surface_surface, equal_cylinders, tube(origin, x_axis, 1.0), upright());
BENCHMARK_CAPTURE(surface_surface, unequal_cylinders, wide_tube(1.5), upright());
BENCHMARK_CAPTURE(surface_surface, touching_cylinders, wide_tube(1.0), upright());
BENCHMARK_CAPTURE(surface_surface, spline_cylinder, hills(), upright());
BENCHMARK_CAPTURE(surface_surface, splines, hills(), surface_kinds().back());

void spine(benchmark::State& state, surface_ptr const& first, surface_ptr const& second) {
  // Only a rough start: in the case of two cylinders it lies on the upright one but inside the
  // wide one, whose wall is at z = 2 there. Hence the call of nearpoint before the help point is
  // added.
  QELposition const seed(1, 0, 1.5);
  BOUNDED_SURFACE const a(first.get(), first->param_range(region));
  BOUNDED_SURFACE const b(second.get(), second->param_range(region));
  for (auto _ : state) {
    // Made anew in each pass, or help points would pile up in one solver from pass to pass. Its
    // construction and the search for the seed's parameters are therefore timed too.
    SSI solver(&a, &b, region, -1.0, QELresabs, 0.3, 0.3);
    solver.fval().overwrite_svecs(first->param(seed), second->param(seed));
    solver.nearpoint(solver.fval());
    solver.add_help_point(solver.fval());
    benchmark::DoNotOptimize(solver.intersect());
  }
}
BENCHMARK_CAPTURE(spine, cylinders, wide_tube(0.0), upright());
BENCHMARK_CAPTURE(spine, spline_cylinder, hills(), upright());

}  // namespace

}  // namespace qel
