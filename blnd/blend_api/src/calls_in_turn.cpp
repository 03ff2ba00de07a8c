/*
 * Puts chamfers or rounds on the edges of a call and has them fixed, one graph at a time or
 * together. In turn, the edges are marked first, then grouped by a blend_request; distant networks
 * are fixed together, and a loop makes the rest within hold_together, which adds checks where
 * there are several. The loops share the caller's in_turn_notes: they read there which order is
 * wanted and whether replaced edges are to be taken up, and note the graph under way, which stays
 * noted when an error ends the loop.
 */
#include "blnd/blend_api/src/calls_in_turn.hpp"

#include <algorithm>
#include <optional>
#include <vector>

#include "blnd/blend_api/edge_operations.hpp"
#include "blnd/blend_api/edge_setters.hpp"
#include "blnd/blend_api/edge_utilities.hpp"
#include "blnd/blend_api/fix_blends.hpp"
#include "blnd/blend_api/src/alike_networks.hpp"
#include "blnd/blend_api/src/blend_request.hpp"
#include "blnd/blend_api/src/distant_networks.hpp"
#include "blnd/blend_api/src/fillets_in_the_way.hpp"
#include "blnd/blend_api/src/in_turn_notes.hpp"
#include "blnd/blend_api/src/parts_in_turn.hpp"
#include "blnd/blend_api/src/replaced_edges.hpp"
#include "blnd/blend_api/src/tangent_walls.hpp"
#include "blnd/blend_api/src/turn_scopes.hpp"
#include "blnd/blend_attrib/const_chamfer.hpp"
#include "blnd/blend_attrib/face_face_blend.hpp"
#include "blnd/blend_stage4/result_checks.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/base/messages/geomhusk.hpp"
#include "kernel/model/api_frame.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/topology/containment.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

