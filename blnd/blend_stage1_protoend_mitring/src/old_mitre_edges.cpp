/*
 * Obtains the cross curve and replaces the open end of this sheet with edges along it. If the
 * other sheet is still uncut, the curve comes from intersecting the two blends; otherwise the
 * other's cross curve is copied so that both sheets share the same geometry. The corners must be
 * settled first, because their positions, lateral curves and capping flags describe the two ends
 * of the new edge chain. Afterwards the lateral edges are recorded against the other blend's
 * supports and the section is pointed at its new cross coedge.
 */
#include "blnd/blend_stage1_protoend_mitring/src/old_mitre_edges.hpp"

#include "blnd/blend_stage1_protoend_mitring/curves_through_point.hpp"
#include "blnd/blend_stage1_protoend_mitring/src/mitre_edge_utilities.hpp"
#include "blnd/blend_stage1_protoend_mitring/src/mitre_face_edges.hpp"
#include "blnd/blend_stage1_protoend_mitring/src/mitre_records.hpp"
#include "blnd/blend_stage1_protoend_mitring/src/old_mitre_corner.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "blnd/blend_util_init/blend_debug.hpp"
#include "blnd/blend_util_init/trace_items.hpp"
#include "kernel/geometry/pcurve.hpp"

namespace qel {

namespace {

// The curve runs from the right corner to the left one, the direction that find_lateral_curve
// assumes when it orders its own ends.
surf_surf_list intersect_blends(old_mitre_site const& site) {
  surface const* second = site.mitre_surface ? site.mitre_surface.get() : &site.face_surface(other_blend);
  double right_param = 0.0, left_param = 0.0;
  return curs_from_sur_sur_thru_pnt(&site.face_surface(this_blend), second, site.right.pos, site.left.pos,
                                    site.vertex->position(), site.body_box, right_param, left_param);
}

// The coedge lies behind the other sheet's cross edge, and so runs as this sheet's will.
surf_surf_list record_along(old_mitre_site const& site, COEDGE const* coedge) {
  if (!is_valid_edge_curve(coedge->edge())) site.fail(BL_MITRE_AWRY);
  auto record = std::make_unique<surf_surf_int>(coedge->oriented_curve());
  // Only a parametric blend surface gets a parameter-space curve, fitted over the coedge's range.
  if (site.face_surface(this_blend).parametric()) {
    record->pcur1 = std::make_unique<pcurve>(*record->cur, coedge->param_range(), site.face_surface(this_blend));
  }
  return record;
}

surf_surf_list copy_other_cross_curve(old_mitre_site const& site) {
  COEDGE const* other = site.cross_coedge(other_blend);
  surf_surf_list list = record_along(site, other);
  // The two parts meet where the other's cross coedge starts. That point closes the first record
  // before the one for the preceding coedge joins the list.
  if (site.other_was_split) {
    list->start_term = make_handle<surf_surf_term>(other->start_pos());
    list->start_param = other->start_param();
    insert_records(list, record_along(site, other->previous()));
  }
  return list;
}

// Only borrows the curves: the site keeps ownership of tsi, so it must outlive the call that uses
// this description.
mitre_face_side face_side(old_mitre_site const& site, mitre_side const& side) {
  mitre_flank const& own = side.flanks[this_blend];
  return {.pos = side.pos,
          .cap_pos = own.cap_pos,
          .tssi = own.tsi.get(),
          .pcurve = own.pcurve,
          .edge_coedge = own.edge_coedge,
          .close_coedge = side.flanks[other_blend].spring,
          .make_face = site.capping[side.which],
          .same_cvxty = side.same_cvxty};
}

void record_lateral_edge(old_mitre_site const& site, mitre_side const& side, COEDGE const* coedge) {
  if (!side.flanks[this_blend].tsi) return;
  FACE *const face = site.blends[this_blend].face, *const support = old_mitre_steps::other_lateral_face(side);
  if (vertex_univex(site.vertex)) {
    // The flag is true when just one of capping and convex holds: a convex blend without a cap
    // gives true, and the same blend with a cap gives false.
    attach_faceint(face, support, coedge, site.capping[side.which] != site.convex, false);
  } else {
    attach_faceint_done(face, support);
  }
}

}  // namespace

void make_old_mitre_edges(old_mitre_site& site) {
  site.cross_ssi = site.other_evald ? copy_other_cross_curve(site) : intersect_blends(site);
  if (!site.cross_ssi) site.fail(BL_MITRE_AWRY);
  QEL_TRACE_ITEMS(blend1_module_header, 40, "\ncross_curve is ", or_null(site.cross_ssi->cur));

  // The old cross coedge is read from the section here, so the section may be changed only after
  // this call.
  COEDGE* const first = add_edges_to_blend_face({.old_cross_coedge = site.cross_coedge(this_blend),
                                                 .other_blend_face = site.blends[other_blend].face,
                                                 .cross_ssi = site.cross_ssi.get(),
                                                 .first_sheet = true,
                                                 .convex = site.convex,
                                                 .left = face_side(site, site.left),
                                                 .right = face_side(site, site.right),
                                                 .with_records = false});
  if (!first) site.fail(BL_MITRE_AWRY);
  record_lateral_edge(site, site.right, first->previous());
  // The left lateral edge follows the whole cross curve. A single record puts it one step after
  // first; with a second record there is another cross edge to step over.
  record_lateral_edge(site, site.left, (site.cross_ssi->next ? first->next() : first)->next());

  // A later call for the other sheet finds the finished cross edge through the section. The left
  // intercept must name the same coedge.
  site.blends[this_blend].section->cross_sh_coed = first->partner();
  site.intercept_of(this_blend, site.left).sheet_coed = first->partner();
}

}  // namespace qel
