/*
 * Records where edges of the body and of the sheet's caps meet faces, for the Boolean to use.
 * attach_efints goes through the sheet's faces and treats them by origin: cap faces one way, faces
 * of edge and vertex blends another. Once the faces have been handled, the blended edges are
 * paired with the blend faces near them and marked as missing those. That pass must come last,
 * because it leaves alone the pairs that have a record.
 */
#include "blnd/blend_stage2/src/sheet_edge_records.hpp"

#include <algorithm>

#include "blnd/blend_attrib/const_round.hpp"
#include "blnd/blend_attrib/sheet_markers.hpp"
#include "blnd/blend_attrib/vertex_blend.hpp"
#include "blnd/blend_attrib_concurrent/concurrent_blend.hpp"
#include "blnd/blend_stage1_protoend_capping/cap_information.hpp"
#include "blnd/blend_stage2/sheet_face_intersections.hpp"
#include "blnd/blend_stage2/src/edge_face_records.hpp"
#include "blnd/blend_stage2/src/record_support.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "blnd/blend_util_geom/vertex_walks.hpp"
#include "blnd/blend_util_init/blend_debug.hpp"
#include "blnd/blend_util_init/trace_items.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/model/named_attrib.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/box_tree.hpp"
#include "kernel/topology/boxes.hpp"

