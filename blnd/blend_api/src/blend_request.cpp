/*
 * Holds the state of one request to blend a list of edges and decides which network of marked
 * edges is begun next. next_marked_edge or next_listed_edge finds a start, begin_before may put
 * another network ahead of it, and begin_graph_of gathers what is to be blended along with it.
 * await_networks_beside records the networks that are still to come, so that their beginning can
 * later be checked against what earlier blends have left. When a check fails, the reason is put in
 * the notes before the error is raised.
 */
#include "blnd/blend_api/src/blend_request.hpp"

#include <algorithm>
#include <cmath>
#include <limits>
#include <vector>

#include "blnd/blend_api/edge_operations.hpp"
#include "blnd/blend_api/edge_utilities.hpp"
#include "blnd/blend_api/src/awaited_network.hpp"
#include "blnd/blend_api/src/corner_features.hpp"
#include "blnd/blend_api/src/in_turn_notes.hpp"
#include "blnd/blend_api/src/lands_between.hpp"
#include "blnd/blend_api/src/notched_edges.hpp"
#include "blnd/blend_attrib/face_face_blend.hpp"
#include "blnd/blend_stage1_graph/blend_networks.hpp"
#include "blnd/blend_stage4/result_checks.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/model/collection.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/topology/boxes.hpp"

