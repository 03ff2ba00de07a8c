// Opening a run of stage one.
#include <algorithm>

#include "blnd/blend_attrib/const_chamfer.hpp"
#include "blnd/blend_attrib/const_round.hpp"
#include "blnd/blend_attrib/legacy_attributes.hpp"
#include "blnd/blend_attrib/var_blend.hpp"
#include "blnd/blend_attrib_entent/entity_blend.hpp"
#include "blnd/blend_stage1/mergeable_vertices.hpp"
#include "blnd/blend_stage1/sheet_orientation.hpp"
#include "blnd/blend_stage1/src/stage_one_checks.hpp"
#include "blnd/blend_stage1/src/tip_ball.hpp"
#include "blnd/blend_stage1/src/touching_edges.hpp"
#include "blnd/blend_stage1/stage_one_frame.hpp"
#include "blnd/blend_stage1/stage_one_record.hpp"
#include "blnd/blend_stage1_geom_var/sequence_preprocessing.hpp"
#include "blnd/blend_stage1_graph/graph_building.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/support_entity.hpp"
#include "blnd/blend_util_init/blend_context.hpp"
#include "blnd/blend_util_init/blend_debug.hpp"
#include "blnd/blend_util_init/blend_options.hpp"
#include "blnd/blend_util_init/trace_items.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/geometry/curve.hpp"
#include "kernel/model/copy.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/save_restore.hpp"
#include "kernel/topology/adjacency.hpp"

