// One specimen of every kind of curve and surface, and the changes that each must survive.
#pragma once

#include <gtest/gtest.h>

#include <functional>
#include <string>
#include <vector>

#include "kernel/base/save_stream.hpp"
#include "kernel/base/values.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/geometry/cross_surface.hpp"
#include "kernel/geometry/procedural_curves.hpp"
#include "kernel/geometry/procedural_surfaces.hpp"
#include "kernel/geometry/surf_int_cur.hpp"
#include "kernel/splines/bs2_curve.hpp"
#include "kernel/splines/bs3_curve.hpp"
#include "kernel/splines/bs3_surface.hpp"

namespace qel {

// Being inline, these constants can be defined in a header that several test files include.
inline constexpr QELposition origin(0.0, 0.0, 0.0);
inline constexpr QELvector x_axis(1.0, 0.0, 0.0), y_axis(0.0, 1.0, 0.0), z_axis(0.0, 0.0, 1.0);

// The name is what a failure trace shows. The shape is held as const, so a test that wants to
// change it has to work on a copy.
template <class Shape>
struct specimen {
  std::string name;
  std::shared_ptr<Shape const> shape;
};

// Copies the shape under its static type, so pass the concrete class and not a reference to a
// base.
template <class Kind>
std::shared_ptr<Kind const> shared(Kind const& shape) {
  return std::make_shared<Kind>(shape);
}

// Transforms are applied from left to right, as in point * transform, so the shape is scaled,
// mirrored and turned before it is moved, and the shift of about 5000 is not scaled itself. The
// reflection changes handedness, and the distance makes rounding errors show.
inline QELtransf far_mirror() {
  return scale_transf(1.5) * reflect_transf({1.0, 2.0, 0.5}) * rotate_transf(0.7, {0.3, -1.0, 2.0}) *
         translate_transf({3000.0, -4000.0, 100.0});
}

// A gently waved sheet over the square from 0 to 12, on the unit square of parameters.
inline spline waved_sheet() {
  std::vector<QELposition> points;
  for (int i = 0; i < 4; ++i) {
    // The control points are evenly spaced by 4 in x and y, so x = 12 u and y = 12 v hold exactly
    // on this patch. sheet_section relies on that to get its parameters. The outer loop runs along
    // u.
    for (int j = 0; j < 4; ++j) points.emplace_back(4.0 * i, 4.0 * j, std::sin(1.3 * i + 0.4) * std::cos(0.9 * j));
  }
  // Four equal knots at each end and none between make a single cubic patch, whose corners are its
  // corner control points.
  double const knots[] = {0, 0, 0, 0, 1, 1, 1, 1};
  return spline(bs3_surface_from_ctrlpts(3, OPEN, 4, 3, OPEN, 4, points, {}, knots, knots));
}

// A rational cubic over the parameters 0 to 2. It stays between 1 and 10 in x and 1 and 7 in y,
// inside the square that waved_sheet covers, so it can be projected onto the sheet.
inline intcurve bent_wire() {
  QELposition const points[] = {{1, 1, 2}, {4, 2, 3}, {7, 6, 1}, {10, 7, 2}};
  double const weights[] = {1.0, 1.2, 0.9, 1.0}, knots[] = {0, 0, 0, 0, 2, 2, 2, 2};
  return intcurve(bs3_curve_from_ctrlpts(3, false, false, points, weights, knots));
}

// Where a cylinder of radius `small` about z meets one of radius `large` about x, by the angle round the first.
inline std::unique_ptr<intcurve> cylinder_crossing(double small, double large, double from, double to, int steps,
                                                   double offset = 0.0) {
  std::vector<intersection_sample> samples(steps + 1);
  for (int i = 0; i <= steps; ++i) {
    double const angle = std::lerp(from, to, double(i) / steps), y = small * std::sin(angle);
    // This takes the branch with positive z. The root needs large to be no less than the greatest
    // |y|, which holds whenever large is at least small. With equal radii it reaches zero at a
    // quarter turn, where the cylinders touch.
    samples[i].point = {small * std::cos(angle), y, orvo_sqrt(large * large - y * y)};
  }
  // The surfaces are made so that offsetting them gives back the wanted radii. For radii 3 and 5
  // with offset 0.7, the first has radius 2.3 and grows outwards to 3, while the second has radius
  // 5.7 and, with its normal turned inwards by the final -1, shrinks to 5.
  return make_intersection_curve(samples, cone(origin, z_axis, (small - offset) * x_axis, 1.0, 0.0, 1.0),
                                 cone(origin, x_axis, (large + offset) * y_axis, 1.0, 0.0, -1.0), offset, offset);
}

// The section of the waved sheet by the plane x = 5 + y / 4.
inline std::unique_ptr<intcurve> sheet_section() {
  spline const sheet = waved_sheet();
  std::vector<intersection_sample> samples(4);
  for (int i = 0; i < 4; ++i) {
    // Sample i is at x = 5 + i and y = 4 i, which satisfies x = 5 + y / 4, and dividing both by 12
    // gives its parameters.
    samples[i].uv[0] = {(5.0 + i) / 12.0, i / 3.0};
    samples[i].point = sheet.eval_position(samples[i].uv[0]);
  }
  return make_intersection_curve(samples, sheet, plane({5, 0, 0}, {4, -1, 0}));
}

// Once round a periodic spline and over its seam, by an oblique plane that is offset from one through the origin.
inline std::unique_ptr<intcurve> tube_section() {
  // A cylinder of radius 3 between z = -4 and z = 4, built as a ruled spline that is periodic in
  // u.
  spline const tube(
      make_handle<ruled_spl_sur>(ellipse({0, 0, -4}, z_axis, 3.0 * x_axis), ellipse({0, 0, 4}, z_axis, 3.0 * x_axis)));
  std::vector<intersection_sample> samples(17);
  for (int i = 0; i <= 16; ++i) {
    // The samples lie on the offset surfaces: radius 3 + 0.5 = 3.5, and the plane 3x + 4z = 5,
    // which is 1 away from the origin, so z = 1.25 - 0.75 x. Since u runs from 0.3 to 1.3, it
    // passes the seam at 1, and the last point repeats the first one period on.
    double const u = 0.3 + i / 16.0, angle = (u - 0.5) * QEL_TWO_PI, x = 3.5 * std::cos(angle), z = 1.25 - 0.75 * x;
    samples[i].uv[0] = {u, (z + 4.0) / 8.0};
    samples[i].point = {x, 3.5 * std::sin(angle), z};
  }
  return make_intersection_curve(samples, tube, plane(origin, {3, 0, 4}), 0.5, 1.0);
}

inline std::vector<specimen<curve>> curve_specimens() {
  ellipse const oval({6, 6, 3}, z_axis, {4, 1, 0}, 0.6, 0.3), circle(origin, z_axis, 2.0 * x_axis);
  // Kept in a variable because it is a specimen itself and also the base of the normal offset.
  intcurve const projection(make_handle<proj_int_cur>(bent_wire(), QELinterval(0.0, 2.0), waved_sheet()));
  straight const lead_in({2, -3, 0}, y_axis);
  // The line reaches (2, 0, 0) after 3 units, heading along y, which is where the circle starts
  // and the way it sets off. The chain is therefore smooth at its joint.
  curve const* const chain[] = {&lead_in, &circle};
  QELinterval const stretches[] = {{0.0, 3.0}, {0.0, 2.0}};
  return {
      {"line", straight({1, 2, 3}, {1, -1, 2}, 2.5).subset({-2.0, 3.0})},
      {"circle", shared(circle)},
      {"ellipse", shared(oval)},
      {"tall arc over the seam", ellipse(origin, {1, 1, 1}, {1, -1, 0}, 2.5).subset({2.0, 5.0})},
      {"B-spline", shared(bent_wire())},
      {"path on a torus", shared(intcurve(make_handle<par_int_cur>(torus(origin, z_axis, 5.0, 2.0),
                                                                   bs2_curve_make_line({-1.0, 2.0}, {1.0, 4.0}))))},
      {"path on a spline",
       shared(intcurve(make_handle<par_int_cur>(waved_sheet(), bs2_curve_make_line({0.0, 0.2}, {1.0, 0.7}))))},
      {"projection on a spline", shared(projection)},
      {"projection on a sphere",
       shared(intcurve(make_handle<proj_int_cur>(oval, oval.param_range(), sphere({6, 6, -4}, 5.0))))},
      {"normal offset", make_offset_curve(waved_sheet(), projection, 0.5)},
      {"planar offset", sg_offset_planar_curve(oval, {0.0, 2.0}, 0.5, normalise(z_axis))},
      {"chain", sg_composite_curve(chain, stretches)},
      {"closed intersection", cylinder_crossing(3.0, 5.0, 0.0, QEL_TWO_PI, 16)},
      {"intersection over the seam", cylinder_crossing(3.0, 5.0, 0.0, QEL_TWO_PI, 16)->subset({-4.0, 3.0})},
      {"offset intersection", cylinder_crossing(3.0, 5.0, 0.2, 2.0, 4, 0.7)},
      {"section of a spline", sheet_section()},
      {"section of a periodic spline", tube_section()},
  };
}

inline std::vector<specimen<surface>> surface_specimens() {
  ellipse const oval({1, 2, 3}, {0, 1, 2}, {4, 0, 0}, 0.6);
  // The arc is the second rail of the ruled specimen, opposite the bent wire.
  auto const arc = ellipse({5, 0, 6}, -z_axis, {-5, 1, 0}).subset({0.5, 2.0});
  // Cylinders and cones have no end in u, so they are cut to this band. It keeps the full turn in
  // v and stays away from the apexes of the cones.
  QELpar_box const band({-0.4, 0.5}, QELinterval(-QEL_PI, QEL_PI));
  return {
      {"plane", plane({1, 2, 3}, {1, -1, 2}).subset({QELpar_pos(-3, -2), QELpar_pos(4, 5)})},
      {"cylinder", cone(origin, z_axis, 3.0 * x_axis, 1.0, 0.0, 1.0).subset(band)},
      {"narrowing cone", cone(origin, z_axis, 3.0 * x_axis, 1.0, 0.6, -0.8).subset(band)},
      {"elliptical cylinder", cone(oval, 0.0, 1.0).subset(band)},
      {"elliptical cone", cone(oval, 0.6, 0.8, 2.0).subset(band)},
      {"sphere", shared(sphere({1, 2, 3}, 4.0, {1, 1, 0}, z_axis))},
      {"torus", shared(torus({1, 2, 3}, {1, 0, 1}, 5.0, 2.0))},
      {"apple torus", shared(torus(origin, z_axis, 1.0, -2.0))},
      {"lemon torus", shared(torus(origin, z_axis, -1.0, 2.0))},
      {"B-spline", shared(waved_sheet())},
      {"offset spline", offset_surface(shared(-waved_sheet()).get(), QELbox(), 0.5)},
      {"offset elliptical cylinder", offset_surface(cone(oval, 0.0, 1.0).subset(band).get(), QELbox(), 0.5)},
      {"ruled", shared(spline(make_handle<ruled_spl_sur>(bent_wire(), *arc)))},
      {"sum", shared(spline(make_handle<sum_spl_sur>(bent_wire(), QELinterval(0.0, 2.0),
                                                     ellipse(origin, x_axis, 3.0 * y_axis), QELinterval(-0.5, 0.5))))},
      {"strip", shared(stripc(*sheet_section(), waved_sheet()))},
  };
}

inline std::unique_ptr<curve> copy_of(curve const& shape) { return shape.make_copy(); }
inline std::unique_ptr<surface> copy_of(surface const& shape) { return shape.copy_surf(); }

// The save and restore calls take no stream. The writer and the reader are put in place by being
// constructed, so both must stay alive during the calls, and the reader can only be made once the
// text is complete.
inline std::unique_ptr<curve> through_text(curve const& shape) {
  text_writer writer;
  shape.save_curve();
  text_reader const reader(writer.text);
  return restore_curve();
}

inline std::unique_ptr<surface> through_text(surface const& shape) {
  text_writer writer;
  shape.save_surface();
  text_reader const reader(writer.text);
  return restore_surface();
}

// Checks each specimen as made, negated, mirrored far from the origin, and all that restored.
template <class Shape, class Check>
void for_each_variant(std::vector<specimen<Shape>> const& specimens, Check const& check) {
  for (auto const& [name, original] : specimens) {
    auto shape = copy_of(*original);
    // The name is captured through an initialiser because it is a structured binding, which not
    // every language mode lets a lambda capture directly. The shape is captured by reference, so
    // later runs see the changed and replaced object.
    auto const run = [&, &name = name](char const* variant) {
      SCOPED_TRACE(name + ", " + variant);
      // The check gets a const view. A fatal assertion inside it leaves only that call, so the
      // remaining variants still run.
      check(static_cast<Shape const&>(*shape));
    };
    run("as made");
    shape->negate();
    run("negated");
    *shape *= far_mirror();
    run("transformed");
    shape = through_text(*shape);
    run("restored");
  }
}

}  // namespace qel
