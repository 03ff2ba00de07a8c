/*
 * Makes blends where convex and concave ones meet, by parting them into a group made first and a
 * group carried over its faces. Each body is handled in passes: the edges are marked, the first
 * group is made, and what still bears the mark is looked at afresh until no mixed corner is left
 * or the groups call a halt; then the rest is made together. Bodies that can't be parted so are
 * left to the way that goes by edges. The running stage number is passed by reference through all
 * of it.
 */
#include "blnd/blend_api/mixed_convexity.hpp"

#include <algorithm>
#include <vector>

#include "blnd/blend_api/edge_utilities.hpp"
#include "blnd/blend_api/src/awaited_edges.hpp"
#include "blnd/blend_api/src/corner_log.hpp"
#include "blnd/blend_api/src/first_convexity.hpp"
#include "blnd/blend_api/src/group_fixing.hpp"
#include "blnd/blend_api/src/later_blends.hpp"
#include "blnd/blend_api/src/later_chains.hpp"
#include "blnd/blend_api/src/mix_groups.hpp"
#include "blnd/blend_api/src/network_groups.hpp"
#include "blnd/blend_api/src/older_mixed_groups.hpp"
#include "blnd/blend_util_init/version_changes.hpp"
#include "kernel/model/queries.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/topology.hpp"

namespace qel {

namespace {

// Handed from pass to pass. Once either is set, the next grouping is told that it is not the
// first.
struct earlier_passes {
  bool parted_within = false;  // rounds within their networks
  ENTITY_LIST first_halves;    // their faces

  bool any() const { return parted_within || !first_halves.empty(); }
};

// Makes the mix group, and carries the other over its faces.
void fix_first_networks(ENTITY* body, ENTITY_LIST first, ENTITY_LIST const& corners, network_groups& groups, int& stage,
                        earlier_passes& earlier) {
  reject_changed_corners(first);
  mark_blend_vertices(first, first);
  bool const in_halves = !groups.halves().empty();
  if (groups.part_networks() && !in_halves) earlier.parted_within = true;
  // This and the chains are set up while the body still has its old edges, for making the mix
  // group changes them. What they hold is then applied to the new edges, so neither can be moved
  // below that call.
  awaited_edges const awaited(body);
  later_chains const chains(body, first, corners, earlier.parted_within);
  // Taken only when networks are made in halves, to tell the new faces by what was not there
  // before.
  ENTITY_LIST const old_faces = in_halves ? ENTITY_LIST(faces_of(body)) : ENTITY_LIST();
  ENTITY_LIST const new_edges = make_mix_group(body, first, stage, earlier.first_halves);
  awaited.reject_first_corners_left(new_edges);
  if (in_halves) {
    groups.halves().go_on();
    for (FACE* face : faces_of(body)) {
      if (!old_faces.contains(face)) earlier.first_halves.add(face);
    }
  }
  awaited.keep_stops_in_place();
  awaited.hand_on_to_full_rounds(new_edges);
  awaited.hand_on_from_ends_of_chains(new_edges);
  chains.carry_on_over(new_edges);
  awaited.reject_later_corners_left(new_edges);
}

bool fix_body_by_networks(ENTITY* body, ENTITY_LIST const& edges, corner_log& log, int& stage,
                          earlier_passes earlier = {});

// The first blends may have changed the other corners, so that these are looked at anew.
bool fix_remaining_networks(ENTITY* body, corner_log& log, int& stage, earlier_passes const& earlier) {
  // Must be read before the marks are cleared, as that takes this one off too.
  ENTITY_LIST const left = marked_edges(body, to_be_made);
  remove_group_marks({body});
  add_group_mark(left, to_be_made);
  return fix_body_by_networks(body, left, log, stage, earlier);
}

// False, with no blend made, when they cannot be parted into two groups.
bool fix_body_by_networks(ENTITY* body, ENTITY_LIST const& edges, corner_log& log, int& stage, earlier_passes earlier) {
  ENTITY_LIST corners, as_usual = edges;
  if (blends_listed_backwards::any() && convexities_keep_their_order()) as_usual.reverse();
  if (edges_mix_blends(as_usual, corners)) {
    network_groups groups(as_usual, corners, /*is_first_pass=*/!earlier.any());
    if (!groups.mark(log)) return false;
    ENTITY_LIST const first = marked_edges(body, mix_group);
    if (first.empty()) return false;
    fix_first_networks(body, first, corners, groups, stage, earlier);
    // If the next pass finds no two groups, it returns false without a blend, and the rest is made
    // here. So false reaches the caller only from the outermost pass, when the body is still
    // unblended.
    if (groups.go_ahead() && fix_remaining_networks(body, log, stage, earlier)) return true;
  }
  make_the_rest_past_walls(body, stage);
  return true;
}

// Takes the edges of the bodies that it has finished out of the list.
bool fix_mix_blends_by_networks(ENTITY_LIST& ents, int& stage) {
  ENTITY_LIST owners;
  std::vector<ENTITY_LIST> edges_by_owner;
  for (ENTITY* entity : ents) {
    // The lists of edges run parallel to the owners, so an edge goes to the list at its owner's
    // index.
    int const index = owners.add(get_owner(entity));
    edges_by_owner.resize(owners.count());
    edges_by_owner[index].add(entity_cast<EDGE>(entity));
  }
  remove_group_marks(owners);
  add_group_mark(ents, to_be_made);

  bool done = true;
  for (int i = 0; done && i < owners.count(); ++i) {
    corner_log log(edges_by_owner[i]);
    done = fix_body_by_networks(owners[i], edges_by_owner[i], log, stage);
    if (done) log.annotate(owners[i]);
    // The tags are dropped whether or not the body was finished, but only after the annotations
    // that need them.
    log.lose_tags();
    if (!done) break;
    // With three bodies of which the second fails, the edges of the second and third stay in the
    // list.
    for (ENTITY* edge : edges_by_owner[i]) ents.remove(edge);
  }
  remove_group_marks(owners);
  return done;
}

}  // namespace

// Works on a copy, from which the finished bodies are struck out, so that the way by edges gets
// only what is left and makes nothing twice.
void fix_mix_blends(ENTITY_LIST const& ents, int& stage) {
  ENTITY_LIST remaining = ents;
  if (mixed_convexity_is_settled_by_network() && fix_mix_blends_by_networks(remaining, stage)) return;
  fix_mix_blends_by_edges(remaining, stage);
}

// Only the corners are wanted from the call, not its answer. Without a mixed corner the result is
// false.
bool fade_out_at_corners(ENTITY_LIST const& blended) {
  ENTITY_LIST corners;
  edges_mix_blends(blended, corners);
  return std::ranges::any_of(corners.array<VERTEX>(),
                             [](VERTEX const* corner) { return has_faded_out(corner, vertex_survey(corner)); });
}

bool meet_at_sharp_corners(ENTITY_LIST const& blended) {
  ENTITY_LIST corners;
  edges_mix_blends(blended, corners);
  return std::ranges::any_of(corners.array<VERTEX>(), is_too_sharp_to_roll_on);
}

}  // namespace qel
