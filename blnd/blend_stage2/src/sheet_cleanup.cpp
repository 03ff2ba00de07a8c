/*
 * Strips a blend sheet of its working attributes and loses the blends that it was made from. A
 * walk over faces, coedges and start vertices notes which blends are spent and removes the markers
 * that told so. The spent blends are lost after the walk and taken out of the caller's list, whose
 * remaining entries go to cleanup_implicit_attrib_list. The markers on edges need a call of their
 * own.
 */
#include "blnd/blend_stage2/src/sheet_cleanup.hpp"

#include "blnd/blend_attrib/const_round.hpp"
#include "blnd/blend_attrib/sheet_markers.hpp"
#include "blnd/blend_attrib/var_blend.hpp"
#include "blnd/blend_attrib/vertex_blend.hpp"
#include "blnd/blend_attrib_concurrent/concurrent_blend.hpp"
#include "blnd/blend_stage1_protoend_capping/cap_information.hpp"
#include "kernel/blend_surfaces/var_blend_spl_sur.hpp"
#include "kernel/boolean/face_face_int.hpp"
#include "kernel/model/entity_list.hpp"
#include "kernel/model/named_attrib.hpp"
#include "kernel/model/ranges.hpp"

namespace qel {

namespace {

// The blends that the sheet's faces were made for, and those at the ends of their edges.
void add_spent_blends(FACE const* face, ENTITY_LIST& spent) {
  ATTRIB_EXPBLEND const* const marker = find_expblend_attrib(face);
  if (!marker || marker->mixed_cvxty_end() || !marker->imp_blend()) return;
  spent.add(marker->imp_blend());
  // A vertex blend at either end goes with the edge blend, whether or not it has a face in this
  // sheet.
  if (auto const* edge = entity_cast<EDGE>(marker->imp_blend()->owner())) {
    spent.add(find_vblend_attrib(edge->start()));
    spent.add(find_vblend_attrib(edge->end()));
  }
}

// A round of zero radius makes no face: all it leaves is a marker on a vertex.
void add_zero_rounds(VERTEX const* vertex, ENTITY_LIST& spent) {
  for (ATTRIB_XVERTED const* marker : attribs_of<ATTRIB_XVERTED>(vertex)) {
    ATTRIB_CONST_ROUND* const round = find<ATTRIB_CONST_ROUND>(marker->edge());
    if (round && round->is_zero()) spent.add(round);
    ATTRIB_CONC_BLEND* const concurrent = find<ATTRIB_CONC_BLEND>(marker->edge());
    if (concurrent && concurrent->is_zero()) spent.add(concurrent);
  }
}

void unmark_extra_vertex_face(FACE* face) {
  ATTRIB_EXPBLEND const* const marker = find_expblend_attrib(face);
  if (!marker || !find_named_attrib(face, "Extra VBlend Face")) return;
  remove_generic_named_attribute(face, "Extra VBlend Face");
  for (EDGE* edge : edges_around(marker->end_vert())) remove_generic_named_attribute(edge, "Intersecting Blend Edge");
}

// In one walk, since fetching the attributes is what takes the time in a large sheet.
void strip(ENTITY const* entity) {
  for (ATTRIB* attrib = entity->attrib(); attrib;) {
    // Read before the attribute is lost, since losing it takes it out of the chain being walked.
    ATTRIB* const next = attrib->next();
    if (is_a<ATTRIB_BLINFO>(attrib) || is_a<ATT_CAP_INFO>(attrib)) attrib->lose();
    attrib = next;
  }
}

}  // namespace

void cleanup_blend_sheet(BODY* sheet, opt_ref<ENTITY_LIST> attributes) {
  // Without a sheet nothing happens at all, so the list is not emptied either.
  if (!sheet) return;
  std::vector<FACE*> const faces = faces_of(sheet);
  ENTITY_LIST spent, zero_rounds;
  for (FACE* face : faces) {
    // Blends are gathered and extra faces unmarked before strip runs, as both steps read markers
    // that strip may take away. The same holds for the zero rounds and the vertex below.
    add_spent_blends(face, spent);
    lose_attribs<ATTRIB_FACEINT>(face);
    unmark_extra_vertex_face(face);
    strip(face);
    for (COEDGE const* coedge : coedges_of(face)) {
      add_zero_rounds(coedge->start(), zero_rounds);
      strip(coedge->start());
      strip(coedge);
    }
  }
  spent.add(zero_rounds);
  for (ENTITY* blend : spent) {
    // Taken off the list first, so that cleanup_implicit_attrib_list does not come upon a lost
    // blend.
    if (attributes) attributes->remove(blend);
    if (!blend->is_lost()) blend->lose();
  }
  if (attributes) cleanup_implicit_attrib_list(*attributes);
}

void cleanup_sheet_edges(BODY* sheet) {
  for (FACE const* face : faces_of(sheet)) {
    for (COEDGE const* coedge : coedges_of(face)) strip(coedge->edge());
  }
}

void cleanup_implicit_attrib_list(ENTITY_LIST& attributes) {
  for (ENTITY* entity : attributes) {
    auto* const blend = entity_cast<ATTRIB_BLEND>(entity);
    if (!blend || blend->is_lost()) continue;
    auto const* const variable = entity_cast<ATTRIB_VAR_BLEND>(blend);
    if (variable && variable->blend_splsur()) variable->blend_splsur()->reset_approximations();
    // Primary attributes survive, although they too leave the list.
    if (!blend->primary()) blend->lose();
  }
  attributes.clear();
}

}  // namespace qel
