// Concurrent vertex blends. The blends of the edges are marched as far as they go, and then cut back to the patch.
#include <vector>

#include "blnd/blend_attrib/vertex_blend.hpp"
#include "blnd/blend_attrib_concurrent/concurrent_blend.hpp"
#include "blnd/blend_attrib_concurrent/march_record.hpp"
#include "blnd/blend_stage1/evaluated_ends.hpp"
#include "blnd/blend_stage1/leaving_blend.hpp"
#include "blnd/blend_stage1_graph/blend_graph.hpp"
#include "blnd/blend_stage1_protoend_vblend/src/vertex_faces.hpp"
#include "blnd/blend_util_geom/sections.hpp"
#include "blnd/blend_util_init/blend_context.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/pcurves.hpp"

namespace qel {

namespace {

// Ends the sheet face at the section, and names the coedge across the end in it.
void cut_back(FACE* face, segend& section, COEDGE* leaving) {
  // The face in the sheet has been marched past the section, and its end there is still open, with
  // an edge that has no curve. This finds that edge, lays the section's cross curve on it and
  // moves its two vertices to the section's corners.
  leaving_blend const blend(leaving);
  QELposition const& from = blend.corner(section, true);
  QELposition const& to = blend.corner(section, false);
  for (COEDGE* spring : coedges_of(face)) {
    COEDGE* const across = spring->next();
    CURVE const* const path = spring->edge()->geometry();
    // Both ends of the face may lack a curve. The right one follows a coedge whose curve passes
    // through the section's own corner.
    if (!path || across->edge()->geometry() || !path->equation().test_point_tol(from)) continue;
    // Set even when the section has no cross curve, in which case the edge is left as it was.
    section.cross_sh_coed = across->partner();
    if (!section.cross_curve) return;
    across->edge()->set_geometry(make_curve(*section.cross_curve));
    // With the same sense on edge and coedge, two reversals cancel, so the coedge runs along the
    // curve from `from` to `to` either way.
    across->edge()->set_sense(across->sense());
    across->start()->set_geometry(new APOINT(from));
    across->end()->set_geometry(new APOINT(to));
    // The coedges on both sides share the moved vertices, so the stored ranges of all three edges
    // are out of date. They are dropped only after both points are in place.
    for (COEDGE const* changed : {spring, across, across->next()}) {
      changed->edge()->set_param_range(NULL_REF);
      changed->edge()->vertex_moved();
    }
    sg_add_pcurve_to_coedge(across);
    return;
  }
}

}  // namespace

void ATTRIB_CONC_BLEND::make_vblend_face(ENTITY_LIST& del_list, BODY* sheet) {
  VERTEX* const vertex = static_cast<VERTEX*>(owner());
  // A second attribute on the same vertex carries the settings to the patch maker. It is not the
  // primary one, and receives the finished faces.
  auto* const working = new ATTRIB_VBLEND(vertex, bulge_, continuity_, property_, auto_property_);
  working->set_primary(false);
  working->set_concurrent(true);
  std::vector<std::unique_ptr<segend>> sections;
  for (COEDGE* leaving : coedges_leaving(vertex)) {
    ATTRIB_CONC_BLEND const* const blend = find<ATTRIB_CONC_BLEND>(leaving->edge());
    if (!blend) continue;
    std::unique_ptr<segend> section = segend_for_uneval_bl_edgevert(working, ENTITY_LIST(), leaving, true);
    // Cutting back comes before the move into the list, because it writes the sheet coedge into
    // the section that the patch maker gets.
    if (section && blend->n_sheet_faces() > 0) cut_back(blend->sheet_face(0), *section, leaving);
    sections.push_back(std::move(section));
  }
  working->set_sheet_face_list(make_vertex_blend_faces(working, sheet, del_list, sections));
}

}  // namespace qel
