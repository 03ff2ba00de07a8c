/*
 * Makes the faces of each sheet touched by the given edges agree in direction, by spreading out
 * from one face per shell across shared edges and turning over the neighbours that disagree. The
 * starting face keeps its direction, and shells that already agree are left alone.
 */
#include "blnd/blend_stage1/sheet_orientation.hpp"

#include "blnd/blend_util_init/blend_debug.hpp"
#include "blnd/blend_util_init/trace_items.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/search.hpp"
#include "kernel/topology/euler.hpp"

namespace qel {

namespace {

void turn_over(FACE* face) {
  reverse_face(face);
  if (turned_faces_forget_the_convexity_of_their_edges()) {
    // The stored convexity was worked out for the old direction of the face.
    for (EDGE* edge : edges_of(face)) edge->set_convexity(edge_cvty_unknown);
  }
  QEL_TRACE_ITEMS(blend1_module_header, 40, "\n\tsheet face now reversed ", face);
}

bool runs_with_partner(COEDGE const* coedge) {
  return coedge->partner() && coedge->partner()->sense() == coedge->sense();
}

// Those of a solid always do, and those of a sheet nearly always, which is much quicker to see than to establish face
// by face.
bool faces_agree(SHELL const* shell) {
  return shell->face()->sides() == single_sided || !first_coedge_where(shell, runs_with_partner);
}

}  // namespace

bool orient_sheets(ENTITY_LIST const& edges, ENTITY_LIST& turned) {
  turned.clear();
  ENTITY_LIST shells, reached;
  for (EDGE const* edge : edges.array<EDGE>()) {
    FACE* const face = edge->coedge() ? edge->coedge()->face() : nullptr;
    if (!face || !face->shell() || shells.contains(face->shell())) continue;
    shells.add(face->shell());
    if (!faces_agree(face->shell())) reached.add(face);
  }
  // The list grows while it is walked, which is how the search gets from face to face.
  for (ENTITY const* face : reached) {
    QEL_TRACE_ITEMS(blend1_module_header, 30, "\n\tchecking entity ", face);
    for (COEDGE const* coedge : coedges_of(face)) {
      COEDGE const* partner = coedge->partner();
      // Edges with other than two coedges are not crossed.
      if (!partner || partner->partner() != coedge || !partner->face()) continue;
      if (partner->sense() == coedge->sense()) {
        // This face was settled by another route, so no consistent direction exists, as on a
        // Möbius strip. Faces turned before this stay turned and are listed in `turned`.
        if (reached.contains(partner->face())) return false;
        turn_over(partner->face());
        turned.add(partner->face());
      }
      reached.add(partner->face());
    }
  }
  return true;
}

}  // namespace qel
