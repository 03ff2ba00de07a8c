// How the blended edges of one stage-one run hang together.
//
// A sequence is a chain or ring of edges along which one blend runs on; a node is a vertex where sequences end in a
// vertex blend, a mitre or a split. "Start", "end", "left" and "right" are as seen travelling along the sequence.
//
// Ownership: the graph owns every sequence, node and blend edge, which are made only by its `make_` functions and live
// as long as it does. All the links between them are plain pointers that may be rewired freely. Each of the graph, its
// sequences and its nodes owns its attribute set.
#pragma once

#include <deque>
#include <memory>
#include <span>
#include <unordered_map>
#include <vector>

#include "blnd/blend_stage1_graph/graph_attributes.hpp"
#include "blnd/blend_util_init/blend_enums.hpp"
#include "kernel/base/opt_ref.hpp"
#include "kernel/base/vector.hpp"
#include "kernel/model/sense.hpp"

namespace qel {

class ATTRIB_BLEND;
class COEDGE;
class EDGE;
class ENTITY;
class FACE;
class VERTEX;
class blend_edge;
class blend_graph;
class blend_node;
class blend_seq;

// One end of a sequence. The ends that meet at a node form a ring through their links.
struct blend_seq_end {
  blend_seq* seq = nullptr;
  bool end = false;  // The sequence's end rather than its start.

  bool operator==(blend_seq_end const&) const = default;
  // The next sequence end at the same node.
  blend_seq_end& link() const;
};

// The member of the given end's ring whose link names it; no sequence when the ring is broken.
blend_seq_end find_prev(blend_seq_end end);
// Makes the link stored at this end name the other end of the sequence that it names.
void flip_seq_end_end(blend_seq_end end);

enum bl_endcap_code { bl_endcap_none = 0, bl_endcap_two_face = 1, bl_endcap_no_intercept = 3 };

class blend_edge {
 public:
  // Points of the spine, in the direction of the EDGE. A null direction is one that is not set.
  struct sampled_spine_data {
    std::vector<QELposition> samples;
    QELunit_vector start_dir;
    QELunit_vector end_dir;

    int n_samples() const { return static_cast<int>(samples.size()); }
    void set_sample_data(std::span<QELposition const> points, opt_ref<QELunit_vector const> start,
                         opt_ref<QELunit_vector const> end);
    bool start_dir_set() const { return !same_vector(start_dir, null_unitvec); }
    bool end_dir_set() const { return !same_vector(end_dir, null_unitvec); }
  };

  blend_edge(blend_seq* seq, EDGE* edge, relative_sense sense) : edge(edge), sense(sense), seq(seq) {}

  EDGE* const edge;
  relative_sense sense;       // REVERSED when the sequence runs against the edge.
  bool start_corner = false;  // The neighbour at that end does not continue tangentially.
  bool end_corner = false;
  bl_endcap_code start_endcap = bl_endcap_none;
  bl_endcap_code end_endcap = bl_endcap_none;
  ENTITY* start_endcap_ent = nullptr;
  ENTITY* end_endcap_ent = nullptr;
  blend_edge* prev = nullptr;
  blend_edge* next = nullptr;
  sampled_spine_data spine_data;
  blend_seq* seq;

  blend_edge* neighbour(blend_end end) const { return end == at_end ? next : prev; }
  bool corner(blend_end end) const { return end == at_end ? end_corner : start_corner; }
  bl_endcap_code endcap(blend_end end) const { return end == at_end ? end_endcap : start_endcap; }
  ENTITY* endcap_ent(blend_end end) const { return end == at_end ? end_endcap_ent : start_endcap_ent; }
  void set_endcap(blend_end end, bl_endcap_code code, ENTITY* entity);
  VERTEX* vertex(blend_end end) const;
  // What goes on smoothly past that end of the EDGE, or null.
  blend_edge const* continuation(blend_end edge_end) const;

  // Whether `other` is this edge or is reached from it in the given direction.
  bool follows(blend_edge const* other, bool forward) const;

  bl_end_condition start_cond(bool at_end) const;
  // The same beyond any neighbours that lie between the same two faces as this edge.
  bl_end_condition start_cond_actual(bool at_end) const;

  // The first two also ask the neighbour at that end.
  bool start_special_endcap(bool at_end) const;
  bool start_twoface_endcap(bool at_end) const;
  bool start_nointercept_endcap(bool at_end) const;

  // The left coedge is the one that runs with the sequence.
  COEDGE* left_coedge(bool right) const;
  FACE* left_face(bool right) const;
  // The left coedge of the last edge, towards the start (`backward`) or the end, that lies between the same two faces.
  COEDGE* left_coedge_actual(bool backward, bool right) const;

