/*
 * Slices a blank with a tool to get a graph body, and imprints chosen edges of such a graph on
 * both bodies. The slice has to come first, because the imprint looks for attributes on the graph
 * and its edges and refuses a graph that is out of date. The inner functions report failure as
 * null or false, which the API calls turn into API_FAILED.
 */
#include "tvx/tvx_husk_api/slicing.hpp"

#include <algorithm>

#include "kernel/base/messages/api.hpp"
#include "kernel/boolean/boolean_api.hpp"
#include "kernel/model/api_frame.hpp"
#include "kernel/model/copy.hpp"
#include "kernel/model/topology.hpp"
#include "tvx/tvx_husk_msc/extended_journal.hpp"

namespace qel {

namespace {

BODY* tvk_slice(BODY* blank, BODY* tool) {
  if (!blank || !tool || !blank->lump() || !tool->lump()) return nullptr;
  BODY* const graph = slice_bodies(tool, blank);
  if (graph) place_like(graph, blank);
  return graph;
}

bool tvk_imprint(BODY* graph, ENTITY_LIST const& edges) {
  if (!find<ATTRIB_INTGRAPH>(graph) || !is_up_to_date(graph)) return false;
  // Every edge is tested before the graph is handed on to be changed, so one edge without the
  // attribute fails the call early. An empty list passes, and then only the imprint itself is left
  // out.
  if (std::ranges::any_of(edges, [](ENTITY const* edge) { return !find<ATTRIB_INTEDGE>(edge); })) return false;
  keep_in_graph(graph, edges);
  if (!edges.empty()) imprint_on_both(graph);
  return true;
}

}  // namespace

outcome api_tvk_slice(BODY* tool, BODY* blank, BODY*& graph, OrvoOptions* options) {
  return api_frame(
      "api_tvk_slice", options,
      [&] {
        check_body(tool);
        check_body(blank);
      },
      [&] { J_api_tvk_slice(tool, blank, options); },
      [&] {
        graph = tvk_slice(blank, tool);
        return outcome(graph ? 0 : API_FAILED);
      });
}

outcome api_tvk_imprint(BODY* graph, ENTITY_LIST const& edges, OrvoOptions* options) {
  return api_frame(
      "api_tvk_imprint", options, [&] { check_body(graph); }, [&] { J_api_tvk_imprint(graph, edges, options); },
      [&] { return outcome(tvk_imprint(graph, edges) ? 0 : API_FAILED); });
}

}  // namespace qel
