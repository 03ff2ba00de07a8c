/*
 * Finds the contact point on either side of the edge being chamfered, and from the two points the
 * distances by which the supports must be offset to meet in the spine. The search starts from the
 * faces at the edge but may end on others, so its outcome is tested before the offsets are
 * computed. A chamfer that has run too far raises an error, while other failures return false.
 */
#include "blnd/blend_stage1_geom/src/chamfer_supports.hpp"

#include "blnd/blend_attrib/const_chamfer.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_init/blend_debug.hpp"
#include "blnd/blend_util_init/trace_items.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/geometry/analytic_surfaces.hpp"
#include "kernel/model/blend_edit.hpp"
#include "kernel/model/topology.hpp"

namespace qel {

std::unique_ptr<surface> chamfer_support_surface(ATTRIB_CONST_CHAMFER const& chamfer, blend_side side) {
  FACE const* face = chamfer.side_face(side);
  if (!face) return nullptr;
  // The operation's surface is looked up by the first coedge of the loop, so a face without a loop
  // keeps its own geometry.
  bool const edited = is_FACE(chamfer.owner()) && chamfer.lop() && face->loop();
  SURFACE const* holder = edited ? chamfer.lop()->tool_surface(face->loop()->start()) : face->geometry();
  return holder ? holder->trans_surface(NULL_REF, face->sense()) : nullptr;
}

// Each offset runs along a point's own normal to the plane through the other point square to its
// `across`. With left at (2, 0), normal (0, 1), across (1, 0), and right at (0, 3), normal (1, 0),
// across (0, 1), the offsets are 3 and 2, and both lead to (2, 3).
chamfer_offsets offsets_to_spine(ATTRIB_CONST_CHAMFER const& chamfer, QELposition const& root,
                                 chamfer_point const& left, chamfer_point const& right) {
  auto const offset = [](chamfer_point const& own, chamfer_point const& other) {
    double const rate = dot(other.across, own.normal);
    if (!(std::abs(rate) > QELresnor)) sys_error(BL_CHAMFER_TOO_BIG);
    return dot(other.position - own.position, other.across) / rate;
  };
  chamfer_offsets const offsets{offset(left, right), offset(right, left)};
  QEL_TRACE_ITEMS(blending_module_header, 30, "\nPosition: ", root, "\nleft and right ranges: ", chamfer.left_range(),
                  ", ", chamfer.right_range(), "\nLeft_nor: ", left.normal, " Right_nor: ", right.normal,
                  "\noffsets: left ", offsets.left, " right ", offsets.right);
  return offsets;
}

namespace {

// Whether the chamfer has passed all of an older round beyond a flat face, as of the next corner of a plate, and come
// to another wall. From there on it would take that away, the faster the more they bend.
bool has_passed_next_corner(EDGE const* edge, FACE const* own, FACE const* reached) {
  if (!is_STRAIGHT(edge->geometry()) || !is_PLANE(own->geometry()) || !is_PLANE(reached->geometry())) return false;
  auto const normal = [](FACE const* face) { return as<plane>(face->geometry()->equation()).normal; };
  // A search that ended on its own face, or on one parallel to it, passes because the normals
  // agree up to sign.
  return !biparallel(normal(own), normal(reached), QELresabs);
}

// Whether the chamfer of a rim is wider than the disc. Beyond the axis it would be that of the opposite side.
bool has_passed_axis(EDGE const* edge, QELposition const& root, QELposition const& contact) {
  curve const& rim = edge->geometry()->equation();
  if (!is_ellipse(&rim) || !as<ellipse>(rim).circular()) return false;
  QELposition const& centre = as<ellipse>(rim).centre;
  // With the centre at 0 and the root at 5, a contact at 1 gives 5 and passes, while one at -1
  // gives -5 and has crossed over.
  return dot(contact - centre, root - centre) < 0.0;
}

}  // namespace

// On entry the supports must be the two faces at the blended edge. All four arguments are written
// only after every check has passed.
bool ATTRIB_CONST_CHAMFER::find_chamfer_supports(FACE*& left_support, FACE*& right_support, double& left_off,
                                                 double& right_off) const {
  COEDGE const* forward = blended_edge() ? side_coedge(blended_edge(), left_side) : nullptr;
  if (!forward || !forward->partner()) return false;
  if (forward->face() != left_support || forward->partner()->face() != right_support) return false;

  plane const section = def_plane();
  auto const search = [&](blend_side side, FACE*& face, chamfer_point& found) {
    std::unique_ptr<surface> surf = chamfer_support_surface(*this, side);
    return iterate_to_chamfer_point(face, surf, section.root_point, section.normal,
                                    side == left_side ? left_range_ : right_range_, side, found, true);
  };
  FACE *on_left = left_face(), *on_right = right_face();
  chamfer_point left, right;
  if (!search(left_side, on_left, left) || !search(right_side, on_right, right)) return false;

  if (chamfers_keep_to_their_side_of_rounded_corners() &&
      (has_passed_next_corner(blended_edge(), left_face(), on_left) ||
       has_passed_next_corner(blended_edge(), right_face(), on_right)))
    sys_error(BL_CHAMFER_TOO_BIG);
  bool const has_moved_on = on_left != left_face() || on_right != right_face();
  if (has_moved_on && (has_passed_axis(blended_edge(), section.root_point, left.position) ||
                       has_passed_axis(blended_edge(), section.root_point, right.position)))
    sys_error(BL_CHAMFER_TOO_BIG);

  // A hole in the face does not matter, but its wall may face away from there.
  if (has_moved_on && std::abs(dot(left.across, right.normal)) <= QELresnor) return false;
  // Parallel normals raise an error in here. After a move to another face they have already
  // returned false above, so the error is left for the original faces.
  chamfer_offsets const offsets = offsets_to_spine(*this, section.root_point, left, right);
  left_off = offsets.left;
  right_off = offsets.right;
  left_support = on_left;
  right_support = on_right;
  return true;
}

}  // namespace qel
