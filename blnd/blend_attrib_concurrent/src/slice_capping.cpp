// The surfaces that cut the section off where the blend runs out of its supports.
#include <algorithm>
#include <cmath>
#include <vector>

#include "blnd/blend_attrib_concurrent/blend_slice.hpp"
#include "blnd/blend_stage1_support/support_edge.hpp"
#include "kernel/base/tolerances.hpp"
#include "kernel/geometry/analytic_curves.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/geometry/bounded_curve.hpp"
#include "kernel/intersect/curve_surface.hpp"
#include "kernel/intersect/record_list.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

// Stored in cap_param when the arc does not meet the cap. Crossings are angles counted from 0
// along the arc, so endcapped can tell the two apart by testing for >= 0.0.
constexpr double missed = -1.0;

// The parameters keep the order in which the intersector lists them, so a caller that needs the
// lower one first must compare them itself.
std::vector<double> crossings(ellipse const& circle, QELinterval const& arc, surface const& cap, QELbox const& box) {
  std::vector<double> params;
  curve_surf_list hits = int_cur_sur(circle, cap, curve_bounds(arc), box);
  for (curve_surf_int const& hit : records_of(hits)) params.push_back(hit.param);
  return params;
}

// Null when the coedge has no partner, as at the open edge of a sheet, or when the face beyond has
// no geometry. Callers take that as nothing to run into.
surface const* surface_beyond(COEDGE const* coedge) {
  COEDGE const* const partner = coedge->partner();
  FACE const* const face = partner ? partner->face() : nullptr;
  return face && face->geometry() ? &face->geometry()->equation() : nullptr;
}

// Where two edges of the face meet at the point, the one to run into is that which lies more along a direction.
surface const* surface_at_corner(FACE const* face, QELposition const& point, QELvector const& along) {
  for (COEDGE const* const leaving : coedges_of(face)) {
    if (!same_point(leaving->start_pos(), point)) continue;
    COEDGE const* const arriving = leaving->previous();
    // A loop made of a single edge has the same coedge arriving and leaving, which gives no choice
    // between two neighbours.
    if (!arriving || arriving == leaving || !surface_beyond(arriving) || !surface_beyond(leaving)) return nullptr;
    // The arriving edge points into the corner, so its direction is negated to compare both edges
    // as they lead away from it. With along (1,0,0), an arriving direction of (-1,0,0) scores 1
    // and a leaving one of (0,1,0) scores 0, so the surface beyond the arriving edge is taken. A
    // tie goes to the leaving edge.
    bool const back = -coedge_end_dir(arriving) % along > coedge_start_dir(leaving) % along;
    return surface_beyond(back ? arriving : leaving);
  }
  return nullptr;
}

// Of a face that meets the edge only at its end.
surface const* surface_past_end(EDGE const* edge, QELposition const& point) {
  VERTEX const* const vertex = same_point(point, edge->start_pos()) ? edge->start()
                               : same_point(point, edge->end_pos()) ? edge->end()
                                                                    : nullptr;
  if (!vertex) return nullptr;
  for (EDGE const* const other : edges_around(vertex)) {
    for (COEDGE const* const coedge : coedges_of(other)) {
      FACE const* const face = coedge->face();
      // A face is skipped if one of the edge's own coedges lies on it. What remains touches the
      // edge at this vertex, and the first such face with geometry wins.
      bool const beside =
          std::ranges::any_of(coedges_of(edge), [face](COEDGE const* own) { return own->face() == face; });
      if (!beside && face->geometry()) return &face->geometry()->equation();
    }
  }
  return nullptr;
}

}  // namespace

void blend_slice::set_capping_surface(int side, surface const* shape) {
  // Both sides can point at own_surface, so clearing either side drops both pointers before the
  // plane is freed; otherwise the other side would be left dangling. A surface passed in is only
  // pointed at and stays the property of its owner.
  if (!shape && capping.own_surface) {
    capping.capping_surface[0] = capping.capping_surface[1] = nullptr;
    capping.own_surface.reset();
  }
  capping.capping_surface[side] = shape;
}

void blend_slice::transfer_capping_info(blend_slice const& source) {
  for (int const side : {0, 1}) {
    set_capping_surface(side, source.capping.capping_surface[side]);
    capping.sheet_cap_pos[side] = source.capping.sheet_cap_pos[side];
    capping.sheet_cap_dir[side] = source.capping.sheet_cap_dir[side];
    capping.sheet_cap_set[side] = source.capping.sheet_cap_set[side];
  }
  capping.sheet_cap_pending = source.capping.sheet_cap_pending;
}

void blend_slice::set_sheet_capping_info(int side, QELposition const& point, QELvector const& direction) {
  capping.sheet_cap_pos[side] = point;
  capping.sheet_cap_dir[side] = direction;
  capping.sheet_cap_set[side] = true;
  // The plane needs a point and a direction from both sides, so it becomes pending only once the
  // second side is known, whichever comes first.
  if (capping.sheet_cap_set[1 - side]) capping.sheet_cap_pending = true;
}

