/*
 * Decides which ends of a blended edge sequence finish in a mitre and has the mitre formed there.
 * An end qualifies where the graph edge has no neighbour in its sequence and the node is of the
 * mitre kind; the overload for an open coedge reduces its cap to that same question.
 */
#include "blnd/blend_stage1_proto_entent/mitred_ends.hpp"

#include "blnd/blend_attrib_entent/entity_blend.hpp"
#include "blnd/blend_stage1_graph/blend_graph.hpp"
#include "blnd/blend_stage1_imprint/segment_attribute.hpp"
#include "blnd/blend_stage1_protoend_mitring/standard_mitre.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/support_entity.hpp"
#include "blnd/blend_util_init/blend_options.hpp"
#include "kernel/model/topology.hpp"

namespace qel {

namespace {

// The graph edge in whose place the blend is made; null for a blend of another origin.
blend_edge* graph_edge_of(ATT_BL_ENT_ENT const* att) {
  // A parent that came from a retry counts as having no graph edge, so no mitre is looked for.
  bl_parent_seq_info const* parent = att->parent_seq();
  return parent && !parent->from_retry ? parent->seq_edge : nullptr;
}

}  // namespace

bool tvx_mitred_end(blend_edge const* edge, bool at_edge_start) {
  // The start of a REVERSED edge is the sequence's at_end, that of a forward edge its at_start.
  blend_end const sequence_end = at_edge_start == (edge->sense == REVERSED) ? at_end : at_start;
  if (sequence_end == at_end ? edge->next : edge->prev) return false;
  blend_node const* node = edge->seq->node(sequence_end);
  return node && node->kind == bl_node_mitre;
}

bool tvx_mitred_end(ATT_BL_ENT_ENT* att, COEDGE const* open) {
  blend_edge const* edge = graph_edge_of(att);
  ATT_BL_SEG const* segment = edge ? find_seg_attrib(open) : nullptr;
  // The coedge's loop must be the only one of its face.
  if (!segment || !segment->cross() || !segment->cap() || open->loop()->next() ||
      open->face()->loop() != open->loop()) {
    return false;
  }
  bool const with_edge = (att->seq_sense() == 1) == (edge->sense == REVERSED);
  return tvx_mitred_end(edge, segment->support()->reversed != with_edge);
}

void ATT_BL_ENT_ENT::process_mitres() {
  blend_edge const* edge = graph_edge_of(this);
  if (blnd_process_graphs.on() || !edge) return;
  try {
    for (blend_end const end : {at_start, at_end}) {
      if (tvx_mitred_end(edge, end == at_start)) {
        form_standard_mitre(end == at_start ? edge->edge->start() : edge->edge->end(), *delete_list());
      }
    }
  } catch (orvo_exception const& error) {
    // A mitre that is too complex is left out quietly; other errors go on to the caller.
    if (error.error_number() != BL_MITRE_TOO_CMPLX) throw;
  }
}

}  // namespace qel
