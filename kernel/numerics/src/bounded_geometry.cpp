/*
 * Holds its own copy of a curve or surface together with the parameter range it is used over, and
 * tells where that range really ends. A range that is infinite or spans a full period has no ends,
 * so the clamping query and the boundary test both leave it out. The factories build a bounded
 * surface from a parameter box or from a turned box.
 */
#include "kernel/numerics/bounded_geometry.hpp"

#include <algorithm>

#include "kernel/base/messages/numerics.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/geometry/surface.hpp"
#include "kernel/numerics/svec.hpp"

namespace qel {

namespace {

// A period that is not positive never makes a turn. The length may fall short of the period by
// QELresnor and still count as whole.
bool whole_turn(QELinterval const& range, double period) {
  return period > 0.0 && range.length() >= period - QELresnor;
}

}  // namespace

BOUNDED_CURVE::BOUNDED_CURVE(curve const* geometry, QELinterval const& range)
    : curve_(copy_curve(geometry)), range_(range) {
  if (!curve_) sys_error(NUMERICS_NO_GEOMETRY);
}

BOUNDED_CURVE::BOUNDED_CURVE(BOUNDED_CURVE const& other) : BOUNDED_CURVE(other.curve_.get(), other.range_) {}

BOUNDED_CURVE::~BOUNDED_CURVE() = default;

bool BOUNDED_CURVE::clamps() const { return !range_.infinite() && !whole_turn(range_, curve_->natural_period()); }

BOUNDED_SURFACE::BOUNDED_SURFACE(surface const* geometry, QELpar_box const& box)
    : surface_(copy_surf(geometry)), box_(box) {
  if (!surface_) sys_error(NUMERICS_NO_GEOMETRY);
}

BOUNDED_SURFACE::BOUNDED_SURFACE(BOUNDED_SURFACE const& other) : BOUNDED_SURFACE(other.surface_.get(), other.box_) {}

BOUNDED_SURFACE::~BOUNDED_SURFACE() = default;

boundary_relation BOUNDED_SURFACE::on_boundary(SVEC const& point, double tol) const {
  boundary_relation relation = bounds_inside;
  for (int const direction : {u_direction, v_direction}) {
    QELinterval const& range = box_.range(direction);
    double const period = surface_->natural_period(direction);
    if (range.infinite() || whole_turn(range, period)) continue;
    double const t = reduce_to_range(range, period, point.uv()[direction]);
    // The speed turns a parameter distance into a length that can be held against `tol`. With a
    // range of 0 to 2 and a speed of 10, t = 2.1 gives an excess of 1, and t = 1.5 gives -5, which
    // is inside.
    double const speed = (direction == u_direction ? point.Pu() : point.Pv()).len();
    double const excess = std::max(range.start_pt() - t, t - range.end_pt()) * speed;
    if (excess > tol) return bounds_outside;
    // A hit here must not end the loop, since the other direction may still put the point outside.
    if (excess >= -tol) relation = bounds_on_boundary;
  }
  return relation;
}

std::unique_ptr<BOUNDED_SURFACE> BSF_make_bounded_surface(surface const* geometry, QELpar_box const& box) {
  return std::make_unique<BOUNDED_SURFACE>(geometry, box);
}

// Parameters stay as they are when a surface is turned. A spline gives its whole range anyway.
std::unique_ptr<BOUNDED_SURFACE> BSF_make_bounded_surface(surface const* geometry, turned_box const& box) {
  if (geometry->parametric()) return BSF_make_bounded_surface(geometry, geometry->param_range());
  // The extent is measured in the box's upright frame, so a copy is turned into that frame to find
  // the range. The result still holds the geometry as given.
  std::unique_ptr<surface> const upright = geometry->copy_surf();
  *upright *= box.upright();
  return BSF_make_bounded_surface(geometry, upright->param_range(box.extent()));
}

}  // namespace qel
