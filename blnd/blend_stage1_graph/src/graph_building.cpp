/*
 * Turns a list of blend attributes into a graph of edge sequences joined at nodes.
 * parse_blend_attributes seeds a sequence with an edge not yet done, and add_edges extends it
 * backwards and then forwards until a blended vertex, a mitre or a loose end stops it. The
 * vertices where walks stopped are collected on the way and become nodes once the sequences exist,
 * as make_blend_node looks up finished ones. Last, sequences are cut where the need for reordering
 * changes, which relies on the nodes being in place.
 */
#include "blnd/blend_stage1_graph/graph_building.hpp"

#include <algorithm>
#include <cmath>
#include <unordered_map>

#include "blnd/blend_attrib/face_face_blend.hpp"
#include "blnd/blend_attrib/vertex_blend.hpp"
#include "blnd/blend_stage1_graph/blend_graph.hpp"
#include "blnd/blend_stage1_graph/blend_networks.hpp"
#include "blnd/blend_stage1_graph/smooth_sequences.hpp"
#include "blnd/blend_stage1_graph/stopped_ends.hpp"
#include "blnd/blend_stage1_imprint/debug_printers.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "blnd/blend_util_geom/vertex_walks.hpp"
#include "blnd/blend_util_init/blend_debug.hpp"
#include "blnd/blend_util_init/trace_items.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/base/errors.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

// Whether the edge has a blend that gets to the vertex at which the coedge starts.
bool arrives(COEDGE const* leaving, ENTITY_LIST const& ents) {
  EDGE const* const edge = leaving->edge();
  return ents.contains(edge) && blended(edge) && !ends_short_of(leaving->start(), edge);
}

// A periodic edge may pass through its own vertex although other edges meet there, if all are of one convexity.
bool passes_own_vertex(EDGE const* edge, VERTEX* vertex) {
  // A closed edge counts as two ends. With one other open edge the vertex has 3 ends and is a
  // corner; with two others it has 4 and the edge may pass.
  constexpr int ends_at_a_corner = 3;
  if (!edge->geometry() || !edge->geometry()->equation().periodic() || !vertex_univex(vertex)) return false;
  int ends = 0;
  for (EDGE const* other : edges_of(vertex)) ends += other->start() == other->end() ? 2 : 1;
  return ends > ends_at_a_corner;
}

// Both coedges leave the vertex, round which `fan` lists all such.
bool runs_on(COEDGE const* own, COEDGE const* other, std::vector<COEDGE*> const& fan) {
  if (own->sense() == FORWARD ? bl_edge_start_smooth(own->edge()) : bl_edge_end_smooth(own->edge())) return false;
  bool const rest_smooth = std::ranges::all_of(fan, [&](COEDGE const* coedge) {
    return coedge == own || coedge == other || smooth_edge(coedge->edge()) ||
           only_touches(coedge->edge(), own->start(), own->edge(), other->edge());
  });
  if (!rest_smooth && !(other->edge() == own->edge() && passes_own_vertex(own->edge(), own->start()))) return false;
  // A lone pair at a round tip is accepted before the angle test, which it could fail by folding
  // back on itself.
  if (fan.size() == 2 && coedge_leading_round_tip(own->edge(), own->start())) return true;
  // At a right angle rounding would decide.
  return dot(coedge_start_dir(own), coedge_start_dir(other)) < -QELresnor;
}

// Both directions leave the vertex, so a straight run has cosine -1 and gives 0 either way. An
// edge folding back has cosine 1: the first formula gives 0 and so no corner, the second gives 2
// and so a corner.
bool makes_corner(COEDGE const* own, COEDGE const* other) {
  double const cosine = dot(coedge_start_dir(own), coedge_start_dir(other));
  return (edges_that_fold_back_have_no_corner() ? 1.0 - cosine * cosine : std::fabs(cosine + 1.0)) > QELresnor;
}

void link(blend_edge* earlier, blend_edge* later, bool corner) {
  earlier->next = later;
  later->prev = earlier;
  earlier->end_corner = later->start_corner = corner;
}

bool has_sharp_spring(blend_edge const* edge) {
  ATTRIB_FFBLEND const* att = find_ffblend_attrib(edge->edge);
  return att && (att->continuity(left_side) < slope_continuous || att->continuity(right_side) < slope_continuous);
}

