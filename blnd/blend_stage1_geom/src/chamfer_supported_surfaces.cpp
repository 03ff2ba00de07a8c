/*
 * Decides from the two support surfaces alone, or from them and the neighbouring edges, whether a
 * chamfer can be built. Each surface is reduced to a point and an axis, and comparing the two
 * reductions tells whether the section stays constant. Where it does not, a plane beside a
 * circular cone or cylinder may still pass as ruled, if version settings allow it. The attribute's
 * own check tests for null faces, so it must come before the others.
 */
#include "blnd/blend_stage1_geom/src/chamfer_supported_surfaces.hpp"

#include "blnd/blend_attrib/const_chamfer.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/model/ranges.hpp"

namespace qel {

// What a surface lacks stays unset: a plane has no point, a sphere no axis. An elliptical cone or
// any other type gives neither, which share_a_symmetry refuses.
point_and_axis get_point_and_axis(surface const& sf) {
  switch (sf.type()) {
    case plane_type: return {std::nullopt, as<plane>(sf).normal, true};
    case cone_type: {
      auto const& conic = as<cone>(sf);
      return conic.circular() ? point_and_axis{conic.base.centre, conic.base.normal, conic.cylinder()}
                              : point_and_axis{};
    }
    case torus_type: return {as<torus>(sf).centre, as<torus>(sf).normal};
    case sphere_type: return {as<sphere>(sf).centre, std::nullopt};
    default: return {};
  }
}

namespace {

// The cross product with a unit axis is the distance from it: a point 3 to the side and 5 along
// gives 3. A missing point or axis counts as no miss.
bool misses_axis(point_and_axis const& of_point, point_and_axis const& of_axis) {
  return of_point.point && of_axis.point && of_axis.axis &&
         cross(*of_point.point - *of_axis.point, *of_axis.axis).len() > QELresabs;
}

// Whether the pair can be slid along a line or turned about one, and so has a chamfer of constant section.
bool share_a_symmetry(point_and_axis const& a, point_and_axis const& b, double angle) {
  if ((!a.point && !a.axis) || (!b.point && !b.axis)) return false;
  if (a.plane_or_cylinder && b.plane_or_cylinder) {
    int const cylinders = a.point.has_value() + b.point.has_value();
    if (cylinders == 0) return true;
    // The axis lies in the plane, so both slide along it. A plane square to the axis fails here
    // but passes below, as a turned pair.
    if (cylinders == 1 && std::abs(dot(*a.axis, *b.axis)) < angle) return true;
    if (cylinders == 2 && cross(*a.axis, *b.axis).len() < angle) return true;
  }
  if (misses_axis(a, b) || misses_axis(b, a)) return false;
  // A sphere turns about any line through its centre, so it sets no condition on direction.
  return !a.axis || !b.axis || cross(*a.axis, *b.axis).len() <= angle;
}

bool continues_straight_chamfer(EDGE const* edge, VERTEX const* vertex, QELvector const& direction) {
  std::vector<EDGE*> others = edges_around(vertex);
  std::erase(others, edge);
  if (others.size() != 2 || !std::ranges::all_of(others, is_STRAIGHT, &EDGE::geometry)) return false;
  auto const next =
      std::ranges::find_if(others, [&](EDGE* other) { return biparallel(other->start_deriv(), direction); });
  return next != others.end() && find<ATTRIB_CONST_CHAMFER>(*next);
}

}  // namespace

bool ATTRIB_CONST_CHAMFER::is_supported_chamfer() {
  if (!left_face() || !right_face()) return false;
  return has_constant_section(*this) || (chamfers_may_be_ruled() && is_supported_ruled_surface(this));
}

bool has_constant_section(ATTRIB_CONST_CHAMFER& chamfer) {
  // The angle allowed shrinks with size, to keep the drift across the blend near QELresabs: at
  // size 10 it is a tenth of that.
  return share_a_symmetry(get_point_and_axis(chamfer.left_face()->geometry()->equation()),
                          get_point_and_axis(chamfer.right_face()->geometry()->equation()),
                          QELresabs / chamfer.blend_size(/*at_start=*/true));
}

bool has_standard_surface(ATTRIB_CONST_CHAMFER& chamfer) {
  auto const tapers = [](FACE const* face) {
    surface const& support = face->geometry()->equation();
    return is_cone(&support) && !is_cylinder(&support);
  };
  // Must come first, as it stops at a null face before the lambda reads one.
  return chamfer.is_supported_chamfer() &&
         (has_constant_section(chamfer) || (!tapers(chamfer.left_face()) && !tapers(chamfer.right_face())));
}

bool is_supported_ruled_surface(ATTRIB_CONST_CHAMFER* chamfer) {
  EDGE const* edge = chamfer ? chamfer->blended_edge() : nullptr;
  if (!edge) return false;
  surface const* flat = &chamfer->left_face()->geometry()->equation();
  surface const* conic = &chamfer->right_face()->geometry()->equation();
  // If neither is a plane, the swap changes nothing that matters and the test below fails.
  if (!is_plane(flat)) std::swap(flat, conic);
  return is_plane(flat) && is_cone(conic) && as<cone>(conic)->circular() &&
         continues_straight_chamfer(edge, edge->start(), edge->start_deriv()) &&
         continues_straight_chamfer(edge, edge->end(), edge->end_deriv());
}

}  // namespace qel