namespace {

// Leaves the order of the marked edges to the fix, which also knows what to do where they have no room for each other.
outcome fix_at_once(ENTITY_LIST const& edges) {
  ENTITY_LIST entities = edges;
  mark_blend_vertices(edges, entities);
  return api_fix_blends(entities);
}

// Corners are the hardest to fit in afterwards, then rings.
int urgency(ENTITY_LIST const& graph) {
  // A graph with a vertex scores 4 or 5, a closed one 2 or 3, an open one 0 or 1, so the kind of
  // chamfer decides only between graphs of the same shape.
  int const shape = std::ranges::any_of(graph, is_VERTEX) ? 2 : is_closed_graph(graph) ? 1 : 0;
  return 2 * shape + (is_tvk_chamfer_graph(graph) ? 1 : 0);
}

// Scores one edge for each graph that has not been handled. The members of a scored graph leave
// the list while it is walked, so that none of them has its graph scored again.
ENTITY* most_urgent_edge(blend_request const& request, ENTITY_LIST const& handled) {
  ENTITY_LIST unscored = request.entities();
  for (ENTITY const* entity : handled) unscored.remove(entity);
  ENTITY* best = unscored.first();
  // Below the lowest urgency of 0, so that the first graph is taken even if it is an open chain.
  int best_urgency = -1;
  for (ENTITY* entity : unscored) {
    if (!is_EDGE(entity)) continue;
    ENTITY_LIST const graph = request.graph_of(entity);
    for (ENTITY const* member : graph) unscored.remove(member);
    if (int const found = urgency(graph); found > best_urgency) {
      best = entity;
      best_urgency = found;
    }
  }
  return best;
}

// Null once every edge of the request has been handled, which ends the ordered loop in
// chamfer_in_turn.
ENTITY* first_unhandled_edge(blend_request const& request, ENTITY_LIST const& handled) {
  for (ENTITY* entity : request.entities()) {
    if (is_EDGE(entity) && !handled.contains(entity)) return entity;
  }
  return nullptr;
}

// Whether the face beside the coedge is wide enough for a chamfer. That of a ring ends in its middle.
bool has_room(COEDGE const* coedge, double width) {
  constexpr int most_steps = 20;
  QELposition const root = coedge_mid_pos(coedge);
  QELunit_vector const along = coedge_mid_dir(coedge);
  // The face lies to the left of its coedge, so normal cross direction points from the edge into
  // it.
  QELvector across = normalise(cross(coedge_mid_norm(coedge), along));
  for (int step = 0; step < most_steps; ++step) {
    QELposition const foot = root + width * across;
    QELposition const nearest = find_cls_ptto_face(foot, coedge->face());
    // The foot has settled on the face, but must also be no nearer to the edge than the width. On
    // a flat disc of radius 5, a width of 7 puts it 2 past the centre and only 3 from the rim, so
    // there is no room; a width of 4 leaves it 4 away, which is enough.
    if (distance(foot, nearest) < QELresfit)
      return closest_point_on_edge(coedge->edge(), foot).distance > width - QELresfit;
    // Turns the way across towards the face, without its part along the edge, so that the next
    // foot stays square to the edge and at the full width while it follows a curved face.
    QELvector const way = nearest - root;
    across = normalise(way - dot(way, along) * along);
  }
  // A foot that has not settled on the face after the last step counts as no room.
  return false;
}

// One side with room is enough to make this false, and so is an entity that is no edge or has no
// such blend.
bool has_room_on_neither_side(ENTITY const* entity) {
  auto const* const edge = entity_cast<EDGE>(entity);
  ATTRIB_FFBLEND const* const chamfer = edge ? find_ffblend_attrib(edge) : nullptr;
  return chamfer && std::ranges::none_of(coedges_of(edge), [&](COEDGE* coedge) {
           return has_room(coedge, chamfer->lateral_size(coedge));
         });
}

// The extended interface measures a chamfer otherwise: by the distance of a point from both faces. So it may step in
// where there is no other surface for the chamfer, but not where that only had no room or could not be joined to the
// others.
bool has_found_no_surface(outcome const& failed, ENTITY_LIST const& graph) {
  return (failed.error_number() == BL_CHAMF_ERR || failed.error_number() == TVX_RADIUS_SMALL) &&
         std::ranges::none_of(graph, has_room_on_neither_side);
}

// Graphs of the extended kind go straight to the callback. Others get the standard fix first, and
// reach the callback only if that finds no surface.
void chamfer_graph(ENTITY_LIST const& graph, double left_range, double right_range) {
  if (!is_tvk_chamfer_graph(graph)) {
    if (graph.empty()) return;
    outcome const standard = api_fix_blends(graph);
    // A standard fix that succeeded leaves here too, as its error number is neither of the two
    // that has_found_no_surface accepts.
    if (!api_tvk_chamfer_edges_callback || !has_found_no_surface(standard, graph)) return check_outcome(standard);
  }
  // An edge whose left is the caller's comes first, so that the chamfers keep their sides.
  ENTITY_LIST ordered;
  for (ENTITY* entity : graph) {
    auto* const chamfer = entity_cast<ATTRIB_CONST_CHAMFER>(find<ATTRIB_BLEND>(entity));
    if (!chamfer) continue;
    if (ordered.empty() && chamfer->left_range() == left_range) ordered.add(entity);
    // The standard mark is taken off before the callback makes the chamfer by its own rules from
    // the two ranges.
    chamfer->lose();
  }
  if (!api_tvk_chamfer_edges_callback) sys_error(GEOMHUSK_WRONG_ENTITY);

  ordered.add(graph);
  check_outcome(api_tvk_chamfer_edges_callback(ordered, left_range, right_range));
}

// A single graph of the extended kind is enough to leave all of them to the loop; the empty list
// then says that nothing has been handled.
ENTITY_LIST chamfer_distant_graphs(std::vector<ENTITY_LIST> const& graphs) {
  return std::ranges::any_of(graphs, is_tvk_chamfer_graph) ? ENTITY_LIST() : fix_distant_networks(graphs);
}

ENTITY_LIST edges_beside(ENTITY_LIST const& handled, ENTITY_LIST const& edges) {
  ENTITY_LIST rest;
  for (ENTITY* edge : edges) {
    if (!handled.contains(edge)) rest.add(edge);
  }
  return rest;
}

// None where there are no two pairs of networks, or another order is tried.
std::optional<alike_networks> order_by_likeness(std::vector<ENTITY_LIST> graphs, ENTITY_LIST const& handled,
                                                in_turn_notes const& notes) {
  if (notes.networks_may_be_used_up || notes.networks_keep_their_order) return std::nullopt;
  // The first entity stands for its whole graph, as networks are fixed whole. The count below is
  // of what remains: of four networks with two already made, two are left, too few for an order.
  std::erase_if(graphs, [&](ENTITY_LIST const& graph) { return handled.contains(graph.first()); });
  if (!equal_features_are_blended_alike() || graphs.size() < 3) return std::nullopt;
  return alike_networks(graphs);
}

// Each network is held against the request as it is made, but a later one may spoil it. Those that have shared a fix
// lie out of reach of all others.
void hold_together(ENTITY_LIST const& edges, chamfer_sizes meaning, bool several, api_step make_in_turn) {
  if (!several) return check_outcome(make_in_turn());
  // These three are named so that they live until the step has ended; as unnamed temporaries they
  // would be gone before it began.
  networks_made_in_turn const in_turn;
  solids_blended_in_turn const solids(edges);
  faces_made_in_turn const since_now(edges);
  check_outcome(asked_blends(edges, meaning, asked_blends::parts::are_apart).make(make_in_turn).result);
}

}  // namespace

