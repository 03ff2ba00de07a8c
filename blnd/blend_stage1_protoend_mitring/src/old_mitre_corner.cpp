/*
 * Decides, for one side of the vertex, where the cross curve ends and how this sheet's corner gets
 * there. A shared face lets the springs cross directly; with a lateral edge between the blends,
 * the spring that meets it nearer the vertex is run into the further blend. The outcome is a moved
 * corner, a prolonged spring or a curve across the other blend's support. It is left in the side
 * and its flanks, where the edge-making step picks it up. Sides whose other sheet is already cut
 * are handed to reach_evaluated_corner, which shares the steps in old_mitre_steps.
 */
#include "blnd/blend_stage1_protoend_mitring/src/old_mitre_corner.hpp"

#include "blnd/blend_stage1_protoend_capping/capping_curves.hpp"
#include "blnd/blend_stage1_protoend_mitring/src/coedge_surface_intersection.hpp"
#include "blnd/blend_stage1_protoend_mitring/src/old_mitre_evaluated_end.hpp"
#include "blnd/blend_stage1_protoend_mitring/src/shared_face_positions.hpp"
#include "blnd/blend_stage1_protoend_mitring/src/sheet_corner_moves.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_init/blend_debug.hpp"
#include "blnd/blend_util_init/trace_items.hpp"
#include "kernel/geometry/extend.hpp"
#include "kernel/geometry/spline.hpp"