namespace qel {

blend_request::blend_request(ENTITY_LIST const& edges, bool with_vertex_blends)
    : members_(new LOP_PROTECTED_LIST), in_body_(new LOP_PROTECTED_LIST) {
  ENTITY_LIST entities = edges;
  for (ENTITY const* edge : edges) {
    bodies_.add(get_owner(edge));
    places_.emplace(edge, edge);
  }
  if (with_vertex_blends) mark_blend_vertices(edges, entities);
  members_->add_ent(entities);
  // Marks off the entities of the original request. Those that take_replaced_edges adds later lie
  // beyond this count, so place_in_list gives them no place.
  listed_count_ = members_->list().count();
}

// Gives each network once: all that is reached from one edge counts as seen, so the other edges of
// that network are passed over.
std::vector<ENTITY_LIST> blend_request::graphs() const {
  std::vector<ENTITY_LIST> found;
  ENTITY_LIST seen;
  for (ENTITY* entity : entities()) {
    if (seen.contains(entity) || !is_EDGE(entity)) continue;
    ENTITY_LIST const graph = graph_of(entity);
    seen.add(graph);
    if (!graph.empty()) found.push_back(graph);
  }
  return found;
}

int blend_request::place_in_list(ENTITY const* entity) const {
  int const place = is_EDGE(entity) ? entities().lookup(entity) : -1;
  return place < listed_count_ ? place : -1;
}

void blend_request::add_feet_of(ENTITY_LIST const& graph, std::vector<reach_of_foot>& feet) const {
  for (ENTITY const* entity : graph) {
    int const place = place_in_list(entity);
    if (place < 0) continue;
    auto const* const edge = static_cast<EDGE const*>(entity);
    if (blend_edge_convexity(edge) == concave_edge_class) feet.push_back({place, region_of(edge)});
  }
}

// Tells whether a concave edge listed after the first edge of this graph comes within reach of it.
// If the graph has places 2 and 5, a foot at place 4 counts but one at place 1 does not. A graph
// without listed edges keeps the largest int as its first place, so no foot comes later and the
// answer is false.
bool blend_request::comes_after_later_feet(ENTITY_LIST const& graph, std::vector<reach_of_foot> const& feet) const {
  int first_place = std::numeric_limits<int>::max();
  for (ENTITY const* entity : graph) {
    if (int const place = place_in_list(entity); place >= 0) first_place = std::min(first_place, place);
  }
  auto const comes_later = [&](reach_of_foot const& foot) { return foot.place > first_place; };
  if (std::ranges::none_of(feet, comes_later)) return false;
  return std::ranges::any_of(graph, [&](ENTITY const* entity) {
    if (!is_EDGE(entity)) return false;
    QELbox const region = region_of(static_cast<EDGE const*>(entity));
    return std::ranges::any_of(feet,
                               [&](reach_of_foot const& foot) { return comes_later(foot) && (foot.region && region); });
  });
}

ENTITY_LIST blend_request::graph_of(ENTITY* start) const {
  ENTITY_LIST graph;
  find_blend_graph(start, graph, false, limit());
  return graph;
}

// Tries the order kept by keep_order_in_body first, then in each body the unfinished faces, and
// only then the body as a whole.
EDGE* blend_request::next_marked_edge() {
  if (limit() && !any_still_marked()) return nullptr;
  if (EDGE* edge = next_edge_in_first_order()) return edge;
  for (ENTITY const* body : bodies_) {
    if (EDGE* edge = next_edge_of_unfinished_face(body)) return edge;
    if (EDGE* edge = get_next_edge_for_blend(body, limit())) return edge;
  }
  return nullptr;
}

EDGE* blend_request::next_listed_edge() const {
  for (ENTITY* entity : entities()) {
    if (is_EDGE(entity) && find_ffblend_attrib(entity)) return static_cast<EDGE*>(entity);
  }
  return nullptr;
}

// The order knows only whole edges, and an earlier blend may have left the network no more than pieces.
ENTITY* blend_request::begin_before(ENTITY* start, alike_networks& order, in_turn_notes& notes) const {
  if (order.knows(start)) return order.begin_before(start);
  auto const network =
      std::ranges::find_if(networks_, [&](awaited_network const& each) { return each.contains(start); });
  if (!notes.parted_networks_have_order || network == networks_.end()) return start;
  // The edges listed when the network was recorded speak for the piece in the order. If nothing
  // has to come before them, the piece itself may begin.
  ENTITY* const whole = network->listed().first();
  ENTITY* const earlier = order.begin_before(whole);
  if (earlier == whole) return start;
  notes.has_parted_network_waited = true;
  return earlier;
}

ENTITY_LIST blend_request::begin_graph_of(ENTITY* start, in_turn_notes& notes) {
  ENTITY_LIST graph = begin_single_graph_of(start, notes);
  for (scoped_entity<LOP_PROTECTED_LIST> const& each : made_together_) {
    if (!each->list().contains(start)) continue;
    for (ENTITY* other : each->list()) {
      // The group contains the start too. Passing over what the graph already has keeps it from
      // being begun a second time, which begin_single_graph_of treats as an error.
      if (is_EDGE(other) && !graph.contains(other)) graph.add(begin_single_graph_of(other, notes));
    }
  }
  return graph;
}

void blend_request::check_that_all_were_begun(in_turn_notes& notes) const {
  if (notes.networks_may_be_used_up || std::ranges::none_of(networks_, &awaited_network::is_used_up)) return;
  notes.has_used_up_a_network = notes.has_broken_a_network = true;
  bl_sys_error(BL_BLEND_TOO_BIG);
}

void blend_request::await_networks_beside(ENTITY_LIST const& handled, in_turn_notes const& notes) {
  if (!later_networks_stay_whole()) return;
  ENTITY_LIST awaited;
  for (ENTITY_LIST const& graph : graphs()) {
    if (handled.contains(graph.first())) continue;
    networks_.emplace_back(graph, notes);
    awaited.add(graph);
  }
  // Has to come after the loop, because it looks at the number of recorded networks.
  keep_order_in_body(awaited);
  ENTITY_LIST crossing = crossing_on_lands(awaited);
  crossing.add(joined_by_corner_features(awaited));
  make_together(crossing);
  if (blends_pass_behind_thin_lugs()) join_past_notches(awaited);
}

ENTITY_LIST blend_request::joined_by_corner_features(ENTITY_LIST const& edges) const {
  ENTITY_LIST joined;
  if (!blends_go_round_corner_features()) return joined;
  for (auto const& [one, other] : feet_beside_corner_features(edges)) {
    ENTITY_LIST const first = graph_of(one), second = graph_of(other);
    // Two edges of the same network are blended together anyway, so only pairs from different
    // networks are joined.
    if (!first.contains(other)) joined.add(first), joined.add(second);
  }
  return joined;
}

ENTITY_LIST blend_request::take_replaced_edges(edge_convexity_class earlier, double radius) {
  ENTITY_LIST found;
  for (awaited_network& each : networks_) found.add(each.take_replaced_edges(earlier, radius));
  members_->add_ent(found);
  return found;
}

// A reach that is not finite gives a region that covers everything, so such an edge counts as near
// to all others.
QELbox blend_request::region_of(EDGE const* edge) {
  double const reach = reach_of_blend(edge);
  return std::isfinite(reach) ? enlarge_box(get_edge_box(edge), reach) : QELbox::everywhere();
}

void blend_request::join_past_notches(ENTITY_LIST const& awaited) {
  for (ENTITY_LIST const& graph : graphs()) {
    if (!awaited.contains(graph.first())) continue;
    ENTITY_LIST joined;
    for (ENTITY* piece : pieces_to_blend_past_notches(graph)) {
      if (awaited.contains(piece)) joined.add(graph_of(piece));
    }
    make_together(joined);
  }
}

// Groups that share an entity become one: with {A, B} and {C, D} present, adding {B, C} leaves
// just {A, B, C, D}. The groups never overlap, so what is taken over from one cannot touch another
// that was already passed, and a single pass is enough. The list is taken by value because it
// grows on the way.
void blend_request::make_together(ENTITY_LIST networks) {
  if (networks.empty() || is_tvk_chamfer_graph(networks)) return;
  std::erase_if(made_together_, [&](scoped_entity<LOP_PROTECTED_LIST> const& other) {
    bool const is_shared = std::ranges::any_of(other->list(), [&](ENTITY* each) { return networks.contains(each); });
    if (is_shared) networks.add(other->list());
    return is_shared;
  });
  made_together_.emplace_back(new LOP_PROTECTED_LIST)->add_ent(networks);
}

// Notes the awaited edges in the order in which the faces of the body and their edges have them
// now. next_edge_in_first_order follows this order even after blends have changed the body. With
// fewer than three networks nothing is noted.
void blend_request::keep_order_in_body(ENTITY_LIST const& awaited) {
  if (!networks_keep_their_order_in_the_body() || networks_.size() < 3) return;
  ENTITY_LIST beside;
  for (ENTITY* entity : awaited) {
    if (is_EDGE(entity)) beside.add(faces_of(entity));
  }
  for (ENTITY const* body : bodies_) {
    for (FACE const* face : faces_of(body)) {
      if (!beside.contains(face)) continue;
      for (EDGE* edge : edges_of(face)) {
        if (awaited.contains(edge)) in_body_->add_ent(edge);
      }
    }
  }
}

// The position moves on only past edges that are deleted or no longer await a blend. The same edge
// is therefore returned again until it is dealt with, and one that was passed is not looked at
// again. The marker for deleted entries is no entity and has to be ruled out before the cast.
EDGE* blend_request::next_edge_in_first_order() {
  for (ENTITY_LIST const& edges = in_body_->list(); next_in_body_ < edges.count(); ++next_in_body_) {
    ENTITY* const edge = edges[next_in_body_];
    if (edge != LIST_ENTRY_DELETED && awaits_blend(static_cast<EDGE*>(edge))) return static_cast<EDGE*>(edge);
  }
  return nullptr;
}

opt_ref<ENTITY_LIST const> blend_request::limit() const {
  if (only_listed_blends_are_made()) return entities();
  return NULL_REF;
}

bool blend_request::any_still_marked() const {
  ENTITY_LIST const& asked = entities();
  for (int i = asked.count() - 1; i >= 0; --i) {
    if (asked[i] != LIST_ENTRY_DELETED && find<ATTRIB_FFBLEND>(asked[i])) return true;
  }
  return false;
}

// A face that yields no edge goes into finished_faces_ and is not searched again. If an edge of it
// is marked later, the search of the whole body in next_marked_edge can still find it.
EDGE* blend_request::next_edge_of_unfinished_face(ENTITY const* body) {
  EDGE* edge = nullptr;
  unfinished_faces_.first_where(body, [&](FACE const* face) {
    if (finished_faces_.contains(face)) return false;
    edge = get_next_edge_for_blend(face, limit());
    if (!edge) finished_faces_.add(const_cast<FACE*>(face));
    return edge != nullptr;
  });
  return edge;
}

ENTITY_LIST blend_request::begin_single_graph_of(ENTITY* start, in_turn_notes& notes) {
  // Each start may be used once. Meeting it again means that the earlier attempt left its blend in
  // place, and going on could repeat that without end.
  if (starts_.contains(start)) bl_sys_error(BL_UNFIN_SHEET, start);
  starts_.add(start);
  ENTITY_LIST graph = graph_of(start);
  for (ENTITY* entity : graph) {
    auto const place = places_.find(entity);
    if (place == places_.end() || !place->second.are_taken({entity})) continue;
    notes.has_used_up_a_land = true;
    bl_sys_error(BL_BLEND_TOO_BIG, entity);
  }
  auto const network =
      std::ranges::find_if(networks_, [&](awaited_network const& each) { return each.contains(start); });
  if (network == networks_.end() || (graph.empty() && network->is_begun())) return graph;
  notes.begun_last = network->listed();
  // Being broken counts only for a network that has not been begun, so the pieces of one already
  // under way pass this test.
  notes.has_broken_a_network = !network->is_begun() && network->is_broken();
  if (!notes.end_walls_may_go) notes.taken_end_walls = network->lost_end_walls();
  if (notes.has_broken_a_network || !notes.taken_end_walls.empty()) bl_sys_error(BL_BLEND_TOO_BIG, start);
  // Comes after the checks, so a network that fails them is not marked as begun.
  network->begin();
  return graph;
}

}  // namespace qel