void blend_slice::build_sheet_cap_surface() {
  // The point and direction of each side are taken as a line. The plane passes halfway between the
  // places where the two lines come closest, and stands square to the spine.
  QELposition nearest[2];
  closest_points(capping.sheet_cap_pos[0], normalise(capping.sheet_cap_dir[0]), capping.sheet_cap_pos[1],
                 normalise(capping.sheet_cap_dir[1]), nearest[0], nearest[1]);
  capping.own_surface = std::make_unique<plane>(interpolate(0.5, nearest[0], nearest[1]), normalise(get_spine_dir()));
  // Both sides share one plane, and intersect_with_capping_surfaces recognises this by comparing
  // the pointers.
  capping.capping_surface[0] = capping.capping_surface[1] = capping.own_surface.get();
  capping.sheet_cap_pending = false;
}

void blend_slice::intersect_with_capping_surfaces() {
  surface const* const caps[] = {capping.capping_surface[0], capping.capping_surface[1]};
  if (!attrib || (!caps[0] && !caps[1])) return;
  QELvector const to_left = get_spring_pos(0) - spine_pos;
  QELvector const to_right = get_spring_pos(1) - spine_pos;
  QELunit_vector const normal = normalise(-attrib->offset_sign() * get_spine_dir());
  // The vector to the left contact is the major axis, so parameter 0 falls on the left contact and
  // section_angle on the right one.
  ellipse const circle(spine_pos, normal, to_left);
  capping.section_angle = angle_between(to_left, to_right, normal);

  // The contacts alone do not bound a wide arc. With radius 1 and contacts at (0.866, 0.5) and
  // (-0.866, 0.5), the middle (0, 1) raises the top of the box from 0.5 to 1. The margin is a
  // tenth of the diagonal, here about 0.18.
  QELposition const middle = spine_pos + attrib->radius(v, 0) * normalise(to_left + to_right);
  QELbox const tight = QELbox(get_spring_pos(0), get_spring_pos(1)) | QELbox(middle, middle);
  QELbox const box = enlarge_box(tight, 0.1 * (tight.high() - tight.low()).len());
  QELinterval const arc(0.0, capping.section_angle);
  for (int const side : {0, 1}) {
    if (!caps[side]) continue;
    std::vector<double> const params = crossings(circle, arc, *caps[side], box);
    // One surface on both sides can cut the arc twice: the lower crossing then bounds the left
    // side and the higher one the right. With a single crossing, both sides get the same parameter
    // below.
    if (params.size() > 1 && caps[0] == caps[1]) {
      capping.cap_param[0] = std::min(params[0], params[1]);
      capping.cap_param[1] = std::max(params[0], params[1]);
      return;
    }
    capping.cap_param[side] = params.empty() ? missed : params.front();
  }
}

bool blend_slice::endcapped(bool check_containment) const {
  double const left = capping.cap_param[0], right = capping.cap_param[1];
  bool const cut[] = {left >= 0.0, right >= 0.0};
  // Where containment is checked, a contact still inside its face on the side without a cap keeps
  // the blend going.
  auto const still_inside = [&](int side) { return check_containment && containment[side] == point_inside_face; };
  if (capping.capping_surface[0] && capping.capping_surface[1]) {
    // The left cap trims the arc from its start and the right cap from its end, so nothing is left
    // once they pass each other. Cuts at 0.4 and 1.1 leave a piece between them; cuts at 1.0 and
    // 0.6 do not. One missed cap alone does not end the blend here.
    return (!cut[0] && !cut[1]) || (left > 0.0 && right > 0.0 && right < left);
  }
  if (capping.capping_surface[0]) {
    return !still_inside(1) && (!cut[0] || left > capping.section_angle - QELresnor);
  }
  // A missed cap is negative, so this one comparison covers both no cut and a cut at the very
  // start of the arc.
  return capping.capping_surface[1] && !still_inside(0) && right < QELresnor;
}

void blend_slice::update_capping_surface_if_at_vertex(bool const (&at_boundary)[2]) {
  for (int const side : {0, 1}) {
    if (!at_boundary[side]) continue;
    ENTITY const* const entity = attrib->support(side)->entity;
    QELposition const& contact = get_spring_pos(side);
    // On a face, the direction towards the other contact picks between the two edges at the
    // corner. If no neighbour is found, the cap already set stays.
    surface const* const beyond =
        support_type[side] == support_is_face
            ? surface_at_corner(static_cast<FACE const*>(entity), contact, get_spring_pos(1 - side) - contact)
            : surface_past_end(static_cast<EDGE const*>(entity), contact);
    if (beyond) set_capping_surface(side, beyond);
  }
}

}  // namespace qel