namespace qel {

namespace {

struct edge_blend {
  bool zero;
  bool convex;
};

// Empty if the edge has no blend of the kind asked for. In the concurrent case one attribute
// answers both questions. Otherwise the face-face blend gives the convexity, and a constant round
// on the same edge tells whether the radius is zero.
std::optional<edge_blend> blend_on(EDGE const* edge, bool concurrent) {
  if (concurrent) {
    ATTRIB_CONC_BLEND const* const blend = find<ATTRIB_CONC_BLEND>(edge);
    return blend ? std::optional(edge_blend{blend->is_zero(), blend->convex()}) : std::nullopt;
  }
  ATTRIB_FFBLEND const* const blend = find<ATTRIB_FFBLEND>(edge);
  ATTRIB_CONST_ROUND const* const round = find<ATTRIB_CONST_ROUND>(edge);
  return blend ? std::optional(edge_blend{round && round->is_zero(), blend->convex()}) : std::nullopt;
}

// Where an extra face adjoins a vertex blend, their common edge may end on edges that are blended.
void record_extra_face_corners(FACE* face, std::vector<COEDGE*> const& fan, BODY* blank) {
  for (COEDGE const* boundary : coedges_of(face->loop())) {
    if (!find_named_attrib(face_across(boundary), "Extra VBlend Face")) continue;
    // A corner is settled by the first fan edge that it lies on, then erased so that later edges
    // do not record it again for this boundary. The break is needed, as erasing makes the iterator
    // invalid.
    std::vector<VERTEX const*> unsettled{boundary->start(), boundary->end()};
    for (COEDGE const* leaving : fan) {
      EDGE* const edge = leaving->edge();
      if (!edge->geometry() || !find_named_attrib(edge, "Intersecting Blend Edge")) continue;
      for (auto corner = unsettled.begin(); corner != unsettled.end(); ++corner) {
        QELposition const& point = (*corner)->position();
        QELposition foot;
        double const t = edge->geometry()->equation().point_perp(point, foot);
        if (foot != point) continue;
        // point_perp gives a parameter of the curve, which a reversed edge counts with the
        // opposite sign.
        set_efint(face, edge, blank, edge->sense() == REVERSED ? -t : t, params_on(face, point), curve_unknown,
                  QELresabs);
        unsettled.erase(corner);
        break;
      }
    }
  }
}

void record_zero_radius_end(FACE* face, EDGE* edge, bool convex, BODY* blank) {
  for (COEDGE const* coedge : coedges_of(face->loop())) {
    VERTEX const* const vertex = coedge->start();
    ATTRIB_XVERTED const* const marker = find<ATTRIB_XVERTED>(vertex);
    // The marker names the edge whose zero-radius round ends at this vertex. Once the pair has a
    // record, the remaining coedges are skipped, so this adds one at most.
    if (!marker || marker->edge() != edge || find_efint(edge, face)) continue;
    edge_face_ptr const record =
        make_edge_face_int(edge, vertex->position(), marker->edge_param(), touching(convex), touching(convex));
    record->cs_int->tolerance = std::max(vertex->get_tolerance(), QELresabs);
    record->cs_int->surf_param = marker->face_param();
    record->body = blank;
    record->kind = efint_supplied;
    new ATTRIB_EFINT(edge, face, record, edge->start_param(), edge->end_param());
  }
}

void record_edges_at_vertex(FACE* face, VERTEX* vertex, BODY* blank) {
  bool const is_cuspate = cuspate(vertex);
  QEL_TRACE_ITEMS(blend2_module_header, 30, "\n\tblended vertex ", vertex, is_cuspate ? " (cuspate)" : "");
  std::vector<COEDGE*> const fan = fan_round(vertex->edge(), vertex).coedges;
  if (small_corners_get_faces_of_their_own()) record_extra_face_corners(face, fan, blank);

  ATTRIB_VBLEND const* const vertex_blend = find_vblend_attrib(vertex);
  // An unblended edge lies on the face if the vertex is cuspate, and is otherwise left unrecorded.
  // An edge with a zero radius touches where its marker says. Any other blended edge touches at
  // the vertex if that is cuspate, and misses the face if not.
  for (COEDGE const* leaving : fan) {
    EDGE* const edge = leaving->edge();
    std::optional<edge_blend> const blend = blend_on(edge, vertex_blend && vertex_blend->concurrent());
    if (!blend) {
      if (!is_cuspate) continue;
      set_efint(face, edge, blank, edge->start_param(), NULL_REF, curve_coin, QELresabs);
      // A closed edge has the same vertex at both ends and needs no second record.
      if (edge->start() != edge->end())
        set_efint(face, edge, blank, edge->end_param(), NULL_REF, curve_coin, QELresabs);
    } else if (blend->zero) {
      record_zero_radius_end(face, edge, blend->convex, blank);
    } else if (is_cuspate) {
      set_efint(face, edge, blank, edge_param_at_start(leaving), NULL_REF, touching(blend->convex), QELresabs);
    } else {
      record_missing(edge, face, has_sided_records(edge));
    }
  }
}

// A blended edge misses the faces of its neighbours' blends as it does its own.
void record_all_pairs(ENTITY_LIST const& blended_edges, std::vector<FACE*> const& faces) {
  std::vector<QELbox> boxes;
  for (FACE const* face : faces) boxes.push_back(get_face_box(face));
  box_tree const tree(boxes);
  for (EDGE* edge : blended_edges.array<EDGE>()) {
    // Indices from the tree match `faces`, as the boxes were gathered in the same order.
    for (int const index : tree.overlapping(get_edge_box(edge), QELresabs))
      record_missing(edge, faces[index], is_TEDGE(edge));
  }
}

}  // namespace

void attach_efints(BODY* sheet, BODY* blank) {
  if (!sheet || !sheet->lump() || !sheet->lump()->shell()) return;
  std::vector<FACE*> const faces = leading_faces(sheet);
  // Checked for all faces before the first record is made, as the steps below work with the
  // surfaces.
  if (std::ranges::any_of(faces, [](FACE const* face) { return !face->geometry(); })) sys_error(BL_NO_SHEET_SURF);
  QEL_TRACE(blend2_module_header, 30, "\nattach_efints: start");

  ENTITY_LIST blended_edges;
  std::vector<FACE*> blend_faces;
  for (FACE* face : faces) {
    if (find_cap_att(face)) {
      attach_efints_capping_f(face, sheet, blank);
      continue;
    }
    ATTRIB_BLEND* const blend = blend_of_face(face);
    if (!blend) continue;
    if (auto* const edge = entity_cast<EDGE>(blend->owner())) {
      QEL_TRACE_ITEMS(blend2_module_header, 30, "\n\tblended edge ", edge);
      blended_edges.add(edge);
      record_missing(edge, face);
    } else if (auto* const vertex = entity_cast<VERTEX>(blend->owner())) {
      record_edges_at_vertex(face, vertex, blank);
    } else {
      continue;
    }
    blend_faces.push_back(face);
    attach_efints_do_shf(sheet, blank, face, blend, is_slope_continuous(blend), false);
  }
  record_all_pairs(blended_edges, blend_faces);
  QEL_TRACE(blend2_module_header, 30, "\nattach_efints: end\n");
}

void attach_efints_capping_f(FACE* cap_face, BODY* sheet, BODY* blank) {
  FACE* const extended = cap_face_of(cap_face);
  if (!extended) return;
  for (COEDGE* coedge : coedges_of(cap_face)) {
    // The cap lies on the surface of the extended face, so its edges lie there too. A record that
    // is already there is kept.
    if (!find_efint(coedge->edge(), extended)) record_lying_on(extended, coedge, sheet, true);
    ATT_CAP_INFO const* const cap = find_cap_att(coedge->edge());
    if (!cap || !cap->face()) continue;
    record_lying_on(cap->face(), coedge, sheet, true);
    COEDGE* const along = cap->coi_coedge();
    if (!along) continue;
    // The cap edge coincides with this edge of the body and so lies on the face beyond it as well.
    // The extended face is left out here because it was dealt with above.
    if (FACE* const beyond = face_across(along); beyond && beyond != extended) record_lying_on(beyond, coedge, sheet);
    // The reverse pairing: here the edge belongs to the body and the face is the cap, so the blank
    // is passed instead of the sheet.
    record_lying_on(cap_face, along, blank, true);
  }
}

}  // namespace qel
