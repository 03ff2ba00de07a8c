/*
 * Traces the curve in which the two blends of a mitre cut each other and moves the sheet corners
 * to its ends. The site's two sides are turned into a request that runs from right to left, so its
 * start stands for the right side and its end for the left. An end that is not known is sought on
 * the springs of its side, and its position comes back through the request into the site. The
 * corner moves read these positions, so tracing has to come first.
 */
#include "blnd/blend_stage1_protoend_mitring/src/mitre_cross_curve.hpp"

#include "blnd/blend_stage1_protoend_mitring/mitre_curves.hpp"
#include "blnd/blend_stage1_protoend_mitring/src/edge_positions.hpp"
#include "blnd/blend_stage1_protoend_mitring/src/mitre_edge_utilities.hpp"
#include "blnd/blend_stage1_protoend_mitring/src/mitre_site.hpp"
#include "blnd/blend_stage1_protoend_mitring/src/sheet_corner_moves.hpp"
#include "blnd/blend_stage1_protoend_mitring/src/walled_side.hpp"
#include "blnd/blend_util_init/blend_debug.hpp"
#include "blnd/blend_util_init/trace_items.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/geometry/pcurve.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

constexpr double old_vertex_tolerances = 3.0;

// That of the capping curve if there is one, else of the lateral edge.
QELunit_vector direction_at_lateral_edge(mitre_side const& side) {
  // The capping curve is taken from the flank that is not the nearer one. It is turned round when
  // this blend is the nearer, so the two cases give opposite directions along the same curve.
  tolerant_surf_surf_int const* capping = side.flanks[opposite(side.nearer)].tsi.get();
  if (mitre_curves_set_out_along_the_side_cap() && capping && capping->get_intersection()->cur) {
    QELunit_vector const along = capping->get_intersection()->cur->point_direction(side.pos);
    return side.nearer == this_blend ? -along : along;
  }
  // Without a capping curve the coedge's own sense gives the direction. If there is no lateral
  // curve either, the null vector leaves the end without a direction.
  std::unique_ptr<curve> const lateral = side.lateral_coedge()->oriented_curve();
  return lateral ? lateral->point_direction(side.pos) : null_unitvec;
}

// The caller owns the curve in both cases. The edge's curve is copied, so that taking off its
// limits later does not change the model.
std::unique_ptr<curve> spring_curve_of(mitre_flank const& flank) {
  if (!flank.spring) return nullptr;
  if (flank.use_support) return find_support_spring(flank.spring, flank.corner_end == at_start);
  CURVE const* own = flank.spring->edge()->geometry();
  return own ? own->equation().make_copy() : nullptr;
}

// False if it has no more than it gives already.
bool unlimit(curve* spring) {
  if (!spring || !spring->subsetted()) return false;
  spring->unlimit();
  return true;
}

// The direction stays empty here, because it depends on both sides; the caller sets it where one
// can be given.
mitre_curve_end end_of(mitre_side const& side) {
  return {
      .pos = side.pos, .dir = {}, .tol = side.tol, .known = side.known, .univex = side.same_face || side.same_cvxty};
}

// Where the blends are tangent to a shared face the mitre surface would hide the terminator.
bool cuts_by_mitre_surface(mitre_site const& site) {
  // The last clause looks at both sides together: if either shares a face, neither may be tangent,
  // so a shared face on the left and a tangency on the right already rule the mitre surface out.
  // Without a shared face tangency does not matter.
  mitre_side const &left = site.left, &right = site.right;
  return left.known && right.known && !site.cone_case && site.mitre_surface &&
         !site.blends[other_blend].surf->parametric() &&
         (!(left.same_face || right.same_face) || !(left.tangent || right.tangent));
}

// In which the curve sets out from the right, and comes in on the left. Where a wide chamfer cuts off a round at a
// small angle, their ellipse may at first run against the line between its ends, but never back across the round.
QELunit_vector direction_between_ends(mitre_site const& site) {
  // For a cone blend on a straight edge against a plane blend, the part of the line along that
  // edge is taken out. With a line of (3, 4, 0) and the edge along x, (0, 4, 0) is left and the
  // direction is (0, 1, 0).
  QELvector const line = site.left.pos - site.right.pos;
  for (mitre_role const role : mitre_roles) {
    if (!SUR_is_cone(*site.blends[role].surf) || !SUR_is_plane(*site.blends[opposite(role)].surf)) continue;
    if (is_STRAIGHT(site.blended_edge(role)->geometry()))
      return normalise(perpendicular_part(line, edge_mid_dir(site.blended_edge(role))));
  }
  return normalise(line);
}