ENTITY_LIST sharp_edges_of(ENTITY_LIST const& edges) {
  ENTITY_LIST sharp;
  for (EDGE* edge : edges.array<EDGE>()) {
    if (bl_edge_mid_smooth(edge)) {
      sys_warning(BL_SMOOTH_EDGE);
    } else {
      sharp.add(edge);
    }
  }
  return sharp;
}

outcome mark_chamfers(ENTITY_LIST const& edges, double left_range, double right_range) {
  ENTITY_LIST joints, others;
  for (EDGE* edge : edges.array<EDGE>()) {
    // The caller's ranges are divided by the scale of the owner to compare them with the unscaled
    // edge: 6 on a body scaled by 2 is 3 there. The marks below get the ranges undivided.
    double const scale = get_owner_transf(edge).scaling(), left = left_range / scale, right = right_range / scale;
    // Equal ranges never make a joint, and unequal ones only where neither way round has a place.
    bool const is_joint = left_range != right_range && walls_may_be_made_tangent() &&
                          has_no_place_for_chamfer(edge, left, right) && has_no_place_for_chamfer(edge, right, left);
    (is_joint ? joints : others).add(edge);
  }
  // With edges of one kind only there is nothing to keep apart, so the caller's list is marked in
  // one call.
  if (joints.empty() || others.empty()) return api_set_const_chamfers(edges, left_range, right_range);
  check_outcome(api_set_const_chamfers(others, left_range, right_range));
  return api_set_const_chamfers(joints, left_range, right_range);
}

outcome chamfer_in_turn(ENTITY_LIST const& edges, double left_range, double right_range, in_turn_notes& notes) {
  check_outcome(mark_chamfers(edges, left_range, right_range));
  bool const ordered = chamfers_start_with_the_most_urgent_network();
  blend_request request(edges, ordered);
  std::vector<ENTITY_LIST> const graphs = request.graphs();
  ENTITY_LIST handled = chamfer_distant_graphs(graphs);
  notes.several_networks = notes.several_networks || !handled.empty();
  ENTITY* start = edges.first();
  if (ordered) {
    // Leaves out what the distant networks have already covered, so it needs no further test
    // against handled.
    start = most_urgent_edge(request, handled);
  } else if (handled.contains(start)) {
    start = request.next_marked_edge();
  }
  std::optional<alike_networks> order = order_by_likeness(graphs, handled, notes);
  auto const make = [&] {
    while (start) {
      if (order) start = request.begin_before(start, *order, notes);
      ENTITY_LIST const graph = request.begin_graph_of(start, notes);
      if (order) order->begin(graph);
      // Once true this stays true: something was made before this graph, or an edge outside it is
      // still to come.
      notes.several_networks = notes.several_networks || !handled.empty() || first_unhandled_edge(request, graph);
      // Added apart from its graph, which need not contain it; otherwise first_unhandled_edge
      // could return the same edge for ever.
      handled.add(start);
      handled.add(graph);
      // Read before the fix, which may take these edges away.
      edge_convexity_class const kind = notes.edges_may_be_replaced ? common_convexity(graph) : other_edge_class;
      notes.under_way = graph;
      chamfer_graph(graph, left_range, right_range);
      notes.under_way.clear();
      // A chamfer is measured on the faces of its own edge.
      if (notes.edges_may_be_replaced && !request.take_replaced_edges(kind, 0.0).empty())
        bl_sys_error(BL_BLEND_TOO_BIG);
      // The next start is sought only after the fix, as that changes which edges are still marked.
      start = ordered ? first_unhandled_edge(request, handled) : request.next_marked_edge();
    }
    request.check_that_all_were_begun(notes);
  };
  if (graphs.size() > 1) request.await_networks_beside(handled, notes);
  // Without a start the distant networks have covered everything, and neither the loop nor its
  // closing check is run.
  if (start) hold_together(edges_beside(handled, edges), chamfer_sizes::either, graphs.size() > 1, make);
  return {};
}

