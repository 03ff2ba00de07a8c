/*
 * Cuts a sequence of blended edges in two after a given edge, and gives both parts their share of
 * a variable radius. The radius laws are divided first, while the links between the edges are
 * still whole, as that step walks along them; the edges are unlinked after that, and the parts
 * meet at a new node. Parts and whole take their parameters from a curve built through their
 * edges, so laws and curve must run in the same direction.
 */
#include "blnd/blend_stage1/src/sequence_splitting.hpp"

#include <memory>
#include <utility>

#include "blnd/blend_attrib/var_blend.hpp"
#include "blnd/blend_stage1_geom_var/edge_chain_curve.hpp"
#include "blnd/blend_stage1_graph/blend_graph.hpp"
#include "blnd/blend_util_init/blend_options.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/blend_surfaces/var_radius.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/model/topology.hpp"

namespace qel {

namespace {

constexpr int repeat_limit_after_split = 3;

// The radius laws of a blend; there is a right one only when the two sides differ.
struct radius_pair {
  std::unique_ptr<var_radius> left;
  std::unique_ptr<var_radius> right;

  void calibrate(QELinterval const& range) {
    left->calibrate(range);
    if (right) right->calibrate(range);
  }
  void reverse() {
    left->reverse();
    if (right) right->reverse();
  }
  radius_pair copy() const { return {left->copy(), right ? right->copy() : nullptr}; }
};

// Consecutive edges of a sequence, in the direction of a defining curve.
struct edge_run {
  blend_edge* from;
  blend_edge* to;
  bool forward;

