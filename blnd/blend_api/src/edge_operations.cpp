#include "blnd/blend_api/edge_operations.hpp"

#include <algorithm>
#include <cmath>
#include <functional>
#include <limits>
#include <tuple>
#include <unordered_map>

#include "blnd/blend_api/edge_setters.hpp"
#include "blnd/blend_api/edge_utilities.hpp"
#include "blnd/blend_api/fix_blends.hpp"
#include "blnd/blend_api/src/alike_networks.hpp"
#include "blnd/blend_api/src/awaited_entity.hpp"
#include "blnd/blend_api/src/corner_features.hpp"
#include "blnd/blend_api/src/distant_networks.hpp"
#include "blnd/blend_api/src/fillets_in_the_way.hpp"
#include "blnd/blend_api/src/joined_parts.hpp"
#include "blnd/blend_api/src/lands_between.hpp"
#include "blnd/blend_api/src/low_steps.hpp"
#include "blnd/blend_api/src/notched_edges.hpp"
#include "blnd/blend_api/src/pad_lands.hpp"
#include "blnd/blend_api/src/replaced_edges.hpp"
#include "blnd/blend_api/src/resting_places.hpp"
#include "blnd/blend_api/src/tangent_walls.hpp"
#include "blnd/blend_api/src/turn_scopes.hpp"
#include "blnd/blend_attrib/const_chamfer.hpp"
#include "blnd/blend_attrib/const_round.hpp"
#include "blnd/blend_attrib/face_face_blend.hpp"
#include "blnd/blend_fix/resolutions.hpp"
#include "blnd/blend_stage1_graph/blend_networks.hpp"
#include "blnd/blend_stage1_graph/touching_outlines.hpp"
#include "blnd/blend_stage4/result_checks.hpp"
#include "blnd/blend_util_error/blend_errors.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "blnd/blend_util_init/blend_options.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/base/messages/geomhusk.hpp"
#include "kernel/model/api_frame.hpp"
#include "kernel/model/collection.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/search.hpp"
#include "kernel/topology/adjacency.hpp"
#include "kernel/topology/boxes.hpp"
#include "kernel/topology/containment.hpp"
#include "kernel/topology/edge_geometry.hpp"

namespace qel {

outcome (*api_tvk_chamfer_edges_callback)(ENTITY_LIST const&, double, double) = nullptr;

namespace {

// What is known of a run that makes one network after the other.
struct in_turn_notes {
  bool networks_may_be_used_up = false;
  bool edges_may_be_replaced = false;  // By those that an earlier network leaves in their place.
  bool end_walls_may_go = false;
  bool networks_keep_their_order = false;  // Else the body says which comes after the first.
  bool several_networks = false;
  bool more_than_two_networks = false;
  bool are_rounds = false;
  bool has_used_up_a_network = false;
  bool has_used_up_a_land = false;    // On which a later blend was to rest.
  bool has_broken_a_network = false;  // Or used it up.
  ENTITY_LIST taken_end_walls = {};   // In which a later one was to end.
  ENTITY_LIST under_way = {};         // The network that is being made.
};

// Edges whose blends are to be joined. An earlier network that has taken away a corner of them, one between two others,
// or a piece from the middle of one, has left an edge in its place that nobody listed. One that merely touches an edge
// has only divided it.
class awaited_network {
 public:
  awaited_network(ENTITY_LIST const& graph, bool edges_may_be_replaced) : pieces_(new LOP_PROTECTED_LIST) {
    if (edges_may_be_replaced) replaced_.emplace(graph);
    ENTITY_LIST ends;
    for (ENTITY* entity : graph) {
      auto const* const edge = entity_cast<EDGE>(entity);
      if (!edge) continue;
      pieces_->add_ent(entity);
      ++edge_count_;
      if (edge->start() == edge->end()) continue;
      for (VERTEX* end : {edge->start(), edge->end()}) (ends.contains(end) ? corners_ : ends).add(end);
    }
    edge_convexity_class const kind = common_convexity(graph);
    for (ENTITY* end : ends) {
      if (!corners_.contains(end)) note_end(static_cast<VERTEX*>(end), kind);
    }
    gap_count_ = count_gaps();
  }

  bool contains(ENTITY const* piece) const { return pieces_->list().contains(piece); }
  bool is_broken() const {
    return (pieces_->list().iteration_count() != edge_count_ && count_gaps() > gap_count_) ||
           std::ranges::any_of(corners_, &ENTITY::is_lost);
  }

  // Those in which a blend was to end, and that have gone from there.
  ENTITY_LIST lost_end_walls() const {
    ENTITY_LIST lost;
    for (open_end const& end : ends_) {
      auto const is_there = [&](ENTITY const* wall) {
        return !wall->is_lost() &&
               distance(end.point, find_cls_ptto_face(end.point, static_cast<FACE const*>(wall))) < end.reach;
      };
      if (std::ranges::none_of(end.walls, is_there)) lost.add(end.walls);
    }
    return lost;
  }

  void begin() { is_begun_ = true; }
  bool is_begun() const { return is_begun_; }
  bool is_used_up() const { return !is_begun_ && pieces_->list().empty(); }

  // Those that the last fix, of blends of that convexity, has left in place of some of these. They belong to the
  // network from now on.
  ENTITY_LIST take_replaced_edges(edge_convexity_class earlier, double radius) {
    ENTITY_LIST found;
    if (!replaced_ || is_begun_) return found;
    bool const is_whole = !is_broken() && !is_used_up();
    if (!is_whole) found = replaced_->find(earlier, radius);
    if (!is_whole && found.empty()) return found;
    pieces_->add_ent(found);
    *this = awaited_network(ENTITY_LIST(pieces_->list()), true);
    return found;
  }

 private:
  struct open_end {
    QELposition point;
    double reach;  // Of the blend that is to end there.
    ENTITY_LIST walls;
  };

