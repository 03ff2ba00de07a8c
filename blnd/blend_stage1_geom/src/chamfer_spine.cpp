// The spine of a chamfer is where its two supports meet once each is offset, so that its feet are the springs.

#include "blnd/blend_attrib/const_chamfer.hpp"
#include "blnd/blend_stage1_geom/src/blend_region.hpp"
#include "blnd/blend_stage1_geom/src/chamfer_supported_surfaces.hpp"
#include "blnd/blend_stage1_geom/src/chamfer_supports.hpp"
#include "blnd/blend_stage1_geom/src/offset_surfaces.hpp"
#include "blnd/blend_stage1_geom/src/spine_from_offsets.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/blend_geometry.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "blnd/blend_util_init/blend_debug.hpp"
#include "blnd/blend_util_init/trace_items.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/intersect/curve_surface.hpp"
#include "kernel/intersect/surface_surface.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

// The plane moved onto the edge that the edited supports would make; as it is when they make none.
plane section_on_new_edge(plane const& section, surface const& left, surface const& right, QELbox const& box) {
  surf_surf_list const edges = int_surf_surf(left, right, box);
  if (!edges || !edges->cur) return section;
  QELposition root;
  QELunit_vector direction;
  edges->cur->point_perp(section.root_point, root, direction);
  return {root, direction};
}

surf_surf_int* nearest_branch(surf_surf_list const& branches, plane const& section, QELposition const& centre,
                              QELbox const& box) {
  if (!branches->next) return branches.get();
  surf_surf_int* nearest = nullptr;
  double least = 0.0;
  for (surf_surf_int& branch : records_of(branches)) {
    std::optional<QELposition> const crossing = nearest_crossing(branch, plane(centre, section.normal), box);
    if (!crossing) continue;
    double const found = distance(*crossing, centre);
    if (nearest && found >= least) continue;
    QEL_TRACE(blending_module_header, 40, nearest ? "\n\tdist %g" : "\n\tfirst dist %g", found);
    nearest = &branch;
    least = found;
  }
  return nearest;
}

point_cur spine_along(surf_surf_int& branch, EDGE const* edge, QELposition const& root, turned_box const& region) {
  auto* ring = as<ellipse>(branch.cur.get());
  if (ring) turn_towards(branch, root);
  if (ring && !branch.start_term && !branch.end_term && dot(ring->normal, root - ring->centre) < -QELresnor) {
    ring->normal = -ring->normal;
    QEL_TRACE(blending_module_header, 30, "\n**** spine ellipse advanced\n");
  }
  return spine_within(branch, edge, root, region);
}

// A place for the spine on the far side of the chamfer from its edge. It need not be where the normals meet.
QELposition past_chamfer(QELposition const& root, QELposition const& left, QELposition const& right) {
  return interpolate(1.1, root, interpolate(0.5, left, right));
}

// Where the faces turn about the axis of a circular edge, so does the chamfer. The normals at its sides may then meet
// beyond that axis, where no offset face comes. Null where a side lies there itself.
ffblend_geom_ptr turned_with_its_edge(ATTRIB_CONST_CHAMFER& chamfer, left_and_right<QELposition> const& sides,
                                      turned_box const& region) {
  EDGE const* const edge = chamfer.blended_edge();
  if (!edge || !is_ELLIPSE(edge->geometry()) || !has_constant_section(chamfer)) return nullptr;
  auto const& rim = as<ellipse>(edge->geometry()->equation());
  plane const section = chamfer.def_plane();
  QELvector const out = section.root_point - rim.centre;
  QELvector const axis = dot(cross(rim.normal, out), section.normal) < 0.0 ? -rim.normal : rim.normal;
  auto const ring_through = [&](QELposition const& point) {
    QELposition const centre = rim.centre + dot(point - rim.centre, axis) * axis;
    return ellipse(centre, axis, point - centre);
  };
  QELposition const centre = past_chamfer(section.root_point, sides.left, sides.right);
  for (QELposition const& point : {sides.left, sides.right, centre}) {
    if (dot(point - rim.centre, normalise(out)) < QELresfit) return nullptr;
  }
  ellipse const spine = ring_through(centre);
  QELinterval const range = edge->closed() ? spine.param_range() : stretch_in_region(spine, region, section.root_point);
  auto const along = [&](ellipse ring) {
    if (!edge->closed()) ring.limit(range);
    return point_cur(ring, range);
  };
  ffblend_geom_ptr const geom = make_handle<ffblend_geom>();
  geom->spine = along(spine);
  for (blend_side const side : {left_side, right_side}) geom->spring(side) = along(ring_through(sides[side]));
  return geom;
}