surf_surf_list trace_cross_curve(mitre_site& site) {
  mitre_side &left = site.left, &right = site.right;
  bool const both_known = left.known && right.known, by_mitre_surface = cuts_by_mitre_surface(site);
  // With one end known this is the side of the other end. With both known it is the left if that
  // shares a face, else the right. Its springs go into the request.
  mitre_side const& open_side = (both_known ? left.same_face : !left.known) ? left : right;
  if (both_known) {
    QEL_TRACE(blend1_module_header, 30, "\nBoth positions at the ends of the cross curve are known.");
  } else {
    QEL_TRACE(blend1_module_header, 30, "\nPosition on %s of cross curve is known.",
              open_side.which == left_side ? "right" : "left");
  }

  mitre_curve_request request;
  request.start = end_of(right);
  request.end = end_of(left);
  // With both ends known, one direction serves both. Otherwise only the end across from the open
  // side gets one; this also holds for the cone case, even when both ends are known there.
  if (both_known && !site.cone_case) {
    request.start.dir = request.end.dir = direction_between_ends(site);
  } else if (mitre_side const& known_side = open_side.which == left_side ? right : left; known_side.known) {
    (known_side.which == left_side ? request.end : request.start).dir = direction_at_lateral_edge(known_side);
  }
  std::unique_ptr<curve> const this_spring = spring_curve_of(open_side.flanks[this_blend]);
  std::unique_ptr<curve> const other_spring = spring_curve_of(open_side.flanks[other_blend]);
  request.on_curve_1 = this_spring.get();
  request.on_curve_2 = other_spring.get();
  request.near_pos = site.vertex->position();
  request.box = site.body_box;
  request.n_curves = site.four_edge_mixed ? 2 : 1;
  // Applies to tolerant vertices alone: a vertex tolerance of 0.01 gives 0.03.
  if (!mitres_are_as_tolerant_as_their_lateral_edge() && is_TVERTEX(site.vertex)) {
    request.old_tol = old_vertex_tolerances * site.vertex->get_tolerance();
  }
  request.sense = {!by_mitre_surface && tangent_mitres_run_by_convexity() && left.tangent && right.tangent,
                   site.convex};

  surface const* second = by_mitre_surface ? site.mitre_surface.get() : site.blends[other_blend].surf.get();
  // The request is passed by reference and holds bare pointers to the two springs. For the second
  // attempt these are unlimited in place, so the pointers stay good. The plain `|` there matters:
  // with `||` the second spring would keep its limits whenever the first had some to lose.
  surf_surf_list found = new_curs_from_sur_sur_thru_pnt(site.blends[this_blend].surf.get(), second, request);
  // A spring that has left the body ends soon after that, though the other one may cross it farther on.
  if (!found && !both_known && unlimit(this_spring.get()) | unlimit(other_spring.get()))
    found = new_curs_from_sur_sur_thru_pnt(site.blends[this_blend].surf.get(), second, request);
  if (!found) QEL_TRACE(blend1_module_header, 10, "\nFailed to find a mitre cross curve.");
  // Hands a position found for a sought end to the site, from where the corner moves take it.
  right.pos = request.start.pos;
  left.pos = request.end.pos;
  // The second parameter curve belongs to the second surface, which here is the mitre surface and
  // not the other blend's, so it must not be kept as that blend's.
  if (by_mitre_surface) {
    for (surf_surf_int& record : records_of(found)) record.pcur2.reset();
  }
  return found;
}

// A single record will do. Two are accepted only in the mixed four-edge case, and only if the
// first ends at the very terminator object from which the second starts; equal positions are not
// enough. An empty list or three records fail.
bool has_usable_shape(mitre_site const& site) {
  surf_surf_int const* first = site.cross_ssi.get();
  if (!first || !first->next) return first != nullptr;
  return site.four_edge_mixed && !first->next->next && first->end_term &&
         first->end_term.get() == first->next->start_term.get();
}

void move_corner_off_lateral_edge(mitre_site const& site, mitre_side const& side) {
  if (!side.same_cvxty || !side.move_corner) return;
  call_move_sheet_corner(site.blends[this_blend].section, site.blends[other_blend].section,
                         side.flanks[this_blend].spring, side.flanks[other_blend].spring, side.pos, side.which,
                         side.nearer == this_blend);
}

void move_corners_on_shared_face(mitre_site& site, mitre_side& side) {
  QEL_TRACE_ITEMS(blend1_module_header, 30, "\nMoving segend sheet corners on ",
                  side.which == left_side ? "left" : "right", " side of mitre to position ", side.pos);
  for (mitre_role const role : mitre_roles) {
    mitre_flank& flank = side.flanks[role];
    // Set for both flanks, also for one that uses its support, where no sheet corner is moved.
    flank.cap_pos = side.pos;
    if (flank.use_support) continue;
    move_sheet_corner(site.blends[role].section, flank.corner_end == at_start,
                      site.section_left(role, side) ? left_side : right_side, side.pos, site.shrunk_face,
                      site.unhandled);
  }
}

void move_corners(mitre_site& site) {
  if (mitre_corners_wait_for_the_cross_curve()) {
    move_corner_off_lateral_edge(site, site.right);
    move_corner_off_lateral_edge(site, site.left);
  }
  // At most one shared side is dealt with, the left one first. If the mitre is ended at a wall,
  // the corners are not moved here.
  mitre_side& shared = site.left.same_face ? site.left : site.right;
  if (shared.same_face && !end_mitre_at_wall(site, shared)) move_corners_on_shared_face(site, shared);
}

// An empty list would pass, so the shape has to be checked before.
bool all_have_curves(surf_surf_list const& list) {
  for (surf_surf_int const& record : records_of(list)) {
    if (!record.cur || record.cur->undefined()) return false;
  }
  return true;
}

}  // namespace

bool find_mitre_cross_curve(mitre_site& site) {
  site.cross_ssi = trace_cross_curve(site);
  if (has_usable_shape(site)) {
    QEL_TRACE(blend1_module_header, 30, "\nCross curve found :");
    // Runs before the curves are checked, so the corners may have moved even when the answer is
    // false.
    move_corners(site);
    if (all_have_curves(site.cross_ssi)) {
      QEL_TRACE_ITEMS(blend1_module_header, 30, "\nCross curve OK :\n", *site.cross_ssi->cur);
      return true;
    }
  }
  QEL_TRACE(blend1_module_header, 20, "\nFailed to find mitre cross curve.");
  return false;
}

}  // namespace qel