namespace qel {

using namespace old_mitre_steps;

namespace {

// A filled tsi later makes record_lateral_edge register a face intersection; a side whose corner
// merely moves leaves it empty.
void set_lateral_curve(mitre_side& side, surf_surf_list record) {
  side.flanks[this_blend].tsi =
      std::make_unique<tolerant_surf_surf_int>(std::move(record), nullptr, nullptr, QELresabs, false);
}

// An evaluated other sheet already fixes the point. Otherwise the crossing is searched for with
// the opposite side's same_cvxty, because this side's is false on a shared face.
bool corner_on_shared_face(old_mitre_site const& site, mitre_side& side) {
  QEL_TRACE(blend1_module_header, 30, "\nsame lateral face on %s", side.which == left_side ? "left" : "right");
  if (site.other_evald) {
    side.pos = side.flanks[other_blend].corner()->position();
  } else if (!find_nearest_spring_crossing(side.flanks[this_blend], side.flanks[other_blend], site.vertex->position(),
                                           (side.which == left_side ? site.right : site.left).same_cvxty,
                                           site.mitre_surface.get(), side.pos)) {
    return false;
  }
  move_corner(site, side, side.pos);
  return true;
}

// Answers whether the two springs meet the lateral edge apart, and if so notes which is nearer the vertex.
bool order_springs(old_mitre_site const& site, mitre_side& side) {
  COEDGE const* lateral = side.lateral_coedge();
  double const this_par = site.intercept_of(this_blend, side).edge_par;
  double const other_par = site.intercept_of(other_blend, side).edge_par;
  std::unique_ptr<curve> const path = lateral->edge()->oriented_curve();
  if (!path) site.fail(BL_MITRE_AWRY);
  // The curve's speed turns the parameter gap into an approximate length: a gap of 0.001 at speed
  // 10 is about 0.01. Comparing bare parameters would make the result depend on how the curve is
  // parametrised.
  if (std::fabs(this_par - other_par) * path->eval_deriv_len(this_par) < QELresabs) {
    QEL_TRACE(blend1_module_header, 40, "\npars are equal at %g", this_par);
    return false;
  }
  bool const rises_from_vertex = (lateral->sense() == FORWARD) == (side.which == left_side);
  // With a FORWARD lateral coedge on the left, parameters grow away from the vertex, so 0.2 for
  // this blend against 0.5 for the other makes this one nearer. On the right the same numbers pick
  // the other blend.
  side.nearer = (this_par < other_par) == rises_from_vertex ? this_blend : other_blend;
  QEL_TRACE_ITEMS(blend1_module_header, 40, "\nthis_par ", this_par, " other_par ", other_par, "\nthis_nearer ",
                  side.nearer == this_blend);
  return true;
}

// Needs side.nearer from order_springs. The nearer spring is cut with the further blend's surface:
// on the spring itself if the convexities match, otherwise past its corner end.
void cross_further_blend(old_mitre_site const& site, mitre_side& side) {
  mitre_flank const& nearer = side.flanks[side.nearer];
  coedge_stretch const wanted =
      side.same_cvxty ? coedge_stretch::on_coedge : stretch_beyond(nearer.spring, nearer.corner_end);
  double t = 0.0;
  if (!pos_from_coedge_sur(nearer.spring, &site.face_surface(opposite(side.nearer)), wanted, site.vertex->position(), t,
                           side.pos)) {
    site.fail(BL_MITRE_AWRY);
  }
}

void cap_on_other_support(old_mitre_site& site, mitre_side& side) {
  std::unique_ptr<surface> const support = other_lateral_surface(side);
  if (!find_lateral_curve(site, side, *support)) {
    COEDGE const* across = site.cross_coedge(this_blend);
    // The chord of this sheet's cross edge sets how far the support grows for the second attempt.
    auto const extended = extend_spline(*support, distance(across->start_pos(), across->end_pos()));
    if (!extended || !find_lateral_curve(site, side, *extended)) site.fail(BL_MITRE_AWRY);
    // The face takes the larger surface only once a curve has been found on it. That surface came
    // from the outward one, hence the FORWARD sense.
    other_lateral_face(side)->set_geometry(make_surface(*extended));
    other_lateral_face(side)->set_sense(FORWARD);
  }
  site.capping[side.which] = !side.same_cvxty;
  side.flanks[this_blend].cap_pos = side.flanks[other_blend].corner()->position();
}

void corner_on_lateral_edge(old_mitre_site& site, mitre_side& side) {
  QELposition const corner = side.pos = side.flanks[this_blend].corner()->position();
  // Springs that meet the lateral edge in one point need no further work: side.pos already holds
  // this corner and no lateral curve is made.
  if (!order_springs(site, side)) return;
  if (site.four_edge_mixed) {
    QEL_TRACE(blend1_module_header, 30, "\nfour-edge mixed cvxty mitre too complex");
    site.fail(BL_FOUR_ED_MXD);
  }
  cross_further_blend(site, side);
  if (side.nearer == this_blend && side.same_cvxty) return move_corner(site, side, side.pos);
  // Both remaining ways build a curve from the corner to side.pos, which would have no length if
  // the two coincided.
  if (side.pos == corner) site.fail(BL_MITRE_AWRY);
  side.nearer == this_blend ? continue_spring(side) : cap_on_other_support(site, side);
}

}  // namespace

void old_mitre_steps::move_corner(old_mitre_site const& site, mitre_side const& side, QELposition const& target) {
  move_sheet_corner(site.blends[this_blend].section, side.which == left_side,
                    site.section_left(this_blend, side) ? left_side : right_side, target);
}

void old_mitre_steps::continue_spring(mitre_side& side) {
  mitre_flank& flank = side.flanks[this_blend];
  // The end of the cross curve may lie outside the spring's own range, so the curve is taken
  // without its limits.
  set_lateral_curve(side, std::make_unique<surf_surf_int>(flank.spring->oriented_curve()->unsubset()));
  flank.pcurve = flank.spring->geometry();
}

// The ends are ordered to follow the cross curve, which runs from right to left: right corner,
// right.pos, left.pos, left corner. Swapping them on one side would turn that curve against its
// neighbours.
bool old_mitre_steps::find_lateral_curve(old_mitre_site const& site, mitre_side& side, surface const& lateral_surface) {
  QELposition const& corner = side.flanks[this_blend].corner()->position();
  double from_param = 0.0, to_param = 0.0;
  surf_surf_list found = cur_from_sur_sur_thru_pnt(
      &site.face_surface(this_blend), &lateral_surface, side.which == left_side ? side.pos : corner,
      side.which == left_side ? corner : side.pos, site.vertex->position(), site.body_box, from_param, to_param);
  if (!found) return false;
  set_lateral_curve(side, std::move(found));
  return true;
}

FACE* old_mitre_steps::other_lateral_face(mitre_side const& side) {
  return side.flanks[other_blend].edge_coedge->face();
}

std::unique_ptr<surface> old_mitre_steps::other_lateral_surface(mitre_side const& side) {
  FACE const* face = other_lateral_face(side);
  return outward_surface(face);
}

bool find_old_mitre_corner(old_mitre_site& site, mitre_side& side) {
  if (side.same_face) return corner_on_shared_face(site, side);

  COEDGE const* other = side.flanks[other_blend].edge_coedge;
  // The lateral edge must be the direct neighbour of the other blend's edge on the other support.
  // With further edges between them, the steps below would work with the wrong face.
  if (side.lateral_coedge()->partner() != (side.which == left_side ? other->previous() : other->next()))
    site.fail(BL_MITRE_TOO_CMPLX);
  QEL_TRACE(blend1_module_header, 30, "\ndifferent lateral faces on %s", side.which == left_side ? "left" : "right");
  site.other_evald ? reach_evaluated_corner(site, side) : corner_on_lateral_edge(site, side);
  return true;
}

}  // namespace qel