// Whether it looks the same all along the line.
bool runs_along(surface const& support, QELunit_vector const& line) {
  if (is_plane(&support)) return std::abs(dot(as<plane>(support).normal, line)) < QELresnor;
  return is_cylinder(&support) && biparallel(as<cone>(support).base.normal, line);
}

// Beside a straight edge, too, the normals at the sides may meet beyond the axis of a cylinder. The chamfer is as plain
// there as elsewhere. Null where it would not leave the faces on the side of the edge, where these hardly bend, so that
// they may yet be made tangent, and where it has come to a face further on, such as an older round.
ffblend_geom_ptr moved_along_its_edge(ATTRIB_CONST_CHAMFER& chamfer, left_and_right<chamfer_point> const& sides,
                                      turned_box const& region) {
  EDGE const* const edge = chamfer.blended_edge();
  if (!edge || !is_STRAIGHT(edge->geometry())) return nullptr;
  if (!edge->coedge(chamfer.left_face()) || !edge->coedge(chamfer.right_face())) return nullptr;
  COEDGE const* const coedge = edge->coedge();
  if (angle_between(coedge_mid_norm(coedge), coedge_mid_norm(coedge->partner())) <= most_bend_of_joint) return nullptr;
  plane const section = chamfer.def_plane();
  QELvector const across = sides.right.position - sides.left.position;
  double const inwards = chamfer.convex() ? -1.0 : 1.0;
  if (inwards * dot(across, sides.left.normal) < QELresabs || inwards * dot(across, sides.right.normal) > -QELresabs)
    return nullptr;

  auto const along = [&](QELposition const& point) {
    straight line(point, section.normal);
    QELinterval const range = stretch_in_region(line, region, point);
    line.limit(range);
    return point_cur(line, range);
  };
  ffblend_geom_ptr const geom = make_handle<ffblend_geom>();
  geom->spine = along(past_chamfer(section.root_point, sides.left.position, sides.right.position));
  for (blend_side const side : {left_side, right_side}) {
    if (!runs_along(*chamfer_support_surface(chamfer, side), section.normal)) return nullptr;
    geom->spring(side) = along(sides[side].position);
  }
  return geom;
}

// Where a chamfer is wider than the cylinder beside it, the faces may also meet on the near side of its axis.
bool meets_on_the_wrong_side(surface const& face, surface const& facing, double range, point_cur const& spine,
                             QELposition const& root) {
  if (!is_plane(&face) || !is_cylinder(&facing) || !spine.is_curve() || !is_straight(spine.cur())) return false;
  if (range < as<cone>(facing).base.major_axis_length()) return false;
  QELposition centre;
  QELunit_vector direction;
  spine.cur()->point_perp(root, centre, direction);
  return std::abs(distance(face.find_foot(centre).point, root) - range) > QELresfit;
}

// None where two surfaces do not meet. They may do so more than once, and `centre` tells where the spine should be.
std::optional<point_cur> meeting_of(point_cur_surf const& left, point_cur_surf const& right, plane const& section,
                                    QELposition const& centre, turned_box const& region, ENTITY const* owner) {
  QELbox const box = region.hull();
  if (left.is_surface() && right.is_surface()) {
    surf_surf_list const branches = int_surf_surf(*left.surf(), *right.surf(), box);
    if (!branches || !branches->cur) return std::nullopt;
    surf_surf_int* branch = nearest_branch(branches, section, centre, box);
    return branch ? spine_along(*branch, entity_cast<EDGE>(owner), section.root_point, region) : point_cur();
  }

  point_cur_surf const& collapsed = left.is_surface() ? right : left;
  point_cur_surf const& other = left.is_surface() ? left : right;
  if (!collapsed.is_curve() || !other.is_surface()) bl_sys_error(BL_CHAMF_ERR, owner);
  curve_surf_list const hits = int_cur_sur(*collapsed.cur(), *other.surf(), {}, box);
  if (!hits || hits->next) bl_sys_error(BL_CHAMF_ERR, owner);
  return point_cur(hits->int_point, 0.0);
}

}  // namespace

