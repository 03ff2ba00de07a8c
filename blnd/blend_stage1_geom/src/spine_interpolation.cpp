/*
 * Supplies the points and tangents from which a spine and its two springs are fitted together. The
 * constructor passes the known points to the curve interpolator, and true_point then corrects an
 * estimated point in between until it lies at the right offset from both supports. Each correction
 * drops feet on to the supports and moves the centre to where the offset tangent planes meet. At
 * the end project_vector turns the spine's motion into the speeds of the feet.
 */
#include "blnd/blend_stage1_geom/spine_interpolation.hpp"

#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_init/blend_debug.hpp"
#include "blnd/blend_util_init/trace_items.hpp"

namespace qel {

namespace {

constexpr int max_steps = 200;
constexpr double least_stretch = 0.1;

// The array lives only until the end of the call it is passed to.
template <class Read>
auto column(std::span<off_sfsf_pos const> points, Read read) {
  std::vector<decltype(read(points.front()))> values;
  for (off_sfsf_pos const& point : points) values.push_back(read(point));
  return values;
}

}  // namespace

QELvector project_vector(QELposition const& point, QELvector const& velocity, surface const& sf,
                         surface_foot const& foot) {
  surf_princurv const shape = sf.eval_prin_curv(foot.uv);
  double const height = dot(point - foot.point, foot.normal);
  QELvector projected;
  // In each principal direction the foot is slower or faster than the point by the factor 1 +
  // height times curvature. At height 5 over a curvature of 0.1 a speed of 3 becomes 3 / 1.5 = 2,
  // while a direction without curvature keeps its speed. Near a centre of curvature the divisor is
  // held at 0.1 or -0.1, which keeps the speed finite.
  for (int const i : {0, 1}) {
    double stretch = 1.0 + height * shape.curvature[i];
    if (std::fabs(stretch) < least_stretch) stretch = stretch < 0.0 ? -least_stretch : least_stretch;
    projected += dot(velocity, shape.direction[i]) / stretch * shape.direction[i];
  }
  return projected;
}

spine_int_interp::spine_int_interp(std::span<off_sfsf_pos const> points, bool periodic, bool reversed, double fitol)
    : curve_interp((periodic ? -1 : 1) * static_cast<int>(points.size()), fitol, 3, 2), reversed_(reversed) {
  double const sense = reversed ? -1.0 : 1.0;
  using point = off_sfsf_pos const&;
  set_curve_data(spine_curve, column(points, [](point p) { return p.pos; }).data(),
                 column(points, [&](point p) { return sense * p.off_dir; }).data());
  for (int const side : both_supports) {
    // The supports and offsets are read from the first point, so there must be one and all points
    // have to share them. Only a pointer is kept, so the surfaces must outlive this object.
    surface const& support = *points.front().sd[side].surf;
    supports_[side] = &support;
    offsets_[side] = points.front().sd[side].offset;
    set_curve_data(spring_curve(side), column(points, [&](point p) { return p.sd[side].foot; }).data(),
                   column(points, [&](point p) { return sense * p.sd[side].foot_dir; }).data());
    if (!support.parametric()) {
      set_surface_data(side, support, nullptr, nullptr);
      continue;
    }
    auto const uv_direction = [&](point p) {
      return support.param_dir(sense * normalise(p.sd[side].foot_dir), p.sd[side].uv);
    };
    set_surface_data(side, support, column(points, [&](point p) { return p.sd[side].uv; }).data(),
                     column(points, uv_direction).data());
  }
}

void spine_int_interp::true_point(double tol, point_data& point) const {
  QELposition centre = point.curves[spine_curve].position;
  QELunit_vector const estimate = point.curves[spine_curve].tangent;
  QELvector tangent = estimate;
  QEL_TRACE_ITEMS(spine_interp_module_header, 35, "\t\t\tinitial point ", centre, "\n");

  std::array<surface_foot, 2> feet;
  std::array<bool, 2> off{};  // The foot has stopped at the edge of its support.
  auto const offset_point = [&](int side) { return feet[side].point + offsets_[side] * feet[side].normal; };
  for (int step = 0;; ++step) {
    for (int const side : both_supports) {
      feet[side] = supports_[side]->find_foot(centre, point.surfaces[side].uv);
      // At a true foot the line to the centre runs along the normal, so the cross product measures
      // how far it misses. Only a true foot's parameters are kept as the next starting guess.
      off[side] = cross(centre - feet[side].point, feet[side].normal).len() >= QELresabs;
      if (!off[side]) point.surfaces[side].uv = feet[side].uv;
    }
    if (off[left_support] || off[right_support]) {
      // With one foot off its support, the centre is set from the other support alone and the
      // search stops. With both off, the centre stays where it was.
      if (int const kept = off[left_support] ? right_support : left_support; !off[kept]) {
        centre = offset_point(kept);
        tangent = perpendicular_part(tangent, feet[kept].normal);
      }
      QEL_TRACE_ITEMS(spine_interp_module_header, 35, "\t\t\toff ",
                      !off[right_support] ? "1"
                      : off[left_support] ? "both"
                                          : "2",
                      ": next try ", centre, "\n");
      break;
    }

    QELposition const before = centre;
    QELunit_vector const &left_normal = feet[left_support].normal, &right_normal = feet[right_support].normal;
    QELvector const spine = cross(left_normal, right_normal);
    // For the planes x = 0 and z = 0 with offsets of 2, the first step lands at x = 2 and z = 2,
    // and the second finds no movement and ends. Where the normals are almost parallel the planes
    // have no usable common line, so the mean of the two offset points is taken, with the
    // estimated tangent.
    if (spine.len() >= QELresnor) {
      centre = nearest_on_both_planes(offset_point(left_support), left_normal, offset_point(right_support),
                                      right_normal, spine);
      tangent = reversed_ ? -spine : spine;
    } else {
      centre = interpolate(0.5, offset_point(left_support), offset_point(right_support));
      tangent = perpendicular_part(estimate, left_normal);
    }
    if (dot(normalise(tangent), estimate) < -QELresnor) tangent = -tangent;
    QEL_TRACE_ITEMS(spine_interp_module_header, 35, "\t\t\tnext try ", centre, "\n");
    // This comes before the test for convergence, so a centre has to settle within steps 0 to 199.
    if (step >= max_steps) sys_error(BL_BAD_SPINE);
    if (distance(centre, before) <= tol) break;
  }

  // The fit reads lengths as speeds relative to the spine's.
  point.curves[spine_curve] = {centre, normalise(tangent), 1.0};
  for (int const side : both_supports) {
    // A foot that is off its support gives no spring point, so that side keeps its estimated
    // position and tangent.
    if (off[side]) continue;
    QELvector const velocity = project_vector(centre, normalise(tangent), *supports_[side], feet[side]);
    point.curves[spring_curve(side)] = {feet[side].point, normalise(velocity), velocity.len()};
    point.surfaces[side].direction = supports_[side]->param_dir(normalise(velocity), feet[side].uv);
  }
}

}  // namespace qel
