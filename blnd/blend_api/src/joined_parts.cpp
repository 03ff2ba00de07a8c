/*
 * Groups the edges and vertices that are asked for into sets that have to be blended together, and
 * answers yes-or-no questions about such sets. The finders start from one entity and grow a list
 * the caller passes in, either by a search of the blend graph or by walking from edge to edge over
 * shared vertices. The tests on whole sets grow one part from the first entity and compare its
 * size with that of the set.
 */
#include "blnd/blend_api/src/joined_parts.hpp"

#include <algorithm>
#include <optional>
#include <vector>

#include "blnd/blend_api/src/edge_track.hpp"
#include "blnd/blend_stage1_graph/blend_networks.hpp"
#include "blnd/blend_stage1_graph/smooth_sequences.hpp"
#include "blnd/blend_util_geom/smoothness.hpp"
#include "kernel/model/ranges.hpp"
#include "kernel/model/topology.hpp"

namespace qel {

namespace {

// All that is joined at vertices that suit.
template <class Test>
void add_joined(ENTITY* entity, ENTITY_LIST& part, ENTITY_LIST const& asked, Test suits) {
  part.add(entity);
  // The list grows while it is walked, so the loop also reaches what it has just added. It ends
  // because adding a member again does not lengthen the list.
  for (ENTITY* member : part) {
    if (!is_EDGE(member)) continue;
    for (VERTEX* vertex : vertices_of(member)) {
      if (!suits(vertex)) continue;
      if (asked.contains(vertex)) part.add(vertex);
      for (EDGE* next : edges_around(vertex)) {
        if (asked.contains(next)) part.add(next);
      }
    }
  }
}

}  // namespace

void find_network(ENTITY* entity, ENTITY_LIST& network, ENTITY_LIST const& asked) {
  find_blend_graph(entity, network, false, asked);
}

void find_sequence(ENTITY* entity, ENTITY_LIST& sequence, ENTITY_LIST const& asked) {
  ENTITY_LIST whole;
  // The chain is found without regard to what is asked for, so asked edges on either side of one
  // that is not still come together.
  find_blend_seq(static_cast<EDGE*>(entity), /*smooth_only=*/true, whole);
  sequence.add(entity);
  for (ENTITY* edge : whole) {
    if (asked.contains(edge)) sequence.add(edge);
  }
}

bool only_touch_at(VERTEX const* vertex, ENTITY_LIST const& asked) {
  std::vector<EDGE*> around = edges_around(vertex);
  if (std::ranges::any_of(around, [](EDGE* edge) { return bl_edge_mid_smooth(edge); })) return false;
  // Of four edges at the tip of a pyramid, two opposite ones share no face and only touch. Two
  // neighbours share one, so they count as joined.
  std::erase_if(around, [&](EDGE* edge) { return !asked.contains(edge); });
  if (around.size() != 2 || asked.contains(vertex)) return false;
  std::vector<FACE*> const faces = faces_of(around.front());
  return std::ranges::none_of(faces_of(around.back()), [&](FACE* face) { return std::ranges::count(faces, face) > 0; });
}

void find_joined_part(ENTITY* entity, ENTITY_LIST& part, ENTITY_LIST const& asked) {
  add_joined(entity, part, asked, [&](VERTEX const* vertex) { return !only_touch_at(vertex, asked); });
}

void find_all_in_touch(ENTITY* entity, ENTITY_LIST& part, ENTITY_LIST const& asked) {
  auto const add = [&](ENTITY* next) { add_joined(next, part, asked, [](VERTEX const*) { return true; }); };
  add(entity);
  // Pieces added here are visited in turn, so a track found through one of them is followed too.
  for (ENTITY const* member : part) {
    EDGE const* const edge = entity_cast<EDGE>(member);
    std::optional<edge_track> const along = edge ? edge_track::of(edge) : std::nullopt;
    if (!along) continue;
    for (ENTITY* other : asked) {
      if (part.contains(other) || !is_EDGE(other)) continue;
      std::optional<edge_track> const beyond = edge_track::of(static_cast<EDGE const*>(other));
      if (beyond && along->is_same_as(*beyond)) add(other);
    }
  }
}

bool has_separate_parts(ENTITY_LIST const& entities) {
  ENTITY_LIST part;
  find_joined_part(entities.first(), part, entities);
  return part.iteration_count() < entities.iteration_count();
}

bool are_all_in_touch(ENTITY_LIST const& entities) {
  ENTITY_LIST part;
  find_all_in_touch(entities.first(), part, entities);
  return part.iteration_count() == entities.iteration_count();
}

bool meet_in_pairs(ENTITY_LIST const& entities) {
  std::vector<VERTEX const*> ends;
  for (ENTITY const* entity : entities) {
    if (!is_EDGE(entity)) return false;
    // A closed edge that starts and ends at one vertex counts twice there, so any further edge at
    // that vertex makes three and fails the test.
    ends.push_back(static_cast<EDGE const*>(entity)->start());
    ends.push_back(static_cast<EDGE const*>(entity)->end());
  }
  return std::ranges::none_of(ends, [&](VERTEX const* vertex) { return std::ranges::count(ends, vertex) > 2; });
}

bool is_of_kind(ENTITY_LIST const& network, edge_convexity_class kind) {
  return std::ranges::all_of(network, [&](ENTITY const* entity) {
    // Vertices have no convexity and pass, so a list without edges is of either kind.
    return !is_EDGE(entity) || blend_edge_convexity(static_cast<EDGE const*>(entity)) == kind;
  });
}

ENTITY_LIST without(ENTITY_LIST list, ENTITY_LIST const& removed) {
  for (ENTITY const* entity : removed) list.remove(entity);
  return list;
}

}  // namespace qel