// Cuts the sequence wherever its blends change between needing to be reordered and not.
void split_for_reordering(blend_seq* seq) {
  std::vector<blend_edge*> const edges = seq->edges();
  // A single sharp spring switches reordering off for the whole sequence, which then stays in one
  // piece.
  if (std::ranges::any_of(edges, has_sharp_spring)) {
    for (blend_edge const* edge : edges) {
      if (ATTRIB_FFBLEND* att = find_ffblend_attrib(edge->edge)) att->set_needs_reorder(false);
    }
    return;
  }

  // An open sequence starts from false. A periodic one starts from the state of its last edge, so
  // that the join between last and first is cut only if the two differ.
  bool previous = false;
  if (!seq->periodic()) {
    // These calls may change the flags that the loop below reads, so they have to come first.
    adjust_end_for_reordering(seq, /*at_start=*/true);
    adjust_end_for_reordering(seq, /*at_start=*/false);
  } else if (ATTRIB_FFBLEND* att = find_ffblend_attrib(edges.back()->edge)) {
    previous = att->needs_reorder();
  }
  for (blend_edge* edge : edges) {
    ATTRIB_FFBLEND* att = find_ffblend_attrib(edge->edge);
    // For flags no, no, yes, yes, no the cuts fall before the third and the fifth edge. A change
    // at the first edge of an open sequence has nothing before it to cut off.
    if (!att || att->needs_reorder() == previous) continue;
    previous = !previous;
    if (!edge->prev) continue;
    QEL_TRACE_ITEMS(nblend_module_header, 30, "\nSplitting between\n", shown(bl_debug_blend_edge, edge->prev, 1), "\n",
                    shown(bl_debug_blend_edge, edge, 1));
    seq->split(edge->prev);
  }
}

// One pass over the attributes serves all the sequences, however many there are.
void share_out_attributes(blend_graph& graph, ENTITY_LIST& att_list, int limit) {
  std::unordered_map<blend_seq const*, ENTITY_LIST> shares;
  // Attributes for which no sequence is found gather under the null key, which the loop below does
  // not read. A sequence without attributes gets an empty set.
  for (ENTITY* att : att_list) shares[graph.find_sequence(entity_cast<ATTRIB_BLEND>(att))].add(att);
  for (blend_seq* seq = graph.seqs; seq; seq = seq->next) {
    seq->atts = std::make_unique<graph_impl_atts>(att_list, shares[seq], limit);
  }
}

void trace_entities(char const* title, ENTITY_LIST const& entities) {
  if (!nblend_module_header.at_least(30)) return;
  debug_items(debug_file_ptr, title, entities.empty() ? "\n\t(None)" : "");
  for (ENTITY const* entity : entities) debug_items(debug_file_ptr, "\n\t", shown(bl_debug_entity, entity, 1));
}

}  // namespace

std::unique_ptr<blend_graph> parse_blend_attributes(ENTITY_LIST& att_list, int repeat_factor) {
  QEL_TRACE(nblend_module_header, 20, "\nEntering parse_blend_attributes with list of %d attributes", att_list.count());
  ENTITY_LIST ents;
  for (ENTITY const* att : att_list) ents.add(att->owner());
  trace_entities("\nBlended entities are: ", ents);

  auto graph = std::make_unique<blend_graph>();
  graph->set_imp_atts(att_list, repeat_factor);
  ENTITY_LIST done;
  ENTITY_LIST vblend_vertices;
  ENTITY_LIST mitre_vertices;
  for (ENTITY* entity : ents) {
    if (!is_EDGE(entity) || done.contains(entity)) continue;
    blend_seq* seq = graph->make_seq();
    blend_edge* seed = graph->make_edge(seq, static_cast<EDGE*>(entity), FORWARD);
    seq->first = add_edges(seed, ents, done, vblend_vertices, mitre_vertices, false);
    // If the backward walk came round to the seed, the first edge already has a predecessor. The
    // sequence is then periodic, needs no forward walk and keeps last unset, which make_blend_node
    // checks.
    if (!seq->first->prev) seq->last = add_edges(seed, ents, done, vblend_vertices, mitre_vertices, true);
  }
  if (graph->per_seq) share_out_attributes(*graph, att_list, repeat_factor);
  QEL_TRACE_ITEMS(nblend_module_header, 30, "\nAfter making sequences, graph is:\n",
                  shown(bl_debug_blend_graph, graph.get(), nblend_module_header.at_least(40) ? 2 : 1));
  trace_entities("\nPending vertex blends:", vblend_vertices);
  trace_entities("\nPending mitres:", mitre_vertices);

  for (bool const patch : {true, false}) {
    for (VERTEX* vertex : (patch ? vblend_vertices : mitre_vertices).array<VERTEX>()) {
      blend_node* node = make_blend_node(graph.get(), vertex, ents, patch);
      if (node && graph->per_seq) node->set_imp_atts(att_list, repeat_factor);
    }
  }

  QEL_TRACE(nblend_module_header, 20, "\nEntering split_for_reordering");
  // The nodes must be made before this, because adjust_end_for_reordering leaves alone an end that
  // has one.
  for (blend_seq* seq = graph->seqs; seq; seq = seq->next) split_for_reordering(seq);
  QEL_TRACE(nblend_module_header, 20, "\nLeaving split_for_reordering\n");

  QEL_TRACE_ITEMS(nblend_module_header, 20, "\nLeaving parse_blend_attributes with graph:\n",
                  shown(bl_debug_blend_graph, graph.get(), nblend_module_header.at_least(30) ? 2 : 1), "\n");
  ORVOExceptionCheck();
  return graph;
}

