/*
 * Finds blend graphs, blend sequences and smooth chains of edges, handing api_frame the check, the
 * journal call and the search as separate callables, with the results going into the caller's
 * list.
 */
#include "blnd/blend_api/graph_queries.hpp"

#include "blnd/blend_api/blend_journal.hpp"
#include "blnd/blend_stage1_graph/blend_networks.hpp"
#include "blnd/blend_stage1_graph/smooth_sequences.hpp"
#include "kernel/model/api_frame.hpp"
#include "kernel/model/topology.hpp"

namespace qel {

outcome api_blend_graph(ENTITY* entity, ENTITY_LIST& graph, OrvoOptions* options) {
  return api_frame(
      "api_blend_graph", options, [&] { check_entity(entity); }, [&] { J_api_blend_graph(entity, options); },
      [&] { find_blend_graph(entity, graph); });
}

outcome api_blend_seq(EDGE* edge, ENTITY_LIST& sequence, OrvoOptions* options) {
  // No journal function of its own here, so the name is passed to a general one.
  return api_frame(
      "api_blend_seq", options, [&] { check_edge(edge); }, [&] { J_api_not_available("api_blend_seq", options); },
      [&] { find_blend_seq(edge, false, sequence); });
}

// The chain may hold edges without blends, and blend_fillets_last relies on that to carry radii
// on.
outcome api_smooth_edge_seq(EDGE* edge, ENTITY_LIST& chain, OrvoOptions* options) {
  return api_frame(
      "api_smooth_edge_seq", options,
      [&] {
        check_edge(edge);
        check_edge_geom(edge);
      },
      [&] { J_api_smooth_edge_seq(edge, options); }, [&] { find_smooth_edge_seq(edge, chain); });
}

}  // namespace qel
