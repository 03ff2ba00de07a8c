/*
 * Recognises a short blended edge whose two bi-blend vertices can share one face, and gives that
 * face to the edge's blend. The tests come first and change nothing: both vertex blends must be
 * simple, and the section must reach across the edge. After that the face, its supports and the
 * markers round its loop are all turned over to the edge's blend, and both vertex blends are
 * suspended so that neither goes on to make a face there.
 */
#include "blnd/blend_stage1_protoend_vblend/src/z_configuration.hpp"

#include "blnd/blend_attrib/face_face_blend.hpp"
#include "blnd/blend_attrib/info_attributes.hpp"
#include "blnd/blend_attrib/sheet_markers.hpp"
#include "blnd/blend_attrib/spring_markers.hpp"
#include "blnd/blend_attrib/support_stack.hpp"
#include "blnd/blend_attrib/vertex_blend.hpp"
#include "blnd/blend_stage1/smooth_biblends.hpp"
#include "blnd/blend_stage1_graph/blend_graph.hpp"
#include "blnd/blend_stage1_graph/blended_entities.hpp"
#include "blnd/blend_util_geom/sections.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "blnd/blend_util_geom/support_entity.hpp"
#include "blnd/blend_util_geom/vertex_walks.hpp"
#include "blnd/blend_util_init/blend_debug.hpp"
#include "blnd/blend_util_init/trace_items.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/topology.hpp"

namespace qel {

namespace {

// Whether the section runs from the face beyond the side edge at the far vertex to an edge of the loop beyond the side
// edge at this one.
bool spans_the_z(COEDGE const* coedge, segend const& section, ENTITY_LIST const& atts) {
  if (!coedge->partner()) return false;
  // The previous coedge ends at this vertex. If its edge is blended, the side edge here is the one
  // after the partner coedge, and the far side edge is the one after the coedge itself. If not,
  // the previous edge is the side edge here, and the far one lies before the partner. Either way
  // the two are on opposite sides of the short edge.
  bool const other_side = blended_in_list(coedge->previous()->edge(), atts) != nullptr;
  COEDGE const* const in_near = (other_side ? coedge->next() : coedge->partner()->previous())->partner();
  COEDGE const* const in_far = (other_side ? coedge->partner()->next() : coedge->previous())->partner();
  // A side edge with no partner has no face beyond it, so the section has nothing to reach.
  if (!in_near || !in_far) return false;
  QEL_TRACE_ITEMS(blend1_module_header, 40, "\n\topp_zee ", !other_side, " near_face ", in_near->face(),
                  "\n\tfar_loop ", in_far->loop());

  // Either end of the section may be the one on an edge; the opposite end must then lie on the
  // face itself.
  for (blend_side side : {left_side, right_side}) {
    intercept const& on_edge = section.side_intercept(side);
    if (on_edge.si_rel == si_on_edge && on_edge.coedge() && on_edge.coedge()->loop() == in_far->loop() &&
        section.side_intercept(opposite(side)).si_ent == in_near->face()) {
      return true;
    }
  }
  return false;
}

void hand_over_supports(ATTRIB_FFBLEND* from, ATTRIB_FFBLEND* to) {
  if (!from || from == to || !from->support_stack()) return;
  std::unique_ptr<support_entity_stack> top = from->pop_support_stack();
  // Each support points back to its blend, so all of them are redirected before the stack changes
  // hands.
  for (support_entity* support = top->supports(); support; support = support->next()) support->blend = to;
  to->set_support_stack(std::move(top));
}

// The coedge of `edge` on the same side of the sequence as one of `old_edge`.
COEDGE* same_side_coedge(EDGE const* edge, EDGE const* old_edge, COEDGE const* old_coedge) {
  blend_edge const* const here = current_blend_edge(edge);
  blend_edge const* const there = old_edge ? current_blend_edge(old_edge) : nullptr;
  if (!old_coedge || !here || !there) return nullptr;
  COEDGE* const coedge = edge->coedge();
  // Each edge's sense in the sequence may differ from that of its coedges, so both are compared.
  // If the two edges run alike in the sequence and the coedges have equal senses, both tests are
  // false and the coedge itself is taken. If just one of the two differs, its partner lies on the
  // wanted side.
  return (here->sense != there->sense) == (coedge->sense() != old_coedge->sense()) ? coedge : coedge->partner();
}

void redirect_markers(FACE const* face, EDGE const* edge, EDGE const* old_edge) {
  for (COEDGE const* coedge : coedges_of(face->loop())) {
    ATTRIB_SPRING* const spring =
        springs_are_found_by_the_edge_they_serve() ? find_spring_attrib(coedge->edge(), old_edge) : nullptr;
    // When the old edge or its place in the graph is missing, the spring's coedge becomes null.
    if (spring) spring->set_bl_coedge(same_side_coedge(edge, old_edge, spring->bl_coedge()));

    ATTRIB_XEDGE* const cross = find<ATTRIB_XEDGE>(coedge->edge());
    if (COEDGE const* const related = cross ? cross->coedge() : nullptr) {
      // A marker already on this edge flips to the other coedge. Any other moves to the coedge of
      // this edge that leaves the vertex where its old one started, which keeps its starting end.
      cross->set_coedge(related->edge() == edge ? related->partner() : coedge_leaving(edge, related->start()));
    }
  }
}

}  // namespace

bool check_z_config(COEDGE* coedge, ATTRIB_VBLEND* vertex_blend, ATTRIB_FFBLEND* edge_blend, segend const* section,
                    ENTITY_LIST const& atts, std::span<FACE* const> faces, ATTRIB_FFBLEND* segment_blend) {
  auto const* const vertex = static_cast<VERTEX const*>(vertex_blend->owner());
  EDGE const* const edge = edge_blend->blended_edge();
  QEL_TRACE_ITEMS(blend1_module_header, 30, "\ncheck_z_config called for bi-blend vertex ", vertex,
                  "\n\tn_faces_made=", faces.size(), " this_coedge ", coedge, " and segend ", section);
  // A vertex blend that is already suspended is turned away here, so a face is not handed over
  // twice through the same vertex.
  if (vertex_blend->suspended() || !edge || !section) return false;

  // With a side edge on both sides the far vertex has a face of its own to make, so it must not be suspended.
  VERTEX* const far = edge->other_vertex(vertex);
  auto* const far_blend = entity_cast<ATTRIB_VBLEND>(blended_in_list(far, atts));
  if (faces.size() != 1 || !vertex_blend->bi_blend() || !far_blend || !far_blend->bi_blend() ||
      num_smooth_edges_at_vertex(far) > 1) {
    QEL_TRACE(blend1_module_header, 30, "\n\tone or both bi-blends not simple");
    return false;
  }
  if (!spans_the_z(coedge, *section, atts)) return false;

  FACE* const face = faces.front();
  edge_blend->set_sheet_face(face);
  // The marker would otherwise go on naming another blend as the face's source, although the face
  // now belongs to the edge.
  if (ATTRIB_EXPBLEND* const marker = find_expblend_attrib(face)) marker->set_imp_blend(edge_blend);
  hand_over_supports(segment_blend, edge_blend);
  redirect_markers(face, edge, segment_blend ? segment_blend->blended_edge() : nullptr);
  vertex_blend->suspend();
  // The one face also covers the far end of the edge, so the far vertex needs none of its own.
  far_blend->suspend();
  QEL_TRACE(blend1_module_header, 40, "\nz_config bi_blend found: removed att %d (e) %d (v)", atts.lookup(edge_blend),
            atts.lookup(far_blend));
  return true;
}

}  // namespace qel
