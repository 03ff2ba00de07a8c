/*
 * Continues a support beyond its edge by the tangent plane at a boundary point, so that an offset
 * position can still be found when it runs off the support. find_extension picks the nearest
 * boundary line, solves for a position on it and keeps that solution inside the new
 * extension_surface, which answers point_perp from it.
 */
#include "blnd/blend_stage1_geom/extension_surfaces.hpp"

#include "blnd/blend_util_init/blend_debug.hpp"
#include "blnd/blend_util_init/trace_items.hpp"

namespace qel {

namespace {

struct boundary_line {
  std::unique_ptr<curve> line;
  QELposition foot;
  double distance = 0.0;
  double overshoot = 0.0;  // Of the point, beyond an end of the line.
};

// No line if one of the support's boundaries is missing, or it has none.
boundary_line nearest_boundary(surface const& support, QELposition const& point) {
  boundary_line best;
  for (int const fixed : {u_direction, v_direction}) {
    if (support.periodic(fixed)) continue;
    QELinterval const ends = support.range(fixed);
    if (!ends.finite()) return {};
    for (double const value : {ends.start_pt(), ends.end_pt()}) {
      boundary_line each;
      each.line = support.param_line(1 - fixed, value);
      if (!each.line || each.line->param_range().length() <= 0.0) return {};
      QELunit_vector tangent;
      each.line->point_perp(point, each.foot, tangent);
      each.distance = distance(point, each.foot);
      each.overshoot = std::fabs(dot(point - each.foot, tangent));
      // Near a corner two boundaries can share the same nearest end and so tie on distance. For a
      // unit square and the point (1.5, 1.1), both feet are (1, 1), but the overshoot is 0.1 along
      // u = 1 and 0.5 along v = 1, so u = 1 is kept.
      bool const level = fixed == v_direction && std::fabs(each.distance - best.distance) < QELresabs;
      if (!best.line || (level ? each.overshoot < best.overshoot : each.distance < best.distance)) {
        best = std::move(each);
      }
    }
  }
  return best;
}

}  // namespace

extension_surface::extension_surface(int side, off_sfsf_pos boundary)
    : bnd_(std::move(boundary)), index_(side), tplane_(bnd_.sd[side].foot, bnd_.sd[side].norm) {}

void extension_surface::point_perp(QELposition const& pos, QELposition& foot, QELunit_vector& normal,
                                   QELpar_pos& uv) const {
  surf_data const& edge = bnd_.sd[index_];
  tplane_.point_perp(pos, foot, normal);
  // Parameters carry on linearly from the boundary point, by the step in uv that matches the move
  // in the tangent plane.
  uv = edge.uv + edge.surf->param_dir(foot - edge.foot, edge.uv);
}

void off_sfsf_pos::find_extension(int side, bool recurse) {
  QEL_TRACE_ITEMS(blend1_module_header, 35, "off_sfsf_pos::find_extension( ", side, " )\n", "\tinitial guess ", pos,
                  "\n");
  boundary_line const edge = nearest_boundary(*sd[side].surf, pos);
  if (!edge.line) return;

  off_sfsf_pos boundary = *this;
  boundary.source = side == left_support ? point_source::left_extension : point_source::right_extension;
  surf_data &own = boundary.sd[side], &other = boundary.sd[1 - side];
  own.surf->point_perp(edge.foot, own.foot, own.norm, NULL_REF, own.uv);
  boundary.pos = own.offset_point();
  boundary.find_offset(side, *edge.line);

  if (other.on_ext && !other.ext) {
    // If the other support has run out too, it is extended first, from this boundary position.
    // Passing false stops the two sides from calling each other endlessly. The position is then
    // solved again, as the other side now has a surface to work with.
    if (recurse) boundary.find_extension(1 - side, false);
    if (!other.ext) return;
    boundary.find_offset(side, *edge.line);
    sd[1 - side].ext = other.ext;
  }
  sd[side].ext = std::make_shared<extension_surface>(side, std::move(boundary));
  QEL_TRACE_ITEMS(blend1_module_header, 35, "New extension surface ", side, ":\n\t", *sd[side].ext, "\n");
}

}  // namespace qel
