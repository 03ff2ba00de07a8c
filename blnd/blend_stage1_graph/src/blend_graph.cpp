/*
 * Stores the blend graph and answers questions about its edges, sequences and nodes. Edges are
 * chained through `prev` and `next`, while sequence ends that share a node are joined in a ring of
 * links, and reversing a sequence has to keep both consistent. Many queries turn an end or side of
 * the sequence into one of the EDGE by way of the blend edge's sense. Attributes and EDGEs lead to
 * their blend edge through one index, which make_edge() fills. The stores are deques because
 * appending to them leaves existing elements where they are, so the plain pointers between them
 * stay good.
 */
#include "blnd/blend_stage1_graph/blend_graph.hpp"

#include <algorithm>
#include <tuple>
#include <utility>

#include "blnd/blend_attrib/face_face_blend.hpp"
#include "blnd/blend_attrib/vertex_blend.hpp"
#include "blnd/blend_attrib_entent/entity_blend.hpp"
#include "blnd/blend_util_init/blend_context.hpp"
#include "blnd/blend_util_init/blend_options.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/model/ranges.hpp"

namespace qel {

namespace {

// The last edge, going one way, that lies between the same two faces; null when they form a whole ring.
blend_edge const* last_between_same_faces(blend_edge const* start, bool forward) {
  blend_edge const* last = start;
  while (blend_edge const* next = last->neighbour(forward ? at_end : at_start)) {
    // Arriving back at the start means that the whole ring lies between the same two faces, so no
    // edge of it is the last.
    if (next == start) return nullptr;
    if (next->left_face(/*right=*/false) != start->left_face(/*right=*/false) ||
        next->left_face(/*right=*/true) != start->left_face(/*right=*/true))
      break;
    last = next;
  }
  return last;
}

// The code that the neighbour has at the end which adjoins this one.
bl_endcap_code adjoining_endcap(blend_edge const& edge, blend_end end) {
  return edge.neighbour(end) ? edge.neighbour(end)->endcap(opposite(end)) : bl_endcap_none;
}

// The spine samples are left alone, since they follow the direction of the EDGE and not that of
// the sequence.
void turn_round(blend_edge& edge) {
  edge.sense = !edge.sense;
  std::swap(edge.prev, edge.next);
  std::swap(edge.start_corner, edge.end_corner);
  std::swap(edge.start_endcap, edge.end_endcap);
  std::swap(edge.start_endcap_ent, edge.end_endcap_ent);
}

// Until the links end or come back to one already passed.
std::vector<blend_seq_end> ring_from(blend_seq_end start) {
  std::vector<blend_seq_end> ring;
  // Searching all the ends passed, and not just comparing with the first, stops the walk in a
  // broken ring too: links from A to B to C and back to B give A, B, C.
  for (blend_seq_end end = start; end.seq && std::ranges::find(ring, end) == ring.end(); end = end.link()) {
    ring.push_back(end);
  }
  return ring;
}

}  // namespace

blend_seq_end find_prev(blend_seq_end end) {
  std::vector<blend_seq_end> const ring = ring_from(end);
  // The last member must link back to the given end. In a ring that runs A, B, C and then returns
  // to B, it does not name A, so A has no predecessor.
  return !ring.empty() && ring.back().link() == end ? ring.back() : blend_seq_end();
}

void flip_seq_end_end(blend_seq_end end) {
  if (end.seq) end.link().end = !end.link().end;
}

void blend_edge::sampled_spine_data::set_sample_data(std::span<QELposition const> points,
                                                     opt_ref<QELunit_vector const> start,
                                                     opt_ref<QELunit_vector const> end) {
  samples = std::vector(points.begin(), points.end());
  start_dir = start.value_or(null_unitvec);
  end_dir = end.value_or(null_unitvec);
}

void blend_edge::set_endcap(blend_end end, bl_endcap_code code, ENTITY* entity) {
  (end == at_end ? end_endcap : start_endcap) = code;
  (end == at_end ? end_endcap_ent : start_endcap_ent) = entity;
}

// REVERSED converts to true, so at_end of a reversed edge gives the EDGE's start, and at_start its
// end.
VERTEX* blend_edge::vertex(blend_end end) const { return (end == at_end) == sense ? edge->start() : edge->end(); }

blend_edge const* blend_edge::continuation(blend_end edge_end) const {
  blend_end const end = sense == REVERSED ? opposite(edge_end) : edge_end;
  blend_edge const* const next = neighbour(end);
  // A single edge that goes right round is its own neighbour, which is not a continuation.
  return next == this || corner(end) ? nullptr : next;
}

bool blend_edge::follows(blend_edge const* other, bool forward) const {
  if (!other || other->seq != seq) return false;
  blend_edge const* current = this;
  // The edge itself is tested before any step, so it follows itself in both directions; a ring is
  // walked once at most.
  do {
    if (current == other) return true;
    current = current->neighbour(forward ? at_end : at_start);
  } while (current && current != this);
  return false;
}

bl_end_condition blend_edge::start_cond(bool at_end) const {
  if (neighbour(end_from_flag(!at_end))) return bl_end_closed;
  blend_node const* node = seq->node(end_from_flag(!at_end));
  if (!node) return bl_end_open;
  // A split node also answers bl_end_mitred, as only a patch is told apart.
  return node->kind == bl_node_patch ? bl_end_vertex_blend : bl_end_mitred;
}

bl_end_condition blend_edge::start_cond_actual(bool at_end) const {
  blend_edge const* last = last_between_same_faces(this, at_end);
  return last ? last->start_cond(at_end) : bl_end_closed;
}

bool blend_edge::start_special_endcap(bool at_end) const {
  return endcap(end_from_flag(!at_end)) != bl_endcap_none ||
         adjoining_endcap(*this, end_from_flag(!at_end)) != bl_endcap_none;
}

bool blend_edge::start_twoface_endcap(bool at_end) const {
  return endcap(end_from_flag(!at_end)) == bl_endcap_two_face ||
         adjoining_endcap(*this, end_from_flag(!at_end)) == bl_endcap_two_face;
}

bool blend_edge::start_nointercept_endcap(bool at_end) const {
  return endcap(end_from_flag(!at_end)) == bl_endcap_no_intercept;
}

// Left and right are those of the sequence: when it runs against the edge, its left is the edge's
// right side.
COEDGE* blend_edge::left_coedge(bool right) const { return side_coedge(edge, right == sense ? left_side : right_side); }

FACE* blend_edge::left_face(bool right) const {
  COEDGE const* coedge = left_coedge(right);
  return coedge ? coedge->face() : nullptr;
}

COEDGE* blend_edge::left_coedge_actual(bool backward, bool right) const {
  blend_edge const* last =
      one_blend_serves_edges_between_the_same_faces() ? last_between_same_faces(this, !backward) : nullptr;
  // A full ring between the same faces yields no last edge, and then this edge's own coedge
  // serves.
  return (last ? last : this)->left_coedge(right);
}

bool blend_edge::pattern_compatible() const {
  return std::ranges::none_of(seq->edges(), [](blend_edge const* member) {
    return is_pattern_member(member->edge) || is_pattern_member(member->start_endcap_ent) ||
           is_pattern_member(member->end_endcap_ent);
  });
}

std::vector<blend_edge*> blend_seq::edges() const {
  std::vector<blend_edge*> chain;
  // A chain stops at a null `next`, a ring on coming back to `first`, so each edge is listed once.
  for (blend_edge* edge = first; edge; edge = edge->next == first ? nullptr : edge->next) chain.push_back(edge);
  return chain;
}

blend_edge* blend_seq::find_edge(EDGE const* edge) const {
  for (blend_edge* member = first; member; member = member->next == first ? nullptr : member->next) {
    if (member->edge == edge) return member;
  }
  return nullptr;
}

bool blend_seq::closed() const {
  return periodic() || (first && last && first->vertex(at_start) == last->vertex(at_end));
}

bool blend_seq::needs_reorder() const {
  auto const blocks = [](blend_node const* node) { return node && node->kind != bl_node_split; };
  // A patch or mitre at either end rules reordering out, whereas a split does not. After that the
  // attribute of the first edge speaks for the whole sequence.
  if (!first || blocks(start_node) || blocks(end_node)) return false;
  ATTRIB_FFBLEND* att = find_ffblend_attrib(first->edge);
  return att && att->needs_reorder();
}

bool blend_seq::is_sequence_attrib(ATTRIB_BLEND* att) const { return graph->find_sequence(att) == this; }

void blend_seq::visit_sequence(blend_sequence_visitor* visitor) const {
  if (!visitor || !visitor->visit_blend_seq(this)) return;
  for (blend_edge const* edge : edges()) {
    if (!visitor->visit_blend_edge(edge)) return;
  }
}

void blend_seq::reverse() {
  // edges() has collected the chain beforehand. Walking the live links instead would go wrong,
  // because turn_round() swaps `next` and `prev` under the walk.
  for (blend_edge* edge : edges()) turn_round(*edge);
  // A ring keeps its first edge; only a chain has ends to exchange.
  if (!last) return;

  // Both predecessors are looked up before any link changes, since the lookup follows the links.
  // Each then has to name the opposite flag, as the same end gets a new name. If the two ends of
  // this sequence are alone at one node, the start links to the end and the end to the start;
  // after both flips and the swap below they still do.
  blend_seq_end const before_start = start_node ? start_prev_seq() : blend_seq_end();
  blend_seq_end const before_end = end_node ? end_prev_seq() : blend_seq_end();
  flip_seq_end_end(before_start);
  flip_seq_end_end(before_end);
  for (blend_node* node : {start_node, end_node}) {
    // Where the two nodes differ, an unchanged `first_end` would name the end that lies at the
    // other node.
    if (node && node->first_end.seq == this) node->first_end.end = !node->first_end.end;
  }
  std::swap(first, last);
  std::swap(start_node, end_node);
  std::swap(start_link, end_link);
}

std::vector<blend_seq_end> blend_node::ends() const { return ring_from(first_end); }

// The option is read once, so the graph keeps to one arrangement of attribute sets for its whole
// life.
blend_graph::blend_graph() : per_seq(blnd_process_graphs.on()) {}

blend_graph::~blend_graph() = default;

blend_seq* blend_graph::make_seq() {
  blend_seq& seq = seq_store_.emplace_back();
  seq.graph = this;
  seq.next = std::exchange(seqs, &seq);
  return &seq;
}

blend_node* blend_graph::make_node(VERTEX* vertex, blend_node_kind kind) {
  blend_node& node = node_store_.emplace_back();
  node.vertex = vertex;
  node.kind = kind;
  node.graph = this;
  node.next = std::exchange(nodes, &node);
  return &node;
}

blend_edge* blend_graph::make_edge(blend_seq* seq, EDGE* edge, relative_sense sense) {
  // A second blend edge for the same EDGE takes over its place in the index, though the earlier
  // one stays in the store. `first` and `last` of the sequence are left for the caller to set.
  return edge_index_[edge] = &edge_store_.emplace_back(seq, edge, sense);
}

blend_edge* blend_graph::find_edge(EDGE const* edge) const {
  auto const found = edge_index_.find(edge);
  return found == edge_index_.end() ? nullptr : found->second;
}

blend_edge* blend_graph::find_edge(ATTRIB_BLEND* att) const {
  if (auto const* edge_blend = entity_cast<ATTRIB_FFBLEND>(att)) {
    return edge_blend->blended_edge() ? find_edge(edge_blend->blended_edge()) : nullptr;
  }
  if (auto const* vertex_blend = entity_cast<ATTRIB_VBLEND>(att)) {
    // Of the vertex blends only these two kinds belong to a sequence, namely that of the first
    // edge at the vertex which the graph knows.
    if (vertex_blend->bl_v_prop() != bl_v_bi_blend && vertex_blend->bl_v_prop() != bl_v_roll_on) return nullptr;
    for (EDGE const* edge : edges_of(att->owner())) {
      if (blend_edge* found = find_edge(edge)) return found;
    }
  }
  auto const* entity_blend = entity_cast<ATT_BL_ENT_ENT>(att);
  bl_parent_seq_info const* parent = entity_blend ? entity_blend->parent_seq() : nullptr;
  // An entity blend leads back to the edge recorded as its parent, unless that record comes from a
  // retry.
  return parent && !parent->from_retry ? parent->seq_edge : nullptr;
}

blend_node* blend_graph::find_vertex(VERTEX const* vertex) const {
  // The newest node comes first, so it is the one found if several share the vertex.
  blend_node* node = nodes;
  while (node && node->vertex != vertex) node = node->next;
  return node;
}

blend_seq* blend_graph::find_sequence(ATTRIB_BLEND* att) const {
  blend_edge const* edge = find_edge(att);
  return edge ? edge->seq : nullptr;
}

blend_edge* current_blend_edge(EDGE const* edge) {
  return edge && current_blend_graph() ? current_blend_graph()->find_edge(edge) : nullptr;
}

bool vb_at_end(blend_edge* edge, bool at_start) {
  if (!edge) return false;
  // `at_start` refers to the EDGE. For a REVERSED edge its start is the sequence's end, so true
  // gives at_end; for a FORWARD one true gives at_start.
  blend_end const sequence_end = at_start == (edge->sense == REVERSED) ? at_end : blend_end::at_start;
  if (edge->neighbour(sequence_end)) return false;
  blend_node const* const node = edge->seq->node(sequence_end);
  return node && node->kind == bl_node_patch;
}

blseq_thread_ctx::blseq_thread_ctx() = default;
blseq_thread_ctx::~blseq_thread_ctx() = default;
void blseq_thread_ctx::clear() { graph.reset(); }
// Releasing gives up the graph without destroying it, so none of its destructors run, unlike in
// clear().
void blseq_thread_ctx::clear_no_dtors() { std::ignore = graph.release(); }

}  // namespace qel