  // Keeps the faces in which a blend is to end, if others could use them up. Those of the other convexity matter only
  // where this blend adds to such a face, as that of an upright edge does to the floor on which it stands.
  void note_end(VERTEX const* vertex, edge_convexity_class kind) {
    open_end end{vertex->position(), 0.0, {}};
    ENTITY_LIST beside;
    QELvector inwards(0.0, 0.0, 0.0);
    for (EDGE const* edge : edges_of(vertex)) {
      if (!contains(edge)) continue;
      beside.add(faces_of(edge));
      end.reach = reach_of_blend(edge);
      inwards = edge_mid_pos(edge) - end.point;
    }
    for (FACE* face : faces_of(vertex)) {
      if (beside.contains(face)) continue;
      end.walls.add(face);
      bool has_blends = false;
      auto const is_added_to = [&] {
        double const height = dot(inwards, sg_get_face_normal(face, end.point));
        return (kind == convex_edge_class && height > QELresabs) || (kind == concave_edge_class && height < -QELresabs);
      };
      for (EDGE const* edge : edges_of(face)) {
        if (!find_ffblend_attrib(edge)) continue;
        if (blend_edge_convexity(edge) != kind && !is_added_to()) return;
        has_blends = true;
      }
      if (!has_blends) return;
    }
    if (!end.walls.empty()) ends_.push_back(end);
  }

  // Up to a constant.
  int count_gaps() const {
    ENTITY_LIST vertices;
    for (ENTITY* piece : pieces_->list()) {
      auto const* const edge = static_cast<EDGE const*>(piece);
      vertices.add(edge->start());
      vertices.add(edge->end());
    }
    return vertices.count() - pieces_->list().iteration_count();
  }

  scoped_entity<LOP_PROTECTED_LIST> pieces_;
  std::optional<replaced_edges> replaced_;
  bool is_begun_ = false;
  int edge_count_ = 0;
  int gap_count_ = 0;
  ENTITY_LIST corners_;
  std::vector<open_end> ends_;
};

// The edges and vertices that a call is to blend. It follows them through the fixes, so that the piece of an edge that
// an earlier blend cut through is not forgotten.
class blend_request {
 public:
  blend_request(ENTITY_LIST const& edges, bool with_vertex_blends) : members_(new LOP_PROTECTED_LIST) {
    ENTITY_LIST entities = edges;
    for (ENTITY const* edge : edges) {
      bodies_.add(get_owner(edge));
      places_.emplace(edge, edge);
    }
    if (with_vertex_blends) mark_blend_vertices(edges, entities);
    members_->add_ent(entities);
    listed_count_ = members_->list().count();
  }

  ENTITY_LIST const& entities() const { return members_->list(); }

