/*
 * Rounds and chamfers lists of edges, and answers questions about edges whose blends are still to
 * be made. The two main calls fill an edge_blend_makers with lambdas for marking, for blending in
 * turn or at once, and for what is left over, then hand it to make_rounds or make_chamfers. The
 * lambdas hold references to the arguments of the call, so the makers must not outlive it.
 * Rounding can re-enter blend_edges, for leftover edges and for pairs whose sides are rounded
 * apart.
 */
#include "blnd/blend_api/edge_operations.hpp"

#include <algorithm>
#include <span>
#include <vector>

#include "blnd/blend_api/edge_setters.hpp"
#include "blnd/blend_api/src/calls_in_turn.hpp"
#include "blnd/blend_api/src/edge_call.hpp"
#include "blnd/blend_api/src/in_turn_notes.hpp"
#include "blnd/blend_api/src/pad_lands.hpp"
#include "blnd/blend_attrib/const_chamfer.hpp"
#include "blnd/blend_attrib/const_round.hpp"
#include "blnd/blend_attrib/face_face_blend.hpp"
#include "blnd/blend_stage1_graph/blend_networks.hpp"
#include "blnd/blend_stage4/result_checks.hpp"
#include "kernel/base/messages/geomhusk.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/search.hpp"

namespace qel {

outcome (*api_tvk_chamfer_edges_callback)(ENTITY_LIST const&, double, double) = nullptr;

namespace {

outcome round_each_side_apart(ENTITY_LIST const& edges, double radius) {
  check_outcome(api_set_const_rounds(edges, radius));
  return asked_blends(edges)
      .make([&] {
        // The marks set above come off first, since blend_edges brings its own marking for each
        // pair.
        for (ENTITY* edge : edges) lose_attribs<ATTRIB_BLEND>(edge);
        round_sides_apart(edges, radius, [&](ENTITY_LIST const& pair) { check_outcome(blend_edges(pair, radius)); });
      })
      .result;
}

}  // namespace

outcome blend_edges(ENTITY_LIST const& edges, double radius) {
  edge_blend_makers makers;
  makers.mark = [&] { return api_set_const_rounds(sharp_edges_of(edges), radius); };
  makers.in_turn = [&](ENTITY_LIST const& ordered, in_turn_notes& notes) {
    return round_in_turn(ordered, radius, notes);
  };
  makers.at_once = [&] { return round_at_once(edges, radius); };
  makers.all = [&](ENTITY_LIST const& left) { return blend_edges(left, radius); };
  if (lie_round_unlike_lands(edges, radius)) makers.sides_apart = [&] { return round_each_side_apart(edges, radius); };
  return make_rounds(edges, radius, makers);
}

outcome blend_edges_internal(ENTITY_LIST const& edges, double radius, opt_ref<bool> several_graphs) {
  in_turn_notes notes{.networks_may_be_used_up = true};
  outcome const made = round_in_turn(edges, radius, notes);
  // Written whatever the outcome, so a failed call still reports what its notes hold.
  several_graphs.set(notes.several_networks);
  return made;
}

outcome chamfer_edges(ENTITY_LIST const& edges, double left_range, double right_range) {
  // These checks come before any maker exists, so a refused list is left unmarked.
  if (edges.empty()) return GEOMHUSK_NO_EDGES;
  for (ENTITY const* entity : edges) {
    if (!is_EDGE(entity)) return GEOMHUSK_WRONG_ENTITY;
    if (faces_of(entity).empty()) return GEOMHUSK_NOT_ON_SOLID;
  }
  edge_blend_makers makers;
  makers.mark = [&] { return mark_chamfers(edges, left_range, right_range); };
  makers.in_turn = [&](ENTITY_LIST const& ordered, in_turn_notes& notes) {
    return chamfer_in_turn(ordered, left_range, right_range, notes);
  };
  makers.at_once = [&] { return chamfer_at_once(edges, left_range, right_range); };
  makers.all = [&](ENTITY_LIST const& left) { return chamfer_edges(left, left_range, right_range); };
  return make_chamfers(edges, std::max(left_range, right_range), makers);
}

// A chamfer or a round that is not zero waits without further question. A zero round waits unless
// the graph found from its owner has exactly one member, so one that stands alone is passed over.
bool awaits_blend(EDGE const* edge) {
  ATTRIB_FFBLEND const* blend = find_ffblend_attrib(edge);
  if (!is_ATTRIB_CONST_ROUND(blend) && !is_ATTRIB_CONST_CHAMFER(blend)) return false;
  if (!is_ATTRIB_CONST_ROUND(blend) || !blend->is_zero()) return true;
  ENTITY_LIST graph;
  find_blend_graph(blend->owner(), graph);
  return graph.iteration_count() != 1;
}

EDGE* get_next_edge_for_blend(ENTITY const* body, opt_ref<ENTITY_LIST const> edges) {
  return first_edge_where(body,
                          [&](EDGE const* edge) { return (!edges || edges->contains(edge)) && awaits_blend(edge); });
}

bool is_tvk_chamfer_graph(ENTITY_LIST const& graph) {
  return std::ranges::any_of(graph, [](ENTITY const* entity) {
    auto* chamfer = entity_cast<ATTRIB_CONST_CHAMFER>(find<ATTRIB_BLEND>(entity));
    return is_EDGE(entity) && chamfer && !chamfer->is_supported_chamfer();
  });
}

// Grows a chain from the first edge and keeps its two free ends, taking each further edge
// whichever way round it fits. Edges A-B, B-C and C-A move end from B to C to A, which equals
// start, so the graph is closed. Without C-A, end stays at C and it is open.
bool is_closed_graph(ENTITY_LIST const& edges) {
  std::vector<EDGE*> const chain = edges.array<EDGE>();
  if (chain.empty()) return false;
  VERTEX const* start = chain.front()->start();
  VERTEX const* end = chain.front()->end();
  for (EDGE const* edge : std::span(chain).subspan(1)) {
    if (edge->start() == end) {
      end = edge->end();
    } else if (edge->end() == start || edge->start() == start) {
      start = edge->other_vertex(start);
    } else if (edge->end() == end) {
      end = edge->start();
    } else {
      return true;
    }
  }
  return start == end;
}

}  // namespace qel
