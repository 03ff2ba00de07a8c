/*
 * Looks along the boundary of each given face for edges at which an edge of the body was used up,
 * and tries to cap the sheet there. The ends of such an edge are recorded as intercepts on the two
 * body edges next to the used-up one before the cap is attempted.
 */
#include "blnd/blend_stage1_protoend_vblend/src/patch_caps.hpp"

#include "blnd/blend_attrib/sheet_markers.hpp"
#include "blnd/blend_attrib/vertex_blend.hpp"
#include "blnd/blend_stage1_protoend_capping/corner_capping.hpp"
#include "blnd/blend_stage1_protoend_capping/intercept_attribute.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "blnd/blend_util_geom/vertex_walks.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/topology.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

intercept on_edge(COEDGE* coedge, QELposition const& point) {
  intercept found;
  found.si_rel = si_on_edge;
  found.si_ent = coedge;
  found.pos = point;
  found.edge_par = closest_point_on_edge(coedge->edge(), point).param;
  return found;
}

}  // namespace

void cap_used_up_edges(std::vector<FACE*> const& faces, BODY* sheet) {
  for (FACE const* face : faces) {
    for (COEDGE* across : coedges_of(face)) {
      COEDGE const* const leaving = used_up_edge_at(across->edge());
      // An end that has a vertex blend of its own is left alone.
      if (!leaving || !face_at_end(leaving) || find_vblend_attrib(leaving->end())) continue;
      intercept start = on_edge(leaving->partner()->previous(), across->start_pos());
      intercept end = on_edge(leaving->next(), across->end_pos());
      // The intercepts belong to the edge's own start and end, so a reversed coedge exchanges
      // them.
      if (across->sense() == REVERSED) std::swap(start, end);
      auto* const mark = new ATTRIB_INTERCEPT(across->edge(), start, end, /*endcap_expected=*/true, cap_prefer_neither,
                                              leaving->end());
      FACE* capped = nullptr;
      if (cap_at_plain_corner(across, bl_edge_mid_convex(leaving->edge()) == bl_ed_convex, sheet, capped)) {
        across->edge()->set_convexity(edge_cvty_unknown);  // A patch is taken to be smooth all round.
      } else {
        // With no cap made, the intercepts are taken off the edge again.
        mark->lose();
      }
    }
  }
}

}  // namespace qel