  // The walk ends just if the last edge can be reached in this direction; make_cal_crv_from_seq
  // and split_var_rad_seq ask follows() before they come here.
  std::vector<blend_edge*> edges() const {
    std::vector<blend_edge*> run{from};
    while (run.back() != to) run.push_back(run.back()->neighbour(forward ? at_end : at_start));
    return run;
  }
  CURVE* make_curve() const { return make_cal_crv_from_seq(from->seq, from, to, forward); }
};

// In the direction of the defining curve. The left one is null on failure.
radius_pair radii_of(ATTRIB_VAR_BLEND const& att) {
  radius_pair radii{att.make_radius_object(), nullptr};
  if (!radii.left) return {};
  if (second_radii_move_to_new_curves() && att.two_radii()) {
    radii.right = att.make_radius_object(blend_right);
    if (!radii.right) return {};
  }
  if (att.reversed()) radii.reverse();
  return radii;
}

// Where `after` ends, on the defining curve.
double split_param(ATTRIB_VAR_BLEND const& att, blend_edge const& after) {
  QELinterval const range = att.base_v_range();
  // With a range from 2 to 5 and the version switch off, a blend that runs with its curve is cut
  // at 5; a reversed one takes 2 and, as its parameters are negated, gives -2.
  bool const at_edge_start = split_radii_follow_their_defining_curve() ? after.sense : att.reversed();
  double const t = at_edge_start ? range.start_pt() : range.end_pt();
  return att.reversed() ? -t : t;
}

// Makes a blend of its own of the run, with these radii.
bool make_independent(edge_run const& run, radius_pair radii) {
  geometry_use<CURVE> const calibration(run.make_curve());
  if (!calibration.get()) return false;
  bool const own_range = run.from == run.to && !split_radii_follow_their_defining_curve();
  radii.calibrate(own_range ? run.from->edge->param_range() : calibration->equation().param_range());
  // The curve of a single edge runs with the edge, whichever way the run goes.
  if (run.from == run.to && run.from->sense == run.forward) radii.reverse();
  // Members of one run may lie against the curve, so a reversed copy is kept beside the laws and
  // the one that suits the member is chosen.
  radius_pair backwards = radii.copy();
  backwards.reverse();

  for (blend_edge const* edge : run.edges()) {
    ATTRIB_VAR_BLEND* att = find_var_ffblend_attrib(edge->edge);
    if (!att) break;
    att->set_new_sequence(run.from->edge, run.to->edge, calibration.get());
    radius_pair const& own = att->reversed() ? backwards : radii;
    att->set_radius(own.left.get(), own.right.get());
  }
  return true;
}

// Hands the edges up to `after`, and the place at the start node, to a new sequence.
blend_seq* detach_head(blend_seq* seq, blend_edge* after) {
  blend_seq* head = seq->graph->make_seq();
  head->first = seq->first;
  head->start_node = seq->start_node;
  for (blend_edge* edge = seq->first; edge != after->next; edge = edge->next) edge->seq = head;
  if (!head->start_node) return head;

  // The head takes the old sequence's place among the ends at the start node: what pointed to the
  // old start must now point to the head's, in the link of the end before it and in the node's
  // first_end alike.
  blend_seq_end const old_start{seq, false};
  blend_seq_end const new_start{head, false};
  if (blend_seq_end const previous = find_prev(old_start); previous.seq) previous.link() = new_start;
  head->start_link = seq->start_link;
  if (head->start_node->first_end == old_start) head->start_node->first_end = new_start;
  return head;
}

}  // namespace

blend_seq* blend_seq::split(blend_edge* after) {
  if (!after->next) return nullptr;
  split_var_rad_seq(this, after);

  // For edges A, B, C, D cut after B, the head gets A and B and this sequence keeps C and D. A
  // periodic sequence stays one: it is opened, runs from after->next round to after, and is itself
  // the answer.
  blend_seq* head = periodic() ? this : detach_head(this, after);
  head->last = after;
  first = std::exchange(after->next, nullptr);
  first->prev = nullptr;

  blend_node* node = graph->make_node(after->vertex(at_end),
                                      split_sequences_meet_at_a_node_of_their_own() ? bl_node_split : bl_node_mitre);
  head->end_node = start_node = node;
  // The two ends at the new node link to each other, so going round the node from either one comes
  // back to it.
  head->end_link = {this, false};
  node->first_end = start_link = {head, true};

  if (blnd_process_graphs.on() && atts) {
    ENTITY_LIST& all = *atts->all_atts;
    head->set_imp_atts(all, repeat_limit_after_split);
    if (head != this) set_imp_atts(all, repeat_limit_after_split);
  }
  return head;
}

void split_var_rad_seq(blend_seq* seq, blend_edge* after) {
  ATTRIB_VAR_BLEND* att = seq && after && after->next ? find_var_ffblend_attrib(after->edge) : nullptr;
  if (!att) return;
  bool const along = !split_radii_follow_their_defining_curve() || after->sense == att->reversed();
  edge_run const whole{seq->find_edge(att->edge_seq_start()), seq->find_edge(att->edge_seq_end()), along};
  if (!whole.from || !whole.to || !whole.from->follows(whole.to, along)) return;

  // The two edges at the cut, in the direction of the defining curve.
  blend_edge* before_cut = along ? after : after->next;
  blend_edge* beyond_cut = along ? after->next : after;
  std::vector<blend_edge*> const edges = whole.edges();
  if (before_cut == whole.to || std::ranges::find(edges, before_cut) == edges.end()) return;

  radius_pair radii = radii_of(*att);
  if (!radii.left) return;
  geometry_use<CURVE> const calibration(whole.make_curve());
  if (!calibration.get()) return;
  // Members are moved to the whole run's curve before split_param reads the range, and the laws
  // are calibrated to the same curve, so that the cut and the laws share one parameter.
  for (blend_edge const* edge : edges) {
    ATTRIB_VAR_BLEND* member = find_var_ffblend_attrib(edge->edge);
    if (member) member->set_new_sequence(whole.from->edge, whole.to->edge, calibration.get());
  }
  radii.calibrate(calibration->equation().param_range());

  double const t = split_param(*att, *after);
  var_radius::halves left = radii.left->split(t);
  var_radius::halves right = radii.right ? radii.right->split(t) : var_radius::halves();
  if (!left.first || (radii.right && !right.first)) return;
  if (make_independent({whole.from, before_cut, along}, {std::move(left.first), std::move(right.first)})) {
    make_independent({beyond_cut, whole.to, along}, {std::move(left.second), std::move(right.second)});
  }
}

CURVE* make_cal_crv_from_seq(blend_seq* seq, blend_edge* from, blend_edge* to, bool forward) {
  if (!seq || !from || !to || !from->follows(to, forward)) return nullptr;
  ENTITY_LIST edges;
  for (blend_edge const* edge : edge_run{from, to, forward}.edges()) edges.add(edge->edge);
  edge_chain_curve const chain = smooth_edges_to_curve(edges);
  // If the chain was built from its other end, the curve runs against the wanted direction and is
  // negated. A single edge is left alone, so its curve runs with the edge whatever forward says.
  if (chain.geometry && edges.count() > 1 && chain.first != from->edge) chain.geometry->equation_for_update().negate();
  return chain.geometry;
}

}  // namespace qel