namespace qel {

namespace {

// Returns before walking the list unless tracing is at the given level. Removed entries keep their
// slot and are printed as such; they must be recognised before their owner is asked for.
void trace_owners(ENTITY_LIST const& atts, unsigned level) {
  if (!blend1_module_header.at_least(level)) return;
  orvo_printf("\n\towners of %d entities given are", atts.count());
  for (int i = 0; i < atts.count(); ++i) {
    if (atts[i] == LIST_ENTRY_DELETED) {
      orvo_printf("\n\t%d LIST_ENTRY_DELETED", i);
    } else {
      ENTITY const* owner = atts[i]->owner();
      debug_items(debug_file_ptr, "\n\t\t", i, " ", owner ? owner->type_name() : "null", " ", owner, "\tatt is ",
                  atts[i]);
    }
  }
}

void trace_blank(char const* title, BODY const* blank) {
  QEL_TRACE_ITEMS(
      blend1_module_header, 40, title, [&](FILE* file) { debug_entity(blank, file); }, "\n!!!!\n\n");
}

void forget_faces(ATTRIB_FFBLEND* blend) {
  blend->set_left_face(nullptr);
  blend->set_right_face(nullptr);
}

// Converts the two older kinds of attribute. Null means that the attribute needs no conversion.
ATTRIB_BLEND* present_form_of(ENTITY const* att) {
  if (auto const* chamfer = entity_cast<ATTRIB_CHAMFER>(att)) return convert_chamfer(chamfer);
  if (auto const* round = entity_cast<ATTRIB_ROUND>(att)) return convert_round(round);
  return nullptr;
}

// Each edge is checked before its blend is converted, so an unsuitable edge raises an error first.
// The same-face test is off, which lets through an edge with one face on both sides, such as a
// blend on a seam.
void bring_to_working_form(ENTITY_LIST& atts) {
  for (ENTITY* att : atts) {
    if (EDGE* edge = entity_cast<EDGE>(att->owner())) check_blend_edge(edge, false);
    if (ATTRIB_BLEND* converted = present_form_of(att)) {
      atts.add(converted);
      atts.remove(att);
    } else if (auto* blend = entity_cast<ATTRIB_FFBLEND>(att)) {
      forget_faces(blend);
    }
  }
}

FACE* face_of_edge(EDGE const* edge) { return edge && edge->coedge() ? edge->coedge()->face() : nullptr; }

// Tries the first support as a face, then the second, and last a face beside the first support
// when that is an edge. Null if none of these gives a face.
FACE* face_under(ATT_BL_ENT const* blend) {
  support_entity const* first = blend ? blend->support_chain() : nullptr;
  if (!first) return nullptr;
  if (FACE* face = entity_cast<FACE>(first->entity)) return face;
  if (FACE* face = first->next() ? entity_cast<FACE>(first->next()->entity) : nullptr) return face;
  return face_of_edge(entity_cast<EDGE>(first->entity));
}

// Also notes how the faces of the blank are sided.
BODY* find_blank(blend1_data& data) {
  // The first attribute with an owner decides, and the rest are not looked at. A list in which
  // none has an owner counts as an empty sequence.
  for (ENTITY const* att : data.att_list) {
    ENTITY const* owner = att->owner();
    if (!owner) continue;
    if (auto const* edge = entity_cast<EDGE>(owner)) {
      data.set_bbf_data(face_of_edge(edge));
    } else if (auto const* vertex = entity_cast<VERTEX>(owner)) {
      data.set_bbf_data(face_of_edge(vertex->edge()));
    } else if (is_BODY(owner)) {
      data.set_bbf_data(face_under(entity_cast<ATT_BL_ENT>(att)));
    } else {
      sys_error(BL_NON_EDVERT);
    }
    return get_owning_body(owner);
  }
  sys_error(BL_EMPTY_SEQUENCE);
}

// Null when there is no sequence and also when there are several.
blend_seq* only_sequence(blend_graph const& graph) { return graph.seqs && !graph.seqs->next ? graph.seqs : nullptr; }

// One edge qualifies at once. Several qualify only under the version switch, and only if every
// edge has the same left and right face as the first.
bool runs_between_two_faces(blend_seq const& seq) {
  if (seq.first == seq.last) return true;
  return sequences_of_several_edges_may_encircle_a_support() &&
         std::ranges::all_of(seq.edges(), [&](blend_edge const* edge) {
           return edge->left_face(/*right=*/false) == seq.first->left_face(/*right=*/false) &&
                  edge->left_face(/*right=*/true) == seq.first->left_face(/*right=*/true);
         });
}

// Walks the edges in list order, carrying the vertex where the next one must join. For AB, BC, CA
// the joints are B, C and A, so the order is good; for AB, CD, BC the first two share no vertex,
// so it is not. A list with anything but constant rounds on edges answers false and is left alone.
// At least two entries are needed.
bool rounds_out_of_chain_order(ENTITY_LIST const& atts) {
  std::vector<EDGE const*> edges;
  for (ENTITY const* att : atts) {
    auto const* round = entity_cast<ATTRIB_CONST_ROUND>(att);
    if (!round || !round->blended_edge()) return false;
    edges.push_back(round->blended_edge());
  }
  VERTEX const* joint = ends_at(edges[0], edges[1]->start()) ? edges[1]->start() : edges[1]->end();
  if (!ends_at(edges[0], joint)) return true;
  for (EDGE const* edge : std::span(edges).subspan(1)) {
    if (!ends_at(edge, joint)) return true;
    joint = edge->other_vertex(joint);
  }
  return false;
}

// Replaces the list by the blends in the order of the ring. Two or fewer are always in order. A
// ring of up to 10 blends is listed forwards, and one of 11 or more backwards.
void put_ring_in_chain_order(ENTITY_LIST& atts, blend_seq const& ring) {
  constexpr int longest_made_forwards = 10;
  if (atts.iteration_count() <= 2 || !rounds_out_of_chain_order(atts)) return;
  ENTITY_LIST ordered;
  for (blend_edge const* edge : ring.edges()) ordered.add(find_ffblend_attrib(edge->edge));
  // The ring must account for every blend, or the exchange would drop some from the list.
  if (ordered.count() != atts.iteration_count()) return;
  if (ordered.count() > longest_made_forwards) ordered.reverse();
  atts = std::move(ordered);
}

void repair_graph(blend1_data& data, std::unique_ptr<blend_graph>& graph) {
  blend_seq const* seq = only_sequence(*graph);
  // The repair for an encircled support is tried only on a graph with a single sequence; the one
  // for seams is tried on every graph.
  if (seq && graph->nodes && runs_between_two_faces(*seq)) fix_closed_non_periodic1(data, graph);
  fix_closed_non_periodic2(data, graph);
  // Read again, because either repair may have replaced the graph that owned the old sequence.
  seq = graph ? only_sequence(*graph) : nullptr;
  if (seq && seq->periodic()) put_ring_in_chain_order(data.att_list, *seq);
}

// False as soon as a blend is of another kind or has a different curve from the ones before it.
bool share_one_defining_curve(ENTITY_LIST const& atts) {
  CURVE const* shared = nullptr;
  for (ENTITY* att : atts) {
    auto* blend = entity_cast<ATTRIB_VAR_BLEND>(att);
    if (!blend || (shared && blend->def_curve() != shared)) return false;
    shared = blend->def_curve();
  }
  return true;
}

void prepare_holdline_sequence(blend_seq const& seq, ENTITY_LIST const& atts) {
  // Under the version switch, blends with differing curves are left as they are.
  if (holdlines_need_one_defining_curve() && !share_one_defining_curve(atts)) return;
  ATTRIB_VAR_BLEND* leader = find_var_ffblend_attrib(seq.first->edge);
  if (!leader) return;
  // The leader's curve may be that of an edge of the blank, so it is a copy that is reversed.
  geometry_use const defining(leader->reversed() ? make_curve(*leader->def_curve()->trans_curve(NULL_REF, true))
                                                 : leader->def_curve());
  // A ring has no last edge, so the one before the first closes it.
  EDGE* last = (seq.last ? seq.last : seq.first->prev)->edge;
  for (ENTITY* att : atts) {
    if (auto* blend = entity_cast<ATTRIB_VAR_BLEND>(att))
      blend->set_new_sequence(seq.first->edge, last, defining.get());
  }
}

void prepare_sequences(blend_graph const& graph, bool pre_process) {
  for (blend_seq* seq = graph.seqs; seq; seq = seq->next) {
    ENTITY_LIST const& atts = graph.imp_atts(seq)->pending;
    // A holdline sequence never goes through the general pre-processing, even if that was asked
    // for.
    if (holdline_blend_sequence(atts)) {
      prepare_holdline_sequence(*seq, atts);
    } else if (pre_process && bl_new_def.count() > 0) {
      blend_pre_process_seq(seq);
    }
  }
}

// The sheet starts without faces and is placed like the blank.
BODY* empty_sheet_for(BODY const* blank) {
  BODY* sheet = new BODY;
  place_like(sheet, blank);
  return sheet;
}

}  // namespace

// Begins a run that conclude_blend_one or abandon_blend_one ends. Everything that changes edges by
// parting or merging comes before the graph is parsed, because the graph describes the edges as
// they then are. The result is a new, empty sheet body, or null if the sheets can't be oriented.
BODY* initialise_blend_one(blend1_data& data, bool pre_process) {
  std::unique_ptr<blend_graph>& graph = blend_context().blseq.graph;
  // Convexities and the graph left from an earlier run may describe edges that have since changed.
  bl_edge_clear_cvxty_attribs();
  graph.reset();
  QEL_TRACE(blend1_module_header, 10, "\n\ninitialise_blend_one:");
  trace_owners(data.att_list, 10);
  // An unfinished earlier run is only traced; the record is initialised again all the same.
  if (data.initialised) {
    QEL_TRACE(blend1_module_header, 10, "\ncall to conclude_blend_one has not occurred\n\tcleanup and continue");
  }
  data.initialize();

  bring_to_working_form(data.att_list);
  // Counted after conversion but before edges are parted or merged, so the list may later differ
  // from this number.
  data.num_initial_atts = data.att_list.count();
  if (data.num_initial_atts == 0) sys_error(BL_EMPTY_SEQUENCE);
  QEL_TRACE(blend1_module_header, 30, "\nafter processing pre-1.6 blends:");
  trace_owners(data.att_list, 30);
  for (ATTRIB_BLEND* att : data.att_list.array<ATTRIB_BLEND>()) {
    att->set_sheet_face(nullptr);
    att->lift_suspension();
  }

  ENTITY_LIST edges;
  for (ENTITY const* att : data.att_list) edges.add(entity_cast<EDGE>(att->owner()));
  // Blends not on an edge add no edge to orient.
  if (!orient_sheets(edges, data.reversed_faces)) {
    QEL_TRACE(blend1_module_header, 10, "\nUnable to orient double-sided sheet faces");
    return nullptr;
  }
  if (edges_that_touch_a_blended_one_are_parted()) part_touching_edges(data.att_list);
  bl_merge(data.att_list);
  part_edges_at_tips(data.att_list);
  // Looked up only after the merge, when the attributes have the owners they will keep for the
  // parsing.
  BODY const* blank = find_blank(data);
  trace_blank("\n!!!! After merge, blend body:\n\n", blank);

  graph = parse_blend_attributes(data.att_list, data.repeat_factor);
  // Parsing may give no graph. The repairs and the preparation are then skipped, but a sheet is
  // still made.
  if (graph) repair_graph(data, graph);
  trace_blank("\n!!!! After closed non-periodic hacks, blend body:\n\n", blank);
  if (graph) prepare_sequences(*graph, pre_process);

  // The edges may have been reversed, merged or split, so each blend works these out anew.
  for (ENTITY* att : data.att_list) {
    if (auto* blend = entity_cast<ATTRIB_FFBLEND>(att)) {
      forget_faces(blend);
      blend->set_cvxty(bl_ed_undefined);
    }
  }
  return empty_sheet_for(blank);
}

}  // namespace qel