ffblend_geom_ptr ATTRIB_CONST_CHAMFER::find_ffblend_spine(bool open_at_start, bool open_at_end, segend* start,
                                                          segend* end, opt_ref<QELbox const> region) {
  if (!is_supported_chamfer()) bl_sys_error(BL_CHAMFER_NOT_IMPL, owner());
  bool const on_face = is_FACE(owner());
  std::unique_ptr<surface> left = chamfer_support_surface(*this, left_side),
                           right = chamfer_support_surface(*this, right_side);
  plane section = def_plane();
  if (on_face && lop()) section = section_on_new_edge(section, *left, *right, region.value_or(QELbox::everywhere()));

  auto const find_contact = [&](blend_side side, chamfer_point& found) {
    FACE* face = side_face(side);
    return iterate_to_chamfer_point(face, side == left_side ? left : right, section.root_point, section.normal,
                                    side == left_side ? left_range_ : right_range_, side, found, false);
  };
  auto const contact = [&](blend_side side) {
    chamfer_point found;
    find_contact(side, found);
    return found;
  };
  chamfer_offsets offsets{left_offset_, right_offset_};
  if (!offsets_known_) {
    chamfer_point const on_left = contact(left_side);
    offsets = offsets_to_spine(*this, section.root_point, on_left, contact(right_side));
  }
  set_field(max_offset_, std::max(std::abs(offsets.left), std::abs(offsets.right)));

  turned_box const working = region    ? *region
                             : on_face ? QELbox::everywhere()
                                       : region_along_edge(*this, open_at_start, open_at_end, start, end);
  QEL_TRACE_ITEMS(blending_module_header, 20, "\nWorking box is\n\t", working.hull());

  auto const swept_or_raise = [&](int error) {
    left_and_right<chamfer_point> sides;
    bool const on_left = find_contact(left_side, sides.left), on_right = find_contact(right_side, sides.right);
    ffblend_geom_ptr swept = turned_with_its_edge(*this, {sides.left.position, sides.right.position}, working);
    if (!swept && on_left && on_right && chamfers_may_pass_the_axis_beside_them())
      swept = moved_along_its_edge(*this, sides, working);
    if (!swept) bl_sys_error(error, owner());
    return swept;
  };
  point_cur_surf const left_moved = offset_surface(*left, offsets.left),
                       right_moved = offset_surface(*right, offsets.right);
  for (point_cur_surf const* moved : {&left_moved, &right_moved}) {
    if (moved->kind() == pcs_unset || moved->is_point()) return swept_or_raise(BL_BLEND_TOO_BIG);
  }
  chamfer_point const on_left = contact(left_side);
  QELposition const centre = on_left.position + offsets.left * on_left.normal;
  std::optional<point_cur> const meeting = meeting_of(left_moved, right_moved, section, centre, working, owner());
  if (!meeting) return swept_or_raise(BL_CHAMF_ERR);
  if (meets_on_the_wrong_side(*left, *right, left_range_, *meeting, section.root_point) ||
      meets_on_the_wrong_side(*right, *left, right_range_, *meeting, section.root_point)) {
    bl_sys_error(BL_BLEND_TOO_BIG, owner());
  }

  ffblend_geom_ptr const geom = make_handle<ffblend_geom>();
  point_cur& spine = geom->spine = *meeting;
  if (spine.is_curve() && dot(spine.cur()->point_direction(section.root_point), section.normal) < 0.0) spine.negate();
  QEL_TRACE_ITEMS(blending_module_header, 20, "\n\tresult is ", *geom);
  return geom;
}

}  // namespace qel