// Returns the last edge reached in the given direction. The reason for stopping shows in the two
// vertex lists: a loose end or one that stops short adds to neither.
blend_edge* add_edges(blend_edge* start, ENTITY_LIST const& ents, ENTITY_LIST& done, ENTITY_LIST& vblend_vertices,
                      ENTITY_LIST& mitre_vertices, bool forward) {
  for (blend_edge* current = start;;) {
    done.add(current->edge);
    VERTEX* vertex = current->vertex(forward ? at_end : at_start);
    if (find_vblend_attrib(vertex) && ents.contains(vertex)) {
      vblend_vertices.add(vertex);
      return current;
    }

    if (ends_short_of(vertex, current->edge)) return current;
    COEDGE* own = coedge_leaving(current->edge, vertex);
    std::vector<COEDGE*> const fan = fan_from(own).coedges;
    auto const is_other_blend = [&](COEDGE const* coedge) { return coedge != own && arrives(coedge, ents); };
    auto const others = std::ranges::count_if(fan, is_other_blend);
    if (others == 0) return current;

    // An edge that an earlier walk has stopped on stays in its own sequence, even if it could be reached from here.
    COEDGE const* other = *std::ranges::find_if(fan, is_other_blend);
    bool const closes = other->edge() == start->edge;
    // The seed is in done from the first step, so without the exception for closing, a ring of
    // edges would end in a mitre at its own start.
    bool const taken = mitre_vertices.contains(vertex) || (!closes && done.contains(other->edge()));
    if (others > 1 || taken || !runs_on(own, other, fan)) {
      mitre_vertices.add(vertex);
      return current;
    }

    // Both coedges leave the vertex, so equal senses mean that the two edges point away from each
    // other and the new one must take the opposite sense to run along the sequence. Unequal senses
    // keep the current one.
    relative_sense const sense = current->sense != (own->sense() == other->sense());
    blend_edge* next = closes ? start : start->seq->graph->make_edge(current->seq, other->edge(), sense);
    link(forward ? current : next, forward ? next : current, makes_corner(own, other));
    if (closes) return current;
    current = next;
  }
}

blend_node* make_blend_node(blend_graph* graph, VERTEX* vertex, ENTITY_LIST const& ents, bool patch) {
  if (!vertex->edge()) return nullptr;
  blend_node* node = graph->make_node(vertex, patch ? bl_node_patch : bl_node_mitre);
  // Points to the slot that the next sequence end goes into. After the loop the last slot receives
  // the first end, which closes the ring; a single end is linked to itself.
  blend_seq_end* link = &node->first_end;
  for (COEDGE const* coedge : fan_round(vertex->edge(), vertex).coedges) {
    blend_edge const* edge = arrives(coedge, ents) ? graph->find_edge(coedge->edge()) : nullptr;
    // Skips periodic sequences, which have no last edge, and edges inside a sequence, as neither
    // has an end here.
    if (!edge || !edge->seq->last || (edge != edge->seq->first && edge != edge->seq->last)) continue;
    // The coedge leaves the vertex, so if its sense agrees with that of the edge the sequence
    // starts here, and otherwise it ends here.
    blend_seq_end const end{edge->seq, coedge->sense() != edge->sense};
    (end.end ? end.seq->end_node : end.seq->start_node) = node;
    *link = end;
    link = &end.link();
  }
  *link = node->first_end;
  return node;
}

// Keeps a lone edge at a free end from being cut off by itself. With flags yes, no, no, no from
// the end inwards, the second becomes yes and the cut falls after two edges instead of one.
void adjust_end_for_reordering(blend_seq* seq, bool at_start) {
  if (seq->node(end_from_flag(at_start))) return;
  blend_edge const* outer = at_start ? seq->first : seq->last;
  blend_edge const* middle = outer ? outer->neighbour(end_from_flag(!at_start)) : nullptr;
  blend_edge const* inner = middle ? middle->neighbour(end_from_flag(!at_start)) : nullptr;
  if (!inner) return;

  ATTRIB_FFBLEND* outer_att = find_ffblend_attrib(outer->edge);
  ATTRIB_FFBLEND* middle_att = find_ffblend_attrib(middle->edge);
  ATTRIB_FFBLEND* inner_att = find_ffblend_attrib(inner->edge);
  if (!outer_att || !middle_att || !inner_att) return;
  if (!outer_att->needs_reorder() || middle_att->needs_reorder() || inner_att->needs_reorder()) return;
  // A shared face on one side is enough; the adjustment is dropped only if the faces differ on
  // both.
  if (outer->left_face(/*right=*/false) != middle->left_face(/*right=*/false) &&
      outer->left_face(/*right=*/true) != middle->left_face(/*right=*/true))
    return;
  QEL_TRACE_ITEMS(nblend_module_header, 30, "\nAdjusting edge to need reordering:\n",
                  shown(bl_debug_blend_edge, middle, 3));
  middle_att->set_needs_reorder(true);
}

}  // namespace qel