  std::vector<ENTITY_LIST> graphs() const {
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

  // The place of an edge in the caller's list; -1 for one that came later.
  int place_in_list(ENTITY const* entity) const {
    int const place = is_EDGE(entity) ? entities().lookup(entity) : -1;
    return place < listed_count_ ? place : -1;
  }
  // What the feet that have been made so far can reach, each with its place in the list.
  struct reach_of_foot {
    int place;
    QELbox region;
  };
  void add_feet_of(ENTITY_LIST const& graph, std::vector<reach_of_foot>& feet) const {
    for (ENTITY const* entity : graph) {
      int const place = place_in_list(entity);
      if (place < 0) continue;
      auto const* const edge = static_cast<EDGE const*>(entity);
      if (blend_edge_convexity(edge) == concave_edge_class) feet.push_back({place, region_of(edge)});
    }
  }
  // Whether a foot that the graph may come to has been made before it, though it is listed after it.
  bool comes_after_later_feet(ENTITY_LIST const& graph, std::vector<reach_of_foot> const& feet) const {
    int first_place = std::numeric_limits<int>::max();
    for (ENTITY const* entity : graph) {
      if (int const place = place_in_list(entity); place >= 0) first_place = std::min(first_place, place);
    }
    auto const comes_later = [&](reach_of_foot const& foot) { return foot.place > first_place; };
    if (std::ranges::none_of(feet, comes_later)) return false;
    return std::ranges::any_of(graph, [&](ENTITY const* entity) {
      if (!is_EDGE(entity)) return false;
      QELbox const region = region_of(static_cast<EDGE const*>(entity));
      return std::ranges::any_of(
          feet, [&](reach_of_foot const& foot) { return comes_later(foot) && (foot.region && region); });
    });
  }

  ENTITY_LIST graph_of(ENTITY* start) const {
    ENTITY_LIST graph;
    find_blend_graph(start, graph, false, limit());
    return graph;
  }

  EDGE* next_marked_edge() {
    if (limit() && !any_still_marked()) return nullptr;
    for (ENTITY const* body : bodies_) {
      if (EDGE* edge = next_edge_of_unfinished_face(body)) return edge;
      if (EDGE* edge = get_next_edge_for_blend(body, limit())) return edge;
    }
    return nullptr;
  }

  EDGE* next_listed_edge() const {
    for (ENTITY* entity : entities()) {
      if (is_EDGE(entity) && find_ffblend_attrib(entity)) return static_cast<EDGE*>(entity);
    }
    return nullptr;
  }

  // What to fix next: a graph, and all that it is to meet in ridges, or to pass a lug or a hole with.
  ENTITY_LIST begin_graph_of(ENTITY* start, in_turn_notes& notes) {
    ENTITY_LIST graph = begin_single_graph_of(start, notes);
    for (scoped_entity<LOP_PROTECTED_LIST> const& each : made_together_) {
      if (!each->list().contains(start)) continue;
      for (ENTITY* other : each->list()) {
        if (is_EDGE(other) && !graph.contains(other)) graph.add(begin_single_graph_of(other, notes));
      }
    }
    return graph;
  }

  // Where an earlier network has taken away all edges of a later one, what it has left there would stay sharp.
  void check_that_all_were_begun(in_turn_notes& notes) const {
    if (notes.networks_may_be_used_up || std::ranges::none_of(networks_, &awaited_network::is_used_up)) return;
    notes.has_used_up_a_network = notes.has_broken_a_network = true;
    bl_sys_error(BL_BLEND_TOO_BIG);
  }

  void await_networks_beside(ENTITY_LIST const& handled, in_turn_notes const& notes) {
    if (!later_networks_stay_whole()) return;
    ENTITY_LIST awaited;
    for (ENTITY_LIST const& graph : graphs()) {
      if (handled.contains(graph.first())) continue;
      networks_.emplace_back(graph, notes.edges_may_be_replaced);
      awaited.add(graph);
    }
    ENTITY_LIST crossing = crossing_on_lands(awaited);
    crossing.add(joined_by_corner_features(awaited));
    make_together(crossing);
    if (blends_pass_behind_thin_lugs()) join_past_notches(awaited);
  }

  // Networks whose feet would meet in a corner that a pin or hole has taken away.
  ENTITY_LIST joined_by_corner_features(ENTITY_LIST const& edges) const {
    ENTITY_LIST joined;
    if (!blends_go_round_corner_features()) return joined;
    for (auto const& [one, other] : feet_beside_corner_features(edges)) {
      ENTITY_LIST const first = graph_of(one), second = graph_of(other);
      if (!first.contains(other)) joined.add(first), joined.add(second);
    }
    return joined;
  }

  ENTITY_LIST take_replaced_edges(edge_convexity_class earlier, double radius) {
    ENTITY_LIST found;
    for (awaited_network& each : networks_) found.add(each.take_replaced_edges(earlier, radius));
    members_->add_ent(found);
    return found;
  }

 private:
  static QELbox region_of(EDGE const* edge) {
    double const reach = reach_of_blend(edge);
    return std::isfinite(reach) ? enlarge_box(get_edge_box(edge), reach) : QELbox::everywhere();
  }

  void join_past_notches(ENTITY_LIST const& awaited) {
    for (ENTITY_LIST const& graph : graphs()) {
      if (!awaited.contains(graph.first())) continue;
      ENTITY_LIST joined;
      for (ENTITY* piece : pieces_to_blend_past_notches(graph)) {
        if (awaited.contains(piece)) joined.add(graph_of(piece));
      }
      make_together(joined);
    }
  }

  // Those that share any have to share all.
  void make_together(ENTITY_LIST networks) {
    if (networks.empty() || is_tvk_chamfer_graph(networks)) return;
    std::erase_if(made_together_, [&](scoped_entity<LOP_PROTECTED_LIST> const& other) {
      bool const is_shared = std::ranges::any_of(other->list(), [&](ENTITY* each) { return networks.contains(each); });
      if (is_shared) networks.add(other->list());
      return is_shared;
    });
    made_together_.emplace_back(new LOP_PROTECTED_LIST)->add_ent(networks);
  }

  opt_ref<ENTITY_LIST const> limit() const {
    if (only_listed_blends_are_made()) return entities();
    return NULL_REF;
  }

  // Most fixes begin at the front of the list, so there is something left at its back until the end.
  bool any_still_marked() const {
    ENTITY_LIST const& asked = entities();
    for (int i = asked.count() - 1; i >= 0; --i) {
      if (asked[i] != LIST_ENTRY_DELETED && find<ATTRIB_FFBLEND>(asked[i])) return true;
    }
    return false;
  }

  // Faces that had no marked edge are left to the last, or every fix would cost a walk through all the blends made.
  EDGE* next_edge_of_unfinished_face(ENTITY const* body) {
    EDGE* edge = nullptr;
    unfinished_faces_.first_where(body, [&](FACE const* face) {
      if (finished_faces_.contains(face)) return false;
      edge = get_next_edge_for_blend(face, limit());
      if (!edge) finished_faces_.add(const_cast<FACE*>(face));
      return edge != nullptr;
    });
    return edge;
  }

  // A fix that succeeds and leaves its mark would otherwise be repeated for ever.
  ENTITY_LIST begin_single_graph_of(ENTITY* start, in_turn_notes& notes) {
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
    notes.has_broken_a_network = !network->is_begun() && network->is_broken();
    if (!notes.end_walls_may_go) notes.taken_end_walls = network->lost_end_walls();
    if (notes.has_broken_a_network || !notes.taken_end_walls.empty()) bl_sys_error(BL_BLEND_TOO_BIG, start);
    network->begin();
    return graph;
  }

  scoped_entity<LOP_PROTECTED_LIST> members_;
  int listed_count_ = 0;
  std::vector<scoped_entity<LOP_PROTECTED_LIST>> made_together_;  // In one fix for each.
  ENTITY_LIST finished_faces_;
  repeated_face_search unfinished_faces_;
  ENTITY_LIST bodies_;
  ENTITY_LIST starts_;
  std::vector<awaited_network> networks_;
  std::unordered_map<ENTITY const*, resting_places> places_;
};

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

// Leaves the order of the marked edges to the fix, which also knows what to do where they have no room for each other.
outcome fix_at_once(ENTITY_LIST const& edges) {
  ENTITY_LIST entities = edges;
  mark_blend_vertices(edges, entities);
  return api_fix_blends(entities);
}

// Corners are the hardest to fit in afterwards, then rings.
int urgency(ENTITY_LIST const& graph) {
  int const shape = std::ranges::any_of(graph, is_VERTEX) ? 2 : is_closed_graph(graph) ? 1 : 0;
  return 2 * shape + (is_tvk_chamfer_graph(graph) ? 1 : 0);
}

ENTITY* most_urgent_edge(blend_request const& request, ENTITY_LIST const& handled) {
  ENTITY_LIST unscored = request.entities();
  for (ENTITY const* entity : handled) unscored.remove(entity);
  ENTITY* best = unscored.first();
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
  QELvector across = normalise(cross(coedge_mid_norm(coedge), along));
  for (int step = 0; step < most_steps; ++step) {
    QELposition const foot = root + width * across;
    QELposition const nearest = find_cls_ptto_face(foot, coedge->face());
    if (distance(foot, nearest) < QELresfit)
      return closest_point_on_edge(coedge->edge(), foot).distance > width - QELresfit;
    QELvector const way = nearest - root;
    across = normalise(way - dot(way, along) * along);
  }
  return false;
}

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

void chamfer_graph(ENTITY_LIST const& graph, double left_range, double right_range) {
  if (!is_tvk_chamfer_graph(graph)) {
    if (graph.empty()) return;
    outcome const standard = api_fix_blends(graph);
    if (!api_tvk_chamfer_edges_callback || !has_found_no_surface(standard, graph)) return check_outcome(standard);
  }
  // An edge whose left is the caller's comes first, so that the chamfers keep their sides.
  ENTITY_LIST ordered;
  for (ENTITY* entity : graph) {
    auto* const chamfer = entity_cast<ATTRIB_CONST_CHAMFER>(find<ATTRIB_BLEND>(entity));
    if (!chamfer) continue;
    if (ordered.empty() && chamfer->left_range() == left_range) ordered.add(entity);
    chamfer->lose();
  }
  if (!api_tvk_chamfer_edges_callback) sys_error(GEOMHUSK_WRONG_ENTITY);

  ordered.add(graph);
  check_outcome(api_tvk_chamfer_edges_callback(ordered, left_range, right_range));
}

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
  std::erase_if(graphs, [&](ENTITY_LIST const& graph) { return handled.contains(graph.first()); });
  if (!equal_features_are_blended_alike() || graphs.size() < 3) return std::nullopt;
  return alike_networks(graphs);
}

// Each network is held against the request as it is made, but a later one may spoil it. Those that have shared a fix
// lie out of reach of all others.
void hold_together(ENTITY_LIST const& edges, chamfer_sizes meaning, bool several, api_step make_in_turn) {
  if (!several) return check_outcome(make_in_turn());
  networks_made_in_turn const in_turn;
  solids_blended_in_turn const solids(edges);
  faces_made_in_turn const since_now(edges);
  check_outcome(asked_blends(edges, meaning, asked_blends::parts::are_apart).make(make_in_turn).result);
}

// A joint at which the walls are to stay tangent has no chamfer, so the chains of the others do not turn off there.
outcome mark_chamfers(ENTITY_LIST const& edges, double left_range, double right_range) {
  ENTITY_LIST joints, others;
  for (EDGE* edge : edges.array<EDGE>()) {
    double const scale = get_owner_transf(edge).scaling(), left = left_range / scale, right = right_range / scale;
    bool const is_joint = left_range != right_range && walls_may_be_made_tangent() &&
                          has_no_place_for_chamfer(edge, left, right) && has_no_place_for_chamfer(edge, right, left);
    (is_joint ? joints : others).add(edge);
  }
  if (joints.empty() || others.empty()) return api_set_const_chamfers(edges, left_range, right_range);
  check_outcome(api_set_const_chamfers(others, left_range, right_range));
  return api_set_const_chamfers(joints, left_range, right_range);
}

// Of equally urgent graphs, that of the first edge comes first.
void chamfer_in_turn(ENTITY_LIST const& edges, double left_range, double right_range, in_turn_notes& notes) {
  check_outcome(mark_chamfers(edges, left_range, right_range));
  bool const ordered = chamfers_start_with_the_most_urgent_network();
  blend_request request(edges, ordered);
  std::vector<ENTITY_LIST> const graphs = request.graphs();
  ENTITY_LIST handled = chamfer_distant_graphs(graphs);
  notes.several_networks = notes.several_networks || !handled.empty();
  ENTITY* start = edges.first();
  if (ordered) {
    start = most_urgent_edge(request, handled);
  } else if (handled.contains(start)) {
    start = request.next_marked_edge();
  }
  std::optional<alike_networks> order = order_by_likeness(graphs, handled, notes);
  auto const make = [&] {
    while (start) {
      if (order) start = order->begin_before(start);
      ENTITY_LIST const graph = request.begin_graph_of(start, notes);
      if (order) order->begin(graph);
      notes.several_networks = notes.several_networks || !handled.empty() || first_unhandled_edge(request, graph);
      handled.add(start);
      handled.add(graph);
      edge_convexity_class const kind = notes.edges_may_be_replaced ? common_convexity(graph) : other_edge_class;
      notes.under_way = graph;
      chamfer_graph(graph, left_range, right_range);
      notes.under_way.clear();
      // A chamfer is measured on the faces of its own edge.
      if (notes.edges_may_be_replaced && !request.take_replaced_edges(kind, 0.0).empty())
        bl_sys_error(BL_BLEND_TOO_BIG);
      start = ordered ? first_unhandled_edge(request, handled) : request.next_marked_edge();
    }
    request.check_that_all_were_begun(notes);
  };
  if (graphs.size() > 1) request.await_networks_beside(handled, notes);
  if (start) hold_together(edges_beside(handled, edges), chamfer_sizes::either, graphs.size() > 1, make);
}

// Networks that are to be measured by the rules of the extended interface must not get the sizes of the standard one.
outcome chamfer_at_once(ENTITY_LIST const& edges, double left_range, double right_range) {
  check_outcome(mark_chamfers(edges, left_range, right_range));
  if (!api_tvk_chamfer_edges_callback || !chamfers_keep_their_measure() || !is_tvk_chamfer_graph(edges))
    return fix_at_once(edges);
  if (!std::ranges::all_of(blend_request(edges, false).graphs(), is_tvk_chamfer_graph)) return GEOMHUSK_WRONG_ENTITY;
  chamfer_graph(edges, left_range, right_range);
  return {};
}

outcome round_in_turn(ENTITY_LIST const& edges, double radius, in_turn_notes& notes) {
  ENTITY_LIST const sharp = sharp_edges_of(edges);
  check_outcome(api_set_const_rounds(sharp, radius));

  blend_request request(sharp, true);
  ENTITY* start = sharp.first();
  if (!start) return {};
  ENTITY_LIST const first_graph = request.graph_of(start);
  bool const several =
      std::ranges::any_of(request.entities(), [&](ENTITY* entity) { return !first_graph.contains(entity); });
  notes.several_networks = several;
  std::vector<ENTITY_LIST> const graphs = several ? request.graphs() : std::vector<ENTITY_LIST>();
  notes.more_than_two_networks = graphs.size() > 2;
  notes.are_rounds = true;
  ENTITY_LIST const together = fix_distant_networks(graphs);
  auto const next = [&] {
    return notes.networks_keep_their_order ? request.next_listed_edge() : request.next_marked_edge();
  };
  if (together.contains(start)) start = next();
  std::optional<alike_networks> order = order_by_likeness(graphs, together, notes);
  auto const make = [&] {
    std::vector<blend_request::reach_of_foot> feet;
    for (; start; start = next()) {
      if (order) start = order->begin_before(start);
      ENTITY_LIST const graph = request.begin_graph_of(start, notes);
      if (order) order->begin(graph);
      std::optional<networks_in_another_order> other;
      if (request.comes_after_later_feet(graph, feet)) other.emplace();
      request.add_feet_of(graph, feet);
      if (rims_come_late(graph, fillet_places::on_the_rim)) bl_sys_error(BL_BLEND_TOO_BIG, start);
      edge_convexity_class const kind = notes.edges_may_be_replaced ? common_convexity(graph) : other_edge_class;
      notes.under_way = graph;
      if (!graph.empty()) check_outcome(api_fix_blends(graph));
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

// Whether each edge is convex, and has another one across a face.
bool are_all_across_lands(ENTITY_LIST const& edges) {
  auto const is_across = [&](EDGE const* edge) {
    return edge->geometry() && blend_edge_convexity(edge) == convex_edge_class &&
           std::ranges::any_of(faces_of(edge), [&](FACE* land) {
             return std::ranges::any_of(edges.array<EDGE>(), [&](EDGE* other) {
               return other != edge && other->coedge(land) && !ends_at(other, edge->start()) &&
                      !ends_at(other, edge->end());
             });
           });
  };
  return std::ranges::all_of(edges.array<EDGE>(), is_across);
}

// A call that marks a list of edges and makes their blends, with the ways listed below.
class edge_call {
 public:
  // Makes one network after the other, as the edges are listed.
  using in_turn_maker = std::function<outcome(ENTITY_LIST const& edges, in_turn_notes& notes)>;
  using maker = std::function<outcome()>;
  using part_maker = std::function<outcome(ENTITY_LIST const& edges)>;
  edge_call(ENTITY_LIST const& edges, double size, part_maker make_all, maker mark, in_turn_maker make_in_turn,
            maker make_at_once, maker make_sides_apart = {})
      : edges_(edges),
        size_(size),
        make_all_(std::move(make_all)),
        mark_(std::move(mark)),
        make_in_turn_(std::move(make_in_turn)),
        make_at_once_(std::move(make_at_once)),
        make_sides_apart_(std::move(make_sides_apart)) {}

  static constexpr char const* title = "a call";
  failed_runs tried;

  bool may_lay_walls_flat() const {
    return blends_pass_low_steps() && bodies().count() == 1 && is_solid_body(bodies().first());
  }
  bool come_to_low_steps() const { return may_lay_walls_flat() && qel::come_to_low_steps(edges_, size_in_body()); }
  bool come_to_low_steps_first() const { return may_lay_walls_flat() && low_steps_come_first(edges_, size_in_body()); }
  // The usual ways may yet make it exactly.
  run_record run_past_low_steps() {
    exact_fixes const exact;
    long const held_back_before = exact_fixes::held_back();
    run_record const made = run_past_low_steps(edge_pieces::as_listed);
    has_passed_low_steps_in_all_ways_ = exact_fixes::held_back() == held_back_before;
    return made;
  }
  run_record run_past_low_steps_on_whole_edges() {
    return run_past_low_steps(has_passed_low_steps_in_all_ways_ ? edge_pieces::joined_if_any : edge_pieces::joined);
  }

  bool lie_round_a_pad() const { return make_sides_apart_ != nullptr; }
  run_record run_side_by_side() { return record_run(make_sides_apart_); }

  run_record run_as_listed() {
    run_record const made = run_exactly([&] { return run_in_turn(edges_); });
    has_failed_apart_ = !made.result.ok() && has_failed_apart();
    return made;
  }

  // Outlines that touch have blends of their own. But edges of the other convexity may join them into one network,
  // whose blends do not come out together.
  bool touch_in_both_kinds() const {
    return !are_rounds_ && touch_each_other(edges_) && !edges_of(convex_edge_class).empty() &&
           !edges_of(concave_edge_class).empty();
  }
  run_record run_convex_first() {
    return run_exactly([&] {
      return record_run([&] {
        std::vector<awaited_entity> feet;
        for (ENTITY* edge : edges_of(concave_edge_class)) feet.emplace_back(edge);
        check_outcome(run_in_turn(edges_of(convex_edge_class)).result);
        if (std::ranges::any_of(feet, &awaited_entity::is_used_up)) bl_sys_error(BL_UNFIN_SHEET);
        ENTITY_LIST left;
        for (awaited_entity const& foot : feet) left.add(foot.pieces());
        check_outcome(run_in_turn(left).result);
      });
    });
  }

  bool have_rims_come_late() const { return rims_came_late_; }
  // Those that are listed before a foot. One that comes last in the list stays there.
  run_record run_rims_first() {
    std::vector<EDGE*> order = edges_.array<EDGE>();
    auto const is_of = [](edge_convexity_class kind) {
      return [kind](EDGE const* edge) { return edge->geometry() && blend_edge_convexity(edge) == kind; };
    };
    auto const last_foot = std::find_if(order.rbegin(), order.rend(), is_of(concave_edge_class));
    std::stable_partition(order.begin(), last_foot.base(), is_of(convex_edge_class));
    ENTITY_LIST sorted;
    for (EDGE* edge : order) sorted.add(edge);
    return run_for_free(sorted, {.edges_may_be_replaced = true, .networks_keep_their_order = true});
  }

  bool have_taken_end_walls() const { return !taken_end_walls_.empty(); }
  run_record run_ends_in_walls_first() {
    std::vector<EDGE*> order = edges_.array<EDGE>();
    std::ranges::stable_partition(order, [this](EDGE const* edge) {
      return std::ranges::any_of(taken_end_walls_.array<FACE>(), [&](FACE const* wall) {
        auto const lies_on_wall = [&](VERTEX const* end) { return std::ranges::count(faces_of(end), wall) > 0; };
        return !edge->coedge(wall) && std::ranges::any_of(vertices_of(edge), lies_on_wall);
      });
    });
    ENTITY_LIST sorted;
    for (EDGE* edge : order) sorted.add(edge);
    return run_for_free(sorted, {.networks_keep_their_order = true});
  }

  run_record run_without_end_walls() { return run_for_free(edges_, {.end_walls_may_go = true}); }

  bool has_broken_rounds() const { return has_broken_rounds_; }
  run_record run_along_replaced_edges() { return run_for_free(edges_, {.edges_may_be_replaced = true}); }

  bool may_have_just_passed() const { return !has_used_up_networks() && finer_resolution_may_help(tried, bodies()); }
  run_record run_finely() {
    std::vector<edge_place> const places = middles_of_edges();
    return record_run([&] {
      check_outcome(run_at_resolution(finest_resolution, bodies(), [&] { return run_in_turn(edges_).result; }).result);
      reject_edges_left(places);
      return outcome();
    });
  }

  // The one that does so would come last in the opposite order, and get the less of the land the wider both are.
  bool have_used_up_lands() const {
    return are_rounds_ && has_used_up_a_land_ && lands_used_up_end_in_ridges() && are_all_across_lands(edges_);
  }

  bool other_order_may_help() const {
    if (has_failed_apart_ || !failed_blends_are_tried_in_another_order()) return false;
    if (only_several_networks_have_another_order()) return tried.told.several_networks;
    return missed_mitres_are_tried_in_another_order() || tried.told.code() != BL_MITRE_AWRY;
  }
  run_record run_in_opposite_order() {
    rest_.emplace(tried.allowance);
    ENTITY_LIST reversed = edges_;
    reversed.reverse();
    networks_in_another_order const other;
    run_record const made = run_exactly([&] { return run_in_turn(reversed); });
    if (made.result.ok()) bl_feature::panel.detect_bl_retry_success(BL_RETRY_BL_EDGES);
    return made;
  }

  bool has_used_up_networks() const { return !order_that_uses_some_up_.empty(); }
  run_record run_with_networks_used_up() {
    return run_in_turn(ENTITY_LIST(order_that_uses_some_up_),
                       {.networks_may_be_used_up = true, .edges_may_be_replaced = true, .end_walls_may_go = true});
  }

  bool has_failed_in_both_orders() const { return rest_.has_value(); }
  run_record run_at_once() {
    std::optional<networks_failed_in_both_orders> late;
    if (has_failed_in_both_orders()) late.emplace();
    return run_exactly([&] { return record_run(make_at_once_); });
  }

  // The opposite order has only begun with the last one.
  bool has_failed_with_many_networks() const { return has_failed_in_both_orders() && more_than_two_networks_; }
  run_record run_in_full_reverse() {
    ENTITY_LIST reversed = edges_;
    reversed.reverse();
    networks_in_another_order const other;
    return run_exactly([&] { return run_in_turn(reversed, {.networks_keep_their_order = true}); });
  }

  // At sizes at which they can't be made apart. The other ways are not to count against this one.
  bool have_touching_feet() const { return touching_feet_joined::times_parted() != times_parted_before_; }
  run_record run_with_feet_joined() {
    retry_allowance::spend(spent_before_ - retry_allowance::spent_so_far());
    touching_feet_joined const joined;
    return run_exactly([&] { return run_in_turn(edges_); });
  }

  // The blend of one half has then taken the place of the other's, but does not suit that.
  bool have_passed_touching_edges() const { return feet_end_where_touched::times_passed() != times_passed_before_; }
  run_record run_up_to_touching_edges() {
    feet_end_where_touched const apart;
    failed_.clear();
    run_record const made = run_exactly([&] { return run_in_turn(edges_); });
    if (made.result.ok()) return made;
    ENTITY_LIST order;
    for (ENTITY* entity : failed_) {
      if (edges_.contains(entity)) order.add(entity);
    }
    order.add(edges_);
    networks_in_another_order const other;
    return run_exactly([&] { return run_in_turn(order); });
  }

  bool have_put_off_ends_below_arms() const { return ends_below_arms::times_put_off() != times_put_off_before_; }
  run_record run_with_ends_below_arms() {
    ends_below_arms const ends;
    run_record const made = run_exactly([&] { return run_in_turn(edges_); });
    if (made.result.ok()) return made;
    ENTITY_LIST reversed = edges_;
    reversed.reverse();
    networks_in_another_order const other;
    return run_exactly([&] { return run_in_turn(reversed); });
  }

  bool coarser_fixes_may_help() const { return coarser_fixes_may_help_; }
  run_record run_with_coarser_fixes() {
    std::optional<networks_failed_in_both_orders> late;
    if (has_failed_in_both_orders()) late.emplace();
    return run_in_turn(edges_);
  }

 private:
  // Whether what has failed lies apart from all others, so that their order makes no difference to it. How far those
  // reach that are too wide for the ends of what they go round is not known. Pieces of an edge that a notch has cut may
  // need each other, however far apart they lie: they can be made past it as long as none of them is gone.
  bool has_failed_apart() const {
    auto const is_listed = [&](ENTITY const* entity) { return !is_EDGE(entity) || edges_.contains(entity); };
    if (!blends_that_fail_apart_are_not_put_off() || failed_.empty() || !std::ranges::all_of(failed_, is_listed))
      return false;
    ENTITY_LIST others;
    for (ENTITY* edge : edges_) {
      if (!failed_.contains(edge)) others.add(edge);
    }
    bool is_apart = false;
    std::ignore = bulletin_block([&] {
      check_outcome(mark_());
      auto const ends_somewhere = [](EDGE const* edge) { return std::isfinite(reach_of_blend(edge)); };
      is_apart = std::ranges::all_of(edges_.array<EDGE>(), ends_somewhere) && lie_apart(failed_, others) &&
                 !edges_are_notched(failed_);
      bl_sys_error(BL_UNFIN_SHEET);  // to undo the marks
    });
    return is_apart;
  }

  struct edge_place {
    BODY const* body;
    QELposition middle;
  };
  std::vector<edge_place> middles_of_edges() const {
    std::vector<edge_place> places;
    for (EDGE* edge : edges_.array<EDGE>()) {
      BODY const* const body = get_owning_body(edge);
      if (body && edge->geometry() && !bl_edge_mid_smooth(edge)) places.push_back({body, edge_mid_pos(edge)});
    }
    return places;
  }
  // At the finer resolution, a blend may be narrower than what the caller takes for one point.
  static void reject_edges_left(std::vector<edge_place> const& places) {
    for (auto const& [body, middle] : places) {
      if (point_in_body(middle, body) == point_boundary) bl_sys_error(BL_BLEND_TOO_BIG, body, nullptr, middle);
    }
  }

  ENTITY_LIST edges_of(edge_convexity_class kind) const {
    ENTITY_LIST found;
    for (EDGE* edge : edges_.array<EDGE>()) {
      if (edge->geometry() && blend_edge_convexity(edge) == kind) found.add(edge);
    }
    return found;
  }

  ENTITY_LIST bodies() const {
    ENTITY_LIST found;
    for (ENTITY const* edge : edges_) found.add(get_owner(edge));
    return found;
  }

  // Few requests need such a way. The others are to get as far through the later ones as without it.
  run_record run_for_free(ENTITY_LIST const& edges, in_turn_notes const& notes) {
    retry_allowance::cost const before = retry_allowance::spent_so_far();
    run_record const made = run_exactly([&] { return run_in_turn(edges, notes); });
    if (!made.result.ok()) retry_allowance::spend(before - retry_allowance::spent_so_far());
    return made;
  }

  double size_in_body() const { return size_ / get_owner_transf(edges_.first()).scaling(); }
  run_record run_past_low_steps(edge_pieces pieces) {
    retry_allowance::cost const before = retry_allowance::spent_so_far();
    run_record const made = record_run([&] {
      blend_past_low_steps(get_owning_body(edges_.first()), edges_, size_in_body(), pieces,
                           [&](ENTITY_LIST const& left) { check_outcome(make_all_(left)); });
    });
    // The later ways are to get as far as without this one.
    if (!made.result.ok()) retry_allowance::give_back_since(before);
    return made;
  }

  template <class Run>
  run_record run_exactly(Run run) {
    if (!near_misses_are_told_apart()) return run();
    exact_fixes const exact;
    long const held_back_before = exact_fixes::held_back();
    run_record const made = run();
    coarser_fixes_may_help_ = coarser_fixes_may_help_ || exact_fixes::held_back() != held_back_before;
    return made;
  }

  run_record run_in_turn(ENTITY_LIST const& edges, in_turn_notes notes = {}) {
    run_record made = record_run([&] { return make_in_turn_(edges, notes); });
    made.several_networks = notes.several_networks;
    if (failed_.empty()) failed_ = notes.under_way;
    more_than_two_networks_ = notes.more_than_two_networks;
    are_rounds_ = notes.are_rounds;
    has_broken_rounds_ = notes.are_rounds && notes.has_broken_a_network;
    taken_end_walls_.add(notes.taken_end_walls);
    rims_came_late_ = rims_came_late_ || made.rims_came_late;
    has_used_up_a_land_ = has_used_up_a_land_ || notes.has_used_up_a_land;
    if (notes.has_used_up_a_network && !has_used_up_networks()) order_that_uses_some_up_ = edges;
    return made;
  }

  ENTITY_LIST const& edges_;
  double const size_;
  part_maker const make_all_;
  low_steps_settled const settled_;
  ends_below_arms_come_last const ends_come_last_;
  maker const mark_;
  in_turn_maker const make_in_turn_;
  maker const make_at_once_;
  maker const make_sides_apart_;
  long const times_parted_before_ = touching_feet_joined::times_parted();
  long const times_put_off_before_ = ends_below_arms::times_put_off();
  long const times_passed_before_ = feet_end_where_touched::times_passed();
  retry_allowance::cost const spent_before_ = retry_allowance::spent_so_far();
  ENTITY_LIST order_that_uses_some_up_;
  bool coarser_fixes_may_help_ = false;
  bool has_passed_low_steps_in_all_ways_ = false;
  bool more_than_two_networks_ = false;
  bool are_rounds_ = false;
  bool has_broken_rounds_ = false;
  ENTITY_LIST taken_end_walls_;
  bool rims_came_late_ = false;
  bool has_used_up_a_land_ = false;
  ENTITY_LIST failed_;  // The network that could not be made.
  bool has_failed_apart_ = false;
  std::optional<retry_allowance::inheritance> rest_;  // What the first run has left to the others.
};

constexpr way<edge_call> ways_to_round[] = {
    {"past low steps first", &edge_call::come_to_low_steps_first, &edge_call::run_past_low_steps},
    {"side by side", &edge_call::lie_round_a_pad, &edge_call::run_side_by_side},
    {"network by network", always, &edge_call::run_as_listed, tells_its_error},
    {"convex edges first", &edge_call::touch_in_both_kinds, &edge_call::run_convex_first},
    {"along replaced edges", &edge_call::has_broken_rounds, &edge_call::run_along_replaced_edges},
    {"with touching feet joined", &edge_call::have_touching_feet, &edge_call::run_with_feet_joined, tells_its_error,
     at_any_cost},
    {"rims first", &edge_call::have_rims_come_late, &edge_call::run_rims_first},
    {"ends in walls first", &edge_call::have_taken_end_walls, &edge_call::run_ends_in_walls_first},
    {"without walls at their ends", &edge_call::have_taken_end_walls, &edge_call::run_without_end_walls},
    {"at a finer resolution", &edge_call::may_have_just_passed, &edge_call::run_finely},
    {"in ridges", &edge_call::have_used_up_lands, &edge_call::run_at_once},
    {"in the opposite order", &edge_call::other_order_may_help, &edge_call::run_in_opposite_order, tells_its_error},
    {"all at once", &edge_call::has_failed_in_both_orders, &edge_call::run_at_once},
    {"in full reverse", &edge_call::has_failed_with_many_networks, &edge_call::run_in_full_reverse},
    {"past low steps", &edge_call::come_to_low_steps, &edge_call::run_past_low_steps_on_whole_edges},
    {"with coarser fixes", &edge_call::coarser_fixes_may_help, &edge_call::run_with_coarser_fixes},
    {"with networks used up", &edge_call::has_used_up_networks, &edge_call::run_with_networks_used_up, keeps_the_error,
     at_any_cost},
    {"up to touching edges", &edge_call::have_passed_touching_edges, &edge_call::run_up_to_touching_edges,
     keeps_the_error, at_any_cost},
    {"below the tops of arms", &edge_call::have_put_off_ends_below_arms, &edge_call::run_with_ends_below_arms,
     keeps_the_error, at_any_cost},
};
constexpr way<edge_call> ways_to_chamfer[] = {
    {"past low steps first", &edge_call::come_to_low_steps_first, &edge_call::run_past_low_steps},
    {"side by side", &edge_call::lie_round_a_pad, &edge_call::run_side_by_side},
    {"network by network", always, &edge_call::run_as_listed, tells_its_error},
    {"convex edges first", &edge_call::touch_in_both_kinds, &edge_call::run_convex_first},
    {"along replaced edges", &edge_call::has_broken_rounds, &edge_call::run_along_replaced_edges},
    {"with touching feet joined", &edge_call::have_touching_feet, &edge_call::run_with_feet_joined, tells_its_error,
     at_any_cost},
    {"rims first", &edge_call::have_rims_come_late, &edge_call::run_rims_first},
    {"ends in walls first", &edge_call::have_taken_end_walls, &edge_call::run_ends_in_walls_first},
    {"without walls at their ends", &edge_call::have_taken_end_walls, &edge_call::run_without_end_walls},
    {"at a finer resolution", &edge_call::may_have_just_passed, &edge_call::run_finely},
    {"in ridges", &edge_call::have_used_up_lands, &edge_call::run_at_once},
    {"in the opposite order", &edge_call::other_order_may_help, &edge_call::run_in_opposite_order},
    {"all at once", &edge_call::has_failed_in_both_orders, &edge_call::run_at_once, keeps_the_error, at_any_cost},
    {"in full reverse", &edge_call::has_failed_with_many_networks, &edge_call::run_in_full_reverse},
    {"past low steps", &edge_call::come_to_low_steps, &edge_call::run_past_low_steps_on_whole_edges},
    {"with coarser fixes", &edge_call::coarser_fixes_may_help, &edge_call::run_with_coarser_fixes},
    {"with networks used up", &edge_call::has_used_up_networks, &edge_call::run_with_networks_used_up, keeps_the_error,
     at_any_cost},
    {"up to touching edges", &edge_call::have_passed_touching_edges, &edge_call::run_up_to_touching_edges,
     keeps_the_error, at_any_cost},
    {"below the tops of arms", &edge_call::have_put_off_ends_below_arms, &edge_call::run_with_ends_below_arms,
     keeps_the_error, at_any_cost},
};

}  // namespace

outcome blend_edges(ENTITY_LIST const& edges, double radius) {
  auto const make_in_turn = [&](ENTITY_LIST const& in_order, in_turn_notes& notes) {
    return round_in_turn(in_order, radius, notes);
  };
  auto const make_at_once = [&] {
    ENTITY_LIST const sharp = sharp_edges_of(edges);
    check_outcome(api_set_const_rounds(sharp, radius));
    return fix_at_once(sharp);
  };
  auto const make_sides_apart = [&]() -> outcome {
    check_outcome(api_set_const_rounds(edges, radius));
    return asked_blends(edges)
        .make([&] {
          for (ENTITY* edge : edges) lose_attribs<ATTRIB_BLEND>(edge);
          round_sides_apart(edges, radius, [&](ENTITY_LIST const& pair) { check_outcome(blend_edges(pair, radius)); });
        })
        .result;
  };
  edge_call::maker const sides = lie_round_unlike_lands(edges, radius) ? make_sides_apart : edge_call::maker();
  auto const mark = [&] { return api_set_const_rounds(sharp_edges_of(edges), radius); };
  auto const make_all = [&](ENTITY_LIST const& left) { return blend_edges(left, radius); };
  edge_call call(edges, radius, make_all, mark, make_in_turn, make_at_once, sides);
  return try_ways(ways_to_round, call);
}

outcome blend_edges_internal(ENTITY_LIST const& edges, double radius, opt_ref<bool> several_graphs) {
  in_turn_notes notes{.networks_may_be_used_up = true};
  outcome const made = round_in_turn(edges, radius, notes);
  several_graphs.set(notes.several_networks);
  return made;
}

outcome chamfer_edges(ENTITY_LIST const& edges, double left_range, double right_range) {
  if (edges.empty()) return GEOMHUSK_NO_EDGES;
  for (ENTITY const* entity : edges) {
    if (!is_EDGE(entity)) return GEOMHUSK_WRONG_ENTITY;
    if (faces_of(entity).empty()) return GEOMHUSK_NOT_ON_SOLID;
  }
  auto const make_in_turn = [&](ENTITY_LIST const& in_order, in_turn_notes& notes) {
    chamfer_in_turn(in_order, left_range, right_range, notes);
    return outcome();
  };
  auto const mark = [&] { return mark_chamfers(edges, left_range, right_range); };
  auto const make_all = [&](ENTITY_LIST const& left) { return chamfer_edges(left, left_range, right_range); };
  edge_call call(edges, std::max(left_range, right_range), make_all, mark, make_in_turn,
                 [&] { return chamfer_at_once(edges, left_range, right_range); });
  return try_ways(ways_to_chamfer, call);
}

EDGE* get_next_edge_for_blend(ENTITY const* body, opt_ref<ENTITY_LIST const> edges) {
  return first_edge_where(body, [&](EDGE const* edge) {
    if (edges && !edges->contains(edge)) return false;
    ATTRIB_FFBLEND const* blend = find_ffblend_attrib(edge);
    if (!is_ATTRIB_CONST_ROUND(blend) && !is_ATTRIB_CONST_CHAMFER(blend)) return false;
    if (!is_ATTRIB_CONST_ROUND(blend) || !blend->is_zero()) return true;
    ENTITY_LIST graph;
    find_blend_graph(blend->owner(), graph);
    return graph.iteration_count() != 1;
  });
}

bool is_tvk_chamfer_graph(ENTITY_LIST const& graph) {
  return std::ranges::any_of(graph, [](ENTITY const* entity) {
    auto* chamfer = entity_cast<ATTRIB_CONST_CHAMFER>(find<ATTRIB_BLEND>(entity));
    return is_EDGE(entity) && chamfer && !chamfer->is_supported_chamfer();
  });
}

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