  // False when any edge or end-cap entity of the sequence is a member of a pattern.
  bool pattern_compatible() const;
};

// Each visit answers whether to go on.
class blend_sequence_visitor {
 public:
  virtual ~blend_sequence_visitor() = default;
  virtual bool visit_blend_seq(blend_seq const*) { return true; }
  virtual bool visit_blend_edge(blend_edge const*) { return true; }
};

class blend_seq {
 public:
  blend_edge* first = nullptr;
  blend_edge* last = nullptr;        // Null when the edges form a ring.
  blend_node* start_node = nullptr;  // Null at an open end.
  blend_node* end_node = nullptr;
  blend_seq_end start_link;
  blend_seq_end end_link;
  blend_seq* next = nullptr;
  blend_graph* graph = nullptr;
  std::unique_ptr<graph_impl_atts> atts;         // Only when the graph keeps one set for each sequence.
  std::vector<EDGE const*> far_edges;            // On which its ball rests, where a face is too narrow for that.
  std::vector<EDGE const*> edges_not_to_cut_at;  // The same, if each edge has a ball of its own.

  // The edges from `first` to the end, or once round.
  std::vector<blend_edge*> edges() const;
  blend_node* node(blend_end end) const { return end == at_end ? end_node : start_node; }

  blend_edge* find_edge(EDGE const* edge) const;
  bool periodic() const { return !last && !start_node && !end_node; }
  // Whether it is a single edge that goes right round.
  bool is_closed_edge() const { return !last && edges().size() == 1; }
  // Whether the sequence is periodic, or ends at the vertex where it starts.
  bool closed() const;
  bool needs_reorder() const;
  bool is_sequence_attrib(ATTRIB_BLEND* att) const;
  blend_seq_end start_prev_seq() { return find_prev({this, false}); }
  blend_seq_end end_prev_seq() { return find_prev({this, true}); }
  void visit_sequence(blend_sequence_visitor* visitor) const;

  void reverse();
  // Cuts between `after` and its successor and puts a node there. Answers the sequence that now ends with `after`,
  // which is this one only if it was a ring; null, with nothing changed, when there is no successor.
  blend_seq* split(blend_edge* after);
  void set_imp_atts(ENTITY_LIST& all, int limit);
};

enum blend_node_kind { bl_node_patch = 0, bl_node_mitre = 1, bl_node_split = 2 };

class blend_node {
 public:
  VERTEX* vertex = nullptr;
  blend_node_kind kind = bl_node_patch;
  blend_seq_end first_end;
  blend_node* next = nullptr;
  blend_graph* graph = nullptr;
  std::unique_ptr<graph_impl_atts> atts;  // Only when the graph keeps one set for each node.

  // The ends of sequences round the node, from `first_end`.
  std::vector<blend_seq_end> ends() const;
  void set_imp_atts(ENTITY_LIST& all, int limit);
};

class blend_graph {
 public:
  blend_graph();
  blend_graph(blend_graph const&) = delete;
  blend_graph& operator=(blend_graph const&) = delete;
  ~blend_graph();

  blend_seq* seqs = nullptr;  // Newest first, as are the nodes.
  blend_node* nodes = nullptr;
  std::unique_ptr<graph_impl_atts> atts;
  bool const per_seq;  // Sequences and nodes keep attribute sets of their own.

  // A new sequence or node goes to the head of its list; a new edge is not linked to any other.
  blend_seq* make_seq();
  blend_node* make_node(VERTEX* vertex, blend_node_kind kind);
  blend_edge* make_edge(blend_seq* seq, EDGE* edge, relative_sense sense);

  blend_edge* find_edge(EDGE const* edge) const;
  blend_edge* find_edge(ATTRIB_BLEND* att) const;
  blend_node* find_vertex(VERTEX const* vertex) const;
  blend_seq* find_sequence(ATTRIB_BLEND* att) const;

  // `all` is the run's list of attributes, and must outlive the graph.
  void set_imp_atts(ENTITY_LIST& all, int limit);
  // The set that serves a sequence or node; the graph's own for null, or when it keeps only the one.
  graph_impl_atts* imp_atts(blend_seq const* seq = nullptr) const;
  graph_impl_atts* imp_atts(blend_node const* node) const;
  ENTITY_LIST* all_imp_atts() const { return atts->all_atts; }
  void clear_all_atts() const;

 private:
  std::deque<blend_seq> seq_store_;
  std::deque<blend_node> node_store_;
  std::deque<blend_edge> edge_store_;
  std::unordered_map<EDGE const*, blend_edge*> edge_index_;
};

inline blend_seq_end& blend_seq_end::link() const { return end ? seq->end_link : seq->start_link; }

// Null when the edge is in no sequence, or there is no graph.
blend_edge* current_blend_edge(EDGE const* edge);

// Whether a vertex blend closes that end of the blend edge's own edge.
bool vb_at_end(blend_edge* edge, bool at_start);

}  // namespace qel