outcome chamfer_at_once(ENTITY_LIST const& edges, double left_range, double right_range) {
  check_outcome(mark_chamfers(edges, left_range, right_range));
  // The callback is used only if it is present, the chamfers keep their measure and the edges
  // count as an extended graph.
  if (!api_tvk_chamfer_edges_callback || !chamfers_keep_their_measure() || !is_tvk_chamfer_graph(edges))
    return fix_at_once(edges);
  // One graph of the standard kind among them refuses the whole call before any chamfer is made.
  if (!std::ranges::all_of(blend_request(edges, false).graphs(), is_tvk_chamfer_graph)) return GEOMHUSK_WRONG_ENTITY;
  chamfer_graph(edges, left_range, right_range);
  return {};
}

outcome round_in_turn(ENTITY_LIST const& edges, double radius, in_turn_notes& notes) {
  ENTITY_LIST const sharp = sharp_edges_of(edges);
  check_outcome(api_set_const_rounds(sharp, radius));

  blend_request request(sharp, true);
  ENTITY* start = sharp.first();
  // Every edge was smooth: this counts as success, and the notes stay as they were.
  if (!start) return {};
  ENTITY_LIST const first_graph = request.graph_of(start);
  // Anything outside the first graph makes a second network, so the graphs need not be gathered
  // for a single one.
  bool const several =
      std::ranges::any_of(request.entities(), [&](ENTITY* entity) { return !first_graph.contains(entity); });
  notes.several_networks = several;
  std::vector<ENTITY_LIST> const graphs = several ? request.graphs() : std::vector<ENTITY_LIST>();
  notes.more_than_two_networks = graphs.size() > 2;
  notes.are_rounds = true;
  ENTITY_LIST const together = fix_distant_networks(graphs);
  // Keeps to the caller's list if the networks are to keep their order. Otherwise the next listed
  // edge goes ahead only if it is among those noted to come first, and the next marked edge is
  // taken in all other cases.
  auto const next = [&] {
    if (notes.networks_keep_their_order) return request.next_listed_edge();
    EDGE* const listed = notes.come_first.empty() ? nullptr : request.next_listed_edge();
    return notes.come_first.contains(listed) ? listed : request.next_marked_edge();
  };
  if (together.contains(start)) start = next();
  std::optional<alike_networks> order = order_by_likeness(graphs, together, notes);
  auto const make = [&] {
    std::vector<blend_request::reach_of_foot> feet;
    for (; start; start = next()) {
      if (order) start = request.begin_before(start, *order, notes);
      ENTITY_LIST const graph = request.begin_graph_of(start, notes);
      if (order) order->begin(graph);
      // Declared inside the loop, so that it covers the fix of this graph and ends before the next
      // one starts.
      std::optional<networks_in_another_order> other;
      if (request.comes_after_later_feet(graph, feet)) other.emplace();
      // Added only after the test above, so that a graph is compared with the feet of earlier ones
      // and not with its own.
      request.add_feet_of(graph, feet);
      if (rims_come_late(graph, fillet_places::on_the_rim)) bl_sys_error(BL_BLEND_TOO_BIG, start);
      edge_convexity_class const kind = notes.edges_may_be_replaced ? common_convexity(graph) : other_edge_class;
      notes.under_way = graph;
      // An empty graph has nothing to fix, and a true result from unmark_smooth_edges also passes
      // over the fix.
      if (!graph.empty() && !unmark_smooth_edges(graph)) check_outcome(api_fix_blends(graph));
      notes.under_way.clear();
      if (notes.edges_may_be_replaced)
        check_outcome(api_set_const_rounds(request.take_replaced_edges(kind, radius), radius));
    }
    request.check_that_all_were_begun(notes);
  };
  if (several) request.await_networks_beside(together, notes);
  if (start) hold_together(edges_beside(together, sharp), chamfer_sizes::from_edge, several, make);
  return {};
}

outcome round_at_once(ENTITY_LIST const& edges, double radius) {
  ENTITY_LIST const sharp = sharp_edges_of(edges);
  check_outcome(api_set_const_rounds(sharp, radius));
  return fix_at_once(sharp);
}

}  // namespace qel
