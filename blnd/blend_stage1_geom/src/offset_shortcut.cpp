/*
 * Spares two cases a full surface intersection. simple_offset_int cuts both offsets with the plane
 * of the cylinder's base, which turns surfaces into curves, and runs a line along the axis through
 * each crossing. check_terminator_along_edge looks at the ends of the blended edge for tangent
 * faces and, at the first one found, gives a blend whose spine and one spring are points.
 */
#include "blnd/blend_stage1_geom/src/offset_shortcut.hpp"

#include "blnd/blend_util_geom/blend_geometry.hpp"
#include "blnd/blend_util_init/blend_debug.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/geometry/procedural_curves.hpp"
#include "kernel/intersect/curve_curve.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

// The section of the offset surface by the plane of `base`; null unless the surface runs square to that plane.
std::unique_ptr<curve> offset_section(surface const& sf, double offset, ellipse const& base) {
  if (plane const* flat = as<plane>(&sf)) {
    if (!perpendicular(flat->normal, base.normal)) return nullptr;
    // With the centre at a signed distance of 3 and an offset of 5, the line passes 2 further
    // along the normal.
    return std::make_unique<straight>(base.centre + (offset - flat->signed_distance(base.centre)) * flat->normal,
                                      cross(flat->normal, base.normal));
  }
  if (!is_cylinder(&sf)) return nullptr;
  auto const& cylinder = as<cone>(sf);
  ellipse ring = cylinder.base;
  if (!parallel(ring.normal, base.normal)) return nullptr;
  // Slides the ring along its axis into the plane of `base`, so that the two sections can meet.
  ring.centre -= dot(ring.centre - base.centre, base.normal) * base.normal;
  // The normal of a hollow cylinder, with its negative cosine, points at the axis, hence the
  // change of sign.
  return sg_offset_planar_curve(ring, cylinder.param_range_v(), cylinder.cosine_angle < 0.0 ? -offset : offset,
                                base.normal);
}

surf_surf_list lines_along(cone const& cylinder, double offset, surface const& other, double other_offset) {
  std::unique_ptr<curve> const theirs = offset_section(other, other_offset, cylinder.base);
  std::unique_ptr<curve> const own = theirs ? offset_section(cylinder, offset, cylinder.base) : nullptr;
  if (!own) return nullptr;

  curve_curve_list const crossings =
      is_plane(&other) ? int_cur_cur(*theirs, *own, own->bound(own->param_range())) : int_cur_cur(*own, *theirs);
  surf_surf_list lines;
  for (curve_curve_int const& crossing : records_of(crossings)) {
    lines = std::make_unique<surf_surf_int>(std::make_unique<straight>(crossing.int_point, cylinder.base.normal),
                                            std::move(lines));
  }
  return lines;
}

}  // namespace

surf_surf_list simple_offset_int(surface const& first, double first_offset, surface const& second, double second_offset,
                                 bool try_swapped) {
  QEL_TRACE(blending_module_header, 20, "\n\nAttempting simple_offset_int()");
  surf_surf_list lines;
  if (is_cylinder(&first)) lines = lines_along(as<cone>(first), first_offset, second, second_offset);
  if (lines || !try_swapped) return lines;
  // Lets a plane come first; the false stops a second swap, so the recursion is one deep.
  return simple_offset_int(second, second_offset, first, first_offset, false);
}

ffblend_geom_ptr check_terminator_along_edge(ATTRIB_CONST_ROUND const& round, curve const& core, blend_side core_side) {
  if (!round.blended_edge()) return nullptr;
  // Normals this close put the two offset points within about QELresabs: a radius of 10 allows a
  // tenth of QELresabs as the angle.
  double const angle = QELresabs / round.radius();
  // The two coedges start at opposite ends of the edge, so the loop tests each end once.
  for (COEDGE const* coedge : {round.blended_edge()->coedge(), round.blended_edge()->coedge()->partner()}) {
    if (!biparallel(coedge_start_norm(coedge), coedge_end_norm(coedge->partner()), angle)) continue;
    QELposition const& tip = coedge->start()->position();
    QELposition centre;
    core.point_perp(tip, centre);
    ffblend_geom_ptr const geom = make_handle<ffblend_geom>();
    geom->spine = point_cur(centre, 0.0);
    geom->spring(opposite(core_side)) = point_cur(tip, 0.0);
    return geom;
  }
  return nullptr;
}

}  // namespace qel
