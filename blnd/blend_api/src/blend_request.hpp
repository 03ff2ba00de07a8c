// The edges and vertices that a call is to blend, network by network.
#pragma once

#include <unordered_map>
#include <vector>

#include "blnd/blend_api/src/alike_networks.hpp"
#include "blnd/blend_api/src/awaited_network.hpp"
#include "blnd/blend_api/src/in_turn_notes.hpp"
#include "blnd/blend_api/src/resting_places.hpp"
#include "kernel/base/box.hpp"
#include "kernel/base/opt_ref.hpp"
#include "kernel/model/collection.hpp"
#include "kernel/model/entity_list.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/search.hpp"

namespace qel {

// It follows them through the fixes, so that the piece of an edge that an earlier blend cut through is not forgotten.
class blend_request {
 public:
  blend_request(ENTITY_LIST const& edges, bool with_vertex_blends);

  ENTITY_LIST const& entities() const { return members_->list(); }

  std::vector<ENTITY_LIST> graphs() const;

  // The place of an edge in the caller's list; -1 for one that came later.
  int place_in_list(ENTITY const* entity) const;
  // What the feet that have been made so far can reach, each with its place in the list.
  struct reach_of_foot {
    int place;
    QELbox region;
  };
  void add_feet_of(ENTITY_LIST const& graph, std::vector<reach_of_foot>& feet) const;
  // Whether a foot that the graph may come to has been made before it, though it is listed after it.
  bool comes_after_later_feet(ENTITY_LIST const& graph, std::vector<reach_of_foot> const& feet) const;

  ENTITY_LIST graph_of(ENTITY* start) const;

  EDGE* next_marked_edge();
  EDGE* next_listed_edge() const;

  // Where to begin instead of there, so that equal features are blended alike.
  ENTITY* begin_before(ENTITY* start, alike_networks& order, in_turn_notes& notes) const;
  // What to fix next: a graph, and all that it is to meet in ridges, or to pass a lug or a hole with.
  ENTITY_LIST begin_graph_of(ENTITY* start, in_turn_notes& notes);

  // Where an earlier network has taken away all edges of a later one, what it has left there would stay sharp.
  void check_that_all_were_begun(in_turn_notes& notes) const;

  void await_networks_beside(ENTITY_LIST const& handled, in_turn_notes const& notes);

  // Networks whose feet would meet in a corner that a pin or hole has taken away.
  ENTITY_LIST joined_by_corner_features(ENTITY_LIST const& edges) const;

  ENTITY_LIST take_replaced_edges(edge_convexity_class earlier, double radius);

 private:
  static QELbox region_of(EDGE const* edge);
  void join_past_notches(ENTITY_LIST const& awaited);

  // Those that share any have to share all.
  void make_together(ENTITY_LIST networks);

  // Where a blend uses up the face of a later one, that one's edge comes into another face, and another network would
  // be made next from that size on.
  void keep_order_in_body(ENTITY_LIST const& awaited);
  EDGE* next_edge_in_first_order();

  opt_ref<ENTITY_LIST const> limit() const;
  // Most fixes begin at the front of the list, so there is something left at its back until the end.
  bool any_still_marked() const;

  // Faces that had no marked edge are left to the last, or every fix would cost a walk through all the blends made.
  EDGE* next_edge_of_unfinished_face(ENTITY const* body);

  // A fix that succeeds and leaves its mark would otherwise be repeated for ever.
  ENTITY_LIST begin_single_graph_of(ENTITY* start, in_turn_notes& notes);

  scoped_entity<LOP_PROTECTED_LIST> members_;
  int listed_count_ = 0;
  std::vector<scoped_entity<LOP_PROTECTED_LIST>> made_together_;  // In one fix for each.
  ENTITY_LIST finished_faces_;
  repeated_face_search unfinished_faces_;
  ENTITY_LIST bodies_;
  scoped_entity<LOP_PROTECTED_LIST> in_body_;  // The edges in the order of the body before any were blended.
  int next_in_body_ = 0;
  ENTITY_LIST starts_;
  std::vector<awaited_network> networks_;
  std::unordered_map<ENTITY const*, resting_places> places_;
};

}  // namespace qel
