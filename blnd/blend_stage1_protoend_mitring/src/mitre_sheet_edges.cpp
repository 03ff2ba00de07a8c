/*
 * Gives both blend sheets their edges along the mitre, with a tolerant algorithm to fall back on
 * and a later step that turns very narrow faces into tolerant edges. make_mitre_sheet_edges
 * describes the site once for each blend and has add_edges_to_blend_face do the work, this blend
 * first. Both calls read site.cross_ssi, which is reversed between them. The sections and
 * intercepts are then pointed at the new boundary, on which replace_mitre_slivers relies.
 */
#include "blnd/blend_stage1_protoend_mitring/src/mitre_sheet_edges.hpp"

#include <algorithm>

#include "blnd/blend_stage1_imprint/segment_kinds.hpp"
#include "blnd/blend_stage1_protoend_capping/capping_curves.hpp"
#include "blnd/blend_stage1_protoend_mitring/src/mitre_face_edges.hpp"
#include "blnd/blend_stage1_protoend_mitring/src/mitre_site.hpp"
#include "blnd/blend_stage1_protoend_mitring/src/tolerant_mitre.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_init/blend_debug.hpp"
#include "blnd/blend_util_init/blend_options.hpp"
#include "kernel/model/entity_list.hpp"
#include "kernel/topology/linking.hpp"
#include "kernel/topology/slivers.hpp"

namespace qel {

namespace {

// A tolerant vertex on either flank overrides side.pos, so that both sheets end at the same point.
QELposition end_position(mitre_side const& side) {
  for (mitre_flank const& flank : side.flanks) {
    if (flank.tsi && flank.tsi->tolerant_vertex()) return flank.tsi->tolerant_point();
  }
  return side.pos;
}

// A capping face needs an intersection on both flanks and goes to the one that is not nearer. At a
// wall the flank's own intersection also serves as the other's, which keeps the face builder from
// recording the capping edge.
mitre_face_side face_side(mitre_side const& side, mitre_role role) {
  mitre_flank const &own = side.flanks[role], &other = side.flanks[opposite(role)];
  return {.pos = end_position(side),
          .cap_pos = own.cap_pos,
          .tssi = own.tsi.get(),
          .other_tssi = side.at_wall ? own.tsi.get() : other.tsi.get(),
          .pcurve = own.pcurve,
          .edge_coedge = own.edge_coedge,
          .close_coedge = other.spring,
          .make_face = own.tsi && other.tsi && side.nearer != role,
          .same_cvxty = side.same_cvxty};
}

// The other blend is seen running into the vertex too, so that its sides change places.
COEDGE* add_edges(mitre_site const& site, mitre_role role) {
  bool const first = role == this_blend;
  QEL_TRACE(blend1_module_header, 30, "\nMaking up new edges on %s mitre sheet", first ? "this" : "other");
  COEDGE* const made = add_edges_to_blend_face({.old_cross_coedge = site.blends[role].section->cross_sh_coed,
                                                .other_blend_face = site.blends[opposite(role)].face,
                                                .cross_ssi = site.cross_ssi.get(),
                                                .first_sheet = first,
                                                .convex = site.convex,
                                                .left = face_side(first ? site.left : site.right, role),
                                                .right = face_side(first ? site.right : site.left, role)});
  if (!made) site.fail(BL_MITRE_AWRY);
  return made;
}

void reverse_list(surf_surf_list& list) {
  surf_surf_list reversed;
  while (surf_surf_list record = pop_record(list)) {
    bl_reverse_ssi(record.get());
    insert_records(reversed, std::move(record));
  }
  list = std::move(reversed);
}

segend* section_ending_in(mitre_site const& site, FACE const* face) {
  for (mitred_blend const& blend : site.blends) {
    COEDGE const* const back = blend.section->cross_sh_coed;
    if (back && face_across(back) == face) return blend.section;
  }
  return nullptr;
}

COEDGE* free_side_of(EDGE const* edge) {
  // The coedge whose face has no surface is on the outside of the sheet; the answer is null if
  // there is none.
  std::vector<COEDGE*> const ring = partner_ring_of(edge);
  auto const side = std::ranges::find_if(ring, [](COEDGE const* coedge) { return !coedge->face()->geometry(); });
  return side == ring.end() ? nullptr : *side;
}

}  // namespace

void make_mitre_sheet_edges(mitre_site& site) {
  COEDGE* made[2];
  made[this_blend] = add_edges(site, this_blend);
  // The records run from right to left of this blend. The other blend sees the sides exchanged, so
  // they must be turned round before its face is built.
  reverse_list(site.cross_ssi);
  made[other_blend] = add_edges(site, other_blend);

  for (mitre_role const role : mitre_roles) {
    // add_edges answers a coedge on the blend face, while sections and intercepts keep its
    // partner. They must be set anew because the old cross coedges have been removed. Each
    // intercept is the one on the left as its own blend sees it.
    COEDGE* const back = made[role]->partner();
    site.blends[role].section->cross_sh_coed = back;
    site.intercept_of(role, role == this_blend ? site.left : site.right).sheet_coed = back;
  }
}

void fall_back_on_tolerant_mitre(mitre_site const& site) {
  QEL_TRACE(blend1_module_header, 20,
            "\nProblems finding mitre intersections. Attempting to find non-tolerant solution using tolerant code.");
  COEDGE const* const joint = [&] {
    // The option is raised for this call only, so the test below sees the caller's setting and
    // accepts a tolerant edge only if that is on.
    option_scope const tolerant(bl_tol_hot, 1, bl_tol_hot.is_default());
    return do_tolerant_mitre(site.blends[this_blend].section, site.blends[other_blend].section);
  }();
  if (!joint || (!bl_tol_hot.on() && is_TCOEDGE(joint))) {
    QEL_TRACE(blend1_module_header, 10, "\nFailed to find mitre intersections using exact or tolerant algorithm.");
    site.fail(BL_MITRE_AWRY);
  }
  QEL_TRACE(blend1_module_header, 20, "\nFound mitre curves from tolerant modeling algorithm");
}

bool replace_mitre_slivers(mitre_site const& site, bool joined) {
  ENTITY_LIST narrow;
  for (mitred_blend const& blend : site.blends) {
    COEDGE const* across = blend.section->cross_sh_coed ? blend.section->cross_sh_coed->partner() : nullptr;
    // A cap's edge may have no segment.
    auto const is_spring = [](COEDGE const* coedge) {
      ATT_BL_SEG const* const segment = find_seg_attrib(coedge);
      return segment && !segment_kinds::runs_across(segment);
    };
    // Only a face with no spring at either end of its cross edge is offered to the sliver test.
    if (across && !is_spring(across->previous()) && !is_spring(across->next())) narrow.add(across->face());
  }
  ENTITY_LIST slivers;
  detect_sliver_faces(narrow, slivers, QELresfit);
  bool replaced = false;
  for (FACE* sliver : slivers.array<FACE>()) {
    // The lookup goes through the sliver's own boundary, so it must come before the sliver is
    // replaced. Joined sheets have no open section to mend.
    segend* const open_end = joined ? nullptr : section_ending_in(site, sliver);
    TEDGE const* const edge = replace_face_with_tedge(sliver);
    replaced = edge && !open_end;
    // The section's old cross coedge bounded the sliver, so it takes the outside coedge of the new
    // edge instead.
    if (edge && open_end) open_end->cross_sh_coed = free_side_of(edge);
  }
  return replaced;
}

}  // namespace qel
