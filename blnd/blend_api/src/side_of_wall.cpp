/*
 * Keeps what lies on one side of a wall that is a plane, a cylinder or a circular cone. The
 * constructor reduces the wall to a direction, a root point level with the given place and, for a
 * tube, its radius there and its slope. Both holds() and cut() work from these.
 */
#include "blnd/blend_api/src/side_of_wall.hpp"

#include <algorithm>
#include <cmath>
#include <vector>

#include "blnd/blend_util_error/blend_errors.hpp"
#include "kernel/boolean/boolean_api.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/primitives.hpp"

namespace qel {

side_of_wall::side_of_wall(FACE const* wall, bool is_clear, QELposition const& place, double extent) : extent_(extent) {
  surface const& shape = wall->geometry()->equation();
  // False for a forward face with is_clear set, where out_ is the plane's own normal. Changing one
  // of the two turns the side round; changing both does not.
  bool const is_reversed = (wall->sense() == REVERSED) == is_clear;
  if (SUR_is_plane(shape)) {
    plane const& flat = as<plane>(shape);
    out_ = is_reversed ? -flat.normal : flat.normal;
    root_ = place - dot(place - flat.root_point, out_) * out_;
  } else if (SUR_is_cone(shape) && as<cone>(shape).circular()) {
    cone const& tube = as<cone>(shape);
    out_ = tube.base.normal;
    slope_ = tube.sine_angle / tube.cosine_angle;
    double const height = dot(place - tube.base.centre, out_);
    root_ = tube.base.centre + height * out_;
    radius_ = tube.base.major_axis_length() + height * slope_;
    is_inside_ = (tube.cosine_angle > 0.0) == is_reversed;
  } else {
    bl_sys_error(BL_UNFIN_SHEET, nullptr, nullptr, place);
  }
}

bool side_of_wall::holds(QELposition const& point) const {
  // A point on the wall itself, or off it by less than QELresabs, counts as held whichever side is
  // kept.
  if (radius_ == 0.0) return dot(point - root_, out_) > -QELresabs;
  double const off = cross(point - root_, out_).len() - radius_at(dot(point - root_, out_));
  return is_inside_ ? off < QELresabs : off > -QELresabs;
}

void side_of_wall::cut(BODY* body) const {
  if (radius_ > 0.0) {
    double from = -2.0 * extent_, to = -from;
    // A cone must stop at its apex. With radius_ 5, slope_ 0.5 and extent_ 20 it has shrunk to
    // nothing at height -10, so it starts there and not at -40.
    if (slope_ != 0.0) (slope_ > 0.0 ? from : to) = slope_ > 0.0 ? std::max(from, apex()) : std::min(to, apex());
    BODY* const tube = make_cone(root_ + from * out_, root_ + to * out_, radius_at(from), radius_at(to));
    return check_outcome(is_inside_ ? api_intersect(tube, body) : api_subtract(tube, body));
  }
  QELvector const u = any_perpendicular(out_), v = cross(out_, u);
  std::vector<QELposition> corners;
  for (double const a : {-3.0, 3.0}) {
    for (double const b : {-3.0, 3.0}) {
      // The box starts at the wall, where c is 0, and reaches out to the kept side only, so the
      // intersection drops what is behind.
      for (double const c : {0.0, 3.0}) corners.push_back(root_ + extent_ * (a * u + b * v + c * out_));
    }
  }
  check_outcome(api_intersect(make_hull(corners), body));
}

// Past the apex the sum turns negative, as 5 - 12 * 0.5 = -1, and is held at 0.
double side_of_wall::radius_at(double height) const { return std::max(0.0, radius_ + height * slope_); }

}  // namespace qel
