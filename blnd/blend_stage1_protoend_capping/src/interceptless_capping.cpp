/*
 * Closes the open end of an edge blend where the graph names an edge for the cap to run along. The
 * cap lies on the face beyond that guide edge, and its border consists of the open edge and three
 * new rims: one on the far support, one along the guide, and one on the near support past the
 * guide's other end. The three surface intersections are computed first, so a failure returns
 * false before the open edge is given its geometry. After that the rims, the cap face and their
 * records are made in turn, and the intercept attribute is removed.
 */
#include "blnd/blend_stage1_protoend_capping/src/interceptless_capping.hpp"

#include "blnd/blend_attrib/face_face_blend.hpp"
#include "blnd/blend_stage1_graph/blend_graph.hpp"
#include "blnd/blend_stage1_protoend_capping/intercept_attribute.hpp"
#include "blnd/blend_stage1_protoend_capping/src/direct_cap.hpp"
#include "blnd/blend_util_init/blend_context.hpp"
#include "kernel/topology/tolerant.hpp"

namespace qel {

namespace {

// The edge along which the graph says that the cap at this vertex runs; or null.
EDGE* endcap_edge_at(EDGE const* blended, VERTEX const* vertex) {
  blend_graph const* graph = current_blend_graph();
  blend_edge const* edge = graph ? graph->find_edge(blended) : nullptr;
  if (!edge) return nullptr;
  // The ends in the graph follow its own sense of the edge. The start vertex of an edge that the
  // graph holds reversed is therefore at_end.
  blend_end const end = (vertex == blended->start()) != (edge->sense == FORWARD) ? at_end : at_start;
  return edge->endcap(end) == bl_endcap_no_intercept ? entity_cast<EDGE>(edge->endcap_ent(end)) : nullptr;
}

}  // namespace

bool cap_nointercepts_springs(COEDGE* open, ATTRIB_FFBLEND* blend, BODY* sheet, FACE*& capped_face) {
  EDGE const* blended = blend->blended_edge();
  if (!blended || !blended->coedge()->partner() || !find_intercept_att(open->edge())) return false;
  VERTEX const* vertex = vertex_nearer_to(open, blended);
  EDGE const* guide = vertex ? endcap_edge_at(blended, vertex) : nullptr;
  if (!guide || !guide->coedge()->partner()) return false;

  // One spring ends on the guide's curve; the other, the free one, runs past the vertex.
  bool const free_at_start = !is_on_edge(open->start()->position(), guide, false);
  // At least one end of the open edge has to lie on the guide's curve; if both do, the end is
  // treated as the free one.
  if (free_at_start && !is_on_edge(open->end()->position(), guide, false)) return false;
  VERTEX* const free_end = free_at_start ? open->start() : open->end();
  VERTEX* const guided_end = free_at_start ? open->end() : open->start();
  VERTEX const* guide_end = guide->other_vertex(vertex);

  // The wing is the guide's coedge on the face that the blended edge does not border. Its partner
  // lies on the support shared by guide and blended edge.
  COEDGE* const wing = blended->coedge(guide->coedge()->face()) ? guide->coedge()->partner() : guide->coedge();
  COEDGE const* side = blended->coedge();
  FACE* const base = wing->face();
  FACE* const near_support = wing->partner()->face();
  // Of the two faces beside the blended edge, this is the one that the guide does not border.
  FACE* const far_support = (guide->coedge(side->face()) ? side->partner() : side)->face();
  surf_surf_list const section = do_ssi_and_pick_reqd_piece(open->face(), base, guided_end->position(), true);
  surf_surf_list far_line = do_ssi_and_pick_reqd_piece(base, far_support, free_end->position(), true);
  surf_surf_list near_line = do_ssi_and_pick_reqd_piece(base, near_support, guide_end->position(), true);
  if (!section || !far_line || !near_line) return false;

  bool const convex = blend->convex();
  set_edge_geom(open, *section, convex);
  rim_edge across(std::move(far_line), far_support);
  rim_edge along(wing);
  rim_edge beyond(std::move(near_line), near_support);
  // The rims must run head to tail from the start of the open edge to its end. With the free end
  // at the start, the order is across to the vertex, along to the guide's far end, then beyond to
  // the guided end; otherwise it is the reverse.
  rim_edge& first = free_at_start ? across : beyond;
  rim_edge& last = free_at_start ? beyond : across;
  VERTEX* const first_corner = vertex_like(free_at_start ? vertex : guide_end);
  VERTEX* const second_corner = vertex_like(free_at_start ? guide_end : vertex);
  first.make(open->start(), first_corner, convex);
  along.make(first_corner, second_corner, convex);
  last.make(second_corner, open->end(), convex);
  FACE* const cap = add_cap_face(sheet, base, {open->partner()}, {&first, &along, &last});

  across.record_corner(free_at_start ? at_start : at_end, leaving_on_far_support(wing, free_at_start), cont_on,
                       free_at_start ? tang_cross : tang_with);
  along.record_whole(free_at_start);
  across.record_intersection(cap, convex);
  along.record_intersection(cap, convex);
  // The check at the top ensures that this attribute exists. It goes last, once the cap stands.
  find_intercept_att(open->edge())->lose();
  capped_face = open->face();
  along.match_tolerance(wing);
  beyond.match_tolerance(wing);
  return true;
}

}  // namespace qel
